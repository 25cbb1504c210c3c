#include "performance.h"

#include "framework/text.h"
#include "framework/version.h"
#include "instruction.h"

namespace pexim {
namespace {

constexpr const char* kTypeName = "ZURN_Pexim-K7";
constexpr int32_t kCodeType = 0;  // for a processor with a single instruction set

}  // namespace

template <class I>
Performance::Receiver<I>::Receiver(kt::ComponentRegistry& simulation,
                                   std::function<void(std::unique_ptr<I>)> use)
    : simulation_(simulation), use_(std::move(use)) {
  simulation_.registerComponent(I::name, this);
}

template <class I>
bool Performance::Receiver<I>::registerFactory(kt::FactoryPluginInterface<I>::Factory& factory, int32_t major,
                                               int32_t minor, int32_t patch) {
  if (taken_ || kt::formatText("%d.%d.%d", major, minor, patch) != kt::kProductVersion) return false;
  taken_ = true;
  if (auto plugin = factory.create()) use_(std::move(plugin));
  return true;
}

Performance::Performance(Core& core, std::string instanceName, kt::ComponentRegistry& simulation)
    : core_(core),
      instanceName_(std::move(instanceName)),
      cyclesReceiver_(simulation, [this](auto plugin) { use(std::move(plugin)); }) {}

Performance::~Performance() {
  core_.setCosts({});
  if (cyclesOfCore_) cycles_->ReleaseHandler(cyclesOfCore_);
}

void Performance::use(std::unique_ptr<kt::CPIPluginInterface> plugin) {
  cycles_ = std::move(plugin);
  cyclesOfCore_ = cycles_->GetHandler(instanceName_.c_str(), kTypeName);
  if (!cyclesOfCore_) return;
  core_.setCosts([handler = cyclesOfCore_](uint32_t instruction) {
    return handler->ComputeCpi(fullInstruction(instruction), kCodeType);
  });
}

}  // namespace pexim
