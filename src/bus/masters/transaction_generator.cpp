#include "bus/masters/transaction_generator.h"

#include "bus/far_atomic.h"
#include "bus/metadata.h"

namespace tq {

void TransactionGeneratorBase::registerObserver(BusMasterObserver& observer) {
  observers_.push_back(&observer);
  master_.addObserver(observer);
}

void TransactionGeneratorBase::forgetObservers() {
  for (BusMasterObserver* observer : observers_) master_.removeObserver(*observer);
  observers_.clear();
}

void TransactionGenerator::setBusMasterObserver(BusMasterObserver* observer) {
  forgetObservers();
  if (observer) registerObserver(*observer);
}

void TransactionGenerator::setAttributes(const TransactionAttributes& attributes) {
  if (attributes == attributes_) return;
  attributes_ = attributes;
  routes_[0] = routes_[1] = nullptr;
}

void TransactionGenerator::setAttribute(uint32_t bit, bool on) {
  TransactionAttributes changed = attributes_;
  changed.set(bit, on);
  setAttributes(changed);
}

void TransactionGenerator::setMasterId(uint32_t id) {
  TransactionAttributes changed = attributes_;
  changed.masterId = id;
  setAttributes(changed);
}

void TransactionGenerator::setUserFlags(uint32_t flags) {
  TransactionAttributes changed = attributes_;
  changed.userFlags = flags;
  setAttributes(changed);
}

RouteTables& TransactionGenerator::routes(bool debug) {
  if (!routes_[debug]) {
    TransactionAttributes attributes = attributes_;
    attributes.set(TransactionAttributes::kDebug, debug);
    routes_[debug] = &master_.routes(attributes, BusMaster::Way::ByBus);
  }
  return *routes_[debug];
}

template <class Access>
bool TransactionGenerator::access(RouteTable<Access>& routes, uint64_t address, void* data, int widthCode,
                                  uint32_t beats, uint8_t* beatResults) {
  DataTransferRecord record{.data = static_cast<uint8_t*>(data),
                            .beats = beats,
                            .widthCode = widthCode,
                            .beatResults = beatResults,
                            .extras = &extras_};
  lastResult_ = routes.access(address, record);
  lastHost_ = Access::isRead ? record.directReadPtr : record.directWritePtr;
  return lastResult_ == Tx_Result::OK;
}

bool TransactionGenerator::readBurst(uint64_t address, void* data, int widthCode, uint32_t beats, bool debug,
                                     uint8_t* beatResults) {
  return access(routes(debug).read, address, data, widthCode, beats, beatResults);
}

bool TransactionGenerator::writeBurst(uint64_t address, const void* data, int widthCode, uint32_t beats,
                                      bool debug, uint8_t* beatResults) {
  // A record serves both directions; nothing writes to the data of a write.
  return access(routes(debug).write, address, const_cast<void*>(data), widthCode, beats, beatResults);
}

bool TransactionGenerator::readWithMetadata(uint64_t address, void* data, int widthCode, uint8_t* metadata,
                                            uint8_t* beatResults) {
  uint8_t unwanted[16];
  extras_.metadata = metadata;
  const bool isDone = readBurst(address, data ? data : unwanted, widthCode, 1, false, beatResults);
  extras_.metadata = nullptr;
  return isDone;
}

bool TransactionGenerator::writeWithMetadata(uint64_t address, const void* data, int widthCode,
                                             uint8_t* metadata, uint8_t* beatResults) {
  if (!data) {
    if (!metadata) return false;
    // The operation applies to the granule that contains the address.
    far_atomic::Operation operation(far_atomic::far_atomic_op_t::Metadata, 16, {metadata, 1});
    return master_.atomic(attributes_, MetaData::granuleOf(address), operation);
  }
  extras_.metadata = metadata;
  const bool isDone = writeBurst(address, data, widthCode, 1, false, beatResults);
  extras_.metadata = nullptr;
  return isDone;
}

bool TransactionGenerator::requestDirectAccess(bool forReading, uint64_t address, DirectAccess& access,
                                               AccessExtras extras) {
  extras.asksForHostMemory = true;
  access = {};
  for (const bool reads : {forReading, !forReading}) {
    DataTransferRecord question{.beats = 0, .directRequested = true, .extras = &extras};
    uint8_t* host;
    if (reads) {
      master_.access<AccessRead>(attributes_, address, question, BusMaster::Way::ByBus);
      host = const_cast<uint8_t*>(question.directReadPtr);
    } else {
      master_.access<AccessWrite>(attributes_, address, question, BusMaster::Way::ByBus);
      host = question.directWritePtr;
    }
    if (reads == forReading) {
      if (!host) return false;
      access.window = question.directWindow;
      access.host = host;
    } else if (host != access.host || question.directWindow != access.window) {
      break;
    }
    (reads ? access.mayRead : access.mayWrite) = true;
    (reads ? access.readLatency : access.writeLatency) = extras.directLatency;
    if (extras.readOnlyDirect) break;
  }
  return true;
}

}  // namespace tq
