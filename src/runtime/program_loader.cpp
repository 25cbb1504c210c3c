#include "runtime/program_loader.h"

#include <array>
#include <cstring>
#include <fstream>
#include <optional>
#include <stdexcept>

#include "components/view/client.h"
#include "foundations/glob.h"
#include "foundations/numbers.h"
#include "foundations/tasks.h"
#include "runtime/report_handler.h"

namespace scx {
namespace {

constexpr const char* kApplicationTitle = "load application failed";
constexpr const char* kDataTitle = "load data failed";
constexpr Trace trace("ExportedVirtualSubsystem");

/// Whether loading should continue: a run can end during a long load. Requests of clients wait until the load
/// has ended. Otherwise, a script that starts early would see a board without its program, or the program
/// would overwrite what the script has written.
bool shouldContinue() { return !kt::TaskQueue::instance().isEnding(); }

/// Lets a target of the embedding program load the file in its own way.
void loadExternal(const DebugTargets::Target& target, const std::string& file) {
  if (const auto status = target.debugView->KUMOExecLoadApplication(file.c_str(), true, false, nullptr)) {
    getReportHandler().error(kApplicationTitle, "'%s': target instance '%s': %s", file.c_str(),
                             target.info.instanceName.c_str(), errorText(*target.debugView, status).c_str());
  }
}

/// Reads a processor's program counter, as the register's bytes.
std::optional<eslapi::KUMORegValue_t> readProgramCounter(eslapi::KUMO& processor) {
  eslapi::KUMOTargetFeatures_t features;
  if (processor.KUMOXfaceGetFeatures(&features) || features.nPCRegNum == eslapi::kNone) return {};
  eslapi::KUMORegValue_t pc{.regNumber = features.nPCRegNum};
  uint32_t read = 0;
  if (processor.KUMORegRead(1, &pc, &read, false) || read != 1) return {};
  return pc;
}

}  // namespace

void ProgramLoader::loadApplication(const std::string& instance, const std::string& file) {
  applications_.push_back({instance, file});
  if (isReset_) loadRequested();
}

void ProgramLoader::loadData(const std::string& instance, const std::string& file,
                             const std::string& address) {
  data_.push_back({instance, file, address});
  if (isReset_) loadRequested();
}

void ProgramLoader::loadPending() {
  trace("loadPendingApplicationsAndData('%s')", platformName_.c_str());
  isReset_ = true;
  loadRequested();
}

void ProgramLoader::loadRequested() {
  for (const Application& request : std::exchange(applications_, {}))
    if (shouldContinue()) load(request);
  for (const Data& request : std::exchange(data_, {}))
    if (shouldContinue()) load(request);
}

ProgramLoader::Targets ProgramLoader::findTargets(const std::string& instance, const std::string& what,
                                                  const std::string& file) const {
  auto& report = getReportHandler();
  if (instance == "*" || instance == "*.*") {
    Targets all = targets_.processors();
    std::erase_if(all, [](const auto* target) { return target->isExternal; });
    if (all.empty())
      report.error(("load " + what + " failed").c_str(), "'%s': no instance found to load %s", file.c_str(),
                   what.c_str());
    return all;
  }
  std::string_view path = instance;
  for (std::string_view prefix : {platformName_ + ".", std::string("*.")})
    if (path.starts_with(prefix)) path.remove_prefix(prefix.size());
  const std::string fullPath = platformName_ + "." + std::string(path);
  Targets found;
  if (const auto* target = targets_.find(fullPath)) {
    found.push_back(target);
  } else {
    try {
      for (const auto* processor : targets_.processors())
        if (kt::GlobStyleMatch(fullPath, processor->info.instanceName)) found.push_back(processor);
      if (found.empty())
        if (const auto* external = targets_.findExternal(instance)) found.push_back(external);
    } catch (const std::runtime_error& badPattern) {
      report.error("target instance not found", "'%s': %s", fullPath.c_str(), badPattern.what());
      return {};
    }
  }
  if (found.empty())
    report.error("target instance not found", "'%s' (%s: '%s')", fullPath.c_str(), what.c_str(),
                 file.c_str());
  return found;
}

void ProgramLoader::load(const Application& request) {
  const char* file = request.file.c_str();
  auto& report = getReportHandler();
  trace("loadApplication('%s.%s', '%s')", platformName_.c_str(), request.instance.c_str(), file);
  const Targets targets = findTargets(request.instance, "application", request.file);
  if (targets.empty()) return;
  if (targets[0]->isExternal) return loadExternal(*targets[0], request.file);

  // The first processor loads the image; the others only get its start address.
  eslapi::KUMO& loader = *targets[0]->debugView;
  const char* loaderName = targets[0]->info.instanceName.c_str();
  const std::string command = "LoadApp:" + request.file;
  std::array<char, 1024> response{};
  if (auto status = loader.KUMOXfaceBypass(uint32_t(command.size() + 1), command.c_str(), response.size(),
                                           response.data())) {
    report.error(kApplicationTitle, "'%s' (instance '%s'):\n%s", file, loaderName,
                 errorText(loader, status).c_str());
    return;
  }
  trace("loadApplication(): '%s' on '%s' done", command.c_str(), loaderName);
  if (targets.size() == 1) return;
  auto pc = readProgramCounter(loader);
  if (!pc) {
    report.error(kApplicationTitle, "'%s' (instance '%s'): cannot read PC", file, loaderName);
    return;
  }
  for (size_t i = 1; i < targets.size() && shouldContinue(); ++i) {
    uint32_t written = 0;
    if (targets[i]->debugView->KUMORegWrite(1, &*pc, &written, false) || written != 1) {
      report.error(kApplicationTitle, "'%s' (instance '%s'): cannot write PC", file,
                   targets[i]->info.instanceName.c_str());
      return;
    }
    uint64_t address = 0;
    std::memcpy(&address, pc->bytes.data(), sizeof address);
    trace("loadApplication(): PC set to 0x%08llX on '%s'", static_cast<unsigned long long>(address),
          targets[i]->info.instanceName.c_str());
  }
}

void ProgramLoader::load(const Data& request) {
  const char* file = request.file.c_str();
  auto& report = getReportHandler();
  trace("loadData('%s.%s', '%s', '%s')", platformName_.c_str(), request.instance.c_str(), file,
        request.address.c_str());
  const Targets targets = findTargets(request.instance, "data", request.file);
  if (targets.empty()) return;
  eslapi::KUMO& target = *targets[0]->debugView;
  const char* name = targets[0]->info.instanceName.c_str();

  const auto spaces = eslapi::readMemorySpaces(target);
  if (spaces.empty()) {
    report.error(kDataTitle, "'%s': instance '%s' has no memory", file, name);
    return;
  }
  const size_t colon = request.address.find(':');
  const std::string spaceName = colon == std::string::npos ? "" : request.address.substr(0, colon);
  const std::string addressText = request.address.substr(colon + 1);  // the whole text if there is no colon
  const auto* space = colon == std::string::npos ? &spaces[0] : findMemorySpace(spaces, spaceName);
  if (!space) {
    report.error(kDataTitle, "'%s': instance '%s': memory space not found: '%s'", file, name,
                 spaceName.c_str());
    return;
  }
  size_t end = 0;
  const auto start = uint64_t(kt::parseInteger(addressText, &end));
  if (addressText.empty() || end != addressText.size()) {
    report.error(kDataTitle, "'%s': instance '%s': invalid address: '%s'", file, name, addressText.c_str());
    return;
  }

  std::ifstream in(request.file, std::ios::binary);
  if (!in) {
    report.error(kDataTitle, "'%s': cannot open file", file);
    return;
  }
  std::array<uint8_t, 512> chunk;
  eslapi::KUMOFullAddress_t address{.location = {space->memSpaceId, start}};
  while (shouldContinue()) {
    in.read(reinterpret_cast<char*>(chunk.data()), chunk.size());
    const auto size = uint32_t(in.gcount());
    if (size == 0) break;
    uint32_t written = 0;
    if (target.KUMOMemWrite(address, size, 1, chunk.data(), &written, false) || written < size) {
      report.error(kDataTitle, "'%s': instance '%s': error writing to memory at address 0x%08llX", file, name,
                   static_cast<unsigned long long>(address.location.addr));
      break;
    }
    address.location.addr += size;
  }
  trace("loadData(): KUMOMemWrite on '%s' done", name);
}

}  // namespace scx
