#include "plugins/cpi/instruction_set.h"

#include <algorithm>
#include <iostream>
#include <iterator>
#include <stdexcept>

namespace CPIPerClass {
namespace {

constexpr EnumInstructSet kAll[] = {EnumInstructSet::Z32, EnumInstructSet::Z64, EnumInstructSet::Kelm,
                                    EnumInstructSet::KMEX};
constexpr const char* kNames[] = {"Z32", "Z64", "Kelm", "KMEX"};
static_assert(std::size(kAll) == kInstructSets && std::size(kNames) == kInstructSets);

bool isCompact(EnumInstructSet set) { return set == EnumInstructSet::Kelm || set == EnumInstructSet::KMEX; }

/// The first bits of 4-byte instructions in the compact sets.
constexpr uint32_t kPrefixBits = 0xF8000000, kLongPrefixes[] = {0xE8000000, 0xF0000000, 0xF8000000};

}  // namespace

std::span<const EnumInstructSet> instructSetsOf(EnumInstructSet set) {
  if (set == EnumInstructSet::Any) return kAll;
  return {std::ranges::find(kAll, set), 1};
}

const char* GetInstructSetName(EnumInstructSet set) {
  return set == EnumInstructSet::Any ? "*" : kNames[static_cast<int>(set)];
}

EnumInstructSet GetInstructSetFromName(std::string_view name) {
  if (name == "*") return EnumInstructSet::Any;
  if (name == "K32") return EnumInstructSet::Kelm;
  const auto found = std::ranges::find(kNames, name);
  if (found != std::end(kNames)) return kAll[found - kNames];
  throw std::runtime_error("Unknown Instruction Set : '" + std::string(name) + "'");
}

int GetInstructionSize(uint32_t opcode, EnumInstructSet set) {
  const auto found = std::ranges::find(kLongPrefixes, opcode & kPrefixBits);
  return isCompact(set) && found == std::end(kLongPrefixes) ? 2 : 4;
}

int GetInstructionSize(const Encoding& encoding, EnumInstructSet set) {
  const auto isShort = [](const Pattern& pattern) { return pattern.mask <= 0xFFFF; };
  if (!isCompact(set)) return 4;
  if (isShort(encoding.pattern) && std::ranges::all_of(encoding.prohibited, isShort)) return 2;

  const auto top = [](const Pattern& pattern) {
    return Pattern{pattern.mask & kPrefixBits, pattern.value & kPrefixBits};
  };
  const auto isPossible = [&](uint32_t prefix) {
    return top(encoding.pattern).matches(prefix) &&
           std::ranges::none_of(encoding.prohibited, [&](const ProhibitedPair& pair) {
             return top(pair).mask && top(pair).matches(prefix);
           });
  };
  if (std::ranges::any_of(kLongPrefixes, isPossible)) return 4;
  std::cerr
      << "CPIPerClass:Utils::GetInstructionSize() mis-identified a instruction as being a 32-bit instruction"
      << std::endl;
  return 2;
}

}  // namespace CPIPerClass
