// The port protocols of the bus. The side that serves implements the slave behaviours, the side that asks
// implements the master ones.
#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>
#include <vector>

#include "bus/transaction.h"
#include "framework/port.h"
#include "framework/ports.h"

namespace DVM {
class DownstreamVisitor;
class UpstreamVisitor;
struct Message;
enum class error_response_t : int32_t;
}  // namespace DVM
namespace KWO {
struct SnoopRequest;
}

namespace tq {

template <class Access>
class DownstreamRequest;
struct DVMNodeRecord;
class RemapRequest;
class TransactionGenerator;
class StreamingTransactionGenerator;
class RandomContextTransactionGenerator;

struct Bus : kt::Port {
  Bus() : Port("ZURN::tq.TQBus") {}

  // A whole transaction at a time, for callers that have no generator.
  kt::SlaveConnector<Tx_Result(ReadTransaction)> read{this, "read"};
  kt::SlaveConnector<Tx_Result(WriteTransaction)> write{this, "write"};
  kt::SlaveConnector<Tx_Result(ReadTransaction)> debugRead{this, "debugRead"};
  kt::SlaveConnector<Tx_Result(WriteTransaction)> debugWrite{this, "debugWrite"};
  /// What masters know of the way to these addresses is no longer true. {0, all ones} means everything.
  kt::MasterConnector<void(uint64_t base, uint64_t size)> busMapChanged{this, "busMapChanged"};
  kt::SlaveConnector<void(DVM::DownstreamVisitor*)> discoverDownstreamChildDVMNodes{
      this, "discoverDownstreamChildDVMNodes"};
  kt::MasterConnector<void(DVM::UpstreamVisitor*)> discoverUpstreamParentDVMNodes{
      this, "discoverUpstreamParentDVMNodes"};
  kt::MasterConnector<void(KWO::SnoopRequest*)> kwoSnoopRequest{this, "kwoSnoopRequest"};
  kt::MasterConnector<void(KWO::SnoopRequest*)> debugKWOSnoopRequest{this, "debugKWOSnoopRequest"};
  // An access on its first way through the bus; see channel.h.
  kt::SlaveConnector<Tx_Result(DownstreamRequest<AccessRead>*)> doReadAccess{this, "doReadAccess"};
  kt::SlaveConnector<Tx_Result(DownstreamRequest<AccessWrite>*)> doWriteAccess{this, "doWriteAccess"};

  template <class Access>
  auto& doAccess() {
    if constexpr (Access::isRead) {
      return doReadAccess;
    } else {
      return doWriteAccess;
    }
  }
};

/// Between a bus slave and the device that it stands in front of.
struct Device : kt::Port {
  Device() : Port("ZURN::tq.TQDevice") {}

  kt::SlaveConnector<Tx_Result(ReadTransaction)> read{this, "read"};
  kt::SlaveConnector<Tx_Result(WriteTransaction)> write{this, "write"};
  kt::SlaveConnector<Tx_Result(ReadTransaction)> debugRead{this, "debugRead"};
  kt::SlaveConnector<Tx_Result(WriteTransaction)> debugWrite{this, "debugWrite"};
  /// The device takes back the host pointers that it handed out.
  kt::MasterConnector<void(Range)> revokePrefetch{this, "revokePrefetch"};
};

using AddressMapControl = kt::AddressMapControl;

/// Where a component that masters a bus gets its generators. The caller owns what it gets.
struct TransactionMasterControl : kt::Port {
  kt::SlaveConnector<TransactionGenerator*()> createTransactionGenerator{this, "createTransactionGenerator"};
  kt::SlaveConnector<StreamingTransactionGenerator*()> createStreamingTransactionGenerator{
      this, "createStreamingTransactionGenerator"};
  kt::SlaveConnector<RandomContextTransactionGenerator*()> createRandomContextTransactionGenerator{
      this, "createRandomContextTransactionGenerator"};
  kt::SlaveConnector<void()> reset{this, "reset"};
};

/// Between a bus mapper and the component that decides for it.
struct TQBusMapperControl : kt::Port {
  using NodeRecords = std::vector<DVMNodeRecord>;

  /// The output that an access takes, or one of the answers of remap_request.h.
  kt::SlaveConnector<uint32_t(RemapRequest&)> remap{this, "remap"};
  /// Earlier answers no longer hold: every master asks again.
  kt::MasterConnector<void()> allBusMapChanging{this, "allBusMapChanging"};
  kt::MasterConnector<void(uint32_t input)> sendAllBusMapChangingToUpstreamPort{
      this, "sendAllBusMapChangingToUpstreamPort"};

  // Maintenance messages, where the mapper is told to "handle" them. The sender is its node, as
  // `getMyArcIdentifier` names the mapper's own.
  kt::SlaveConnector<DVM::error_response_t(uint32_t arc, void* sender, DVM::Message*)>
      handleUpstreamDVMMessageFromDownstream{this, "handleUpstreamDVMMessageFromDownstream"};
  kt::SlaveConnector<DVM::error_response_t(uint32_t arc, void* sender, DVM::Message*)>
      handleDownstreamDVMMessageFromUpstream{this, "handleDownstreamDVMMessageFromUpstream"};
  /// The neighbours that the last reset has found; false before the first one.
  kt::MasterConnector<bool(NodeRecords& upstream, NodeRecords& downstream)> getDVMNodesCanSendTo{
      this, "getDVMNodesCanSendTo"};
  kt::MasterConnector<DVM::error_response_t(const DVMNodeRecord&, DVM::Message*)> sendDVMMessage{
      this, "sendDVMMessage"};
  kt::MasterConnector<void*()> getMyArcIdentifier{this, "getMyArcIdentifier"};
  kt::MasterConnector<void(std::ostream&, const std::string& prefix)> printDVMNodes{this, "printDVMNodes"};

