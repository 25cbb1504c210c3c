#include "host/network/stack.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>

#include "foundations/text.h"

namespace UserNetProxy {

Stack::Stack(kt::SocketLoop& loop, Subnet subnet, NameSettings names, std::string_view tcpOptions,
             uint32_t offload, std::function<void(Bytes)> sendToTarget)
    : loop(loop),
      offload(offload),
      sendToTarget(std::move(sendToTarget)),
      ipv4(*this, subnet, std::move(names.servers)),
      tcp(*this, TCPOptions::parse(tcpOptions, offload)),
      dhcp(*this, std::move(names.searchList)) {
  if (const char* labels = std::getenv("QUARNEL_USERNET_DUMP")) {
    for (const std::string_view label : kt::split(labels, ',')) shown_.emplace_back(label);
  }
}

void Stack::pause() {
  tcp.flush();
  if (!pausedAt_) pausedAt_ = Clock::now();
}

void Stack::resume() {
  if (pausedAt_) start_ += Clock::now() - *pausedAt_;
  pausedAt_.reset();
}

uint64_t Stack::now() const {
  const auto time = pausedAt_.value_or(Clock::now()) - start_;
  return std::chrono::duration_cast<std::chrono::milliseconds>(time).count();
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
