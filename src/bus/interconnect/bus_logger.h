// Reports every access that passes it, and the snoops in the other direction, through trace sources. To watch
// a connection, insert a logger:
//
//   .children = {{"logger", tq::TQBusLogger::type()}},
//   .wires = {{"busmaster.tqbus_m", "logger.tqbus_s"}, {"logger.tqbus_m", "tqbus_m"}}
//
// While nobody listens, masters reach memory behind it as if it weren't there.
#pragma once

#include <memory>
#include <span>

#include "bus/interconnect/gate.h"
#include "bus/snoop_request.h"
#include "trace/event_source.h"

namespace tq {

class TQBusLogger final : public Gate, private RemapTransactionIntermediary {
 public:
  static const kt::ComponentType& type();
  explicit TQBusLogger(const kt::Creation& creation);

 private:
  using Bytes = std::span<const uint8_t>;
  /// The events for an access: one before it is passed on, and one when it has returned.
  struct AccessTrace {
    explicit AccessTrace(const std::string& name);
    bool isActive() const { return start.isActive() || end.isActive(); }

    kt::EventSource<uint64_t, uint8_t, uint16_t, uint32_t, uint32_t, uint8_t, uint32_t, uint64_t, Bytes>
        start;
    kt::EventSource<uint64_t, uint8_t, uint16_t, uint32_t, uint32_t, uint8_t, uint8_t, uint32_t, uint64_t,
                    uint32_t, Bytes>
        end;
  };
  struct SnoopTrace {
    SnoopTrace();

    kt::EventSource<uint64_t, uint32_t, bool, uint8_t, uint8_t, uint8_t> request;
    kt::EventSource<uint64_t, uint32_t, bool, uint8_t, uint8_t, uint8_t, bool, bool, bool, bool, bool, Bytes>
        response;
  };

  void onBuilt() override;
  uint32_t remap(RemapRequest& request) override;
  Tx_Result read(uint64_t address, DataTransferRecord& record, Downstream& downstream) override {
    return log<AccessRead>(reads_, address, record, downstream);
  }
  Tx_Result write(uint64_t address, DataTransferRecord& record, Downstream& downstream) override {
    return log<AccessWrite>(writes_, address, record, downstream);
  }
  template <class Access>
  Tx_Result log(AccessTrace& trace, uint64_t address, DataTransferRecord& record, Downstream& downstream);
  void logSnoop(KWO::SnoopRequest* request, bool debug);

  bool traceSnoops_ = false;
  bool traceDebug_ = false;
  AccessTrace writes_{"WRITE_ACCESS"};
  AccessTrace reads_{"READ_ACCESS"};
  std::unique_ptr<SnoopTrace> snoops_;  // null unless they are traced
};

}  // namespace tq
