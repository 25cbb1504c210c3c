#include "debug/sorel/components/parts.h"

#include "debug/sorel/services/execution.h"
#include "debug/sorel/services/tables.h"

namespace sorel {

using namespace eslapi;
using kt::CoreControl;

namespace {

CoreControl::StepUnit unitOf(const std::string& name) {
  return name == "cycle" ? CoreControl::StepUnit::Cycle : CoreControl::StepUnit::Instruction;
}

int32_t readInterrupts(CoreControl& core, uint64_t index, uint64_t count, TableReadResult& result) {
  for (uint64_t number = index; number < index + count; ++number) {
    const auto line = core.interruptLine(static_cast<uint32_t>(number));
    result.data.push_back({number,
                           {{"PRIORITY", line.priority},
                            {"ENABLED", line.enabled},
                            {"PENDING", line.pending},
                            {"ASSERTED", line.asserted}}});
  }
  return E_ok;
}

int32_t writeInterrupts(CoreControl& core, const std::vector<TableRecord>& records,
                        TableWriteResult& result) {
  for (const auto& [index, row] : records) {
    if (index >= core.interruptLineCount()) return E_index_out_of_range;
    auto line = core.interruptLine(static_cast<uint32_t>(index));
    for (const auto& [name, value] : row) {
      const auto refuse = [&, &name = name, &index = index](uint64_t code) {
        result.error.push_back({index, name, code});
      };
      bool* const flag = name == "ENABLED" ? &line.enabled : name == "PENDING" ? &line.pending : nullptr;
      if (name == "ASSERTED")
        refuse(E_error_writing_read_only_cell);
      else if (name != "PRIORITY" && !flag)
        refuse(E_unsupported_argument_name);
      else if (value.type() != (flag ? SorelValue::Type::Boolean : SorelValue::Type::NumberU64))
        refuse(E_type_mismatch);
      else if (flag)
        *flag = value.toBool();
      else if (value.toU64() <= core.highestInterruptPriority())
        line.priority = value.toU64();
      else
        refuse(E_unsupported_argument_value);
    }
    core.setInterruptLine(static_cast<uint32_t>(index), line);
  }
  return E_ok;
}

}  // namespace

void publishExecution(CoreControl& core, SorelInstance& instance) {
  auto& steps = instance.get<SorelInstanceStep>();
  steps.setRemainingSteps = [&core](uint64_t steps, const std::string& unit) {
    return core.stopAfter(steps, unitOf(unit)), E_ok;
  };
  steps.getRemainingSteps = [&core](uint64_t& steps, const std::string& unit) {
    return steps = core.remainingSteps(unitOf(unit)), E_ok;
  };
  steps.getStepCounter = [&core](uint64_t& count, const std::string& unit) {
    return count = core.stepCount(unitOf(unit)), E_ok;
  };
  auto& execution = instance.get<SorelInstancePerInstanceExecution>();
  execution.setState = [&core](bool enable) { return core.enableExecution(enable), E_ok; };
  execution.getState = [&core](bool& enabled) { return enabled = core.isExecutionEnabled(), E_ok; };
  auto& debuggable = instance.get<SorelInstanceDebuggableState>();
  debuggable.setRequest = [&core](bool request) { return core.requestDebuggableState(request), E_ok; };
  debuggable.getAcknowledge = [&core](bool& held) { return held = core.isInDebuggableState(), E_ok; };
}

void publishInterrupts(CoreControl& core, SorelInstance& instance) {
  auto& table = instance.get<SorelInstanceTable>().addTable("Interrupts");
  table.info.description = "The interrupt lines from the board's devices to the core.";
  table.info.maxIndex = core.interruptLineCount() - 1;
  table.info.columns = {
      {"PRIORITY",
       "Higher ones are served first, up to " + std::to_string(core.highestInterruptPriority()) +
           "; a line with 0 never interrupts.",
       "NumberU64", 8},
      {"ENABLED", "Whether software lets the line interrupt.", "Boolean", 1},
      {"PENDING", "The interrupt is due. Set it to raise the interrupt by hand.", "Boolean", 1},
      {"ASSERTED", "Whether the device asserts the line.", "Boolean", 1, "r"}};
  table.read = [&core](uint64_t index, uint64_t count, auto& result) {
    return readInterrupts(core, index, count, result);
  };
  table.write = [&core](auto& records, auto& result) { return writeInterrupts(core, records, result); };
}

}  // namespace sorel
