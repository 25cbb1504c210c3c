#include "peripherals/timers/generic_timer.h"

#include "bus/bus_slave.h"

using T = MemoryMappedGenericTimer;
using kt::MessageLevel;

namespace {

// Bits of a frame's access register, as the control page sets them.
enum Gate : uint32_t { PhysicalCount = 0, VirtualCount = 1, Frequency = 2, PhysicalTimer = 5, Always };
// Bits of the frame's own access register: what its second page shows.
constexpr uint32_t kShowsPhysicalCount = 1 << 0, kShowsVirtualCount = 1 << 1, kShowsVirtualTimer = 1 << 8,
                   kShowsPhysicalTimer = 1 << 9, kShowsAll = 0x303;
// Bits of the auto-increment control register.
constexpr uint32_t kAutoIncrement = 1 << 0, kKeepsInterrupt = 1 << 1;

constexpr uint32_t kTimerControl = 0x02C;
constexpr uint64_t kLowWord = 0xFFFFFFFF;

constexpr std::pair<uint32_t, uint32_t> kIdentification[] = {{0xFD0, 0x04}, {0xFE4, 0xB0}, {0xFE8, 0x0B},
                                                             {0xFEC, 0x00}, {0xFF0, 0x0D}, {0xFF4, 0xF0},
                                                             {0xFF8, 0x05}, {0xFFC, 0xB1}};

}  // namespace

const kt::ComponentType& T::type() {
  const auto portOfSlave = [](uint32_t first) {
    return [first](T& t, uint32_t frame) -> kt::Port& {
      return t.findPort("busbase" + std::to_string(first + frame) + ".tqbus_s");
    };
  };
  static const kt::ComponentType type = [&] {
    kt::ComponentType type{
        .name = "MemoryMappedGenericTimer",
        .description = "ZURN Generic Timer",
        .parameters =
            {{"diagnostics",
              [](T& t) -> uint32_t& { return t.diagnostics_.level; },
              0,
              {0, 4},
              "Diagnostics"},
             {"num_timers", &T::num_timers, 1, {1, 8}, "Number of timer frames"},
             {"frame_security", &T::frame_security, "",
              "Hard-wired/configurable security for frames (N/S/X, one character per timer frame)"},
             {"cntel0acr_implemented",
              &T::cntel0acr_implemented,
              0,
              {0, 255},
              "A bit-field of 8 bits, where bit {n} enables CNTEL0ACR for timer frame {n}"},
             {"bypass_ctlbase", &T::bypass_ctlbase, false,
              "Bypass CNTBase Access Control. Enable if only timer frame feature is required without CNTBase access control"}},
        .ports = {kt::ownPort<tq::Bus>("tqbus_ctlbase_s"),
                  {"tqbus_el0base_s", kFrames, portOfSlave(kFrames)},
                  {"tqbus_base_s", kFrames, portOfSlave(0)},
                  {"cntpsirq", &T::cntpsirq},
                  kt::ownPort<kt::Signal>("timer_reset"),
                  {"cntvalueb", &T::cntvalueb}},
        .children = {{"busctlbase", tq::BusSlave::type(), {{"size", kPage}}}},
        .wires = {{"tqbus_ctlbase_s", "busctlbase.tqbus_s"},
                  {"busctlbase.device", [](T& t) -> kt::Port& { return t.makeControlBank(); }},
                  {"timer_reset", &T::resetInput},
                  {"cntvalueb.signalUpdate", &T::counterReached},
                  {"cntvalueb.setEnabled", &T::counterEnabled},
                  {"cntvalueb.eventUpdate", &T::unexpectedEvent},
                  {"cntvalueb.countMoved", &T::counterMoved}},
        .unlistedRegisters = registers(),
        .make = kt::make<T>};
    for (uint32_t i = 0; i < 2 * kFrames; ++i) {
      const std::string slave = "busbase" + std::to_string(i);
      const View view{i % kFrames, i >= kFrames};
      type.children.push_back({slave, tq::BusSlave::type(), {{"size", kPage}}});
      type.wires.push_back({slave + ".device", [view](T& t) -> kt::Port& { return t.makeBank(view); }});
    }
    return type;
  }();
  return type;
}

// ---- The registers of a frame

