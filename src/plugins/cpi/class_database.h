// The contents of a CPI file: classes of instructions, groups of classes, and their cycles.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "plugins/cpi/encoding.h"
#include "plugins/cpi/instruction_set.h"

namespace CPIPerClass {

/// Stands for every CPU type.
inline constexpr std::string_view kAnyCpuType = "*";

/// The instruction set and CPU type that a definition applies to.
struct Scope {
  EnumInstructSet set = EnumInstructSet::Any;
  std::string cpuType{kAnyCpuType};

  bool hasAnySet() const { return set == EnumInstructSet::Any; }
  bool hasAnyCpuType() const { return cpuType == kAnyCpuType; }
  bool overlaps(const Scope& other) const {
    return (set == other.set || hasAnySet() || other.hasAnySet()) &&
           (cpuType == other.cpuType || hasAnyCpuType() || other.hasAnyCpuType());
  }
  bool operator==(const Scope&) const = default;
};

struct InstructionClass {
  std::string name;
  Scope scope;
  Encoding encoding;
  int size = 4;  // of each instruction in bytes
};

struct ClassGroup {
  std::string name;
  Scope scope;
  std::vector<std::string> members;  // classes and other groups
  std::vector<std::string> mixIns = {};
};

/// Additional bits, which make variants of classes. The variants' names get the suffix.
struct MixIn {
  std::string name;
  std::string suffix;
  Pattern pattern;
};

/// The cycles per instruction of a class or a group. Without a name, it is for instructions without a class.
struct CpiDefinition {
  std::string name;
  Scope scope;
  double cpi;
};

struct CpuMapping {
  std::string instancePattern;
  std::string cpuType;
};

/// Every operation that adds something checks it against the existing entries. If it doesn't fit, it throws a
/// std::runtime_error and changes nothing.
class CPIPerClassDatabase {
 public:
  void AddInstructionClass(InstructionClass instructionClass);
  void AddClassGroup(ClassGroup group);
  void AddMixIn(MixIn mixIn);
  void AddCpuType(std::string name) { cpuTypes_.push_back(std::move(name)); }
  void AddCpiDefinition(CpiDefinition definition);
  void AddCpuMapping(CpuMapping mapping);
  /// Adds the contents of an included file. If this throws, the entries before the error stay.
  void MergeDatabase(const CPIPerClassDatabase& other);

  /// Creates the variants that groups ask for. `outer` is the including file, which may define their classes.
  void ResolveMixes(const CPIPerClassDatabase* outer);
  /// Sorts the definitions of cycles, so that more specific ones come later and win. Throws if it is unclear
  /// which of two definitions applies.
  void FinaliseDatabase();

  /// Both return the first entry of this name that applies to the scope, or null.
  const InstructionClass* FindInstructionClass(std::string_view name, const Scope& scope) const;
  const ClassGroup* FindClassGroup(std::string_view name, const Scope& scope) const;

  const std::vector<InstructionClass>& classes() const { return classes_; }
  const std::vector<CpiDefinition>& defaults() const { return defaults_; }
  const std::vector<CpiDefinition>& definitions() const { return definitions_; }
  const std::vector<CpuMapping>& cpuMappings() const { return cpuMappings_; }

 private:
  class Mixer;

  void requireCpuType(const std::string& cpuType) const;
  bool isNameFree(const std::string& name, const Scope& scope) const;

  std::vector<CpiDefinition> defaults_;
  std::vector<CpiDefinition> definitions_;
  std::vector<InstructionClass> classes_;
  std::vector<ClassGroup> groups_;
  std::vector<MixIn> mixIns_;
  std::vector<CpuMapping> cpuMappings_;
  std::vector<std::string> cpuTypes_;  // defined by the user
};

/// A chain of groups, in which each contains the next one. enter() throws if a group contains itself, or if
/// the chain gets too long.
class GroupChain {
 public:
  void enter(const std::string& group);
  void leave() { names_.pop_back(); }

 private:
  std::vector<std::string> names_;
};

}  // namespace CPIPerClass
