#include "debug/sorel/components/parts.h"

#include <functional>
#include <map>

#include "components/view/client.h"
#include "debug/sorel/services/register_events.h"
#include "debug/sorel/services/semihosting.h"

namespace sorel {

using namespace eslapi;
using kt::CoreControl;

namespace {

/// Connects the core with clients that watch its registers and take part in its semihosting.
class CoreClients final : public SorelAddOn, private kt::CoreObserver {
 public:
  using SorelAddOn::SorelAddOn;
  ~CoreClients() override {
    if (!core_) return;
    core_->setObserver(nullptr);
    reads_->onWatched = updates_->onWatched = nullptr;  // streams that end later would call it
  }

  void serve(CoreControl& core, KUMO& target, const Scheduler& scheduler) {
    place_ = [&, spaces = readMemorySpaces(target)] { return placeOf(target, scheduler, spaces); };
    service_.enableExtensions();
    publishRegisterEvents(target);
    core_ = &core;
    core.setObserver(this);
  }

 private:
  bool output(uint32_t stream, std::string_view text) override { return service_.writeOutput(stream, text); }
  std::optional<size_t> input(std::span<char> buffer) override {
    if (!hasInput()) return std::nullopt;
    const std::string text = service_.readInput(0, buffer.size());
    if (text.empty() && !hasInput()) return std::nullopt;  // the client that was asked has left
    return text.copy(buffer.data(), buffer.size());
  }
  bool hasInput() const override { return service_.hasInput(0); }
  std::optional<uint64_t> semihostingCall(uint64_t operation, uint64_t parameter) override {
    return service_.semihostingCall(operation, parameter);
  }

  /// Publishes events for all numeric registers except the program counter, which every instruction changes.
  void publishRegisterEvents(KUMO& target) {
    KUMOTargetFeatures_t features;
    target.KUMOXfaceGetFeatures(&features);
    auto& events = instance_.get<SorelInstanceRegisterEvents>();
    reads_ = &events.begin(RegisterEvent::Kind::Read, "REGISTER_READ", "A register was read.");
    updates_ = &events.begin(RegisterEvent::Kind::Update, "REGISTER_UPDATE", "A register was written.");
    auto& resources = instance_.get<SorelInstanceResource>();
    for (uint64_t rscId = 0; const auto* resource = resources.getResource(rscId); ++rscId) {
      const ResourceInfo& info = resource->info;
      if (!info.registerInfo || info.isString() || info.subRscId == features.nPCRegNum) continue;
      registers_[info.subRscId] = rscId;
      events.add(rscId);
    }
    events.finalize();
    reads_->onWatched = updates_->onWatched = [this] {
      core_->observeRegisters(reads_->isWatched() || updates_->isWatched());
    };
  }
  void registerAccessed(const kt::CoreRegisterAccess& access) override {
    const auto rscId = registers_.find(access.number);
    RegisterEvent& event = access.isUpdate ? *updates_ : *reads_;
    if (rscId != registers_.end() && event.isWatched())
      event.access({rscId->second, access.before, access.after, false, access.address}, place_());
  }

  CoreControl* core_ = nullptr;
  std::function<ProgramPlace()> place_;
  RegisterEvent *reads_ = nullptr, *updates_ = nullptr;
  std::map<uint64_t, uint64_t> registers_;  // resource ids by the register numbers of the debug view
  SorelInstanceSemihosting& service_ = instance_.get<SorelInstanceSemihosting>();
};

}  // namespace

void publishCore(KUMO& target, const Scheduler& scheduler, SorelInstance& instance) {
  auto* core = obtain<CoreControl>(&target);
  if (!core) return;
  publishImages(*core, instance);
  publishExecution(*core, instance);
  publishDisassembler(target, *core, instance);
  publishTranslations(target, *core, instance);
  publishInterrupts(*core, instance);
  instance.get<CoreClients>().serve(*core, target, scheduler);
}

}  // namespace sorel
