#include "host/network/stack.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>

#include "foundations/text.h"

namespace UserNetProxy {

constexpr double kClockRate = 1000;  // in Hz: all times are in milliseconds

Stack::Stack(kt::SocketLoop& loop, kt::v1_scheduler::SchedulerInterfaceForComponents& scheduler,
             Subnet subnet, NameSettings names, std::string_view tcpOptions, uint32_t offload,
             std::function<void(Bytes)> sendToTarget)
    : loop(loop),
      offload(offload),
      sendToTarget(std::move(sendToTarget)),
      ipv4(*this, subnet, std::move(names.servers)),
      tcp(*this, TCPOptions::parse(tcpOptions, offload)),
      dhcp(*this, std::move(names.searchList)),
      scheduler_(scheduler),
      start_(kt::timeOfCaller(scheduler)) {
  if (const char* labels = std::getenv("QUARNEL_USERNET_DUMP")) {
    for (const std::string_view label : kt::split(labels, ',')) shown_.emplace_back(label);
  }
}

void Stack::pause() {
  tcp.flush();
  isPaused_ = true;
}

uint64_t Stack::now() const {
  return kt::ticksToCycles(kt::timeOfCaller(scheduler_) - start_, kClockRate, scheduler_);
}

std::unique_ptr<kt::v1_scheduler::Timer> Stack::createTimer(kt::SocketLoop::Task expired) {
  return scheduler_.createTimer("network", [this, expired = std::move(expired)] {
    loop.serve(expired);
    return 0;
  });
}

void Stack::setTimer(kt::v1_scheduler::Timer& timer, uint64_t time) const {
  timer.set(kt::cyclesToTicks(time - std::min(time, now()), kClockRate, scheduler_));
}

void Stack::dump(std::string_view label, Bytes packet) const {
  if (std::ranges::find(shown_, label) == shown_.end()) return;
  std::string text = kt::formatText("#%llu %.*s:\n", static_cast<unsigned long long>(now()),
                                    static_cast<int>(label.size()), label.data());
  for (size_t line = 0; line < packet.size(); line += 16) {
    text += kt::formatText("%06zx  ", line);
    std::string characters;
    for (size_t i = line; i < line + 16; ++i) {
      text += i < packet.size() ? kt::formatText(" %02x", packet[i]) : "   ";
      if (i < packet.size()) characters += std::isprint(packet[i]) ? static_cast<char>(packet[i]) : '.';
    }
    text += " | " + characters + " |\n";
  }
  std::fputs(text.c_str(), stdout);
}

}  // namespace UserNetProxy
