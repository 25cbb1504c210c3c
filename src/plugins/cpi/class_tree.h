// Classes of instructions in a tree: each one is below the class that contains it.
#pragma once

#include <iosfwd>
#include <string>
#include <vector>

#include "plugins/cpi/encoding.h"

namespace CPIPerClass {

struct InstructionClassNode {
  Encoding encoding;
  double cpi;
  std::string name;
  int size;  // of the instructions in bytes
  std::vector<InstructionClassNode> children = {};
};
using NodeList = std::vector<InstructionClassNode>;

/// If the list already has this class, under any name, only its cycles change.
void InsertClassNode(NodeList& list, InstructionClassNode node);
bool HasClassNode(const NodeList& list, const InstructionClassNode& node);
void SortClassNodes(NodeList& list);

/// Whether all classes below a node have instructions of the same size. Reports each one that hasn't.
bool CheckNodeSizes(const InstructionClassNode& root);

void PrintClassNodes(const NodeList& list, std::ostream& out, int indent);

}  // namespace CPIPerClass
