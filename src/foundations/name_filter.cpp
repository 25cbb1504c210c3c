#include "foundations/name_filter.h"

#include <iostream>
#include <stdexcept>

#include "foundations/glob.h"

namespace kt {
namespace {

GlobalSystemAttributes* theFilter = nullptr;

}  // namespace

GlobalSystemAttributes::GlobalSystemAttributes() { theFilter = this; }
GlobalSystemAttributes::~GlobalSystemAttributes() { theFilter = nullptr; }

bool GlobalSystemAttributes::pass(std::string_view name) { return !theFilter || theFilter->isIncluded(name); }

bool GlobalSystemAttributes::isIncluded(std::string_view name) {
  if (name.empty()) return false;
  bool isIncluded = true;
  std::erase_if(rules_, [&](const Rule& rule) {
    try {
      if (GlobStyleMatch(rule.pattern, name)) isIncluded = rule.isIncluded;
      return false;
    } catch (const std::runtime_error& error) {
      std::cerr << "Warning: the rule '" << rule.pattern << "' for names of parameters is ignored. "
                << error.what() << std::endl;
      return true;
    }
  });
  return isIncluded;
}

}  // namespace kt