  // Snoops, likewise. What is injected goes on to the masters.
  kt::SlaveConnector<void(KWO::SnoopRequest*, bool debug)> handleSnoopRequest{this, "handleSnoopRequest"};
  kt::MasterConnector<void(KWO::SnoopRequest*, bool debug)> injectSnoopRequest{this, "injectSnoopRequest"};
  kt::MasterConnector<void(uint32_t input, KWO::SnoopRequest*, bool debug)> injectSnoopRequestOnUpstreamPort{
      this, "injectSnoopRequestOnUpstreamPort"};

  kt::MasterConnector<void()> reset{this, "reset"};
};

/// Chooses the output of a bus router by the attributes and the page of an access.
struct TQBusRouterControl : kt::Port {
  kt::SlaveConnector<uint32_t(const TransactionAttributes*, uint64_t page, bool)> filter{this, "filter"};
};

enum class accessType : uint32_t { Read = 0, Write = 1, ReadWrite = 2 };

/// How a slave serves a range of its addresses.
enum class accessMode : uint8_t {
  Memory = 0,  // from storage
  Device = 1,  // by the device behind the slave
  Abort = 2,   // with a bus error
  Ignore = 3,  // reads are zero, writes are dropped
};

struct slave_config_t {
  /// One bit for each kind of access (`accessKind`). Others are answered with OK and touch nothing. These are
  /// the reads and writes; cache maintenance and barriers have nothing to do here.
  uint32_t kindMask = 0x00C5F83F;
  bool deviceAtomicsAllowed = false;    // requests with a payload may go to the device
  bool atomicsServed = false;           // memory performs far atomic operations
  bool zeroBeatAccessesServed = false;  // the device is also called for accesses without data
  bool exclusivesServed = false;        // exclusive accesses to memory go to the device instead of failing
  bool trackUnwrittenReads = false;     // memory reports reads of what nobody has written
};

struct TQBusSlaveRegionInfo {
  uint64_t first = 0;
  uint64_t end = 0;  // exclusive
};

/// The owner of a bus slave sets it up and reaches its memory. Limits are exclusive; all ones stands for the
/// top of the address space.
struct BusSlaveControl : kt::Port {
  BusSlaveControl() {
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

  /// What memory holds until it is written: two words in turn.
  kt::SlaveConnector<void(uint32_t, uint32_t)> setFillPattern{this, "setFillPattern"};
  kt::SlaveConnector<void(uint64_t base, uint64_t limit, accessType, accessMode)> setAccess{this,
                                                                                            "setAccess"};
  /// Host memory at the address, and in `limit` the address at which it ends.
  kt::SlaveConnector<const uint8_t*(uint64_t address, uint64_t* limit)> getReadStorage{this,
                                                                                       "getReadStorage"};
  kt::SlaveConnector<uint8_t*(uint64_t address, uint64_t* limit)> getWriteStorage{this, "getWriteStorage"};
  /// Walks the storage that is in use, from the lowest address up.
  kt::SlaveConnector<uint32_t()> getRegionIterHandle{this, "getRegionIterHandle"};
  kt::SlaveConnector<bool(uint32_t, TQBusSlaveRegionInfo*)> getNextRegionInfo{this, "getNextRegionInfo"};
  kt::SlaveConnector<void(uint32_t)> closeRegionIterHandle{this, "closeRegionIterHandle"};
  // The owner's own memory for a range; null goes back to the slave's. The `Ex` forms also say how long it
  // takes for each byte, in seconds.
  kt::SlaveConnector<void(uint64_t base, uint64_t limit, const uint8_t*)> provideReadStorage{
      this, "provideReadStorage"};
  kt::SlaveConnector<void(uint64_t base, uint64_t limit, const uint8_t*, double latency)>
      provideReadStorageEx{this, "provideReadStorageEx"};
  kt::SlaveConnector<void(uint64_t base, uint64_t limit, uint8_t*)> provideWriteStorage{
      this, "provideWriteStorage"};
  kt::SlaveConnector<void(uint64_t base, uint64_t limit, uint8_t*, double latency)> provideWriteStorageEx{
      this, "provideWriteStorageEx"};
  kt::SlaveConnector<void(uint64_t base, uint64_t limit, uint8_t*)> provideReadWriteStorage{
      this, "provideReadWriteStorage"};
  kt::SlaveConnector<void(uint64_t base, uint64_t limit, uint8_t*, double readLatency, double writeLatency)>
      provideReadWriteStorageEx{this, "provideReadWriteStorageEx"};
  kt::SlaveConnector<void(slave_config_t*)> configure{this, "configure"};
  kt::SlaveConnector<void()> reset{this, "reset"};
};

}  // namespace tq
