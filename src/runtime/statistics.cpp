#include "runtime/statistics.h"

#include <sys/resource.h>

#include <algorithm>

#include "foundations/text.h"

namespace scx {

CpuTime getProcessTimes() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  auto seconds = [](const timeval& time) { return double(time.tv_sec) + 1e-6 * double(time.tv_usec); };
  return {seconds(usage.ru_utime), seconds(usage.ru_stime)};
}

std::map<std::string, uint64_t> Statistics::countInstructions() const {
  std::map<std::string, uint64_t> counts;
  for (const auto* processor : targets_.processors())
    if (uint64_t count = 0; processor->debugView->KUMOGetInstructionCount(count) == eslapi::KUMO_STATUS_OK)
      counts[processor->info.instanceName] = count;
  return counts;
}

std::string Statistics::summary(const std::string& simulationName, double simulatedSeconds) const {
  const CpuTime cpu = getProcessTimes();
  const double user = cpu.user - cpuStart_.user, system = cpu.system - cpuStart_.system;
  const double wall = std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count();

  const size_t dashes = 62 - std::min<size_t>(62, simulationName.size());
  std::string text = "\n--- " + simulationName + " statistics: " + std::string(dashes, '-') + "\n";
  auto line = [&](const char* what, double seconds) {
    text += kt::formatText("%-40s: %.6fs\n", what, seconds);
  };
  line("Simulated time", simulatedSeconds);
  line("User time", user);
  line("System time", system);
  line("Wall time", wall);
  text += kt::formatText("%-40s: %.2f\n", "Performance index", wall > 0 ? simulatedSeconds / wall : 0);

  auto before = countsBefore_;
  for (const auto& [instance, total] : countInstructions()) {
    const uint64_t count = total - std::min(total, before[instance]);
    text += kt::formatText("%-40s: %6.2f MIPS (%12llu Inst)\n", instance.c_str(),
                           user + system > 0 ? double(count) / (user + system) / 1e6 : 0,
                           static_cast<unsigned long long>(count));
  }
  return text + std::string(79, '-') + "\n";
}

}  // namespace scx
