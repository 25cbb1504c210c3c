#include "plugins/cpi/class_database.h"

#include <algorithm>
#include <iostream>
#include <iterator>
#include <stdexcept>
#include <utility>

#include "foundations/text.h"

namespace CPIPerClass {
namespace {

constexpr std::string_view kCpuTypes[] = {
    "ZURN_Pexim-K1",  "ZURN_Pexim-K2",  "ZURN_Pexim-K3",  "ZURN_Pexim-K4",  "ZURN_Pexim-K5",
    "ZURN_Pexim-K6",  "ZURN_Pexim-K7",  "ZURN_Pexim-K8",  "ZURN_Pexim-K9",  "ZURN_Pexim-K10",
    "ZURN_Pexim-K11", "ZURN_Pexim-K12", "ZURN_Pexim-K13", "ZURN_Pexim-K14", "ZURN_Pexim-K15",
    "ZURN_Pexim-K16", "ZURN_Pexim-K17", "ZURN_Pexim-K18", "ZURN_Pexim-K19", "ZURN_Pexim-K20"};

[[noreturn]] void refuse(const std::string& reason) { throw std::runtime_error(reason); }

void requireValid(const Pattern& pattern) {
  if (!pattern.isValid()) refuse("ERROR: The Value isn't masked by the Mask");
}

template <class T>
const T* find(const std::vector<T>& all, std::string_view name, const Scope& scope) {
  const auto found =
      std::ranges::find_if(all, [&](const T& one) { return one.name == name && one.scope.overlaps(scope); });
  return found == all.end() ? nullptr : &*found;
}

template <class T>
void append(std::vector<T>& all, const std::vector<T>& more) {
  all.insert(all.end(), more.begin(), more.end());
}

/// Reports conflicts between a definition for a CPU type with any instruction set and one for an instruction
/// set with any CPU type, unless another definition covers exactly this combination.
bool hasConflicts(const std::vector<CpiDefinition>& all) {
  bool has = false;
  for (const CpiDefinition& forType : all) {
    if (!forType.scope.hasAnySet() || forType.scope.hasAnyCpuType()) continue;
    for (const CpiDefinition& forSet : all) {
      if (forSet.scope.hasAnySet() || !forSet.scope.hasAnyCpuType() || forSet.name != forType.name) continue;
      const Scope both{forSet.scope.set, forType.scope.cpuType};
      if (std::ranges::any_of(all,
                              [&](const auto& one) { return one.name == forType.name && one.scope == both; }))
        continue;
      const std::string cpuType =
          "that could apply for CPU \"" + both.cpuType + "\" with the instruction set as ";
      const std::string set = GetInstructSetName(both.set);
      std::cerr << (forType.name.empty() ? "ERROR: Two defaults for CPI " + cpuType + set
                                         : "ERROR: Two CPI values for Class \"" + forType.name + "\" " +
                                               cpuType + "\"" + set + "\"")
                << std::endl;
      has = true;
    }
  }
  return has;
}

}  // namespace

void CPIPerClassDatabase::requireCpuType(const std::string& cpuType) const {
  if (cpuType == kAnyCpuType || std::ranges::find(kCpuTypes, cpuType) != std::end(kCpuTypes) ||
      std::ranges::find(cpuTypes_, cpuType) != cpuTypes_.end())
    return;
  refuse("Unknown Cpu Type: '" + cpuType + "' (Any user defined CPU Types must be defined before use)");
}

bool CPIPerClassDatabase::isNameFree(const std::string& name, const Scope& scope) const {
  return !FindInstructionClass(name, scope) && !FindClassGroup(name, scope) &&
         std::ranges::find(mixIns_, name, &MixIn::name) == mixIns_.end();
}

void CPIPerClassDatabase::AddInstructionClass(InstructionClass added) {
  const auto& [name, scope, encoding, size] = added;
  requireCpuType(scope.cpuType);
  requireValid(encoding.pattern);
  for (const ProhibitedPair& pair : encoding.prohibited) {
    if (!pair.isValid()) refuse("ERROR: The prohibited value isn't masked by the prohibited mask");
    if (pair.mask & encoding.pattern.mask)
      refuse("ERROR: The Value Mask and Prohibited Mask have bits in common.");
  }
  if (!isNameFree(name, scope))
    refuse("ERROR: The same name \"" + name + "\" is used within the same instruction set and CPU type.");
  for (const InstructionClass& other : classes_) {
    if (other.scope.overlaps(scope) && other.encoding.isSame(encoding))
      refuse("Error: Instruction class \"" + name + "\" has the same encoding as \"" + other.name +
             "\" for the same instruction set and cpu type.");
  }
  classes_.push_back(std::move(added));
}

void CPIPerClassDatabase::AddClassGroup(ClassGroup group) {
  requireCpuType(group.scope.cpuType);
  if (!isNameFree(group.name, group.scope))
    refuse("ERROR: The same name \"" + group.name +
           "\" is used within the same instruction set and CPU type.");
  groups_.push_back(std::move(group));
}

void CPIPerClassDatabase::AddMixIn(MixIn mixIn) {
  if (!isNameFree(mixIn.name, {}))
    refuse("ERROR: The same name \"" + mixIn.name + "\" is used for a Mix-In as already exists.");
  requireValid(mixIn.pattern);
  mixIns_.push_back(std::move(mixIn));
}

void CPIPerClassDatabase::AddCpiDefinition(CpiDefinition definition) {
  requireCpuType(definition.scope.cpuType);
  (definition.name.empty() ? defaults_ : definitions_).push_back(std::move(definition));
}

void CPIPerClassDatabase::AddCpuMapping(CpuMapping mapping) {
  requireCpuType(mapping.cpuType);
  if (mapping.cpuType == kAnyCpuType) refuse("ERROR: Nonsense to MapCPU to * (any) CPU");
  cpuMappings_.push_back(std::move(mapping));
}

void CPIPerClassDatabase::MergeDatabase(const CPIPerClassDatabase& other) {
  append(cpuTypes_, other.cpuTypes_);  // the classes may need them
  append(defaults_, other.defaults_);
  for (const InstructionClass& one : other.classes_) AddInstructionClass(one);
  for (const ClassGroup& group : other.groups_) AddClassGroup(group);
  for (const MixIn& mixIn : other.mixIns_) AddMixIn(mixIn);
  append(definitions_, other.definitions_);
  append(cpuMappings_, other.cpuMappings_);
}

void CPIPerClassDatabase::FinaliseDatabase() {
  for (auto* const list : {&defaults_, &definitions_}) {
    std::ranges::stable_sort(*list, {}, [](const CpiDefinition& one) {
      return std::pair(!one.scope.hasAnySet(), !one.scope.hasAnyCpuType());
    });
  }
  for (const CpiDefinition& one : defaults_) {  // the most general ones come first
    if (one.scope == Scope() && one.cpi != defaults_.front().cpi)
      refuse("Error: More than one default CPI matching any ISet with any CPU Typename.");
  }
  const bool conflicts[] = {hasConflicts(defaults_), hasConflicts(definitions_)};
  if (conflicts[0] || conflicts[1])
    refuse("ERROR: Ambiguity found in the CPI Per Class file. Cases Listed above.");
}

const InstructionClass* CPIPerClassDatabase::FindInstructionClass(std::string_view name,
                                                                  const Scope& scope) const {
  return find(classes_, name, scope);
}

const ClassGroup* CPIPerClassDatabase::FindClassGroup(std::string_view name, const Scope& scope) const {
  return find(groups_, name, scope);
}

void GroupChain::enter(const std::string& group) {
  constexpr size_t deepest = 65;
  const bool isCircular = std::ranges::find(names_, group) != names_.end();
  names_.push_back(group);
  if (!isCircular && names_.size() <= deepest) return;
  refuse((isCircular ? "ERROR: Circular dependency detected: "
                     : "ERROR: Aparently endless group indirection detected: ") +
         kt::join(names_, " contains "));
}

}  // namespace CPIPerClass
