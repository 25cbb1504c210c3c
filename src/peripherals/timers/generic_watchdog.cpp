#include "peripherals/timers/generic_watchdog.h"

#include "bus/bus_slave.h"

const kt::ComponentType& MemoryMappedGenericWatchdog::type() {
  using T = MemoryMappedGenericWatchdog;
  static const kt::ComponentType type{
      .name = "MemoryMappedGenericWatchdog",
      .description = "ZURN Generic Watchdog",
      .parameters = {{"NONSECURE", &T::NONSECURE, false, "Non-Secure"},
                     {"product_id", &T::product_id, kt::Hex{0}, "Product Identifier"}},
      .ports = {kt::ownPort<tq::Bus>("ctl_tqbus_s"),
                kt::ownPort<tq::Bus>("ref_tqbus_s"),
                {"WS0", &T::WS0},
                {"WS1", &T::WS1},
                kt::ownPort<kt::Signal>("reset_in"),
                {"cntvalueb", &T::cntvalueb}},
      .children = {{"busctlbase", tq::BusSlave::type(), {{"size", 4096}}},
                   {"busrefbase", tq::BusSlave::type(), {{"size", 4096}}}},
      .wires = {{"ctl_tqbus_s", "busctlbase.tqbus_s"},
                {"busctlbase.device", &T::control_},
                {"ref_tqbus_s", "busrefbase.tqbus_s"},
                {"busrefbase.device", &T::refresh_},
                {"reset_in", &T::resetInput}},
      .unlistedRegisters = registers(),
      .make = kt::make<T>};
  return type;
}

std::vector<kt::Register> MemoryMappedGenericWatchdog::registers() {
  using T = MemoryMappedGenericWatchdog;
  std::vector<kt::Register> rows;
  auto add = [&rows](uint32_t offset, auto read, auto write, uint32_t bits = 32) {
    tq::RegisterBank T::*frame = offset < kRefreshFrame ? &T::control_ : &T::refresh_;
    rows.push_back(
        {offset,
         "",
         kt::readsWrites([frame, read](T& self) { return self.isHidden(self.*frame) ? 0 : read(self); },
                         [frame, write](T& self, uint64_t value) {
                           if (!self.isHidden(self.*frame)) write(self, value);
                         }),
         "",
         {.bits = bits}});
  };
  auto ignore = [](T&, uint64_t) {};
  add(
      0x000, [](T& t) { return t.status_; },
      [](T& t, uint64_t value) { t.writeControl(static_cast<uint32_t>(value)); });
  add(
      0x008, [](T& t) { return t.offset_; },
      [](T& t, uint64_t value) { t.writeOffset(static_cast<uint32_t>(value)); });
  add(
      0x010, [](T& t) { return t.compare_ & 0xFFFFFFFF; },
      [](T& t, uint64_t value) { t.writeCompare(value); });
  add(
      0x014, [](T& t) { return t.compare_ >> 32; },
      [](T& t, uint64_t value) { t.writeCompareHigh(static_cast<uint32_t>(value)); });
  add(
      kRefreshFrame, [](T&) { return 0; }, [](T& t, uint64_t) { t.refresh(); });
  for (uint32_t frame : {0u, kRefreshFrame}) {
    add(
        frame + 0xFCC, [](T& t) { return static_cast<uint32_t>(t.product_id << 24) | 0x43B; }, ignore);
    const std::pair<uint32_t, uint32_t> identification[] = {{0xFD0, 0x04}, {0xFE0, frame ? 0xB0 : 0xB1},
                                                            {0xFE4, 0xB0}, {0xFE8, 0x2B},
                                                            {0xFF0, 0x0D}, {0xFF4, 0xF0},
                                                            {0xFF8, 0x05}, {0xFFC, 0xB1}};
    for (const auto& [offset, word] : identification)
      add(
          frame + offset, [word = word](T&) { return word; }, ignore);
  }
  return rows;
}

void MemoryMappedGenericWatchdog::onBuilt() {
  cntvalueb.signalUpdate.addBinding([this] { timeout(); });
  cntvalueb.setEnabled.addBinding([](bool) {});
}

void MemoryMappedGenericWatchdog::onReset(int) {
  status_ = offset_ = 0;
  compare_ = 0;
  lower();
}

void MemoryMappedGenericWatchdog::writeControl(uint32_t value) {
  status_ = value;
  if (status_ & Enabled) {
    refresh();
  } else {
    lower();
  }
}

void MemoryMappedGenericWatchdog::writeOffset(uint32_t value) {
  offset_ = value;
  refresh();
}

void MemoryMappedGenericWatchdog::writeCompare(uint64_t value) {
  const bool isWhole = control_.accessSize() == 8;
  compare_ = isWhole ? value : (compare_ & ~uint64_t{0xFFFFFFFF}) | (value & 0xFFFFFFFF);
  if (status_ & Enabled) cntvalueb.requestSignalUpdate(compare_);
}

void MemoryMappedGenericWatchdog::writeCompareHigh(uint32_t value) {
  compare_ = (compare_ & 0xFFFFFFFF) | uint64_t{value} << 32;
  if (status_ & Enabled) cntvalueb.requestSignalUpdate(compare_);
}

void MemoryMappedGenericWatchdog::lower() {
  status_ &= ~(Warned | Expired);
  WS0.drive(false);
  WS1.drive(false);
}

void MemoryMappedGenericWatchdog::refresh() {
  lower();
  compare_ = cntvalueb.getCounterValue() + offset_;
  cntvalueb.requestSignalUpdate(compare_);  // which may call back at once
}

void MemoryMappedGenericWatchdog::timeout() {
  if (!(status_ & Enabled) || cntvalueb.getCounterValue() < compare_) return;
  if (status_ & Warned) {
    status_ |= Expired;
    WS1.drive(true);
    return;
  }
  status_ |= Warned;
  compare_ = cntvalueb.getCounterValue() + offset_;
  WS0.drive(true);
  cntvalueb.requestSignalUpdate(compare_);
}
