// The text of a debug view's last failure, until a debugger fetches it.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "components/view/records.h"

namespace kt {

/// Copies the text with its terminating zero, and cuts it if it doesn't fit.
inline eslapi::KUMOReturn_t replyText(std::string_view text, uint32_t room, char* response) {
  if (!response) return eslapi::KUMO_STATUS_IllegalArgument;
  if (room == 0) return eslapi::KUMO_STATUS_BufferSize;
  const size_t length = std::min<size_t>(text.size(), room - 1);
  std::copy_n(text.data(), length, response);
  response[length] = '\0';
  return length == text.size() ? eslapi::KUMO_STATUS_OK : eslapi::KUMO_STATUS_BufferSize;
}

class LastError {
 public:
  /// Keeps the text and returns the status.
  eslapi::KUMOReturn_t fail(eslapi::KUMOReturn_t status, const std::string& message) {
    text_ = "Error in KUMO: " + message;
    return status;
  }
  void keep(std::string text) { text_ = std::move(text); }

  /// The length includes the terminating zero. If the text was cut, it stays for a second try with more room.
  eslapi::KUMOReturn_t fetch(uint32_t room, uint32_t* length, char* text) {
    if (!length || !text) return eslapi::KUMO_STATUS_IllegalArgument;
    *length = uint32_t(std::min<size_t>(room, text_.size() + 1));
    if (replyText(text_, room, text) == eslapi::KUMO_STATUS_OK) text_.clear();
    return eslapi::KUMO_STATUS_OK;
  }

 private:
  std::string text_;
};

}  // namespace kt
