#include "runtime/listings.h"

#include <algorithm>
#include <map>
#include <set>

#include "foundations/text.h"
#include "runtime/report_handler.h"

namespace scx {
namespace {

using kt::formatText;

const std::string kLine = "#" + std::string(94, '-') + "\n";

const char* nameOf(const DebugTargets::Target& target) {
  return target.info.instanceName.empty() ? "<top level component>" : target.info.instanceName.c_str();
}

/// Reads a list that should have `announced` records. Asks for one more, to notice a longer list. `readPage`
/// takes the start index, the desired number, a place for the actual number, and a place for the records.
template <typename Record, typename ReadPage>
eslapi::KUMOReturn_t readAnnounced(uint32_t announced, std::vector<Record>& records, ReadPage readPage) {
  records.assign(announced + 1, {});
  uint32_t actual = 0;
  const eslapi::KUMOReturn_t status = readPage(0, announced + 1, &actual, records.data());
  records.resize(std::min(actual, announced + 1));
  return status;
}

std::string describe(const eslapi::KUMOMemSpaceDesc_t& space, const std::string& canonicalDescription) {
  std::string ids = formatText("id=%u", space.memSpaceId);
  if (space.dwarfMemSpaceId != eslapi::kNone) ids += formatText(" DWARF=%u", space.dwarfMemSpaceId);
  if (!canonicalDescription.empty())
    ids += formatText(" canonical(%s)=%u", canonicalDescription.c_str(), space.canonicalMemoryNumber);

  std::vector<const char*> flags;
  if (space.isVirtualMemory) flags.push_back("virtual");
  if (space.isProgramMemory) flags.push_back("program");
  if (space.isCache) flags.push_back("cache");

  constexpr const char* endiannesses[] = {"arch defined", "little", "big"};
  const std::string invariance = space.invariance ? std::to_string(space.invariance) + " byte" : "fixed";
  return formatText(
      "## Memory space '%s' (%s) [0x%llX..0x%llX], %u bit MAU, %s , %s endian, %s invariance: %s\n",
      space.memSpaceName.c_str(), ids.c_str(), (unsigned long long)space.minAddress,
      (unsigned long long)space.maxAddress, space.bitsPerMau, kt::join(flags, " ").c_str(),
      space.endianness < 3 ? endiannesses[space.endianness] : "", invariance.c_str(),
      space.description.c_str());
}

/// The registers of one instance, in groups.
class RegisterListing {
 public:
  RegisterListing(const DebugTargets::Target& target, bool check, std::ostream& out)
      : target_(*target.debugView), name_(nameOf(target)), check_(check), out_(out) {}

  /// Returns false if not even the list of groups can be read.
  bool write();

 private:
  template <typename... Arguments>
  void error(const char* format, Arguments... arguments) {
    getReportHandler().error("list register error", "%s", formatText(format, arguments...).c_str());
  }
  void writeGroup(uint32_t group, uint32_t count);
  void writeRegister(const eslapi::KUMORegDesc_t& reg, const std::string& prefix);

