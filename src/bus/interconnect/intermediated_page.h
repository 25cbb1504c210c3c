// The end of a master's channel if an intermediary sees every single access.
#pragma once

#include "bus/interconnect/remap_request.h"
#include "bus/masters/route_table.h"
#include "bus/single_access.h"

namespace tq {

/// The part of such an end that the intermediary knows.
class IntermediatedPage {
 public:
  explicit IntermediatedPage(RemapTransactionIntermediary& intermediary) : intermediary_(&intermediary) {
    intermediary.pages_.insert(this);
  }
  virtual ~IntermediatedPage() {
    if (intermediary_) intermediary_->pages_.erase(this);
  }

 protected:
  RemapTransactionIntermediary* intermediary_;

 private:
  friend class RemapTransactionIntermediary;
  /// The intermediary is being destroyed.
  virtual void close() = 0;
};

/// Finds its own route behind the mapper. The master never learns that route, so no access can bypass the
/// intermediary.
template <class Access>
class IntermediatedChannelEnd final : public Channel<Access>::Handler,
                                      public Downstream,
                                      private IntermediatedPage {
 public:
  IntermediatedChannelEnd(RemapTransactionIntermediary& intermediary, DownstreamRequest<Access>& request,
                          Bus& output)
      : IntermediatedPage(intermediary),
        channel_(*request.channel),
        output_(output),
        hops_(request.hops),
        downstream_(output, request.attributes(), request.hops) {}

  Tx_Result handle(DownstreamRequest<Access>& request) override {
    request.record->refuseDirectAccess();
    if constexpr (Access::isRead) {
      return intermediary_->read(request.address, *request.record, *this);
    } else {
      return intermediary_->write(request.address, *request.record, *this);
    }
  }

  const TransactionAttributes& attributes() const override { return downstream_.attributes(); }

  Tx_Result pass(uint64_t address, DataTransferRecord& record) override {
    if (!channel_.reusable) downstream_.forget(Range::all());  // such a channel isn't told about changes
    const Tx_Result result = record.isSpecial()
                                 ? accessOnce<Access>(output_, attributes(), address, record, hops_)
                                 : downstream_.access(address, record);
    record.refuseDirectAccess();
    return result;
  }

  void channelRevoked() override {
    downstream_.forget(Range::all());
    if (intermediary_) intermediary_->routeEnded(*this);
  }

 private:
  void close() override {
    intermediary_ = nullptr;
    channel_.close();
  }

  Channel<Access>& channel_;
  Bus& output_;
  const uint32_t hops_;
  RouteTable<Access, 1> downstream_;
};

}  // namespace tq
