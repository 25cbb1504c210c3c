// The port protocols of the bus. The side that serves accesses implements the slave behaviours, and the side
// that makes them implements the master ones.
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
  Bus();
  ~Bus() override;

  // Whole transactions, for callers that have no generator.
  kt::SlaveConnector<Tx_Result(ReadTransaction)> read{this, "read"};
  kt::SlaveConnector<Tx_Result(WriteTransaction)> write{this, "write"};
  kt::SlaveConnector<Tx_Result(ReadTransaction)> debugRead{this, "debugRead"};
  kt::SlaveConnector<Tx_Result(WriteTransaction)> debugWrite{this, "debugWrite"};
  /// Tells masters to forget the routes to these addresses. {0, all ones} means all addresses.
  kt::MasterConnector<void(uint64_t base, uint64_t size)> busMapChanged{this, "busMapChanged"};
  kt::SlaveConnector<void(DVM::DownstreamVisitor*)> discoverDownstreamChildDVMNodes{
      this, "discoverDownstreamChildDVMNodes"};
  kt::MasterConnector<void(DVM::UpstreamVisitor*)> discoverUpstreamParentDVMNodes{
      this, "discoverUpstreamParentDVMNodes"};
  kt::MasterConnector<void(KWO::SnoopRequest*)> kwoSnoopRequest{this, "kwoSnoopRequest"};
  kt::MasterConnector<void(KWO::SnoopRequest*)> debugKWOSnoopRequest{this, "debugKWOSnoopRequest"};
  // The first access to an address, which looks for the route; see channel.h.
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

/// Connects a bus slave to the device behind it.
struct Device : kt::Port {
  Device();
  ~Device() override;

  kt::SlaveConnector<Tx_Result(ReadTransaction)> read{this, "read"};
  kt::SlaveConnector<Tx_Result(WriteTransaction)> write{this, "write"};
  kt::SlaveConnector<Tx_Result(ReadTransaction)> debugRead{this, "debugRead"};
  kt::SlaveConnector<Tx_Result(WriteTransaction)> debugWrite{this, "debugWrite"};
  /// The device calls this to take back host pointers that it has offered.
  kt::MasterConnector<void(Range)> revokePrefetch{this, "revokePrefetch"};
};

using AddressMapControl = kt::AddressMapControl;

/// Creates the generators with which a component accesses the bus. The caller owns them.
struct TransactionMasterControl : kt::Port {
  kt::SlaveConnector<TransactionGenerator*()> createTransactionGenerator{this, "createTransactionGenerator"};
  kt::SlaveConnector<StreamingTransactionGenerator*()> createStreamingTransactionGenerator{
      this, "createStreamingTransactionGenerator"};
  kt::SlaveConnector<RandomContextTransactionGenerator*()> createRandomContextTransactionGenerator{
      this, "createRandomContextTransactionGenerator"};
  kt::SlaveConnector<void()> reset{this, "reset"};
};

/// Connects a bus mapper to its controller, the component that decides for it.
struct TQBusMapperControl : kt::Port {
  using NodeRecords = std::vector<DVMNodeRecord>;

  /// Returns the output for an access, or one of the answers in remap_request.h.
  kt::SlaveConnector<uint32_t(RemapRequest&)> remap{this, "remap"};
  /// Call this when earlier answers are no longer valid. Every master then asks again.
  kt::MasterConnector<void()> allBusMapChanging{this, "allBusMapChanging"};
  kt::MasterConnector<void(uint32_t input)> sendAllBusMapChangingToUpstreamPort{
      this, "sendAllBusMapChangingToUpstreamPort"};

  // Maintenance messages, for mappers that were created to "handle" them; see mapper_messages.h. `sender` is
  // the sender's node. `getMyArcIdentifier` returns the mapper's own.
  kt::SlaveConnector<DVM::error_response_t(uint32_t arc, void* sender, DVM::Message*)>
      handleUpstreamDVMMessageFromDownstream{this, "handleUpstreamDVMMessageFromDownstream"};
  kt::SlaveConnector<DVM::error_response_t(uint32_t arc, void* sender, DVM::Message*)>
      handleDownstreamDVMMessageFromUpstream{this, "handleDownstreamDVMMessageFromUpstream"};
  /// Gets the neighbours that the last reset has found. Returns false before the first reset.
  kt::MasterConnector<bool(NodeRecords& upstream, NodeRecords& downstream)> getDVMNodesCanSendTo{
      this, "getDVMNodesCanSendTo"};
  kt::MasterConnector<DVM::error_response_t(const DVMNodeRecord&, DVM::Message*)> sendDVMMessage{
      this, "sendDVMMessage"};
  kt::MasterConnector<void*()> getMyArcIdentifier{this, "getMyArcIdentifier"};
  kt::MasterConnector<void(std::ostream&, const std::string& prefix)> printDVMNodes{this, "printDVMNodes"};

  // Snoops, for mappers that were created to "handle" them. Inject them to pass them on to the masters.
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
  /// One bit for each kind of access (see access_kind.h) that is served. Others succeed without any effect.
  /// The default selects reads and writes: cache maintenance and barriers have nothing to do here.
  uint32_t kindMask = 0x00C5F83F;
  bool deviceAtomicsAllowed = false;    // requests with a payload may go to the device
  bool atomicsServed = false;           // memory performs far atomic operations
  bool zeroBeatAccessesServed = false;  // the device is also called for accesses without data
  bool exclusivesServed = false;        // exclusive accesses to memory go to the device instead of failing
  bool trackUnwrittenReads = false;     // memory reports reads of bytes that were never written
};

struct TQBusSlaveRegionInfo {
  uint64_t first = 0;
  uint64_t end = 0;  // exclusive
};

/// For the owner of a bus slave, to set it up and to use its memory. Limits are exclusive, but all ones means
/// the end of the address space.
struct BusSlaveControl : kt::Port {
  BusSlaveControl();
  ~BusSlaveControl() override;

  /// Sets what memory contains until it is written: two words that alternate.
  kt::SlaveConnector<void(uint32_t, uint32_t)> setFillPattern{this, "setFillPattern"};
  kt::SlaveConnector<void(uint64_t base, uint64_t limit, accessType, accessMode)> setAccess{this,
                                                                                            "setAccess"};
  /// Returns the host memory at the address, and sets `limit` to the address where it ends.
  kt::SlaveConnector<const uint8_t*(uint64_t address, uint64_t* limit)> getReadStorage{this,
                                                                                       "getReadStorage"};
  kt::SlaveConnector<uint8_t*(uint64_t address, uint64_t* limit)> getWriteStorage{this, "getWriteStorage"};
  /// List the storage that is in use, from the lowest address up.
  kt::SlaveConnector<uint32_t()> getRegionIterHandle{this, "getRegionIterHandle"};
  kt::SlaveConnector<bool(uint32_t, TQBusSlaveRegionInfo*)> getNextRegionInfo{this, "getNextRegionInfo"};
  kt::SlaveConnector<void(uint32_t)> closeRegionIterHandle{this, "closeRegionIterHandle"};
  // Let the owner provide the memory for a range; null returns to the slave's own. The `Ex` forms also set
  // the latency, in seconds per byte.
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
