#include "peripherals/timers/generic_watchdog.h"

#include <bit>

#include "bus/bus_slave.h"
#include "foundations/text.h"

using T = MemoryMappedGenericWatchdog;
using kt::MessageLevel;

const kt::ComponentType& T::type() {
  static const kt::ComponentType type{
      .name = "MemoryMappedGenericWatchdog",
      .description = "ZURN Generic Watchdog",
      .parameters = {{"NONSECURE", &T::NONSECURE, false, "Non-Secure"},
                     {"product_id", &T::product_id, kt::Hex{0}, "Product Identifier"},
                     {"diagnostics", &T::diagnostics, 0, {0, 4}, "Diagnostics"}},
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
                {"reset_in", &T::resetInput},
                {"cntvalueb.signalUpdate", &T::counterReached},
                {"cntvalueb.setEnabled", &T::counterEnabled},
                {"cntvalueb.eventUpdate", &T::unexpectedEvent},
                {"cntvalueb.countMoved", &T::counterMoved}},
      .unlistedRegisters = registers(),
      .make = kt::make<T>};
  return type;
}

std::vector<kt::Register> T::registers() {
  std::vector<kt::Register> rows{
      {0x000, "", kt::readsWrites(&T::status_, &T::writeControl)},
      {0x008, "", kt::readsWrites(&T::offset_, &T::writeOffset)},
      {0x010, "", kt::readsWrites([](T& t) { return static_cast<uint32_t>(t.compare_); }, &T::writeCompare)},
      {0x014, "", kt::readsWrites([](T& t) { return t.compare_ >> 32; }, &T::writeCompareHigh)},
      {kRefreshFrame, "", kt::writes([](T& t, uint32_t) { t.refresh(); })}};
  for (const bool isRefreshFrame : {false, true}) {
    auto add = [&](uint32_t offset, auto read) {
      rows.push_back(
          {(isRefreshFrame ? kRefreshFrame : 0) + offset, "", kt::readsWrites(read, [=](T& t, uint32_t) {
             if (isRefreshFrame) t.reportInvalid(true, false, offset);
           })});
    };
    add(0xFCC, [](T& t) { return uint32_t{t.product_id} << 24 | 0x43B; });
    const std::pair<uint32_t, uint32_t> identification[] = {
        {0xFD0, 0x04}, {0xFE0, isRefreshFrame ? 0xB0 : 0xB1},
        {0xFE4, 0xB0}, {0xFE8, 0x2B},
        {0xFEC, 0x00}, {0xFF0, 0x0D},
        {0xFF4, 0xF0}, {0xFF8, 0x05},
        {0xFFC, 0xB1}};
    for (const auto& [offset, word] : identification) add(offset, [word = word](T&) { return word; });
  }
  return rows;
}

tq::RegisterHooks T::hooks(bool isRefreshFrame) {
  return {.before =
              [=, this](const tq::RegisterRequest& access) {
                if (diagnostics) {
                  std::string text = kt::formatText(
                      "%s Frame %s at offset 0x%lx, width=%d", isRefreshFrame ? "Refresh" : "Control",
                      access.isRead ? "read" : "write", access.address, std::countr_zero(access.size));
                  if (!access.isRead) text += kt::formatText(", data=0x%lx", access.data);
                  printMessage(MessageLevel::Warning, "%s", text.c_str());
                }
                const bool isHidden = isSecureOnly_ && access.attributes.isNonSecure();
                return isHidden ? tq::Tx_Result::OK : tq::Tx_Result::None;
              },
          .refused =
              [this](auto&) {
                if (diagnostics) sendMessage("==> generating Abort", MessageLevel::Warning);
              },
          .unknown =
              [=, this](const tq::RegisterRequest& access) {
                const auto offset = static_cast<uint32_t>(access.address);
                if (isRefreshFrame) {
                  reportInvalid(true, access.isRead, offset);
                } else if (access.isRead) {
                  reportInvalid(false, true, offset & ~3u);
                }
              }};
}

void T::reportInvalid(bool isRefreshFrame, bool isRead, uint32_t offset) {
  printMessage(MessageLevel::Warning,
               isRead ? "%s Frame access(read) error: Invalid address 0x%x"
                      : "%s Frame access(write) error: invalid address 0x%x",
               isRefreshFrame ? "Refresh" : "Control", offset);
}

void T::onInit() {
  isSecureOnly_ = !NONSECURE;
  if (!diagnostics) return;
  printMessage(MessageLevel::Info, "device is configured %s", isSecureOnly_ ? "Secure" : "Non-Secure");
}

void T::onReset(int) {
  status_ = offset_ = 0;
  compare_ = 0;
  clearSignals();
}

void T::writeControl(uint32_t value) {
  status_ = value;
  if (status_ & Enabled) {
    refresh();
  } else {
    clearSignals();
  }
}

void T::writeOffset(uint32_t value) {
  offset_ = value;
  refresh();
}

void T::writeCompare(uint64_t value) {
  const bool isWhole = control_.accessSize() == 8;
  compare_ = isWhole ? value : (compare_ & ~uint64_t{0xFFFFFFFF}) | (value & 0xFFFFFFFF);
  if (status_ & Enabled) cntvalueb.requestSignalUpdate(compare_);
}

void T::writeCompareHigh(uint32_t value) {
  compare_ = (compare_ & 0xFFFFFFFF) | uint64_t{value} << 32;
  if (status_ & Enabled) cntvalueb.requestSignalUpdate(compare_);
}

void T::clearSignals() {
  status_ &= ~(Warned | Expired);
  WS0.drive(false);
  WS1.drive(false);
}

void T::refresh() {
  clearSignals();
  compare_ = cntvalueb.getCounterValue() + offset_;
  cntvalueb.requestSignalUpdate(compare_);
}

void T::checkCompare() {
  if (!(status_ & Enabled)) return;
  if (cntvalueb.getCounterValue() < compare_) return cntvalueb.requestSignalUpdate(compare_);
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

void T::counterReached() {
  if (diagnostics) {
    printMessage(MessageLevel::Warning, "CounterInterface::signalUpdate() invoked: watchdog is %s",
                 enabledText());
  }
  checkCompare();
}

void T::counterEnabled(bool enabled) {
  if (!diagnostics) return;
  printMessage(MessageLevel::Warning, "CounterInterface::setEnabled(%d) has been invoked", enabled);
}

void T::counterMoved(uint64_t by) {
  if (!(status_ & Enabled)) return;
  compare_ = cntvalueb.move(compare_, by);
  checkCompare();
}

void T::unexpectedEvent() {
  if (!diagnostics) return;
  printMessage(MessageLevel::Warning, "CounterInterface::eventUpdate() unexpectedly invoked: watchdog is %s",
               enabledText());
}
