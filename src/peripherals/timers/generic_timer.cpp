#include "peripherals/timers/generic_timer.h"

#include "bus/bus_slave.h"
#include "framework/text.h"

using T = MemoryMappedGenericTimer;

namespace {

// Bits of a frame's access register, as the control page sets them.
enum Access { PhysicalCount = 0, VirtualCount = 1, Frequency = 2, PhysicalTimer = 5 };

constexpr std::pair<uint32_t, uint32_t> kIdentification[] = {
    {0xFD0, 0x04}, {0xFE4, 0xB0}, {0xFE8, 0x0B}, {0xFF0, 0x0D}, {0xFF4, 0xF0}, {0xFF8, 0x05}, {0xFFC, 0xB1}};

kt::Register row(uint32_t offset, std::function<uint64_t(T&)> read,
                 std::function<void(T&, uint64_t)> write = {}, uint32_t bits = 32) {
  auto reader = [read](T& timer) { return read(timer); };
  auto writer = [write](T& timer, uint64_t value) { write(timer, value); };
  return {offset, "", write ? kt::readsWrites(reader, writer) : kt::reads(reader), "", {.bits = bits}};
}

}  // namespace

const kt::ComponentType& T::type() {
  static const kt::ComponentType type = [] {
    kt::ComponentType type{
        .name = "MemoryMappedGenericTimer",
        .description = "ZURN Generic Timer",
        .parameters =
            {{"num_timers", &T::num_timers, 1, {1, 8}, "Number of timer frames"},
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
                  kt::ownPort<tq::Bus>("tqbus_el0base_s", kFrames),
                  kt::ownPort<tq::Bus>("tqbus_base_s", kFrames),
                  {"cntpsirq", &T::cntpsirq},
                  kt::ownPort<kt::Signal>("timer_reset"),
                  {"cntvalueb", &T::cntvalueb}},
        .children = {{"busctlbase", tq::BusSlave::type(), {{"size", kPage}}}},
        .wires = {{"tqbus_ctlbase_s", "busctlbase.tqbus_s"}, {"timer_reset", &T::resetInput}},
        .unlistedRegisters = registers(),
        .make = kt::make<T>};
    for (uint32_t i = 0; i < 2 * kFrames; ++i) {
      type.children.push_back({"busbase" + std::to_string(i), tq::BusSlave::type(), {{"size", kPage}}});
    }
    type.wires.push_back({"tqbus_base_s[0..7]", "busbase{0..7}.tqbus_s"});
    type.wires.push_back({"tqbus_el0base_s[0..7]", "busbase{8..15}.tqbus_s"});
    return type;
  }();
  return type;
}

void T::onBuilt() {
  for (uint32_t i = 0; i < banks_.size(); ++i) {
    const uint32_t writes = i == 0 ? 4 : 4 | 8;
    banks_[i] = std::make_unique<tq::RegisterBank>(
        *this, tq::RegisterRules{.readSizes = 1 | 2 | 4 | 8, .writeSizes = writes},
        tq::Range{uint64_t{i} * kPage, uint64_t{i + 1} * kPage - 1});
    lookupPort(i == 0 ? "busctlbase.device" : "busbase" + std::to_string(i - 1) + ".device")
        ->connectTo(*banks_[i]);
  }
  cntvalueb.signalUpdate.addBinding([this] { counterReached(); });
  cntvalueb.setEnabled.addBinding([](bool) {});
}