struct T::FrameRegister {
  uint32_t offset;
  Gate gate;
  uint64_t (*read)(T&, uint32_t frame);
  /// Null if the address only exists for reads.
  void (*write)(T&, uint32_t frame, uint64_t value, bool isWhole) = nullptr;
  const char* readOnlyName = nullptr;  // a write is reported under this name
};

const T::FrameRegister T::kFrameRegisters[] = {
    {0x000, PhysicalCount, [](T& t, uint32_t) { return t.cntvalueb.getCounterValue(); }, nullptr, "CNTPCT_L"},
    {0x004, PhysicalCount, [](T& t, uint32_t) { return t.cntvalueb.getCounterValue() >> 32; }, nullptr,
     "CNTPCT_H"},
    {0x008, VirtualCount, [](T& t, uint32_t) { return t.cntvalueb.getCounterValue(); }, nullptr, "CNTVCT_L"},
    {0x00C, VirtualCount, [](T& t, uint32_t) { return t.cntvalueb.getCounterValue() >> 32; }, nullptr,
     "CNTVCT_H"},
    {0x010, Frequency, [](T& t, uint32_t) -> uint64_t { return t.frequency_; },
     [](T&, uint32_t, uint64_t, bool) {}},
    {0x014, Always, [](T& t, uint32_t frame) -> uint64_t { return t.frames_[frame].restrictedAccess; },
     [](T& t, uint32_t frame, uint64_t value, bool) {
       if (t.cntel0acr_implemented >> frame & 1) t.frames_[frame].restrictedAccess = value & kShowsAll;
     }},
    {0x020, PhysicalTimer, [](T& t, uint32_t frame) { return t.frames_[frame].compare; },
     [](T& t, uint32_t frame, uint64_t value, bool isWhole) {
       t.setCompare(frame, isWhole ? value : (t.frames_[frame].compare & ~kLowWord) | (value & kLowWord));
     }},
    {0x024, PhysicalTimer, [](T& t, uint32_t frame) { return t.frames_[frame].compare >> 32; },
     [](T& t, uint32_t frame, uint64_t value, bool) {
       t.setCompare(frame, (t.frames_[frame].compare & kLowWord) | value << 32);
     }},
    {0x028, PhysicalTimer,
     [](T& t, uint32_t frame) {
       const auto left = static_cast<int32_t>(t.frames_[frame].compare - t.cntvalueb.getCounterValue());
       return static_cast<uint64_t>(int64_t{left});
     },
     [](T& t, uint32_t frame, uint64_t value, bool) {
       t.setCompare(frame, t.cntvalueb.getCounterValue() + static_cast<int64_t>(static_cast<int32_t>(value)));
     }},
    {kTimerControl, PhysicalTimer,
     [](T& t, uint32_t frame) -> uint64_t {
       const Frame& f = t.frames_[frame];
       return f.reached << 2 | f.masked << 1 | f.enabled;
     },
     [](T& t, uint32_t frame, uint64_t value, bool) {
       t.writeTimerControl(frame, static_cast<uint32_t>(value));
     }},
    // The registers of a virtual timer, which doesn't exist here.
    {0x030, Always, [](T&, uint32_t) { return uint64_t{0}; }},
    {0x038, Always, [](T&, uint32_t) { return uint64_t{0}; }},
    {0x03C, Always, [](T&, uint32_t) { return uint64_t{0}; }},
    {0x040, PhysicalTimer, [](T& t, uint32_t frame) { return t.frames_[frame].nextCompare; }, nullptr, ""},
    {0x044, PhysicalTimer, [](T& t, uint32_t frame) { return t.frames_[frame].nextCompare >> 32; }, nullptr,
     ""},
    {0x048, PhysicalTimer, [](T& t, uint32_t frame) -> uint64_t { return t.frames_[frame].reload; },
     [](T& t, uint32_t frame, uint64_t value, bool) {
       t.frames_[frame].reload = static_cast<uint32_t>(value);
     }},
    {0x04C, Always, [](T& t, uint32_t frame) -> uint64_t { return t.frames_[frame].reloads; },
     [](T& t, uint32_t frame, uint64_t value, bool) {
       if (t.permits(frame, PhysicalTimer)) t.writeReloadControl(frame, static_cast<uint32_t>(value));
     }},
    {0x050, Always, [](T&, uint32_t) { return uint64_t{1}; }},
    {0xFE0, Always, [](T&, uint32_t) { return uint64_t{0xA2}; }},
};

