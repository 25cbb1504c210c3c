#include "plugins/cpi/class_tree.h"

#include <algorithm>
#include <iostream>
#include <utility>

#include "foundations/text.h"

namespace CPIPerClass {
namespace {

bool contains(const InstructionClassNode& outer, const InstructionClassNode& inner) {
  return outer.size == inner.size && outer.encoding.contains(inner.encoding);
}

bool checkSizes(const InstructionClassNode& node, const InstructionClassNode& root) {
  if (node.size != root.size) {
    std::cerr << "ERROR: Inst \"" << node.name << "\" has size " << node.size << " but its root is Inst \""
              << root.name << "\" of size " << root.size << "." << std::endl;
    return false;
  }
  bool good = true;
  for (const InstructionClassNode& child : node.children) good &= checkSizes(child, root);
  return good;
}

std::string describe(const Encoding& encoding) {
  const auto pair = [](const Pattern& one) { return kt::formatText("(0x%08x|0x%08x)", one.mask, one.value); };
  std::vector<std::string> prohibited;
  for (const ProhibitedPair& one : encoding.prohibited) prohibited.push_back(pair(one));
  std::string text = pair(encoding.pattern) + " ";
  if (prohibited.size() == 1) text += "Prohibited" + prohibited[0] + " ";
  if (prohibited.size() > 1) text += "Prohibited[" + kt::join(prohibited, " && ") + "] ";
  return text;
}

}  // namespace

void InsertClassNode(NodeList& list, InstructionClassNode node) {
  for (InstructionClassNode& one : list) {
    if (contains(one, node)) return InsertClassNode(one.children, std::move(node));
    if (one.encoding.isSame(node.encoding)) {
      one.cpi = node.cpi;
      return;
    }
  }
  NodeList others = std::exchange(list, {std::move(node)});
  for (InstructionClassNode& other : others) {
    const bool moves = contains(list.front(), other);
    moves ? InsertClassNode(list.front().children, std::move(other)) : list.push_back(std::move(other));
  }
}

bool HasClassNode(const NodeList& list, const InstructionClassNode& node) {
  for (const InstructionClassNode& one : list) {
    if (one.encoding.isSame(node.encoding)) return true;
    if (contains(one, node)) return HasClassNode(one.children, node);
  }
  return false;
}

void SortClassNodes(NodeList& list) {
  std::ranges::sort(list, {}, &InstructionClassNode::encoding);
  for (InstructionClassNode& node : list) SortClassNodes(node.children);
}

bool CheckNodeSizes(const InstructionClassNode& root) { return checkSizes(root, root); }

void PrintClassNodes(const NodeList& list, std::ostream& out, int indent) {
  for (const InstructionClassNode& node : list) {
    out << std::string(indent, ' ') << describe(node.encoding) << kt::formatText("Cpi:%g Name:", node.cpi)
        << node.name << "\n";
    PrintClassNodes(node.children, out, indent + 4);
  }
}

}  // namespace CPIPerClass