std::vector<kt::Register> T::registers() {
  auto isNonSecure = [](T& t) { return t.isNonSecure(t.bank(Page::Control, 0)); };
  auto refuse = [](T& t, const char* name) {
    t.printMessage(kt::MessageLevel::Warning, "attempt to write %s from non-secure mode", name);
  };
  std::vector<kt::Register> rows{row(
                                     0x000, [=](T& t) { return isNonSecure(t) ? 0 : t.frequency_; },
                                     [=](T& t, uint64_t value) {
                                       if (isNonSecure(t)) return refuse(t, "CNTFRQ");
                                       t.frequency_ = static_cast<uint32_t>(value);
                                     }),
                                 row(
                                     0x004, [=](T& t) { return isNonSecure(t) ? 0 : t.nonSecureAccess_; },
                                     [=](T& t, uint64_t value) {
                                       if (isNonSecure(t)) return refuse(t, "CNTNSAR");
                                       t.writeNonSecureAccess(static_cast<uint32_t>(value));
                                     }),
                                 row(
                                     0x008, [](T& t) { return 0x11111111u >> 4 * (kFrames - t.num_timers); },
                                     [](T& t, uint64_t) {
                                       t.printMessage(kt::MessageLevel::Warning,
                                                      "Attempt to write read-only register CNTTIDR");
                                     }),
                                 row(0xFE0, [](T&) { return 0xA0; })};
  for (const auto& [offset, word] : kIdentification)
    rows.push_back(row(offset, [word = word](T&) { return word; }));
  for (uint32_t frame = 0; frame < kFrames; ++frame) {
    rows.push_back(row(
        0x040 + 4 * frame,
        [=](T& t) {
          const bool isShown = !isNonSecure(t) || t.nonSecureAccess_ >> frame & 1;
          return frame < t.num_timers && isShown ? t.frames_[frame].access : 0;
        },
        [=](T& t, uint64_t value) {
          if (frame < t.num_timers) t.frames_[frame].access = value & 0x3F;
        }));
    addFrameRegisters(rows, Page::Full, frame);
    addFrameRegisters(rows, Page::Restricted, frame);
  }
  return rows;
}

void T::addFrameRegisters(std::vector<kt::Register>& rows, Page page, uint32_t frame) {
  using Read = uint64_t (*)(T&, Frame&);
  using Write = void (*)(T&, uint32_t, uint64_t);
  constexpr int kAlways = -1;
  auto count = [](T& t, Frame&) -> uint64_t { return t.cntvalueb.getCounterValue(); };
  auto countHigh = [](T& t, Frame&) -> uint64_t { return t.cntvalueb.getCounterValue() >> 32; };
  const struct {
    uint32_t offset;
    int gate;  // the bit of the frame's access register that must be set
    Read read;
    Write write;
    uint32_t bits = 32;
  } registers[] = {
      {0x000, PhysicalCount, count, nullptr, 64},
      {0x004, PhysicalCount, countHigh, nullptr},
      {0x008, VirtualCount, count, nullptr, 64},
      {0x00C, VirtualCount, countHigh, nullptr},
      {0x010, Frequency, [](T& t, Frame&) -> uint64_t { return t.frequency_; }, nullptr},
      {0x014, kAlways, [](T&, Frame& f) -> uint64_t { return f.restrictedAccess; },
       [](T& t, uint32_t frame, uint64_t value) {
         if (t.cntel0acr_implemented >> frame & 1) t.frames_[frame].restrictedAccess = value & 0x303;
       }},
      {0x020, PhysicalTimer, [](T&, Frame& f) { return f.compare; },
       [](T& t, uint32_t frame, uint64_t value) {
         const bool isWhole = t.bank(Page::Full, frame).accessSize() == 8;
         const uint64_t high = t.frames_[frame].compare & ~uint64_t{0xFFFFFFFF};
         t.setCompare(frame, isWhole ? value : high | (value & 0xFFFFFFFF));
       },
       64},
      {0x024, PhysicalTimer, [](T&, Frame& f) { return f.compare >> 32; },
       [](T& t, uint32_t frame, uint64_t value) {
         t.setCompare(frame, (t.frames_[frame].compare & 0xFFFFFFFF) | value << 32);
       }},
      {0x028, PhysicalTimer,
       [](T& t, Frame& f) {
         const auto left = static_cast<int32_t>(f.compare - t.cntvalueb.getCounterValue());
         return static_cast<uint64_t>(int64_t{left});
       },
       [](T& t, uint32_t frame, uint64_t value) {
         t.setCompare(frame,
                      t.cntvalueb.getCounterValue() + static_cast<int64_t>(static_cast<int32_t>(value)));
       },
       64},
      {0x02C, PhysicalTimer,
       [](T&, Frame& f) -> uint64_t { return f.reached << 2 | f.masked << 1 | f.enabled; },
       [](T& t, uint32_t frame, uint64_t value) {
         t.writeTimerControl(frame, static_cast<uint32_t>(value));
       }},
      {0x040, PhysicalTimer, [](T&, Frame& f) { return f.nextCompare; }, nullptr, 64},
      {0x044, PhysicalTimer, [](T&, Frame& f) { return f.nextCompare >> 32; }, nullptr},
      {0x048, PhysicalTimer, [](T&, Frame& f) -> uint64_t { return f.reload; },
       [](T& t, uint32_t frame, uint64_t value) { t.frames_[frame].reload = static_cast<uint32_t>(value); }},
      {0x04C, kAlways, [](T&, Frame& f) -> uint64_t { return f.reloads; },
       [](T& t, uint32_t frame, uint64_t value) {
         if (t.permits(frame, PhysicalTimer)) t.writeReloadControl(frame, static_cast<uint32_t>(value));
       }},
      {0x050, kAlways, [](T&, Frame&) -> uint64_t { return 1; }, nullptr},
      {0xFE0, kAlways, [](T&, Frame&) -> uint64_t { return 0xA2; }, nullptr},
  };
  const uint32_t base = pageOffset(page, frame);
  for (const auto& r : registers) {
    auto isOpen = [=, offset = r.offset, gate = r.gate](T& t, bool isRead) {
      return t.isOpen(page, frame, offset, isRead) && (gate == kAlways || t.permits(frame, gate));
    };
    rows.push_back(row(
        base + r.offset, [=, read = r.read](T& t) { return isOpen(t, true) ? read(t, t.frames_[frame]) : 0; },
        [=, write = r.write](T& t, uint64_t value) {
          if (write && isOpen(t, false)) write(t, frame, value);
        },
        r.bits));
  }
  for (const auto& [offset, word] : kIdentification)
    rows.push_back(row(base + offset, [word = word](T&) { return word; }));
}

