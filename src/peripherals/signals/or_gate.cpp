#include "peripherals/signals/or_gate.h"

const kt::ComponentType& OrGate::type() {
  static const kt::ComponentType type{.name = "OrGate",
                                      .description = "Or Gate",
                                      .kind = "Signals",
                                      .documentationFile = "src/peripherals/signals/or_gate.h",
                                      .ports = {{"output", &OrGate::output}, {"input", &OrGate::input}},
                                      .wires = {{"input[*]", &OrGate::setInput}},
                                      .make = kt::make<OrGate>};
  return type;
}

void OrGate::setInput(uint32_t index, kt::Signal::State state) {
  const bool before = asserted_ != 0;
  const uint32_t bit = 1u << index;
  asserted_ = state == kt::Signal::State::Set ? asserted_ | bit : asserted_ & ~bit;
  if ((asserted_ != 0) != before) output.drive(!before);
}
