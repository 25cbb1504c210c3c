#include "framework/node.h"

#include <cxxabi.h>

#include <cstdlib>
#include <memory>

namespace kt {

std::string typeName(const std::type_info& type) {
  int status = 0;
  std::unique_ptr<char, decltype(&std::free)> text(
      abi::__cxa_demangle(type.name(), nullptr, nullptr, &status), &std::free);
  return status == 0 ? text.get() : type.name();
}

std::string Node::getHierarchicalName() const {
  return parent_ ? parent_->getHierarchicalName() + "." + getName() : getName();
}

}  // namespace kt
