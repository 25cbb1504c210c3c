#include "plugins/cpi/profile_set.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <iostream>
#include <iterator>
#include <optional>
#include <set>
#include <span>
#include <stdexcept>

#include "foundations/text.h"

namespace CPIPerClass {
namespace {

/// In a pattern, '*' stands for any run of characters, and takes the shortest one that fits.
bool matchesPattern(std::string_view pattern, std::string_view name) {
  const auto pieces = kt::split(pattern, '*');
  if (pieces.size() < 2) return pattern == name;
  if (!name.starts_with(pieces.front())) return false;
  size_t position = pieces.front().size();
  for (const std::string_view piece : std::span(pieces).subspan(1)) {
    position = name.find(piece, position);
    if (position == name.npos) return false;
    position += piece.size();
  }
  return pieces.back().empty() || position == name.size();
}

std::string describe(const Scope& scope) {
  return std::string("Instruction Set is '") + GetInstructSetName(scope.set) + "' and the CPU Type is '" +
         scope.cpuType + "'.";
}

/// The classes that a group contains, directly and through other groups.
class GroupExpansion {
 public:
  GroupExpansion(const CPIPerClassDatabase& database, const Scope& scope)
      : database_(database), scope_(scope) {}

  std::vector<std::string> expand(const std::string& group) {
    const ClassGroup* const found = database_.FindClassGroup(group, scope_);
    if (!found) throw std::runtime_error("ERROR: Couldn't find definition for group named:" + group);
    add(*found);
    return classes_;
  }

 private:
  void add(const ClassGroup& group) {
    chain_.enter(group.name);
    for (const std::string& member : group.members) {
      const ClassGroup* const inner = database_.FindClassGroup(member, scope_);
      if (!inner)
        classes_.push_back(member);
      else if (!done_.contains(inner))
        add(*inner);
    }
    chain_.leave();
    done_.insert(&group);
  }

