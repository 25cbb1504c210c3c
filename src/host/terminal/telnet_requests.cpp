#include "host/terminal/telnet_requests.h"

#include <cstdint>
#include <utility>

void TelnetRequests::takeAnswers(std::string& input) {
  constexpr char kIac = '\xFF';                  // starts every telnet command
  constexpr uint8_t kWill = 0xFB, kDont = 0xFE;  // the first and last command with an option
  size_t place = typed_;
  while (place < input.size()) {
    const bool isCommand = input[place] == kIac;
    if (isCommand && place + 3 > input.size()) break;  // the rest of it may still arrive
    const auto command = static_cast<uint8_t>(isCommand ? input[place + 1] : 0);
    if (command < kWill || command > kDont) {
      input[typed_++] = input[place++];
      continue;
    }
    for (size_t i = 0; i < kRequests.size(); ++i) {
      if (kRequests[i].back() == input[place + 2] && !std::exchange(answered_[i], true)) break;
    }
    place += 3;
  }
  input.erase(typed_, place - typed_);  // once: a hostile client may send millions of commands
}
