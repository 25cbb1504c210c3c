// Classes of instructions in a tree: each stands below the one that contains it.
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

/// A class that is there already, under whatever name, takes over the cycles.
void InsertClassNode(NodeList& list, InstructionClassNode node);
bool HasClassNode(const NodeList& list, const InstructionClassNode& node);
void SortClassNodes(NodeList& list);

/// Whether all below a node have the size of its instructions. Each that doesn't is reported.
bool CheckNodeSizes(const InstructionClassNode& root);

void PrintClassNodes(const NodeList& list, std::ostream& out, int indent);

}  // namespace CPIPerClass
