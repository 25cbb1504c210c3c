#include "bus/ports.h"

namespace tq {

Bus::Bus() : Port("ZURN::tq.TQBus") {}
Bus::~Bus() = default;

Device::Device() : Port("ZURN::tq.TQDevice") {}
Device::~Device() = default;

BusSlaveControl::BusSlaveControl() {
  provideReadStorage.addDefaultBinding([this](uint64_t base, uint64_t limit, const uint8_t* storage) {
    provideReadStorageEx(base, limit, storage, 0.0);
  });
  provideWriteStorage.addDefaultBinding([this](uint64_t base, uint64_t limit, uint8_t* storage) {
    provideWriteStorageEx(base, limit, storage, 0.0);
  });
  provideReadWriteStorage.addDefaultBinding([this](uint64_t base, uint64_t limit, uint8_t* storage) {
    provideReadWriteStorageEx(base, limit, storage, 0.0, 0.0);
  });
}
BusSlaveControl::~BusSlaveControl() = default;

}  // namespace tq
