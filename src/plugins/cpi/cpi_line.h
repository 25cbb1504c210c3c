// The syntax of a line that says something about instructions: KEYWORD [NAME] ATTRIBUTE=VALUE...
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace CPIPerClass {

inline constexpr std::string_view kBlanks = "\t ";

/// Where a line stands, as errors tell it.
struct Place {
  std::string file;
  unsigned number;

  std::string tell(const std::string& message) const;
  std::string tell(std::string_view line, const std::string& message) const;
};

/// How many attributes a directive has, and what is said about others.
struct Usage {
  size_t fewest, most;
  const char* wrongNumber;
  const char* unknownAttribute;
};

/// What follows a keyword. Each function that doesn't find what it wants throws a std::runtime_error which
/// says so, and where.
class Line {
 public:
  Line(const Place& place, std::string_view line, size_t keywordSize)
      : place_(place), line_(line), rest_(line.substr(keywordSize)) {}

  /// The name that comes first.
  std::string takeName(const char* missing, const char* wrongLetters);
  /// All that is left. Everything has to be read before `finish`.
  void takeAttributes(const Usage& usage);
  void finish() const;

  std::string text(const char* attribute) const;
  uint32_t number(const char* attribute) const;
  double cycles(const char* attribute) const;
  std::vector<std::string> list(const char* attribute) const;

  // Nothing when it is missing. One that may come several times has an index.
  std::optional<std::string> textIfGiven(const char* attribute) const;
  std::optional<uint32_t> numberIfGiven(const char* attribute, size_t index = 0) const;
  std::vector<std::string> listIfGiven(const char* attribute) const;

  /// Letters of the alphabet, digits, '-' and '_'.
  void requireLetters(std::string_view name, const char* fault) const;
  [[noreturn]] void fail(const std::string& message) const;
  [[noreturn]] void failWithText(const std::string& message) const;
  const Place& place() const { return place_; }

 private:
  struct Attribute {
    std::string_view name;
    std::string_view value;       // with all items of a list
    mutable bool isRead = false;  // and was what it should be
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
