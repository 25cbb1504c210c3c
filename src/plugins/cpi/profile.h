// How long the instructions of one type of processor take.
#pragma once

#include <array>
#include <iosfwd>
#include <string>

#include "plugins/cpi/class_database.h"
#include "plugins/cpi/class_tree.h"

namespace CPIPerClass {

class CorePerformanceProfile {
 public:
  explicit CorePerformanceProfile(std::string name) : name_(std::move(name)) {}
  /// A copy for another type of processor.
  CorePerformanceProfile(const CorePerformanceProfile& other, std::string name)
      : sets_(other.sets_), name_(std::move(name)) {}

  const std::string& name() const { return name_; }

  void SetDefaultCpi(double cpi, EnumInstructSet set);
  void InsertClass(EnumInstructSet set, const InstructionClass& added, double cpi);
  bool HasClass(EnumInstructSet set, const InstructionClass& wanted) const;
  /// Sorts the classes, for lookups and for listings.
  void ArrangeClasses();

  // Both report what is wrong.
  bool CheckClassSizes() const;
  /// Whether an opcode belongs to one class at most, not counting classes that contain this class.
  bool CheckOpcodeMapping(uint32_t opcode, EnumInstructSet set, const char* severity = "ERROR") const;

  /// The cycles of an instruction: those of the smallest class that it belongs to, or the default.
  double LookupCpi(uint32_t opcode, EnumInstructSet set) const;

  void PrintProfile(std::ostream& out) const;

 private:
  struct InstructSetProfile {
    NodeList classes;
    double defaultCpi = 1;
  };
  const InstructSetProfile& at(EnumInstructSet set) const { return sets_[static_cast<int>(set)]; }
  InstructSetProfile& at(EnumInstructSet set) { return sets_[static_cast<int>(set)]; }

  std::array<InstructSetProfile, kInstructSets> sets_;
  std::string name_;
};

}  // namespace CPIPerClass
