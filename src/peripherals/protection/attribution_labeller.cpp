#include "peripherals/protection/attribution_labeller.h"

#include "bus/pieces.h"

using tq::DataTransferRecord;
using tq::TransactionAttributes;
using tq::Tx_Result;

namespace {

void label(TransactionAttributes& attributes, const AttributedRegion& region) {
  attributes.userFlags =
      (attributes.userFlags & 1) | (region.isSecure() ? TransactionAttributes::kTargetSecure : 0);
}

}  // namespace

const kt::ComponentType& LabellerIdauSecurity::type() {
  static const kt::ComponentType type = describe(
      {.name = "LabellerIdauSecurity",
       .kind = "",
       .ports = {kt::ownPort<tq::Bus>("idau"), kt::ownPort<kt::Value_64>("idau_invalidate_region")},
       .children = {{"idau_busmaster", tq::BusMaster::type()}, {"remap_busmaster", tq::BusMaster::type()}},
       .wires = {{"idau_busmaster.tqbus_m", "idau"},
                 {"remap_busmaster.tqbus_m", "tqbus_m"},
                 {&LabellerIdauSecurity::idauMaster_, "idau_busmaster.control"},
                 {&LabellerIdauSecurity::remapMaster_, "remap_busmaster.control"},
                 {"idau_invalidate_region", &LabellerIdauSecurity::invalidateRegion}},
       .make = kt::make<LabellerIdauSecurity>},
      {.mapper = "voreviraduziv"});
  return type;
}

void LabellerIdauSecurity::onInit() {
  idau_.reset(idauMaster_.createTransactionGenerator());
  idau_->setBusMasterObserver(this);
  remapTarget_.reset(remapMaster_.createRandomContextTransactionGenerator());
}

AttributedRegion LabellerIdauSecurity::regionOf(uint64_t address) {
  if (const AttributedRegion* region = regions_.find(address)) return *region;
  const tq::Range page = tq::Range::page(address);
  return {.first = page.first, .last = page.last};  // if the unit doesn't answer, nothing is secure
}

uint32_t LabellerIdauSecurity::remap(tq::RemapRequest& request) {
  const AttributedRegion region = regionOf(request.page());
  if (region.contains(request.page() + 0xFFF)) {
    label(request.attributes, region);
  } else {
    request.intermediary = this;
  }
  return tq::kPass;
}

template <class Send>
Tx_Result LabellerIdauSecurity::inPieces(uint64_t address, DataTransferRecord& record,
                                         TransactionAttributes attributes, Send send) {
  if (record.beats == 0) return Tx_Result::WONT_PREFETCH;
  auto endOfRegion = [this](uint64_t address) { return regionOf(address).last; };
  return tq::serveInPieces(address, record, endOfRegion, [&](uint64_t address, DataTransferRecord& piece) {
    label(attributes, regionOf(address));
    return send(attributes, address, piece);
  });
}

Tx_Result LabellerIdauSecurity::read(uint64_t address, DataTransferRecord& record,
                                     tq::Downstream& downstream) {
  return inPieces(address, record, downstream.attributes(),
                  [this](auto&&... piece) { return remapTarget_->read(piece...); });
}

Tx_Result LabellerIdauSecurity::write(uint64_t address, DataTransferRecord& record,
                                      tq::Downstream& downstream) {
  return inPieces(address, record, downstream.attributes(),
                  [this](auto&&... piece) { return remapTarget_->write(piece...); });
}

void LabellerIdauSecurity::invalidateRegion(uint64_t range) {
  invalidateRange({range >> 32, static_cast<uint32_t>(range)});
}

void LabellerIdauSecurity::invalidateRange(tq::Range addresses) {
  regions_.forget(addresses);
  forgetRoutes();
}
