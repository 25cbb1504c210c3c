// A memory of the board.
#pragma once

#include <cstdint>
#include <memory>

#include "bus/ports.h"
#include "components/component_type.h"

class RAMDevice final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  void onBuilt() override;
  void onInit() override;
  /// Saves or restores the pieces of memory that are in use. Their contents are in the file "data".
  void serialize(cp::SerializationInterface& state, const cp::Files& files);
  /// Shows debuggers the contents as a memory space.
  std::unique_ptr<kt::KUMOBase> makeDebugView() override;
  /// Calls `copy(host memory, offset in the range, length)` for each piece of storage in the range.
  template <class Storage, class Copy>
  size_t forEachPiece(Storage& storage, uint64_t address, size_t count, Copy copy);

  uint64_t size = 0;  // debuggers can change this number, but not the memory's real size
  uint64_t end_ = 0;  // addresses wrap here
  uint32_t fill1 = 0;
  uint32_t fill2 = 0;
  bool enable_atomic_ops = false;

  tq::BusSlaveControl memory_;
};