std::vector<kt::Register> T::registers() {
  std::vector<kt::Register> rows{
      {0x000, "", kt::readsWrites(&T::readFrequency, &T::writeFrequency)},
      {0x004, "", kt::readsWrites(&T::readNonSecureAccess, &T::writeNonSecureAccess)},
      {0x008, "",
       kt::readsWrites(&T::presentFrames_,
                       [](T& t, uint32_t) {
                         t.printMessage(MessageLevel::Warning, "Attempt to write read-only register CNTTIDR");
                       })},
      {0xFE0, "", kt::constant(0xA0)}};
  for (const auto& [offset, word] : kIdentification) rows.push_back({offset, "", kt::constant(word)});
  for (uint32_t frame = 0; frame < kFrames; ++frame) {
    rows.push_back({0x040 + 4 * frame, "",
                    kt::readsWrites([frame](T& t) { return t.readAccess(frame); },
                                    [frame](T& t, uint32_t value) {
                                      if (frame < t.num_timers) t.frames_[frame].access = value & 0x3F;
                                    })});
    for (const View view : {View{frame, false}, View{frame, true}}) {
      const uint32_t base = kPage * pageOf(view);
      for (const FrameRegister& row : kFrameRegisters) {
        rows.push_back(
            {base + row.offset, "",
             kt::readsWrites([view, &row](T& t) { return t.readRegister(view, row); },
                             [view, &row](T& t, uint64_t value) { t.writeRegister(view, row, value); })});
      }
      for (const auto& [offset, word] : kIdentification) {
        rows.push_back({base + offset, "",
                        kt::readsWrites([word = word](T&) { return word; },
                                        [frame, offset = offset](T& t, uint32_t) {
                                          t.reportInvalid(frame, offset, false);
                                        })});
      }
    }
  }
  return rows;
}

uint64_t T::readRegister(View view, const FrameRegister& row) {
  if (!isShown(view, row.offset, true)) return 0;
  if (row.gate == Always || permits(view.frame, row.gate)) return row.read(*this, view.frame);
  if (row.offset == kTimerControl)
    diagnostics_.say(1, "CNTBase%u.cntpctl read blocked by cntacr%u\n", view.frame, view.frame);
  return 0;
}

void T::writeRegister(View view, const FrameRegister& row, uint64_t value) {
  if (!isShown(view, row.offset, false)) return;
  if (row.readOnlyName) {
    printMessage(MessageLevel::Warning, "CNTBase%u access(write) error: register 0x%x (%s) is read-only",
                 view.frame, row.offset, row.readOnlyName);
  } else if (!row.write) {
    reportInvalid(view.frame, row.offset, false);
  } else if (row.gate == Always || permits(view.frame, row.gate)) {
    row.write(*this, view.frame, value, banks_[pageOf(view)]->accessSize() == 8);
  } else if (row.offset == kTimerControl) {
    diagnostics_.say(1, "CNTBase%u.cntpctl write blocked by cntacr%u\n", view.frame, view.frame);
  }
}

/// Whether the frame's own access register grants the register to unprivileged software.
bool T::isShown(View view, uint32_t offset, bool isRead) const {
  if (!view.isRestricted) return true;
  const uint32_t granted = frames_[view.frame].restrictedAccess;
  offset &= 0xFF;
  if (offset < 0x08) return granted & kShowsPhysicalCount;
  if (offset < 0x10) return granted & kShowsVirtualCount;
  if (offset == 0x10) return isRead && granted & (kShowsPhysicalCount | kShowsVirtualCount);
  if (offset == 0x14) return false;
  if (offset >= 0x20 && offset < 0x30) return granted & kShowsPhysicalTimer;
  if (offset >= 0x30 && offset < 0x40) return granted & kShowsVirtualTimer;
  return true;
}

void T::reportInvalid(uint32_t frame, uint32_t offset, bool isRead) {
  if (isRead && diagnostics_.level < 1) return;
  printMessage(MessageLevel::Warning, "CNTBase%u access(%s) error: invalid address 0x%x", frame,
               isRead ? "read" : "write", offset);
}

