#include "bus/masters/transaction_generator.h"

namespace tq {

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

RouteTables& TransactionGenerator::routes(bool debug) {
  if (!routes_[debug]) {
    TransactionAttributes attributes = attributes_;
    attributes.set(TransactionAttributes::kDebug, debug);
    routes_[debug] = &master_.routes(attributes);
  }
  return *routes_[debug];
}

bool TransactionGenerator::readBurst(uint64_t address, void* data, int widthCode, uint32_t beats, bool debug,
                                     uint8_t* beatResults) {
  DataTransferRecord record{.data = static_cast<uint8_t*>(data),
                            .beats = beats,
                            .widthCode = widthCode,
                            .beatResults = beatResults};
  lastResult_ = routes(debug).read.access(address, record);
  return lastResult_ == Tx_Result::OK;
}

bool TransactionGenerator::writeBurst(uint64_t address, const void* data, int widthCode, uint32_t beats,
                                      bool debug, uint8_t* beatResults) {
  // A record serves both directions; nothing writes to the data of a write.
  DataTransferRecord record{.data = static_cast<uint8_t*>(const_cast<void*>(data)),
                            .beats = beats,
                            .widthCode = widthCode,
                            .beatResults = beatResults};
  lastResult_ = routes(debug).write.access(address, record);
  return lastResult_ == Tx_Result::OK;
}

bool TransactionGenerator::requestDirectAccess(bool forReading, uint64_t address, DirectAccess& access) {
  DataTransferRecord question{.beats = 0};
  const Range page = Range::page(address);
  if (forReading) {
    routes(false).read.access(address, question);
    const uint8_t* host = routes(false).read.direct(page.first, 1);
    access = {page, const_cast<uint8_t*>(host)};
  } else {
    routes(false).write.access(address, question);
    access = {page, routes(false).write.direct(page.first, 1)};
  }
  return access.host != nullptr;
}

}  // namespace tq