  eslapi::KUMO& target_;
  const char* name_;
  const bool check_;
  std::ostream& out_;
  std::map<uint32_t, eslapi::KUMORegDesc_t> all_;
  std::set<uint32_t> members_;  // already written below a compound register
};

bool RegisterListing::write() {
  eslapi::KUMOTargetFeatures_t features;
  if (target_.KUMOXfaceGetFeatures(&features)) {
    error("Failed to get register info from instance '%s'\n", name_);
    return false;
  }
  const uint32_t expected = features.nrRegisterGroups;
  out_ << "## targetFeatures.nrRegisterGroups=" << expected << "\n";
  std::vector<eslapi::KUMORegGroup_t> groups;
  if (readAnnounced(expected, groups, [&](auto... page) { return target_.KUMORegGetGroups(page...); })) {
    error("Failed to get register group info from instance '%s'\n", name_);
    return false;
  }
  if (groups.size() != expected)
    error(
        "Failed to get register group info from instance '%s': KUMORegGetGroups() reported '%zu' register groups while '%u' is expected \n",
        name_, groups.size(), expected);
  for (uint32_t i = 0; check_ && i < groups.size(); ++i) {
    eslapi::KUMORegGroup_t group;
    uint32_t actual = 0;
    if (auto status = target_.KUMORegGetGroups(i, 1, &actual, &group))
      error("KUMORegGetGroups(index=%d, 1) failed status %d\n", i, status);
    else if (!(group == groups[i]))
      error("KUMORegGetGroups(index=%d, 1) is inconsistent with getting all groups at once\n", i);
  }

  uint32_t sum = 0;
  for (const auto& group : groups) sum += group.numRegsInGroup;
  out_ << "## All registers (groupId=KUMO_REG_ALLGROUPS, numRegs=" << sum << ")\n";
  writeGroup(eslapi::kNone, sum);
  for (const auto& group : groups) {
    out_ << "## Register Group '" << group.name.view() << "' (groupID=" << group.groupID
         << ", numRegs=" << group.numRegsInGroup << ", isPseudo=" << group.isPseudo << ", description='"
         << group.description.view() << "')\n";
    writeGroup(group.groupID, group.numRegsInGroup);
  }
  return true;
}

void RegisterListing::writeGroup(uint32_t group, uint32_t count) {
  std::vector<eslapi::KUMORegDesc_t> registers;
  if (readAnnounced(count, registers, [&](auto... page) { return target_.KUMORegGetMap(group, page...); })) {
    error("Failed to get register map info from instance '%s'", name_);
    return;
  }
  if (registers.size() != count)
    error(
        "Failed to get register map info from instance '%s': KUMORegGetMap() reported '%zu' registers while '%u' is expected \n",
        name_, registers.size(), count);
  if (group == eslapi::kNone)
    for (const auto& reg : registers) all_.emplace(reg.regNumber, reg);
  for (uint32_t i = 0; check_ && i < registers.size(); ++i) {
    eslapi::KUMORegDesc_t reg;
    uint32_t actual = 0;
    if (auto status = target_.KUMORegGetMap(group, i, 1, &actual, &reg))
      error("KUMORegGetMap(groupID=%d, index=%d, 1) failed status %d\n", group, i, status);
    else if (!(reg == registers[i]))
      error("KUMORegGetMap(groupID=%d, index=%d, 1) is inconsistent with getting all reg infos at once\n",
            group, i);
  }
  for (const auto& reg : registers)
    if (!members_.contains(reg.regNumber)) writeRegister(reg, "");
}

void RegisterListing::writeRegister(const eslapi::KUMORegDesc_t& reg, const std::string& prefix) {
  constexpr const char* accesses[] = {"RW", "RO", "WO", "RW", "RO", "WO"};
  const bool isCompound = reg.details.type == eslapi::KUMO_REGTYPE_Compound;
  out_ << formatText("## %sRegister %-*s (%4uid, %3ubit, %s, %3ulsb, %s) %s\n", prefix.c_str(),
                     std::max(0, 30 - int(prefix.size())), reg.name.c_str(), reg.regNumber, reg.bitsWide,
                     kt::nameIn(accesses, reg.attribute, "RW"), reg.lsbOffset,
                     isCompound ? "Compound" : "  Simple", reg.description.c_str());
  if (!isCompound) return;

  std::vector<uint32_t> members;
  const uint32_t expected = reg.details.count;
  if (readAnnounced(expected, members,
                    [&](auto... page) { return target_.KUMORegGetCompound(reg.regNumber, page...); })) {
    error("Failed to get register map info from instance '%s'", name_);
    return;
  }
  if (members.size() != expected)
    error(
        "Fatal error: Failed to get register compound info from instance '%s': KUMORegGetCompound() reported '%zu' registers while '%u' is expected \n",
        name_, members.size(), expected);
  for (uint32_t member : members) {
    members_.insert(member);
    if (auto found = all_.find(member); found != all_.end())
      writeRegister(found->second, prefix + "    ");
    else
      error("Fatal error: Register with id %d not found (in compound reg)\n", member);
  }
}

}  // namespace

void listInstances(const DebugTargets& targets, std::ostream& out) {
  out << "# Instances:\n"
      << "# Instance id: instance name (SW: y/n, component, type, version) : description\n"
      << kLine;
  for (const auto& target : targets.all()) {
    const auto& info = target.info;
    out << formatText("# Instance %2u: %-32s (SW: %-3s,%s,%s,%s) : %s\n", info.id, nameOf(target),
                      info.executesSoftware ? "yes" : "no", info.targetName.c_str(),
                      info.componentType.c_str(), info.version.c_str(), info.description.c_str());
  }
  out << kLine;
}

void listMemory(const DebugTargets& targets, std::ostream& out) {
  constexpr const char* kTitle = "list memory error";
  auto& report = getReportHandler();
  out << "## Memory space 'name' (id, DWARF id, canonical id) [minAddress..maxAdress], MAU in bits, flags, endianness : description\n"
      << kLine;
  for (const auto& target : targets.all()) {
    eslapi::KUMOTargetFeatures_t features;
    if (target.debugView->KUMOXfaceGetFeatures(&features)) {
      report.error(kTitle, "Fatal error: Failed to get memory info from instance '%s'", nameOf(target));
      return;
    }
    if (features.nrMemSpaces == 0) continue;
    std::vector<eslapi::KUMOMemSpaceDesc_t> spaces;
    if (readAnnounced(features.nrMemSpaces, spaces,
                      [&](auto... page) { return target.debugView->KUMOMemGetSpaces(page...); })) {
      report.error(kTitle, "Fatal error: Failed to get memory info from instance '%s'", nameOf(target));
      continue;
    }
    if (spaces.size() != features.nrMemSpaces)
      report.error(
          kTitle,
          "Fatal error: Failed to get memory info from instance '%s': KUMOMemGetSpaces() reported '%zu' memory spaces while '%u' is expected \n",
          nameOf(target), spaces.size(), features.nrMemSpaces);
    out << "# Instance " << nameOf(target) << "\n";
    for (const auto& space : spaces) out << describe(space, features.canonicalMemoryDescription.str());
  }
  out << kLine;
}

void listRegisters(const DebugTargets& targets, bool check, std::ostream& out) {
  out << kLine;
  for (const auto& target : targets.all()) {
    out << "# Instance " << nameOf(target) << " (" << target.info.targetName << ")\n";
    if (!RegisterListing(target, check, out).write()) return;
  }
  out << kLine;
}

}  // namespace scx
