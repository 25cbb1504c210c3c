#include "bus/interconnect/bus_logger.h"

#include <algorithm>

#include "bus/far_atomic.h"
#include "bus/text.h"

namespace tq {

namespace {

using Field = kt::KTEventFieldType;

using enum Operation;
constexpr Operation kNeverStarted[] = {PseudoWriteOnce, NoOperation};
constexpr Operation kNeverSnooped[] = {ReadNoSnoop, WriteNoSnoop, PseudoWriteOnce, WriteLineUnique,
                                       WriteBack,   WriteClean,   Evict,           NoOperation,
                                       DebugRead,   DebugWrite};

/// The names of all operations but these.
std::vector<Field::EnumEntry> operationsExcept(std::span<const Operation> excluded) {
  std::vector<Field::EnumEntry> names;
  for (uint32_t code = 0; code < 24; ++code) {
    const auto operation = static_cast<Operation>(code);
    if (std::ranges::find(excluded, operation) == excluded.end()) names.emplace_back(code, nameOf(operation));
  }
  return names;
}

const char* const kAccessText = "Trace access at this point in the TQBus hierarchy";

/// Fields that several sources share.
struct Fields {
  Field address{"PADDR", "Physical address of access"};
  Field size{"ACCESS_SIZE", "Log2 of access size (i.e. 0=byte, 1=halfword, 2=word, 3=doubleword ...)"};
  Field beats{"NUMBER_OF_BEATS", "The number of data transfers (beats) in this burst"};
  Field master{"MASTER_ID", "The QVN Master ID"};
  Field attributes{
      "ATTR",
      "Transaction Attributes: [12] Instruction fetch [11] Non-secure, [10] Privileged, [9:8] shareability domain (0=nsh, 1=ish, 2=osh, 3=system), [7:4] outer memory attributes, [3:0] inner memory attributes ([7]/[3] Allocate (Other Allocate when read), [6]/[2] Allocate (Other Allocate when write), [5]/[1] Modifiable, [4]/[0] Bufferable). All other bits are implementation defined"};
  Field userFlags{"USER_FLAGS", "Core specific additional signals"};
  Field extendedId{"EXTENDED_ID", "The Extended ID"};
  Field data{"DATA", "The data transferred", 2048};
};
const Fields& fields() {
  static const Fields all;
  return all;
}

struct SnoopFields {
  Field address{"PADDR", "Physical address of snoop"};
  Field size{"SIZE", "Number of bytes snooped"};
  Field security{"NS", "Non-secure"};
  Field domain{"DOMAIN", "Shareability domain", {{0, "nsh"}, {1, "ish"}, {2, "osh"}, {3, "sys"}}};
  Field operation{"KWO_OPERATION", "Encodes the KWO operation", operationsExcept(kNeverSnooped)};
  Field cause{"FOR_KWO_OPERATION", "Encodes the downstream KWO operation that triggered the snoop",
              operationsExcept(kNeverStarted)};
};
const SnoopFields& snoopFields() {
  static const SnoopFields all;
  return all;
}

Field operationField(std::span<const Operation> excluded) {
  return {"KWO", "Encodes the KWO operation", operationsExcept(excluded)};
}

enum class Response : uint8_t { OK, EXOKAY, SLVERR, DECERR };

Response responseOf(Tx_Result result, const DataTransferRecord& record, bool isExclusive) {
  switch (far_atomic::resultOf(record, result)) {
    case Tx_Result::OK:
      return isExclusive ? Response::EXOKAY : Response::OK;
    case Tx_Result::EXABORT:
      return Response::OK;
    case Tx_Result::SLVERR:
      return Response::SLVERR;
    default:
      return Response::DECERR;
  }
}

template <class Access>
Operation operationOf(const DataTransferRecord& record, const TransactionAttributes& attributes) {
  if (attributes.isDebug()) return Access::isRead ? DebugRead : DebugWrite;
  return record.extras ? record.extras->operation : Default;
}

constexpr uint8_t kNoData[1] = {0};

}  // namespace

const kt::ComponentType& TQBusLogger::type() {
  static const kt::ComponentType type = [] {
    kt::ComponentType logger = describe({.name = "TQBusLogger",
                                         .description = "Bus Logger",
                                         .kind = "Bus",
                                         .version = "unreleased",
                                         .firstParameterId = 0,
                                         .parameters = {{"trace_snoops", &TQBusLogger::traceSnoops_, false,
                                                         "Enable tracing of KWO snoop requests"},
                                                        {"trace_debug", &TQBusLogger::traceDebug_, false,
                                                         "Enable tracing of debug transactions"}},
                                         .make = kt::make<TQBusLogger>},
                                        {.mapper = "mapper"});
    logger.children.front().settings.push_back(
        {"handling_of_upstream_snoop_requests", [](const TQBusLogger& self) -> kt::ParameterValue {
           return self.traceSnoops_ ? "handle" : "forward";
         }});
    return logger;
  }();
  return type;
}

TQBusLogger::AccessTrace::AccessTrace(const std::string& name)
    : start(name + "_START", kAccessText,
            {fields().address, fields().size, fields().beats, fields().master, fields().attributes,
             operationField(kNeverStarted), fields().userFlags, fields().extendedId, fields().data}),
      end(name, kAccessText,
          {fields().address,
           fields().size,
           fields().beats,
           fields().master,
           fields().attributes,
           operationField({}),
           {"RESPONSE",
            "Whether the transaction was successful, or an error occurred",
            {{0, "OK"}, {1, "EXOKAY"}, {2, "SLVERR"}, {3, "DECERR"}}},
           fields().userFlags,
           fields().extendedId,
           {"LATENCY", "Time downstream (ticks)"},
           fields().data}) {}

TQBusLogger::SnoopTrace::SnoopTrace()
    : request("SNOOP_REQUEST", "Trace upstream snoop request at this point in the TQBus hierarchy",
              {snoopFields().address, snoopFields().size, snoopFields().security, snoopFields().domain,
               snoopFields().operation, snoopFields().cause}),
      response("SNOOP_RESPONSE", "Trace downstream snoop response at this point in the TQBus hierarchy",
               {snoopFields().address,
                snoopFields().size,
                snoopFields().security,
                snoopFields().domain,
                snoopFields().operation,
                snoopFields().cause,
                {"CRRESP_DATA_TRANSFER", "Snoop response includes a full cache line of data"},
                {"CRRESP_ERROR", "Snoop request generated an error"},
                {"CRRESP_PASS_DIRTY",
                 "Cache line was dirty and is now passing the dirty responsibility downstream"},
                {"CRRESP_SHARED", "Snooped cache retains a copy of the cache line"},
                {"CRRESP_WAS_UNIQUE", "Cache line was in the unique state"},
                {"DATA", "Full cache line data", 128}}) {}

TQBusLogger::TQBusLogger(const kt::Creation& creation) : Gate(creation) {
  auto offer = [this](kt::EventSourceBase& source) {
    source.activationChanged = [this](bool) { forgetRoutes(); };
    trace.registerEventSource(source);
  };
  offer(writes_.end);
  offer(reads_.end);
  offer(writes_.start);
  offer(reads_.start);
  mapper_.handleSnoopRequest.addBinding(this, &TQBusLogger::logSnoop);
}

void TQBusLogger::onBuilt() {
  if (!traceSnoops_) return;
  snoops_ = std::make_unique<SnoopTrace>();
  trace.registerEventSource(snoops_->request);
  trace.registerEventSource(snoops_->response);
}

uint32_t TQBusLogger::remap(RemapRequest& request) {
  const bool isTraced = reads_.isActive() || writes_.isActive();
  if (isTraced && (traceDebug_ || !request.attributes.isDebug())) request.intermediary = this;
  return kPass;
}

template <class Access>
Tx_Result TQBusLogger::log(AccessTrace& sources, uint64_t address, DataTransferRecord& record,
                           Downstream& downstream) {
  if (record.beats == 0) return downstream.pass(address, record);  // it only looks for the route
  const TransactionAttributes& attributes = downstream.attributes();
  const auto operation = static_cast<uint8_t>(operationOf<Access>(record, attributes));
  const auto size = static_cast<uint8_t>(record.widthCode);
  const auto beats = static_cast<uint16_t>(record.beats);
  const Bytes data = record.data ? Bytes(record.data, record.bytes()) : Bytes(kNoData);
  const uint64_t latencyBefore = record.extras ? record.extras->latency : 0;

  sources.start.fire(address, size, beats, attributes.masterId, attributes.attributes, operation,
                     attributes.userFlags, attributes.extendedId, Access::isRead ? Bytes(kNoData) : data);
  const Tx_Result result = downstream.pass(address, record);
  const uint64_t latency = record.extras ? record.extras->latency - latencyBefore : 0;
  const Response response = responseOf(result, record, attributes.isExclusive());
  sources.end.fire(address, size, beats, attributes.masterId, attributes.attributes, operation,
                   static_cast<uint8_t>(response), attributes.userFlags, attributes.extendedId,
                   static_cast<uint32_t>(latency), data);
  return result;
}

void TQBusLogger::logSnoop(KWO::SnoopRequest* request, bool debug) {
  using Snoop = KWO::SnoopRequest;
  const bool isTraced = snoops_ && (traceDebug_ || !debug);
  auto tell = [&](auto SnoopTrace::*source, auto... answer) {
    if (!isTraced) return;
    (*snoops_.*source)
        .fire(request->start & Snoop::kAddress, static_cast<uint32_t>(request->size()),
              request->isNonSecure(), static_cast<uint8_t>(request->shareability),
              static_cast<uint8_t>(request->operation), static_cast<uint8_t>(request->cause), answer...);
  };
  tell(&SnoopTrace::request);
  mapper_.injectSnoopRequest(request, debug);
  auto has = [request](uint32_t bit) { return (request->response & bit) != 0; };
  const bool hasData = has(Snoop::kDataTransfer) && request->data;
  tell(&SnoopTrace::response, has(Snoop::kDataTransfer), has(Snoop::kError), has(Snoop::kPassDirty),
       has(Snoop::kIsShared), has(Snoop::kWasUnique),
       hasData ? Bytes(request->data, request->size()) : Bytes(kNoData));
}

}  // namespace tq