tq::RegisterBank& T::makeBank(View view) {
  const uint32_t page = pageOf(view), frame = view.frame;
  const tq::RegisterHooks hooks{
      .before =
          [this, frame](const tq::RegisterRequest& access) {
            const auto offset = static_cast<uint32_t>(access.address);
            if (access.isRead) {
              diagnostics_.say(4, "CNTBase%u %u-byte read at offset 0x%x\n", frame, access.size, offset);
            } else {
              diagnostics_.say(4, "CNTBase%u %u-byte write of 0x%lx at offset 0x%x\n", frame, access.size,
                               access.data, offset);
            }
            const bool isClosed = !bypass_ctlbase && !(nonSecureAccess_ >> frame & 1);
            return isClosed && access.attributes.isNonSecure() ? tq::Tx_Result::OK : tq::Tx_Result::None;
          },
      .refused = [this](auto&) { diagnostics_.add(4, "==> generating Abort\n"); },
      .unknown =
          [this, view](const tq::RegisterRequest& access) {
            const uint32_t offset = access.address & ~3u;
            if (isShown(view, offset, access.isRead)) reportInvalid(view.frame, offset, access.isRead);
          }};
  banks_[page] = std::make_unique<tq::RegisterBank>(
      *this,
      tq::RegisterRules{
          .reads = {.sizes = 1 | 2 | 4 | 8}, .writes = {.sizes = 4 | 8}, .narrowReadsGetLowestBits = true},
      tq::Range{uint64_t{page} * kPage, uint64_t{page + 1} * kPage - 1}, hooks);
  return *banks_[page];
}

// ---- The control page

tq::RegisterBank& T::makeControlBank() {
  const tq::RegisterHooks hooks{
      .before =
          [this](const tq::RegisterRequest& access) {
            const auto offset = static_cast<uint32_t>(access.address);
            const char* const world = access.attributes.isNonSecure() ? "Non-Secure" : "Secure";
            if (access.isRead) {
              diagnostics_.say(4, "CNTCTLBase %u-byte %s read at offset 0x%x\n", access.size, world, offset);
            } else {
              diagnostics_.say(4, "CNTCTLBase %u-byte %s write of 0x%lx at offset 0x%x\n", access.size, world,
                               access.data, offset);
            }
            return tq::Tx_Result::None;
          },
      .refused = [this](auto& access) { diagnostics_.add(access.isRead ? 1 : 4, "==> generating Abort\n"); }};
  banks_[0] = std::make_unique<tq::RegisterBank>(
      *this,
      tq::RegisterRules{
          .reads = {.sizes = 1 | 2 | 4 | 8}, .writes = tq::kWords, .narrowReadsGetLowestBits = true},
      tq::Range{0, kPage - 1}, hooks);
  return *banks_[0];
}

void T::writeFrequency(uint32_t value) {
  if (!isNonSecure()) {
    frequency_ = value;
    return;
  }
  printMessage(MessageLevel::Warning, "attempt to write CNTFRQ from non-secure mode");
}

void T::writeNonSecureAccess(uint32_t value) {
  if (!isNonSecure()) {
    nonSecureAccess_ = (value & configurable_) | alwaysNonSecure_;
    return;
  }
  printMessage(MessageLevel::Warning, "attempt to write CNTNSAR from non-secure mode");
}

uint32_t T::readAccess(uint32_t frame) const {
  const bool isVisible = !isNonSecure() || nonSecureAccess_ >> frame & 1;
  return frame < num_timers && isVisible ? frames_[frame].access : 0;
}

// ---- Start and reset

void T::onInit() {
  if (!frame_security.empty() && frame_security.size() != num_timers) {
    printMessage(
        MessageLevel::Fatal,
        "frame_security parameter specified, but the value doesn't define N/S/X security for precisely %u frames",
        num_timers);
  } else if (const size_t place = frame_security.find_first_not_of("NSX"); place != frame_security.npos) {
    printMessage(MessageLevel::Fatal, "unexpected character '%c' in frame_security string %s",
                 frame_security[place], frame_security.c_str());
  }
}

void T::onReset(int) {
  frequency_ = 0;
  presentFrames_ = 0x11111111u >> 4 * (kFrames - num_timers);
  for (uint32_t frame = 0; frame < kFrames; ++frame) setInterrupt(frame, false);
  frames_.fill({});
  applyFrameSecurity();
}

