// An example to copy: prints the program's exit code at the end of a run.
//
//   kalu2 --plugin ./exit_report.so -C "REPORT.exit_report.label=The program returned" program.elf
#include <iostream>
#include <optional>

#include "plugins/plugin.h"

namespace {

struct ExitReport final : kt::GenericPlugin {
  void attachToSimulation() override {
    listen("ArchMsg.Error.exit_code", {"EXITCODE"}, [this](int32_t code) { exitCode = code; });
  }
  void simulationEnded() override {
    if (exitCode) std::cout << label << " " << *exitCode << std::endl;
  }

  std::string label;
  std::optional<int32_t> exitCode;
};

}  // namespace

extern "C" eslapi::KUInterface* GetKUInterface() {
  static kt::GenericPluginFactory<ExitReport> factory{
      "REPORT",
      {{"label", &ExitReport::label, "Exit code", "The text before the number", kt::Change::AtRunTime}}};
  return &factory;
}
