// The debug view that follows from a component's type.
#pragma once

#include "components/component_type.h"
#include "components/view/kumo_base.h"

namespace kt {

/// A parameter as debuggers see it, from its row and the object that owns it. Both must outlive the view.
template <class Owner>
DebugParameter debugParameter(const ParameterOf<Owner>& row, Owner& owner, ParameterInfo info) {
  DebugAccess access;
  if (row.kind == ParameterInfo::Kind::Text) {
    access = {[&] { return row.get(owner).text; }, [&](const std::string& text) { row.set(owner, text); }};
  } else {
    access = {[&] { return row.get(owner).number; }, [&](int64_t number) { row.set(owner, number); }};
  }
  return {std::move(info), std::move(access)};
}

/// Shows the parameters and registers of a component's type, and uses the component's own code to access
/// them. A processor derives from it and adds what only processors have.
class ComponentKUMO : public KUMOBase {
 public:
  explicit ComponentKUMO(WroughtComponent& component);

 protected:
  Status getProperty(const std::string& name, std::string& value) override;
  Status execLoadApplicationDirect(const std::string& filename) override;

 private:
  void declare();

  WroughtComponent& component_;
};

}  // namespace kt