bool T::isOpen(Page page, uint32_t frame, uint32_t offset, bool isRead) {
  if (!bypass_ctlbase && !(nonSecureAccess_ >> frame & 1) && isNonSecure(bank(page, frame))) return false;
  if (page == Page::Full) return true;
  const uint32_t shown = frames_[frame].restrictedAccess;
  if (offset < 0x08) return shown & 1 << 0;
  if (offset < 0x10) return shown & 1 << 1;
  if (offset == 0x10) return isRead && shown & 3;
  if (offset == 0x14) return false;
  if (offset >= 0x20 && offset < 0x30) return shown & 1 << 9;
  return true;
}

void T::onInit() {
  if (!frame_security.empty() && frame_security.size() != num_timers) {
    printMessage(
        kt::MessageLevel::Fatal,
        "frame_security parameter specified, but the value doesn't define N/S/X security for precisely %u frames",
        num_timers);
  }
  if (const size_t place = frame_security.find_first_not_of("NSX"); place != frame_security.npos) {
    printMessage(kt::MessageLevel::Fatal, "unexpected character '%c' in frame_security string %s",
                 frame_security[place], frame_security.c_str());
  }
}

void T::onReset(int) {
  frequency_ = 0;
  for (uint32_t frame = 0; frame < kFrames; ++frame) setInterrupt(frame, false);
  frames_.fill({});
  secureFrames();
}

void T::secureFrames() {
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

void T::setInterrupt(uint32_t frame, bool on) {
  if (frames_[frame].interrupts == on) return;
  frames_[frame].interrupts = on;
  cntpsirq[frame].drive(on);
}

void T::setCompare(uint32_t frame, uint64_t value) {
  Frame& f = frames_[frame];
  (f.reloads ? f.nextCompare : f.compare) = value;
  f.isSet = true;
  f.reached = false;
  setInterrupt(frame, false);
  cntvalueb.requestSignalUpdate(value);  // which may call back at once
}

void T::writeTimerControl(uint32_t frame, uint32_t value) {
  Frame& f = frames_[frame];
  f.enabled = value & 1;
  f.masked = value >> 1 & 1;
  setInterrupt(frame, f.isActive() && (f.reached || f.interrupts));
  // The counter may have passed the compare value since it was written, when nobody listened.
  if (f.enabled && f.isSet) cntvalueb.requestSignalUpdate(f.due());
}

void T::writeReloadControl(uint32_t frame, uint32_t value) {
  Frame& f = frames_[frame];
  if (!(value & 2) && f.reloads) setInterrupt(frame, false);
  f.reloads = value & 1;
  if (f.reloads && f.enabled) setCompare(frame, cntvalueb.getCounterValue() + f.reload);
}

void T::counterReached() {
  const uint64_t now = cntvalueb.getCounterValue();
  for (uint32_t frame = 0; frame < num_timers; ++frame) {
    Frame& f = frames_[frame];
    if (!f.enabled || f.interrupts || now < f.due()) continue;
    f.reached = true;
    if (!f.masked) setInterrupt(frame, true);
  }
}
