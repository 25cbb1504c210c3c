// The plug-in that reads from a file how many cycles instructions take, and tells the processor.
#include <iostream>
#include <iterator>
#include <memory>
#include <stdexcept>
#include <string>

#include "plugins/built_in.h"
#include "plugins/cpi/cpi_file.h"
#include "plugins/cpi/profile_set.h"
#include "plugins/factory_plugin.h"

namespace CPIPerClass {
namespace {

class HandlerImplementation final : public kt::CpiPluginHandlerInterface {
 public:
  explicit HandlerImplementation(const CorePerformanceProfile& profile) : profile_(profile) {}

  double ComputeCpi(uint32_t opcode, int32_t codeType) override {
    constexpr int32_t byteCode = 2;
    constexpr EnumInstructSet sets[] = {EnumInstructSet::Z32, EnumInstructSet::Kelm, EnumInstructSet::Any,
                                        EnumInstructSet::KMEX, EnumInstructSet::Z64};
    if (codeType >= 0 && codeType < std::ssize(sets) && codeType != byteCode)
      return profile_.LookupCpi(opcode, sets[codeType]);
    std::cerr << (codeType == byteCode ? "CPIPerClas plugin doesn't support Brix Code"
                                       : "Unknown code type passed to ComputeCpi")
              << std::endl;
    return 0;
  }

 private:
  const CorePerformanceProfile& profile_;
};

bool load(const std::string& file, ProfileSet& profiles) {
  CPIPerClassParser parser;
  return parser.ReadFile(file) && profiles.Build(parser.database);
}

class PluginImplementation final : public kt::CPIPluginInterface {
 public:
  explicit PluginImplementation(ProfileSet& profiles) : profiles_(profiles) {}

  bool LoadFile(const char* path) override { return load(path, profiles_); }

  kt::CpiPluginHandlerInterface* GetHandler(const char* instanceName, const char* typeName) override {
    std::cout << "CPIPerClassPlugin: Requested Core Perfomance Profile for Instance:\"" << instanceName
              << "\" of Type:\"" << typeName << "\"" << std::endl;
    const CpuMapping* const mapping = profiles_.MatchCpuMapping(instanceName);
    if (mapping)
      std::cout << "CPIPerClassPlugin:" << instanceName << " matched " << mapping->instancePattern
                << " (mapped to " << mapping->cpuType << ")" << std::endl;
    return new HandlerImplementation(profiles_.FindProfile(mapping ? mapping->cpuType : typeName));
  }
  void ReleaseHandler(kt::CpiPluginHandlerInterface* handler) override { delete handler; }

 private:
  ProfileSet& profiles_;
};

class CPIPerClassPlugin final : public kt::FactoryPlugin<kt::CPIPluginInterface> {
 public:
  ~CPIPerClassPlugin() override { notice("destructed"); }

  std::string cpi_file;

 private:
  std::string title() override { return "CPIPerClassPlugin"; }

  /// Reads the file before the platform is built. Errors in it don't end the run.
  eslapi::KUMOReturn_t RegisterSimulationPhase(eslapi::KUInterface*, QTR::PluginPhase) override {
    if (cpi_file.empty()) {
      notice("constructed - The CPI file load has been deferred");
      return eslapi::KUMO_STATUS_OK;
    }
    CPIPerClassParser parser;
    if (parser.ReadFile(cpi_file)) {
      isLoaded_ = profiles_.Build(parser.database);
      notice(isLoaded_ ? "constructed - CPI file loaded correctly"
                       : "constructed - Original CPI file had errors unfortunately");
    }
    return eslapi::KUMO_STATUS_OK;
  }

  std::unique_ptr<kt::CPIPluginInterface> create() override {
    notice(isLoaded_ ? "create() returns a interface" : "create() returned a null interface");
    if (!isLoaded_) return nullptr;
    return std::make_unique<PluginImplementation>(profiles_);
  }

  void simulationEnded() override {
    if (!isLoaded_ && !cpi_file.empty())
      throw std::runtime_error("Each instruction took one cycle, since the CPI file has errors: " + cpi_file);
  }

  ProfileSet profiles_;
  bool isLoaded_ = false;
};

}  // namespace
}  // namespace CPIPerClass

QTR::v0::PluginFactory& kt::cpiPluginFactory() {
  using P = CPIPerClass::CPIPerClassPlugin;
  static GenericPluginFactory<P> factory{
      "CPI", {{"cpi_file", &P::cpi_file, "", "A file path to the CPI file to be used for this simulation"}}};
  return factory;
}
