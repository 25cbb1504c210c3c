#include "plugins/cpi/profile.h"

#include <iostream>

#include "foundations/text.h"

namespace CPIPerClass {
namespace {

InstructionClassNode nodeOf(const InstructionClass& one, double cpi = 0) {
  return {one.encoding, cpi, one.name, one.size};
}

/// Adds the names of the smallest classes that contain the opcode.
void findClasses(const InstructionClassNode& node, uint32_t opcode, std::vector<std::string>& names) {
  if (!node.encoding.matches(opcode)) return;
  const size_t before = names.size();
  for (const InstructionClassNode& child : node.children) findClasses(child, opcode, names);
  if (names.size() == before) names.push_back("\"" + node.name + "\"");
}

/// The smallest class that contains the opcode. If there are several, the first one counts.
const InstructionClassNode& smallestClass(const InstructionClassNode& node, uint32_t opcode) {
  for (const InstructionClassNode& child : node.children)
    if (child.encoding.matches(opcode)) return smallestClass(child, opcode);
  return node;
}

}  // namespace

void CorePerformanceProfile::SetDefaultCpi(double cpi, EnumInstructSet set) {
  for (const EnumInstructSet one : instructSetsOf(set)) at(one).defaultCpi = cpi;
}

void CorePerformanceProfile::InsertClass(EnumInstructSet set, const InstructionClass& added, double cpi) {
  InsertClassNode(at(set).classes, nodeOf(added, cpi));
}

bool CorePerformanceProfile::HasClass(EnumInstructSet set, const InstructionClass& wanted) const {
  return HasClassNode(at(set).classes, nodeOf(wanted));
}

void CorePerformanceProfile::ArrangeClasses() {
  for (InstructSetProfile& set : sets_) SortClassNodes(set.classes);
}

bool CorePerformanceProfile::CheckClassSizes() const {
  bool good = true;
  for (const InstructSetProfile& set : sets_)
    for (const InstructionClassNode& node : set.classes) good &= CheckNodeSizes(node);
  return good;
}

bool CorePerformanceProfile::CheckOpcodeMapping(uint32_t opcode, EnumInstructSet set,
                                                const char* severity) const {
  bool good = true;
  for (const EnumInstructSet one : instructSetsOf(set)) {
    const int size = GetInstructionSize(opcode, one);
    std::vector<std::string> names;
    for (const InstructionClassNode& node : at(one).classes)
      if (node.size == size) findClasses(node, opcode, names);
    if (names.size() <= 1) continue;
    good = false;
    std::cerr << kt::formatText("%s: Instruction with opcode:0x%x", severity, opcode)
              << " maps to multiple instruction classes in instruction set \"" << GetInstructSetName(one)
              << "\" (" << kt::join(names, ",") << ")" << std::endl;
  }
  return good;
}

double CorePerformanceProfile::LookupCpi(uint32_t opcode, EnumInstructSet set) const {
  const int size = GetInstructionSize(opcode, set);
  for (const InstructionClassNode& node : at(set).classes)
    if (node.size == size && node.encoding.matches(opcode)) return smallestClass(node, opcode).cpi;
  return at(set).defaultCpi;
}

void CorePerformanceProfile::PrintProfile(std::ostream& out) const {
  const std::string line(80, '-');
  out << line << "\nCore Performance Profile: " << name_ << "\n" << line << "\n";
  for (const EnumInstructSet set : instructSetsOf(EnumInstructSet::Any)) {
    out << "Instruction Set: " << GetInstructSetName(set)
        << kt::formatText(" Default Cpi:%g\n", at(set).defaultCpi);
    PrintClassNodes(at(set).classes, out, 4);
  }
}

}  // namespace CPIPerClass
