// What the lines of a file say about instructions: classes of opcodes, groups of classes, and their cycles.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "plugins/cpi/encoding.h"
#include "plugins/cpi/instruction_set.h"

namespace CPIPerClass {

/// Stands for every CPU type.
inline constexpr std::string_view kAnyCpuType = "*";

/// Where a definition holds.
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

/// Bits that make variants of classes, whose names get the suffix.
struct MixIn {
  std::string name;
  std::string suffix;
  Pattern pattern;
};

/// Cycles per instruction, of a class or a group; without a name, of what belongs to no class.
struct CpiDefinition {
  std::string name;
  Scope scope;
  double cpi;
};

struct CpuMapping {
  std::string instancePattern;
  std::string cpuType;
};

/// Each operation that adds something checks it against what is there already. A refusal is a
/// std::runtime_error that leaves everything as it was.
class CPIPerClassDatabase {
 public:
  void AddInstructionClass(InstructionClass instructionClass);
  void AddClassGroup(ClassGroup group);
  void AddMixIn(MixIn mixIn);
  void AddCpuType(std::string name) { cpuTypes_.push_back(std::move(name)); }
  void AddCpiDefinition(CpiDefinition definition);
  void AddCpuMapping(CpuMapping mapping);
  /// Adds what an included file says. What came before a refusal stays.
  void MergeDatabase(const CPIPerClassDatabase& other);

  /// Makes the variants that groups ask for. Their classes may also come from the including file.
  void ResolveMixes(const CPIPerClassDatabase* outer);
  /// Puts the cycles into the order in which they apply, where more special ones come later and win, and
  /// refuses those that don't say which of two applies.
  void FinaliseDatabase();

  /// The first one of that name that holds there, or null.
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
  std::vector<std::string> cpuTypes_;  // of the user
};

/// The groups that led to each other. One that contains itself is an error, and so are too many.
class GroupChain {
 public:
  void enter(const std::string& group);
  void leave() { names_.pop_back(); }

 private:
  std::vector<std::string> names_;
};

}  // namespace CPIPerClass
