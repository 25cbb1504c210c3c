#include "time/thread_event.h"

namespace kt {

const ComponentType& SchedulerThreadEvent::type() {
  static const ComponentType type{
      .name = "SchedulerThreadEvent",
      .description =
          "A SchedulerThreadEvent instance is an auto-reset boolean condition variable other threads can wait on.",
      .kind = "Other",
      .ports = {{"control", &SchedulerThreadEvent::control}},
      .make = kt::make<SchedulerThreadEvent>};
  return type;
}

SchedulerThreadEvent::SchedulerThreadEvent(const Creation& creation)
    : ComponentWithSchedulerAccess(creation), signal_(scheduler_.createThreadSignal(relativeInstancePath())) {
  control.wait.addBinding([this] {
    if (!scheduler_.getCurrentThread()) return false;
    scheduler_.wait(*signal_);
    return true;
  });
  control.notify.addBinding([this] { signal_->notify(); });
}

}  // namespace kt
