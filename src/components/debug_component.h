// The debug view that follows from a component's type.
#pragma once

#include "components/debug_view.h"

namespace kt {

class WroughtComponent;

/// Shows the parameters and registers of a component's type, and reaches them through the component's own
/// code. A processor derives from it and adds what only it has.
class ComponentKUMO : public KUMOBase {
 public:
  explicit ComponentKUMO(WroughtComponent& component);

 protected:
  Status getProperty(const std::string& name, std::string& value) override;
  Status execLoadApplicationDirect(const std::string& filename) override;

 private:
  WroughtComponent& component_;
};

}  // namespace kt
