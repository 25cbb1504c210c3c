// The requests to a telnet client, sent one by one: to send single 8-bit characters, without local echo.
#pragma once

#include <array>
#include <cstddef>
#include <string>
#include <string_view>

class TelnetRequests {
 public:
  bool areOver() const { return current_ == kRequests.size(); }
  std::string_view current() const { return kRequests[current_]; }
  bool isAnswered() const { return answered_[current_]; }
  void next() { ++current_; }

  /// Removes the telnet commands from what the user types, and notes what they answer. Some clients announce
  /// their settings without being asked, and then don't answer requests.
  void takeAnswers(std::string& input);

 private:
  static constexpr std::array<std::string_view, 5> kRequests{{
      {"\xFF\xFD\x03", 3},  // DO SUPPRESS-GO-AHEAD
      {"\xFF\xFB\x03", 3},  // WILL SUPPRESS-GO-AHEAD
      {"\xFF\xFD\x00", 3},  // DO BINARY
      {"\xFF\xFB\x00", 3},  // WILL BINARY
      {"\xFF\xFB\x01", 3},  // WILL ECHO
  }};

  size_t current_ = 0;
  std::array<bool, kRequests.size()> answered_{};
  size_t typed_ = 0;  // bytes at the start of the input without commands
};