void T::applyFrameSecurity() {
  configurable_ = alwaysNonSecure_ = 0;
  for (uint32_t frame = 0; frame < num_timers; ++frame) {
    const char security = frame < frame_security.size() ? frame_security[frame] : 'X';
    if (security == 'X') {
      configurable_ |= 1 << frame;
    } else if (security == 'N') {
      alwaysNonSecure_ |= 1 << frame;
    }
  }
  nonSecureAccess_ = alwaysNonSecure_;
}

// ---- The timers

void T::setInterrupt(uint32_t frame, bool on) {
  if (frames_[frame].interrupts == on) return;
  frames_[frame].interrupts = on;
  cntpsirq[frame].drive(on);
}

void T::setCompare(uint32_t frame, uint64_t value) {
  frames_[frame].compare = value;
  compareChanged(frame, value);
}

void T::compareChanged(uint32_t frame, uint64_t value) {
  Frame& f = frames_[frame];
  diagnostics_.say(1, "CNTBase%u: compare value updated to 0x%lx%s\n", frame, value,
                   f.interrupts ? ", IRQ cleared\n" : "");
  f.isSet = true;
  f.reached = false;
  setInterrupt(frame, false);
  cntvalueb.requestSignalUpdate(value);  // this may call back at once
}

void T::writeTimerControl(uint32_t frame, uint32_t value) {
  Frame& f = frames_[frame];
  f.enabled = value & 1;
  f.masked = value >> 1 & 1;
  diagnostics_.say(1, "CNTBase%u timer is %s, %s\n", frame, f.enabled ? "enabled" : "disabled",
                   f.masked ? "masked" : "unmasked");
  if (!f.isActive() && f.interrupts) {
    setInterrupt(frame, false);
    diagnostics_.say(1, "CNTBase%u IRQ cleared\n", frame);
  } else if (f.isActive() && !f.interrupts && f.reached) {
    setInterrupt(frame, true);
    diagnostics_.say(1, "CNTBase%u IRQ set: imask cleared and uncovered it\n", frame);
  }
  // The counter may have passed the compare value while the timer was off.
  if (f.enabled && f.isSet) cntvalueb.requestSignalUpdate(f.due());
}

void T::writeReloadControl(uint32_t frame, uint32_t value) {
  Frame& f = frames_[frame];
  if (!(value & kKeepsInterrupt) && f.reloads && f.interrupts) {
    setInterrupt(frame, false);
    diagnostics_.say(1, "CNTBase%u auto-increment mode IRQ cleared\n", frame);
  }
  f.reloads = value & kAutoIncrement;
  if (!f.reloads) return;
  // The time counts from here, even if software enables the timer last.
  f.nextCompare = cntvalueb.getCounterValue() + f.reload;
  compareChanged(frame, f.nextCompare);
}

void T::counterReached() {
  const uint64_t now = cntvalueb.getCounterValue();
  diagnostics_.say(2, "CounterInterface::signalUpdate: counter value 0x%lx\n", now);
  for (uint32_t frame = 0; frame < num_timers; ++frame) {
    Frame& f = frames_[frame];
    if (!f.enabled) continue;
    diagnostics_.add(3, "==> CNTBase%u compare value 0x%lx\n", frame, f.due());
    if (now < f.due()) cntvalueb.requestSignalUpdate(f.due());
    if (f.interrupts || now < f.due() || !cntpsirq[frame].setValue.isConnected()) continue;
    diagnostics_.say(1, "CNTBase%u timer firing\n", frame);
    f.reached = true;
    if (f.masked) {
      diagnostics_.say(4, "CNTBase%u interrupt not fired, because IMASK bit in CNTP_CTL is set\n", frame);
    } else {
      setInterrupt(frame, true);
      diagnostics_.say(4, "CNTBase%u interrupt fired\n", frame);
    }
  }
}

void T::counterEnabled(bool enabled) {
  diagnostics_.say(4, "CounterInterface::setEnabled(%d) has been invoked\n", enabled);
}

void T::counterMoved(uint64_t by) {
  for (Frame& f : frames_) {
    if (!f.isSet) continue;
    f.compare = cntvalueb.move(f.compare, by);
    f.nextCompare = cntvalueb.move(f.nextCompare, by);
  }
  counterReached();
}

void T::unexpectedEvent() { diagnostics_.say(2, "CounterInterface::eventUpdate called unexpectedly\n"); }
