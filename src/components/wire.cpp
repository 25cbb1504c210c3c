#include "components/wire.h"

#include <algorithm>
#include <stdexcept>
#include <tuple>

#include "components/component_type.h"
#include "foundations/numbers.h"

namespace kt {

namespace {

/// The text of a wire's end: "name[*]" stands for all elements, "name[4..7]" and "name{4..7}" for some.
class PathPattern {
 public:
  explicit PathPattern(std::string_view path) : before_(path) {
    const size_t dots = path.find(".."), inside = std::min(path.find('*'), dots);
    if (inside == path.npos) return;
    const size_t open = path.find_last_of("[{", inside), close = path.find_first_of("]}", inside);
    if (open == path.npos || close == path.npos) return;
    if (inside == dots) {
      const auto first = parseNumber(path.substr(open + 1, dots - open - 1));
      const auto last = parseNumber(path.substr(dots + 2, close - dots - 2));
      if (!first || !last || *last < *first) return;  // no port has this name, so an error will show it
      first_ = static_cast<uint32_t>(*first);
      last_ = static_cast<uint32_t>(*last);
    }
    isArray_ = true;
    const bool bracketed = path[open] == '[';
    before_ = path.substr(0, open + bracketed);
    after_ = path.substr(close + !bracketed);
  }
  bool isArray() const { return isArray_; }
  uint32_t index(uint32_t step) const { return first_ + step; }
  /// Whether an array has no more elements: the range ends here or, for "[*]", the port doesn't exist.
  bool endsAt(uint32_t step, bool found) const {
    return isArray_ && step > 0 && (last_ ? index(step) > *last_ : !found);
  }
  std::string element(uint32_t step) const {
    std::string path(before_);
    if (isArray_) path.append(std::to_string(index(step))).append(after_);
    return path;
  }

 private:
  std::string_view before_;
  std::string_view after_;
  bool isArray_ = false;
  uint32_t first_ = 0;
  std::optional<uint32_t> last_;
};

[[noreturn]] void fail(const Component& component, const std::string& what) {
  throw std::runtime_error(component.getHierarchicalName() + ": " + what);
}

/// What one element of a wire's end refers to. With a behaviour, only a function can be at the other end.
struct Target {
  Port* port = nullptr;
  std::string_view behaviour = {};
};

Target resolve(WroughtComponent& component, const WireEnd& end, std::string_view path) {
  if (end.bind) return {};
  if (end.port) return {&end.port(component)};
  if (Port* port = component.lookupPort(path)) return {port};
  const size_t dot = path.rfind('.');
  if (dot == path.npos) return {};
  Port* port = component.lookupPort(path.substr(0, dot));
  const std::string_view behaviour = path.substr(dot + 1);
  if (!port || !port->findBehaviour(behaviour)) return {};
  return {port, behaviour};
}

}  // namespace

void connect(WroughtComponent& component, Port& source, Port& target) {
  if (&source == &target)
    fail(component, "the port \"" + source.getHierarchicalName() + "\" is connected to itself");
  for (const ConnectorBase* behaviour : source.behaviours()) {
    if (!target.findBehaviour(behaviour->getName())) continue;
    source.connectTo(target);
    return;
  }
  fail(component, "the port \"" + source.getHierarchicalName() + "\", a " + source.getTypeName() +
                      ", doesn't fit \"" + target.getHierarchicalName() + "\", a " + target.getTypeName());
}

void connect(WroughtComponent& component, const Wire& wire) {
  const PathPattern from(wire.from.path), to(wire.to.path);
  for (uint32_t step = 0;; ++step) {
    const std::string sourcePath = from.element(step), targetPath = to.element(step);
    const Target source = resolve(component, wire.from, sourcePath);
    const Target target = resolve(component, wire.to, targetPath);
    const bool sourceEnds = from.endsAt(step, source.port), targetEnds = to.endsAt(step, target.port);
    const bool haveAllEnded = (sourceEnds || !from.isArray()) && (targetEnds || !to.isArray());
    if ((sourceEnds || targetEnds) && haveAllEnded) return;  // two arrays must end together
    auto isMissing = [&](const Target& one, const WireEnd& end, const WireEnd& other, bool ends) {
      return ends || (!end.bind && (!one.port || (!one.behaviour.empty() && !other.bind)));
    };
    if (isMissing(source, wire.from, wire.to, sourceEnds))
      fail(component, "there is no port \"" + sourcePath + "\" to connect from");
    if (isMissing(target, wire.to, wire.from, targetEnds))
      fail(component, "there is no port \"" + targetPath + "\" to connect to");
    if (source.port && target.port) {
      connect(component, *source.port, *target.port);
    } else {
      const auto& [function, pattern, end] =
          source.port ? std::tie(wire.to, from, source) : std::tie(wire.from, to, target);
      const auto index = pattern.isArray() ? std::optional(pattern.index(step)) : std::nullopt;
      if (!function.bind || !function.bind(component, *end.port, end.behaviour, index)) {
        fail(component, "no single behaviour of the port \"" + end.port->getHierarchicalName() +
                            "\" fits the function that is to implement it");
      }
    }
    if (!from.isArray() && !to.isArray()) return;
  }
}

}  // namespace kt
