#include "host/terminal/telnet_requests.h"

#include <algorithm>
#include <cstdint>
#include <utility>

void TelnetRequests::takeAnswers(std::string& input) {
  constexpr char kIac = '\xFF';                  // starts every telnet command
  constexpr uint8_t kWill = 0xFB, kDont = 0xFE;  // the first and last command with an option
  while ((typed_ = std::min(input.find(kIac, typed_), input.size())) + 3 <= input.size()) {
    const auto command = static_cast<uint8_t>(input[typed_ + 1]);
    if (command < kWill || command > kDont) {
      ++typed_;
      continue;
    }
    for (size_t i = 0; i < kRequests.size(); ++i) {
      if (kRequests[i].back() == input[typed_ + 2] && !std::exchange(answered_[i], true)) break;
    }
    input.erase(typed_, 3);
  }
}
