// The syntax of a line in a CPI file: KEYWORD [NAME] ATTRIBUTE=VALUE...
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace CPIPerClass {

inline constexpr std::string_view kBlanks = "\t ";

/// The position of a line, for error messages.
struct Place {
  std::string file;
  unsigned number;

  std::string errorText(const std::string& message) const;
  std::string errorText(std::string_view line, const std::string& message) const;
};

/// How many attributes a directive has, and the errors for a wrong number and for unknown ones.
struct Usage {
  size_t fewest, most;
  const char* wrongNumber;
  const char* unknownAttribute;
};

/// The rest of a line, after its keyword. A function that doesn't find what it needs throws a
/// std::runtime_error that says what is missing, and where.
class Line {
 public:
  Line(const Place& place, std::string_view line, size_t keywordSize)
      : place_(place), line_(line), rest_(line.substr(keywordSize)) {}

  /// Reads the name after the keyword.
  std::string takeName(const char* missing, const char* wrongLetters);
  /// Reads the attributes in the rest of the line. finish() fails if one of them was never used.
  void takeAttributes(const Usage& usage);
  void finish() const;

  std::string text(const char* attribute) const;
  uint32_t number(const char* attribute) const;
  double cycles(const char* attribute) const;
  std::vector<std::string> list(const char* attribute) const;

  // These return nothing if the attribute is missing. `index` is for attributes that may be repeated.
  std::optional<std::string> textIfGiven(const char* attribute) const;
  std::optional<uint32_t> numberIfGiven(const char* attribute, size_t index = 0) const;
  std::vector<std::string> listIfGiven(const char* attribute) const;

  /// Fails unless the name only has letters, digits, '-' and '_'.
  void requireLetters(std::string_view name, const char* fault) const;
  [[noreturn]] void fail(const std::string& message) const;
  [[noreturn]] void failWithText(const std::string& message) const;
  const Place& place() const { return place_; }

 private:
  struct Attribute {
    std::string_view name;
    std::string_view value;       // with all items of a list
    mutable bool isRead = false;  // a valid value was read from it
  };

  void skipBlanks();
  bool parseAttributes();
  const Attribute* find(std::string_view name, size_t index = 0) const;

  const Place& place_;
  const std::string_view line_;
  std::string_view rest_;
  std::vector<Attribute> attributes_;
  const char* unknownAttribute_ = nullptr;
};

}  // namespace CPIPerClass
