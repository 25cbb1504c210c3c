#include "time/clock_divider.h"

#include <cinttypes>

namespace kt {

const ComponentType& ClockDivider::type() {
  static const ComponentType type{
      .name = "ClockDivider",
      .description =
          "A ClockDivider is a library component that takes a ClockSignal on its input port (which could come from the output of a MasterClock, or from another ClockDivider), and generates a new ClockSignal on its output port, representing a clock frequency that is related to the input clock by the ratio of the multiply and divide parameters.",
      .exposure = Exposure::Listed,
      .parameters =
          {{"mul",
            &ClockDivider::mul_,
            1,
            {0, -1},
            "Clock Rate Multiplier. This parameter is not exposed via KUMO and can only be set in MERLA"},
           {"div",
            &ClockDivider::div_,
            1,
            {0, -1},
            "Clock Rate Divider. This parameter is not exposed via KUMO and can only be set in MERLA"}},
      .ports = {{"clk_in", &ClockDivider::clk_in},
                {"clk_out", &ClockDivider::clk_out},
                {"rate", &ClockDivider::rate}},
      .make = make<ClockDivider>};
  return type;
}

ClockDivider::ClockDivider(const Creation& creation)
    : ComponentWithSchedulerAccess(creation),
      output_(getName(), [this] { traceFrequency(); }),
      rateEvent_(
          "rate", "Notify when the rate of a ClockDivider has been changed.",
          {{"current_time_in_simulator_ticks", "The current time in simulator ticks (and not clock ticks)."},
           {"mul", "Frequency Multiplier"},
           {"div", "Frequency Divider"}}),
      frequencyEvent_(
          "frequency", "Notify when changes of frequency occur.",
          {{"current_time_in_simulator_ticks", "The current time in simulator ticks (and not clock ticks)."},
           {"input_frequency_Hz", "The input frequency for this clock source (truncated to an integer)."},
           {"output_frequency_Hz", "The output frequency of this clock source (truncated to an integer)."},
           {"known_invalid_frequency",
            "The input frequency was known to be invalid and so the output frequency is too.\n"
            "Not all frequency sources will provide information on the validity of the\n"
            "frequency it advertises."}}) {
  frequencyEvent_.activationChanged = [this](bool) { traceFrequency(); };
}

ClockDivider::~ClockDivider() {
  tracing_ = false;
  clk_in.unbindAll();
  clk_out.unbindAll();
}

void ClockDivider::onBuilt() {
  trace.registerEventSource(rateEvent_);
  trace.registerEventSource(frequencyEvent_);
  clk_in.setClock.addBinding([this](v1_scheduler::FrequencySource* source) { output_.setParent(source); });
  offerClock(clk_out, output_, scheduler_);
  clk_out.getClock.addBinding(this, &ClockDivider::getOutput);
  rate.set.addBinding([this](uint32_t mul, uint32_t div) { setRate(mul, div); });
  rate.set64.addBinding(this, &ClockDivider::setRate);
  setRate(mul_, div_);
}

void ClockDivider::onReset(int) {
  announceClock(clk_out, output_);
  traceFrequency();
}

void ClockDivider::setRate(uint64_t mul, uint64_t div) {
  if (div == 0) {
    if (mul == 0) {
      printMessage(
          MessageLevel::Warning,
          "ClockDivider::setRate(mul=0, div=0): mul=0 and div=0 is undefined and is not supported. Generating 0 Hz clock.\n");
    } else {
      printMessage(
          MessageLevel::Warning,
          "ClockDivider::setRate(mul=%" PRIu64
          ", div=0): div=0 implies inifinite frequency which is not supported. Generating 0 Hz clock.\n",
          mul);
    }
    mul = 0;
    div = 1;
  }
  mul_ = mul;
  div_ = div;
  if (tracing_) rateEvent_.fire(timeOfCaller(scheduler_), mul, div);
  output_.setRatio(static_cast<double>(mul) / static_cast<double>(div));
}

v1_scheduler::FrequencySource* ClockDivider::getOutput() {
  // This may be called before the input has been told about its clock: fetch it.
  if (output_.getFrequency() <= 0) output_.setParent(clk_in.getClock());
  if (output_.getFrequency() < 0) {
    printMessage(MessageLevel::Warning,
                 "Clock port %s is connected to a clock signal of frequency %g less than 0Hz",
                 clk_in.getHierarchicalName().c_str(), output_.getFrequency());
  }
  return &output_;
}

void ClockDivider::traceFrequency() {
  if (!tracing_ || !output_.hasParent()) return;
  // Despite its name, the last field is true while the input is valid: listeners rely on that.
  frequencyEvent_.fire(timeOfCaller(scheduler_), static_cast<uint64_t>(output_.getInputFrequency()),
                       static_cast<uint64_t>(output_.getFrequency()), output_.isValid());
}

}  // namespace kt
