#include "processor_view.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "control_registers.h"
#include "foundations/numbers.h"
#include "instruction.h"
#include "processor.h"
#include "register_watch.h"

namespace pexim {

using namespace eslapi;

namespace {

constexpr uint64_t kMemorySpaceSize = uint64_t{1} << 32;

/// Whether the value of an access fulfils a breakpoint's condition.
bool isFulfilled(const KUMOBptFormalCondition_t& condition, const Core::Hit& hit) {
  const uint64_t mask = hit.size < 4 ? (1u << 8 * hit.size) - 1 : 0xffffffff;
  const uint64_t value = hit.data, other = condition.comparisonValue & mask;
  const uint64_t sign = (mask >> 1) + 1;
  const auto signedOf = [&](uint64_t number) { return static_cast<int64_t>((number ^ sign) - sign); };
  switch (condition.conditionOperator) {
    case KUMO_BPT_COND_EQUALS:
      return value == other;
    case KUMO_BPT_COND_NOT_EQUALS:
      return value != other;
    case KUMO_BPT_COND_GREATER_THAN_SIGNED:
      return signedOf(value) > signedOf(other);
    case KUMO_BPT_COND_GREATER_THAN_OR_EQUALS_SIGNED:
      return signedOf(value) >= signedOf(other);
    case KUMO_BPT_COND_LESS_THAN_SIGNED:
      return signedOf(value) < signedOf(other);
    case KUMO_BPT_COND_LESS_THAN_OR_EQUALS_SIGNED:
      return signedOf(value) <= signedOf(other);
    default:
      return true;
  }
}

uint32_t lastAddressOf(const KUMOBptRequest_t& request) {
  const uint64_t size =
      request.type == KUMO_BPT_PROGRAM ? 1 : std::max<uint64_t>(1, request.sizeOfAddressRange);
  return static_cast<uint32_t>(std::min(request.address.location.addr + size - 1, kMemorySpaceSize - 1));
}

/// Whether a breakpoint is for this kind of hit.
bool isFor(Core::Hit::Kind kind, const KUMOBptRequest_t& request) {
  if (kind == Core::Hit::Kind::Code)
    return request.type == KUMO_BPT_PROGRAM || request.type == KUMO_BPT_PROGRAM_RANGE;
  const uint32_t triggers = kind == Core::Hit::Kind::Read
                                ? KUMO_BPT_TRIGGER_ON_READ
                                : KUMO_BPT_TRIGGER_ON_WRITE | KUMO_BPT_TRIGGER_ON_MODIFY;
  return request.type == KUMO_BPT_MEMORY && (request.triggerType & triggers) != 0;
}

/// Whether a write has changed any of the bytes that a breakpoint watches.
bool hasChanged(const KUMOBptRequest_t& request, const Core::Hit& hit) {
  const uint64_t first = request.address.location.addr, last = lastAddressOf(request);
  for (uint64_t i = 0, address = hit.address; i < hit.size; ++i, ++address)
    if (first <= address && address <= last && hit.changed >> 8 * i & 0xff) return true;
  return false;
}

/// Transfers a range of memory page by page, since something else may begin at every page. Ends after the
/// first piece that isn't transferred completely.
template <class Byte, class Move>
size_t inPages(uint32_t address, std::span<Byte> data, Move move) {
  for (size_t done = 0;;) {
    const uint32_t at = address + static_cast<uint32_t>(done);
    const auto piece = data.subspan(done, std::min(data.size() - done, tq::kPageSize - at % tq::kPageSize));
    const size_t moved = move(at, piece);
    done += moved;
    if (moved < piece.size() || done == data.size()) return done;
  }
}

}  // namespace

ProcessorView::ProcessorView(Processor& processor) : ComponentKUMO(processor), processor_(processor) {
  declareLater([this] {
    addRegisters();
    addMemory();
  });
  executionControl.port();  // from now on, the core hears of runs and resets
  features.handledBreakpoints = 1 << KUMO_BPT_PROGRAM | 1 << KUMO_BPT_PROGRAM_RANGE | 1 << KUMO_BPT_MEMORY;
  features.nrBreakpointsAvailable = 0xffffffff;
}

void ProcessorView::addRegisters() {
  Core& core = processor_.core;
  uint32_t id = kFirstGeneral;  // the base class has the first register
  for (int number = 0; number < 32; ++number)
    AddRegister({.name = registerName(number),
                 .description = "Register x" + std::to_string(number),
                 .id = id++,
                 .groups = "General"},
                {[&core, number] { return core.x[number]; },
                 [&core, number](uint32_t value) { core.x[number] = number ? value : 0; }});
  features.nPCRegNum = kProgramCounter;
  AddRegister(
      {.name = "pc", .description = "Program counter", .id = id++, .groups = "General"},
      {[&core] { return core.pc; }, [this](uint32_t value) { processor_.upToDateCore().jump(value); }});
  for (const ControlRegister& row : ControlRegister::all()) {
    if (!row.isShown()) continue;
    AddRegister({.name = row.name, .id = id++, .groups = "Control"},
                {[this, number = row.number] {
                   uint32_t value = 0;
                   processor_.upToDateCore().readControlRegister(number, value);
                   return value;
                 },
                 [this, number = row.number](uint32_t value) {
                   processor_.upToDateCore().writeControlRegister(number, value);
                 }});
  }
}

void ProcessorView::addMemory() {
  const auto space = [&](std::string name, std::string description, bool isProgramMemory, auto read,
                         auto write) {
    return AddMemorySpace({.name = name,
                           .description = description,
                           .maxAddress = kMemorySpaceSize - 1,
                           .blocks = {{.name = name,
                                       .description = description,
                                       .size = kMemorySpaceSize,
                                       .read = read,
                                       .write = write,
                                       .unitSizes = {1, 2, 4, 8}}},
                           .isProgramMemory = isProgramMemory});
  };
  space(
      "Memory", "What the core sees", true,
      [this](uint64_t address, uint8_t* data, size_t size, uint32_t unit, bool) {
        return readMemory(address, {data, size}, unit);
      },
      [this](uint64_t address, const uint8_t* data, size_t size, uint32_t unit, bool) {
        return writeMemory(address, {data, size}, unit);
      });
  busSpace_ = space(
      "Bus", "What the board offers to the core, without the core's own memories", false,
      [this](uint64_t address, uint8_t* data, size_t size, uint32_t unit, bool) {
        return processor_.bus.debugRead(address, {data, size}, unit);
      },
      [this](uint64_t address, const uint8_t* data, size_t size, uint32_t unit, bool) {
        if (size > 0) processor_.core.invalidate(address, address + size - 1);  // there may be code
        return processor_.bus.debugWrite(address, {data, size}, unit);
      });
}

size_t ProcessorView::readMemory(uint32_t address, std::span<uint8_t> data, uint32_t unit) {
  return inPages(address, data, [&](uint32_t at, std::span<uint8_t> piece) {
    if (const std::byte* memory = processor_.core.localMemory(at, piece.size())) {
      std::memcpy(piece.data(), memory, piece.size());
      return piece.size();
    }
    if (!Core::hasInterruptsAt(at)) return processor_.bus.debugRead(at, piece, unit);
    const Core& core = processor_.upToDateCore();
    for (uint8_t& byte : piece) {
      byte = static_cast<uint8_t>(core.peekInterrupts(at & ~3u) >> 8 * (at % 4));
      ++at;
    }
    return piece.size();
  });
}

size_t ProcessorView::writeMemory(uint32_t address, std::span<const uint8_t> data, uint32_t unit) {
  if (data.empty()) return 0;
  processor_.core.invalidate(address, address + static_cast<uint32_t>(data.size() - 1));
  processor_.core.loseReservation();
  return inPages(address, data, [&](uint32_t at, std::span<const uint8_t> piece) {
    if (std::byte* memory = processor_.core.localMemory(at, piece.size())) {
      std::memcpy(memory, piece.data(), piece.size());
      return piece.size();
    }
    if (!Core::hasInterruptsAt(at)) return processor_.bus.debugWrite(at, piece, unit);
    size_t done = 0;
    for (uint32_t word; at % 4 == 0 && piece.size() - done >= 4; at += 4, done += 4) {
      std::memcpy(&word, &piece[done], 4);
      processor_.upToDateCore().writeInterrupts(at, word);
    }
    return done;
  });
}

// Running.

KUInterface* ProcessorView::ObtainInterface(const char* ifName, uint32_t minRev, uint32_t* actualRev) {
  KUInterface* found = ComponentKUMO::ObtainInterface(ifName, minRev, actualRev);
  return found ? found : control_.ObtainInterface(ifName, minRev, actualRev);
}

KUMOReturn_t ProcessorView::KUMOXfaceBypass(uint32_t commandLength, const char* command,
                                            uint32_t maxResponseLength, char* response) {
  constexpr std::string_view steps = "Quarnel-Step64:";
  if (command) {
    const std::string_view text(command, strnlen(command, commandLength));
    if (text.starts_with(steps)) {
      const auto count = kt::parseNumber(text.substr(steps.size()));
      return count ? step(*count, true) : KUMO_STATUS_IllegalArgument;
    }
  }
  return ComponentKUMO::KUMOXfaceBypass(commandLength, command, maxResponseLength, response);
}

KUMOReturn_t ProcessorView::KUMOExecSingleStep(uint32_t instructionCount, int8_t stepCycle, int8_t stepOver) {
  return stepOver ? KUMO_STATUS_ArgNotSupported : step(instructionCount, stepCycle);
}

KUMOReturn_t ProcessorView::step(uint64_t count, bool cycles) {
  return onSimulationThread([&] {
    if (mode() == KUMO_EXECMODE_Run) return KUMO_STATUS_TargetBusy;
    using Unit = kt::CoreControl::StepUnit;
    // At least one, because 0 means no limit to stopAfter().
    control_.stopAfter(std::max<uint64_t>(count, 1), cycles ? Unit::Cycle : Unit::Instruction,
                       Processor::Debugger);
    const Status status = run();
    if (status != KUMO_STATUS_OK) processor_.setStepEnd(Processor::Debugger, {});
    return status;
  });
}

void ProcessorView::pause() { executionControl.stop(); }

void ProcessorView::showNewState() {
  for (const auto what : {kt::RefreshMemory, kt::RefreshRegisters}) kumoRefresh(what);
}

KUMOReturn_t ProcessorView::KUMOGetInstructionCount(uint64_t& instructionCount) {
  return onSimulationThread([&] {
    instructionCount = processor_.core.instructions();
    return KUMO_STATUS_OK;
  });
}

KUMOReturn_t ProcessorView::KUMOGetCycleCount(uint64_t& cycleCount, bool) {
  return onSimulationThread([&] {
    cycleCount = processor_.upToDateCore().cycles();
    return KUMO_STATUS_OK;
  });
}

uint64_t ProcessorView::KUMOGetPC() {
  uint64_t address = 0;
  onSimulationThread([&] {
    address = processor_.core.pc;
    return KUMO_STATUS_OK;
  });
  return address;
}

// Breakpoints.

void ProcessorView::onBreakpointsChanged() {
  std::vector<Core::Breakpoint> code;
  std::vector<Core::Watchpoint> data;
  for (const KUMOBptDescription_t& breakpoint : breakpoints()) {
    const KUMOBptRequest_t& request = breakpoint.bptInfo;
    const auto address = static_cast<uint32_t>(request.address.location.addr);
    if (!request.enabled) continue;
    if (isFor(Core::Hit::Kind::Code, request))
      code.emplace_back(address, lastAddressOf(request));
    else if (request.type == KUMO_BPT_MEMORY)
      data.push_back({address, lastAddressOf(request), isFor(Core::Hit::Kind::Read, request),
                      isFor(Core::Hit::Kind::Write, request)});
  }
  processor_.core.setBreakpoints(std::move(code), std::move(data));
}

/// Breakpoints are hit wherever the program stops, whatever has stopped it, since somebody may wait for them.
/// The next run passes them. A program that sleeps or hasn't begun isn't there yet.
void ProcessorView::onModeChange(KUMOExecModeNumber_t mode) {
  if (mode != KUMO_EXECMODE_Stop) return;
  processor_.reportProgress();
  processor_.setStepEnd(Processor::Debugger, {});  // a step is over, even if it hasn't reached its end
  if (processor_.isUnderWay()) reportHit({Core::Hit::Kind::Code, processor_.core.pc});
}

void ProcessorView::reportHit(const Core::Hit& hit) {
  if (hit.kind == Core::Hit::Kind::Code && !processor_.core.passBreakpoint()) return;  // already reported
  const uint64_t lastHit = hit.address + std::max(hit.size, 1u) - 1;
  const auto isHit = [&](const KUMOBptDescription_t& breakpoint) {
    const KUMOBptRequest_t& request = breakpoint.bptInfo;
    const KUMOBptFormalCondition_t& condition = request.formalCondition;
    const bool needsChange =
        hit.kind == Core::Hit::Kind::Write && !(request.triggerType & KUMO_BPT_TRIGGER_ON_WRITE);
    return request.enabled && isFor(hit.kind, request) && request.address.location.addr <= lastHit &&
           lastAddressOf(request) >= hit.address && (!needsChange || hasChanged(request, hit)) &&
           (request.address.location.spaceId != busSpace_ || control_.isOnBus(hit.address)) &&
           (condition.conditionOperator != KUMO_BPT_COND_THREAD || condition.threadID == 0) &&
           (hit.kind == Core::Hit::Kind::Code || isFulfilled(condition, hit));
  };
  std::vector<KUMOBptDescription_t> matching;  // a copy, since listeners may delete breakpoints
  std::ranges::copy_if(breakpoints(), std::back_inserter(matching), isHit);
  for (const auto& [number, request] : matching) {
    if (hits_[number]++ < request.formalCondition.ignoreCount) continue;
    notifyBreakpointHit(number);
    if (!request.continueExecution) pause();
    if (request.temporary) KUMOBptClear(number);
  }
}

// The disassembler.

KUMODisassemblerStatus ProcessorView::Disassembler::GetDisassembly(KUMODisassemblerCB* callback,
                                                                   const KUMOAddress_t& address,
                                                                   KUMOAddress_t& nextAddr, uint32_t,
                                                                   uint32_t desiredCount) {
  nextAddr = address;
  if (address.addr % 2 != 0) return KUMO_DISASSEMBLER_STATUS_NO_INSTRUCTION;
  for (uint32_t i = 0; i < desiredCount; ++i) {
    uint32_t word = 0;
    uint32_t read = 0;
    KUMOFullAddress_t from{.location = nextAddr};
    view_.KUMOMemRead(from, 4, 1, reinterpret_cast<uint8_t*>(&word), &read, false);
    const uint32_t length = decode(word).length;
    if (read < length) return i ? KUMO_DISASSEMBLER_STATUS_OK : KUMO_DISASSEMBLER_STATUS_ILLEGAL_ADDRESS;
    const auto [opcode, text] = view_.control_.disassemble(word, nextAddr.addr);
    callback->ReceiveDisassembly(nextAddr, opcode.c_str(), text.c_str());
    nextAddr.addr += length;
  }
  return KUMO_DISASSEMBLER_STATUS_OK;
}

KUMODisassemblerStatus ProcessorView::Disassembler::GetInstructionType(const KUMOAddress_t& address,
                                                                       uint32_t& type) {
  uint32_t word = 0;
  uint32_t read = 0;
  view_.KUMOMemRead({.location = address}, 4, 1, reinterpret_cast<uint8_t*>(&word), &read, false);
  if (read < 2) return KUMO_DISASSEMBLER_STATUS_ILLEGAL_ADDRESS;
  const Instruction instruction = decode(word);
  const bool jumps = instruction.operation == Operation::jal || instruction.operation == Operation::jalr;
  type = jumps && instruction.rd != 0;
  return KUMO_DISASSEMBLER_STATUS_OK;
}

}  // namespace pexim
