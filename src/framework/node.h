// A named object in the tree of components, ports and connectors.
#pragma once

#include <string>
#include <typeinfo>

namespace kt {

/// The readable name of a type, such as "kt::Port".
std::string typeName(const std::type_info& type);

/// One node of the tree. Messages use its hierarchical name, such as "board.uart.tqbus".
class Node {
 public:
  explicit Node(std::string name = {}) : name_(std::move(name)) {}
  virtual ~Node() = default;
  Node(const Node&) = delete;
  Node& operator=(const Node&) = delete;

  virtual const std::string& getName() const { return name_; }
  std::string getTypeName() const { return typeName(typeid(*this)); }
  Node* getParent() const { return parent_; }
  void setParent(Node* parent) { parent_ = parent; }
  virtual std::string getHierarchicalName() const;

 protected:
  void setName(std::string name) { name_ = std::move(name); }

 private:
  std::string name_;
  Node* parent_ = nullptr;  // the owner, which outlives this node
};

}  // namespace kt
