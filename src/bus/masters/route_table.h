// What a master has learned about the bus for one set of attributes: for each page, the channel to it and, if
// the target offers it, the host memory behind it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include "bus/channel.h"
#include "bus/ports.h"

namespace tq {

/// Finds the channels of the most recent `lines` pages without a search.
template <class Access, size_t lines = 256>
class RouteTable {
 public:
  using Byte = typename Access::Byte;

  /// Accesses without a known channel go through the port; `hops` is the number of hops before it.
  RouteTable(Bus& port, const TransactionAttributes& attributes, uint32_t hops = 0)
      : port_(port), attributes_(attributes), hops_(hops) {}

  const TransactionAttributes& attributes() const { return attributes_; }

  /// Host memory for an aligned access of 1, 2, 4, 8 or 16 bytes; null if the access has to take the bus.
  Byte* direct(uint64_t address, uint32_t size) const {
    const Line& line = lines_[lineOf(address)];
    return (address & (~(kPageSize - 1) | (size - 1))) == line.directPage ? line.host + address % kPageSize
                                                                          : nullptr;
  }

  /// Performs an access over the bus. It may be misaligned and cross pages.
  Tx_Result access(uint64_t address, DataTransferRecord& record);

  /// Forgets what was learned about these addresses, even for accesses that are in progress.
  void forget(Range addresses);
  /// Accesses that are in progress end with RESET_OCCURRED.
  void reset() { ++resets_; }

 private:
  class BeingFound;
  static constexpr uint64_t kNoPage = kPageSize / 2;  // never matches in `direct`, which clears this bit

  struct Line {
    uint64_t directPage = kNoPage;
    Byte* host = nullptr;
    uint64_t page = kNoPage;
    Channel<Access>* channel = nullptr;
  };
  /// Code, data and devices often start at the same offset of different regions: the upper bits tell them
  /// apart.
  static size_t lineOf(uint64_t address) { return (address >> 12 ^ address >> 24) % lines; }

  static Range touchedBy(uint64_t address, const DataTransferRecord& record) {
    return {address, address + std::max<uint64_t>(record.bytes(), 1) - 1};
  }
  static bool isValidFor(const Channel<Access>& channel, Range touched) {
    const bool wrapsAround = touched.empty();
    return !wrapsAround && channel.window.contains(touched);
  }
  Tx_Result accessWithoutLine(uint64_t address, DataTransferRecord& record);
  Tx_Result accessAcrossPages(uint64_t address, DataTransferRecord& record);
  Tx_Result findChannel(uint64_t address, DataTransferRecord& record);
  template <class Send>
  Tx_Result send(DataTransferRecord& record, Send send);
  void keep(uint64_t page, std::unique_ptr<Channel<Access>> channel);
  /// The host memory that the target has offered for this kind of access, or null.
  static Byte* offered(const DataTransferRecord& record) {
    if constexpr (Access::isRead) {
      return record.directReadPtr;
    } else {
      return record.directWritePtr;
    }
  }
  void keepDirectAccess(uint64_t page, const Channel<Access>& channel, const DataTransferRecord& record);
  using Known = std::unordered_map<uint64_t, std::unique_ptr<Channel<Access>>>;
  typename Known::iterator drop(typename Known::iterator known);
  void revokeRetired(size_t first);

  Bus& port_;
  const TransactionAttributes attributes_;
  const uint32_t hops_;
  std::array<Line, lines> lines_;  // only of pages in `channels_`
  Known channels_;                 // by page; a channel is never valid beyond its page
  std::vector<Channel<Access>*> beingFound_;
  /// Revoked channels that an access in progress may still use.
  std::vector<std::unique_ptr<Channel<Access>>> retired_;
  uint32_t accessesInProgress_ = 0;
  uint32_t resets_ = 0;
};

extern template class RouteTable<AccessRead>;
extern template class RouteTable<AccessWrite>;
extern template class RouteTable<AccessRead, 1>;
extern template class RouteTable<AccessWrite, 1>;

}  // namespace tq
