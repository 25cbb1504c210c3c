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
  /// The pieces of memory that are in use, and in the file "data" their bytes.
  void serialize(cp::SerializationInterface& state, const cp::Files& files);
  /// With the contents as a memory space.
  std::unique_ptr<kt::KUMOBase> makeDebugView() override;
  /// Calls `copy(host memory, bytes before it, bytes in it)` for each piece of storage that the range
  /// touches.
  template <class Storage, class Copy>
  size_t forEachPiece(Storage& storage, uint64_t address, size_t count, Copy copy);

  uint64_t size = 0;  // which a debugger can change, unlike the memory
  uint64_t end_ = 0;  // of the addresses, which wrap there
  uint32_t fill1 = 0;
  uint32_t fill2 = 0;
  bool enable_atomic_ops = false;

  tq::BusSlaveControl memory_;
};