  const CPIPerClassDatabase& database_;
  const Scope scope_;
  GroupChain chain_;
  std::set<const ClassGroup*> done_;
  std::vector<std::string> classes_;
};

void applyClassCpi(const CPIPerClassDatabase& database, const CpiDefinition& definition, const Scope& scope,
                   CorePerformanceProfile& profile) {
  const InstructionClass* const found = database.FindInstructionClass(definition.name, scope);
  if (!found)
    throw std::runtime_error("ERROR: Instruction Class or Group '" + definition.name +
                             "' has no definition, when " + describe(scope));
  profile.InsertClass(scope.set, *found, definition.cpi);
}

/// Only changes classes that have no cycles yet.
void applyGroupCpi(const CPIPerClassDatabase& database, const CpiDefinition& definition, const Scope& scope,
                   CorePerformanceProfile& profile) {
  std::vector<std::string> names;
  try {
    names = GroupExpansion(database, scope).expand(definition.name);
  } catch (const std::runtime_error& error) {
    throw std::runtime_error(std::string(error.what()) + "\nERROR: Instruction Group '" + definition.name +
                             "' could not be expanded, " + describe(scope));
  }
  for (const std::string& name : names) {
    const InstructionClass* const found = database.FindInstructionClass(name, scope);
    if (!found)
      throw std::runtime_error("ERROR: Instruction Class '" + name + "' has no definition, when " +
                               describe(scope));
    if (!profile.HasClass(scope.set, *found)) profile.InsertClass(scope.set, *found, definition.cpi);
  }
}

/// Returns an opcode that matches the encoding, the smallest one if the prohibited pairs leave a choice.
std::optional<uint32_t> exampleOf(const Encoding& encoding) {
  uint32_t used = 0, shared = 0;  // bits of any prohibited mask, and of more than one
  for (const ProhibitedPair& pair : encoding.prohibited) {
    shared |= used & pair.mask;
    used |= pair.mask;
  }
  uint32_t opcode = encoding.pattern.value;
  // Bits that only one pair has get the opposite values, so that the pair doesn't match.
  for (const ProhibitedPair& pair : encoding.prohibited) opcode |= pair.mask & ~shared & ~pair.value;

  // Chooses the highest open bit, then those below. If no choice works, returns the bits that caused the
  // failure: if a bit isn't among them, its other value would fail, too.
  const std::function<uint32_t(uint32_t)> decide = [&](uint32_t open) -> uint32_t {
    for (const ProhibitedPair& pair : encoding.prohibited)
      if (!(pair.mask & open) && pair.matches(opcode)) return pair.mask;
    if (!open) return 0;
    const uint32_t bit = std::bit_floor(open);
    uint32_t blamed = 0;
    for (const uint32_t choice : {0u, bit}) {
      opcode = (opcode & ~bit) | choice;
      const uint32_t failed = decide(open & ~bit);
      if (!(failed & bit)) return failed;
      blamed |= failed;
    }
    return blamed & ~bit;
  };
  decide(shared);
  return encoding.matches(opcode) ? std::optional(opcode) : std::nullopt;
}

/// Checks an example of each class: it must exist, and must belong to one class at most.
bool checkClassesReachable(const CorePerformanceProfile& profile, const CPIPerClassDatabase& database) {
  bool good = true;
  for (const InstructionClass& one : database.classes()) {
    const auto opcode = exampleOf(one.encoding);
    if (!opcode)
      std::cerr << "ERROR: Couldn't find an opcode which could match this instruction." << std::endl;
    good &= opcode && profile.CheckOpcodeMapping(*opcode, one.scope.set);
  }
  return good;
}

/// Classes can share instructions even if neither contains the other. This isn't an error, because files may
/// rely on the rule that the class that the warning names first counts. One warning for each class is enough.
void warnOfSharedInstructions(const CorePerformanceProfile& profile, const CPIPerClassDatabase& database) {
  const std::span<const InstructionClass> classes = database.classes();
  for (size_t i = 0; i < classes.size(); ++i) {
    const InstructionClass& one = classes[i];
    for (const InstructionClass& other : classes.subspan(i + 1)) {
      if (!one.scope.overlaps(other.scope) || !one.encoding.pattern.meets(other.encoding.pattern)) continue;
      Encoding shared = one.encoding;
      shared.pattern.mask |= other.encoding.pattern.mask;
      shared.pattern.value |= other.encoding.pattern.value;
      std::ranges::copy(other.encoding.prohibited, std::back_inserter(shared.prohibited));
      const EnumInstructSet set = one.scope.hasAnySet() ? other.scope.set : one.scope.set;
      const auto opcode = exampleOf(shared);
      if (opcode && !profile.CheckOpcodeMapping(*opcode, set, "WARNING")) break;
    }
  }
}

}  // namespace

/// Changes the profile of a CPU type, or all of them.
template <class Change>
void ProfileSet::forEach(const std::string& cpuType, Change change) {
  if (cpuType != kAnyCpuType) return change(FindOrCreateProfile(cpuType));
  change(generic_);
  for (CorePerformanceProfile& profile : profiles_) change(profile);
}

bool ProfileSet::Build(const CPIPerClassDatabase& database) {
  try {
    for (const auto& [name, scope, cpi] : database.defaults())
      forEach(scope.cpuType, [&](auto& profile) { profile.SetDefaultCpi(cpi, scope.set); });
    for (const bool forGroups : {false, true}) {
      for (const CpiDefinition& one : database.definitions()) {
        if (forGroups != (database.FindClassGroup(one.name, one.scope) != nullptr)) continue;
        forEach(one.scope.cpuType, [&](auto& profile) {
          for (const EnumInstructSet set : instructSetsOf(one.scope.set))
            (forGroups ? applyGroupCpi : applyClassCpi)(database, one, {set, profile.name()}, profile);
        });
      }
    }
  } catch (const std::runtime_error& error) {
    std::cerr << error.what() << std::endl;
    return false;
  }
  forEach(std::string(kAnyCpuType), [](auto& profile) { profile.ArrangeClasses(); });
  if (!check(database)) return false;
  const auto& mappings = database.cpuMappings();
  cpuMappings_.insert(cpuMappings_.end(), mappings.begin(), mappings.end());
  return true;
}

/// Reports all errors.
bool ProfileSet::check(const CPIPerClassDatabase& database) const {
  std::vector<const CorePerformanceProfile*> all{&generic_};
  for (const CorePerformanceProfile& profile : profiles_) all.push_back(&profile);
  bool good = true;
  for (const auto* profile : all) good &= profile->CheckClassSizes();
  if (!good) return false;
  for (const auto* profile : all) good &= checkClassesReachable(*profile, database);
  if (!good) return false;
  for (const auto* profile : all) warnOfSharedInstructions(*profile, database);
  return true;
}

const CorePerformanceProfile& ProfileSet::FindProfile(std::string_view cpuType) const {
  const auto found = std::ranges::find(profiles_, cpuType, &CorePerformanceProfile::name);
  return found == profiles_.end() ? generic_ : *found;
}

CorePerformanceProfile& ProfileSet::FindOrCreateProfile(const std::string& cpuType) {
  const auto found = std::ranges::find(profiles_, cpuType, &CorePerformanceProfile::name);
  return found == profiles_.end() ? profiles_.emplace_back(generic_, cpuType) : *found;
}

const CpuMapping* ProfileSet::MatchCpuMapping(std::string_view instance) const {
  const auto found = std::ranges::find_if(cpuMappings_, [&](const CpuMapping& mapping) {
    return matchesPattern(mapping.instancePattern, instance);
  });
  return found == cpuMappings_.end() ? nullptr : &*found;
}

}  // namespace CPIPerClass
