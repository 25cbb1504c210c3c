// A channel is the route from a master to a target. The first access finds it hop by hop, through the bus
// ports; later ones use the channel and go straight to the target:
//
//   master               decoder              gate                       memory page
//   0x20000010  first:   translate -0x20000000 -> observe, or nothing -> arrive: window, hops, data
//               then:    RouteTable finds the channel ------------------> handle: data, host pointer
//               finally: RouteTable::direct ----------------------------> *host
//
// When a route changes, "busMapChanged" tells the masters, and their route tables drop the channel.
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

/// An access on its way to the target. While the first access looks for the route, each hop records its
/// decision with `translate` or `observe` and passes the request on. The target calls `arrive`.
template <class Access>
class DownstreamRequest {
 public:
  using Handler = typename Channel<Access>::Handler;

  DownstreamRequest(Channel<Access>& channel, uint64_t address, DataTransferRecord& record)
      : address(address), record(&record), channel(&channel) {}

  uint64_t address;  // as the current hop sees it
  DataTransferRecord* record;
  Channel<Access>* channel;
  uint32_t hops = 0;  // so far, while looking for the route

  const TransactionAttributes& attributes() const { return channel->attributes; }
  Range touched() const { return {address, address + std::max<uint64_t>(record->bytes(), 1) - 1}; }

  /// The route is valid for the addresses `here`, which the next hops see from `there` on.
  void translate(Range here, uint64_t there) {
    // In this order, because the master may have no addresses for a part of `here`.
    channel->window = (channel->window.movedBy(shift_) & here).movedBy(-shift_);
    address += there - here.first;
    shift_ += there - here.first;
  }
  /// From now on, the handler sees every access of the channel, including this one.
  void observe(Handler& handler) { channel->hops_.push_back({&handler, shift_}); }
  /// Whether the channel is valid for the whole access. If not, return `kTooLong` instead of serving it.
  bool fits() const { return channel->window.contains(touched().movedBy(-shift_)); }
  /// Ends the route at this handler, which serves the access.
  Tx_Result arrive(Handler& handler) {
    observe(handler);
    channel->isComplete_ = true;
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
    /// The channel is no longer valid, but some accesses may still be using it.
    virtual void channelRevoked() {}
  };

  explicit Channel(const TransactionAttributes& attributes) : attributes(attributes) {}
  Channel(const Channel&) = delete;
  Channel& operator=(const Channel&) = delete;

  TransactionAttributes attributes;  // a hop may change them for the next ones
  Range window = Range::all();       // the master's addresses for which the channel is valid
  /// Cleared when the channel is revoked, and by a hop that also wants to decide about the next access.
  bool reusable = true;
  std::unique_ptr<Handler> ownedHandler;  // if it was made only for this channel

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
  /// Whether the first access has found a target. It hasn't if it was refused on its way, or if a port there
  /// isn't connected.
  bool isComplete() const { return isComplete_; }
  /// Converts the target's addresses to the master's.
  Range atMaster(Range atTarget) const { return atTarget.movedBy(-hops_.back().shift); }

 private:
  friend class DownstreamRequest<Access>;
  struct Hop {
    Handler* handler;
    uint64_t shift;
  };
  std::vector<Hop> hops_;
  bool isComplete_ = false;
};

}  // namespace tq
