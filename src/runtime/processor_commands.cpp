#include "runtime/processor_commands.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <fstream>

#include "components/view/client.h"
#include "foundations/text.h"
#include "runtime/report_handler.h"

namespace scx {
namespace {

using Target = DebugTargets::Target;

constexpr Trace trace("KUMOUtils");

/// The errors for an option that names no instance, unless there is exactly one processor.
struct ProcessorErrors {
  const char* title;
  const char* several;
  const char* none;
};

/// Returns the named instance, or the only processor. If there is none, reports an error and returns null.
const Target* findProcessor(const DebugTargets& targets, const std::string& instance,
                            const ProcessorErrors& texts, const std::string& wrongName) {
  const auto processors = targets.processors();
  const Target* const found = !instance.empty()        ? targets.find(instance)
                              : processors.size() == 1 ? processors[0]
                                                       : nullptr;
  const std::string fault = !instance.empty() ? wrongName : processors.empty() ? texts.none : texts.several;
  if (!found) getReportHandler().error(texts.title, "%s", fault.c_str());
  return found;
}

/// Calls `work` with a processor's debug view, and reports the error text that it returns, if any.
template <class Work>
void command(const Target& target, const char* step, const char* title, const char* failure, uint64_t address,
             Work work) {
  void* const view = target.debugView;
  trace("KUMOUtils()");
  trace("KUMOUtils(if_=%p)", view);
  trace("assign(if_=%p)", view);
  const std::string error = work(*target.debugView);
  if (error.empty()) return;
  trace("%s(): %p: %s", step, view, error.c_str());
  trace("getError()");
  getReportHandler().error(title, "%s at %#llx on target instance %s: %s", failure,
                           static_cast<unsigned long long>(address),
                           kt::quote(target.info.instanceName).c_str(), error.c_str());
}

void writeMemoryDump(const Target& target, const RunSettings::MemoryDump& dump) {
  constexpr const char* kTitle = "memory dump error";
  auto& report = getReportHandler();
  const char* name = target.info.instanceName.c_str();
  const auto spaces = eslapi::readMemorySpaces(*target.debugView);
  if (spaces.empty()) {
    report.error(kTitle, "'%s': instance does not have any memory\n", name);
    return;
  }
  const auto* space = dump.memorySpace.empty() ? &spaces[0] : findMemorySpace(spaces, dump.memorySpace);
  if (!space) {
    report.error(kTitle, "Failed to dump memory from instance '%s': memory space '%s' is not found\n", name,
                 dump.memorySpace.c_str());
    return;
  }
  std::ofstream out(dump.file, std::ios::binary | std::ios::trunc);
  if (!out) {
    report.error(kTitle, "Cannot open file '%s' to dump memory from instance '%s'\n", dump.file.c_str(),
                 name);
    return;
  }
  std::array<uint8_t, 4096> chunk;
  for (uint64_t done = 0; done < dump.size;) {
    const auto wanted = uint32_t(std::min<uint64_t>(chunk.size(), dump.size - done));
    const eslapi::KUMOFullAddress_t address{.location = {space->memSpaceId, dump.address + done}};
    uint32_t count = 0;
    if (target.debugView->KUMOMemRead(address, wanted, 1, chunk.data(), &count, false) || count == 0) {
      report.error(kTitle, "Failed to dump memory from instance '%s'", name);
      return;
    }
    count = std::min(count, wanted);
    out.write(reinterpret_cast<const char*>(chunk.data()), count);
    done += count;
  }
  if (!out.flush()) report.error(kTitle, "Failed to write memory dump to file '%s':\n", dump.file.c_str());
}

}  // namespace

void setBreakpoints(const DebugTargets& targets, const std::vector<RunSettings::Breakpoint>& breakpoints) {
  constexpr ProcessorErrors kTexts = {
      "breakpoint error",
      "platform has multiple cores, to set a breakpoint into a specific core instance use option '-b INST=ADDRESS'",
      "platform has no core to set breakpoint"};
  const auto processors = targets.processors();
  const std::string hint = processors.empty() ? "" : processors[0]->info.instanceName;
  for (const auto& [instance, address, thread] : breakpoints) {
    const Target* target =
        findProcessor(targets, instance, kTexts,
                      "target instance " + kt::quote(instance) + " not found, did you mean " + hint + "?");
    if (!target) continue;
    command(*target, "bptSet", kTexts.title, "failed to set breakpoint", address, [&](eslapi::KUMO& view) {
      trace("bptSet(addr_=%#llx, condThreadID_=%s, threadID_=%u)", static_cast<unsigned long long>(address),
            boolText(thread.has_value()), thread.value_or(0));
      return setBreakpoint(view, address, thread);
    });
  }
}

std::optional<uint64_t> findReachedBreakpoint(const DebugTargets& targets,
                                              const std::vector<RunSettings::Breakpoint>& breakpoints) {
  for (const Target* processor : targets.processors()) {
    const uint64_t address = processor->debugView->KUMOGetPC();
    if (std::ranges::count(breakpoints, address, &RunSettings::Breakpoint::address)) return address;
  }
  return {};
}

void setStartAddresses(const DebugTargets& targets, const std::vector<RunSettings::StartAddress>& addresses) {
  constexpr ProcessorErrors kTexts = {
      "set start PC error",
      "platform has multiple cores, to set PC for a specific core instance, use option '--start INST=ADDRESS'",
      "platform has no core to set PC"};
  for (const auto& [instance, address] : addresses) {
    const Target* target =
        findProcessor(targets, instance, kTexts, "target instance " + kt::quote(instance) + " not found");
    if (!target) continue;
    command(*target, "setPC", kTexts.title, "failed to set PC", address, [&](eslapi::KUMO& view) {
      trace("setPC(addr_=%#llx)", static_cast<unsigned long long>(address));
      return setProgramCounter(view, address);
    });
  }
}

void writeMemoryDumps(const DebugTargets& targets, const std::vector<RunSettings::MemoryDump>& dumps) {
  constexpr ProcessorErrors kTexts = {
      "memory dump error",
      "--dump: model has multiple cores. Specify exact instance INST=SPEC to dump memory\n",
      "--dump: model has no core"};
  for (const RunSettings::MemoryDump& dump : dumps) {
    const Target* target =
        findProcessor(targets, dump.instance, kTexts, "target instance '" + dump.instance + "' not found");
    if (target) writeMemoryDump(*target, dump);
  }
}

bool stepCycles(const DebugTargets& targets, uint64_t cycles) {
  const auto processors = targets.processors();
  if (processors.empty()) {
    std::fputs("Fatal Error: the platform has no processor to run for a number of cycles.\n", stderr);
    return false;
  }
  eslapi::KUMO& processor = *processors[0]->debugView;
  if (cycles <= UINT32_MAX) {
    if (processor.KUMOExecSingleStep(uint32_t(cycles), true, false) == eslapi::KUMO_STATUS_OK) return true;
    std::fputs("Fatal Error: KUMOExecSingleStep(..) returned error.\n", stderr);
    return false;
  }
  const std::string command = "Quarnel-Step64:" + std::to_string(cycles);
  const auto status = processor.KUMOXfaceBypass(uint32_t(command.size()), command.c_str(), 0, nullptr);
  if (status == eslapi::KUMO_STATUS_OK) return true;
  if (status == eslapi::KUMO_STATUS_UnknownCommand)
    std::fputs("Model does not support cyclelimit >= 2^32.\n", stderr);
  std::fputs("Fatal Error: KUMOXfaceBypass(..) returned error.\n", stderr);
  return false;
}

std::optional<uint64_t> countCycles(const DebugTargets& targets) {
  const auto processors = targets.processors();
  uint64_t cycles = 0;
  if (processors.empty() || processors[0]->debugView->KUMOGetCycleCount(cycles, false)) return {};
  return cycles;
}

}  // namespace scx
