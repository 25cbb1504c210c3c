// A channel is the way that an access found from its master to its target. The first access travels hop by
// hop through the bus ports and leaves the channel behind; later ones go straight to the target:
//
//   master               decoder              gate                       memory page
//   0x20000010  first:   translate -0x20000000 -> observe, or nothing -> arrive: window, hops, data
//               then:    RouteTable finds the channel ------------------> handle: data, host pointer
//               at last: RouteTable::direct ----------------------------> *host
//
// A change of the way runs back as "busMapChanged", and the master's route table drops the channel.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "bus/transaction.h"

namespace tq {

template <class Access>
class Channel;

/// What a target returns if its channel is valid for only a part of the access. The master then tries again
/// with parts that fit.
constexpr Tx_Result kTooLong = Tx_Result::None;

/// An access on its way. On the first one, each hop tells what it decided (`translate`, `observe`), passes
/// the request on, and the target takes it with `arrive`.
template <class Access>
class DownstreamRequest {
 public:
  using Handler = typename Channel<Access>::Handler;

  DownstreamRequest(Channel<Access>& channel, uint64_t address, DataTransferRecord& record)
      : address(address), record(&record), channel(&channel) {}

  uint64_t address;  // as the present hop sees it
  DataTransferRecord* record;
  Channel<Access>* channel;
  uint32_t hops = 0;  // made so far in search of the way

  const TransactionAttributes& attributes() const { return channel->attributes; }
  Range touched() const { return {address, address + std::max<uint64_t>(record->bytes(), 1) - 1}; }

  /// The way holds for the addresses `here`, which are seen as `there` and up behind this hop.
  void translate(Range here, uint64_t there) {
    channel->window = channel->window & here.movedBy(-shift_);
    address += there - here.first;
    shift_ += there - here.first;
  }
  /// From here on the handler sees every access of the channel, this one included.
  void observe(Handler& handler) { channel->hops_.push_back({&handler, shift_}); }
  /// Whether the channel holds for the whole access. If not, whoever would serve it answers `kTooLong`.
  bool fits() const { return channel->window.contains(touched().movedBy(-shift_)); }
  /// The way is complete: it ends at the handler, which serves the access.
  Tx_Result arrive(Handler& handler) {
    observe(handler);
    if (!fits()) return kTooLong;
    address += channel->hops_.front().shift - shift_;
    return channel->hops_.front().handler->handle(*this);
  }
  /// For an observer: passes the access on.
  Tx_Result forward() {
    const auto& here = channel->hops_[hop_];
    const auto& next = channel->hops_[++hop_];
    const uint64_t distance = next.shift - here.shift;
    address += distance;
    const Tx_Result result = next.handler->handle(*this);
    address -= distance;
    --hop_;
    return result;
  }

 private:
  uint64_t shift_ = 0;  // from the master's address to this one
  uint32_t hop_ = 0;
};

template <class Access>
class Channel {
 public:
  class Handler {
   public:
    virtual ~Handler() = default;
    virtual Tx_Result handle(DownstreamRequest<Access>& request) = 0;
    /// The way that leads here no longer holds, though accesses may still be on it.
    virtual void channelRevoked() {}
  };

  explicit Channel(const TransactionAttributes& attributes) : attributes(attributes) {}
  Channel(const Channel&) = delete;
  Channel& operator=(const Channel&) = delete;

  TransactionAttributes attributes;  // hops may change them for those behind them
  Range window = Range::all();       // the master's addresses that the way holds for
  /// Cleared by a hop that wants to decide about the next access too, and by a revocation.
  bool reusable = true;
  std::unique_ptr<Handler> ownedHandler;  // made for this channel alone

  Tx_Result run(uint64_t address, DataTransferRecord& record) {
    const Hop& first = hops_.front();
    DownstreamRequest<Access> request(*this, address + first.shift, record);
    return first.handler->handle(request);
  }
  /// Makes its master look for another channel with the next access.
  void close() {
    reusable = false;
    window = {};
  }
  void revoke() {
    reusable = false;
    for (const Hop& hop : hops_) hop.handler->channelRevoked();
  }
  /// False while nothing has served the first access, as when it was refused on its way.
  bool isComplete() const { return !hops_.empty(); }
  /// Converts the target's addresses to the master's.
  Range atMaster(Range atTarget) const { return atTarget.movedBy(-hops_.back().shift); }

 private:
  friend class DownstreamRequest<Access>;
  struct Hop {
    Handler* handler;
    uint64_t shift;
  };
  std::vector<Hop> hops_;
};

}  // namespace tq
