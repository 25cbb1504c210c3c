#include "bus/masters/route_table.h"

#include <algorithm>
#include <utility>

#include "bus/pieces.h"

namespace tq {

/// Lists a channel while it is being found, even if an exception ends the access.
template <class Access, size_t lines>
class RouteTable<Access, lines>::BeingFound {
 public:
  BeingFound(std::vector<Channel<Access>*>& list, Channel<Access>& channel) : list_(list), channel_(channel) {
    list.push_back(&channel);
  }
  ~BeingFound() { std::erase(list_, &channel_); }

 private:
  std::vector<Channel<Access>*>& list_;
  Channel<Access>& channel_;
};

template <class Access, size_t lines>
Tx_Result RouteTable<Access, lines>::access(uint64_t address, DataTransferRecord& record) {
  const uint64_t page = Range::page(address).first;
  Line& line = lines_[lineOf(address)];
  if (line.page != page || !isValidFor(*line.channel, touchedBy(address, record))) [[unlikely]]
    return accessWithoutLine(address, record);
  return send(record, [&, &channel = *line.channel] {
    const Tx_Result result = channel.run(address, record);
    if (offered(record)) [[unlikely]]
      keepDirectAccess(page, channel, record);
    return result;
  });
}

/// For an access whose line belongs to another page, or whose channel isn't valid for all of it.
template <class Access, size_t lines>
Tx_Result RouteTable<Access, lines>::accessWithoutLine(uint64_t address, DataTransferRecord& record) {
  const Range page = Range::page(address), touched = touchedBy(address, record);
  if (touched.last - page.first >= kPageSize) return accessAcrossPages(address, record);
  const auto known = channels_.find(page.first);
  if (known == channels_.end() || !isValidFor(*known->second, touched)) return findChannel(address, record);
  lines_[lineOf(address)] = {.page = page.first, .channel = known->second.get()};
  return access(address, record);
}

template <class Access, size_t lines>
Tx_Result RouteTable<Access, lines>::accessAcrossPages(uint64_t address, DataTransferRecord& record) {
  const bool wrapsAround = address + (record.bytes() - 1) < address;
  if (wrapsAround) return record.finish(Tx_Result::DECERR);
  return serveInPieces(
      address, record, [](uint64_t at) { return Range::page(at).last; },
      [this](uint64_t at, DataTransferRecord& piece) { return access(at, piece); });
}

template <class Access, size_t lines>
Tx_Result RouteTable<Access, lines>::findChannel(uint64_t address, DataTransferRecord& record) {
  if (accessesInProgress_ == 0) retired_.clear();
  return send(record, [&] {
    auto found = std::make_unique<Channel<Access>>(attributes_);
    Channel<Access>& channel = *found;
    Tx_Result result;
    {
      const BeingFound beingFound(beingFound_, channel);
      DownstreamRequest<Access> request(channel, address, record);
      request.hops = hops_;
      result = port_.doAccess<Access>()(&request);
    }
    const uint64_t windowEnd = channel.window.last;
    const bool isBeyondWindow = result == kTooLong && address + (record.bytes() - 1) > windowEnd;
    if (channel.reusable && channel.isComplete()) {
      const uint64_t page = Range::page(address).first;
      keep(page, std::move(found));
      if (offered(record)) keepDirectAccess(page, channel, record);
    }
    if (!isBeyondWindow) return result;
    return serveInPieces(
        address, record, [=](uint64_t at) { return at == address ? windowEnd : Range::page(at).last; },
        [this](uint64_t at, DataTransferRecord& piece) { return access(at, piece); });
  });
}

template <class Access, size_t lines>
template <class Send>
Tx_Result RouteTable<Access, lines>::send(DataTransferRecord& record, Send send) {
  struct AccessInProgress {
    RouteTable& table;
    explicit AccessInProgress(RouteTable& table) : table(table) { ++table.accessesInProgress_; }
    ~AccessInProgress() { --table.accessesInProgress_; }
  } accessInProgress(*this);
  const uint32_t resets = resets_;
  record.refuseDirectAccess();
  record.directRequested = true;
  const Tx_Result result = send();
  return resets == resets_ ? result : Tx_Result::RESET_OCCURRED;
}

template <class Access, size_t lines>
void RouteTable<Access, lines>::keep(uint64_t page, std::unique_ptr<Channel<Access>> channel) {
  const size_t first = retired_.size();
  if (auto known = channels_.find(page); known != channels_.end()) drop(known);
  channel->window = channel->window & Range::page(page);
  lines_[lineOf(page)] = {.page = page, .channel = channel.get()};
  channels_.emplace(page, std::move(channel));
  revokeRetired(first);
}

template <class Access, size_t lines>
void RouteTable<Access, lines>::keepDirectAccess(uint64_t page, const Channel<Access>& channel,
                                                 const DataTransferRecord& record) {
  if (!channel.reusable) return;
  const Range window = channel.atMaster(record.directWindow);
  Line& line = lines_[lineOf(page)];
  if (line.channel != &channel || !(window & channel.window).contains(Range::page(page))) return;
  line.host = offered(record) + (page - window.first);
  line.directPage = page;
}

template <class Access, size_t lines>
void RouteTable<Access, lines>::forget(Range addresses) {
  if (addresses.empty() || (channels_.empty() && beingFound_.empty())) return;
  for (size_t i = 0; i < beingFound_.size(); ++i) {
    if (beingFound_[i]->window.overlaps(addresses)) beingFound_[i]->revoke();
  }
  const size_t first = retired_.size();
  const uint64_t firstPage = Range::page(addresses.first).first;
  if ((addresses.last - firstPage) / kPageSize < channels_.size()) {
    for (uint64_t page = firstPage;; page += kPageSize) {
      if (auto known = channels_.find(page); known != channels_.end()) drop(known);
      if (addresses.last - page < kPageSize) break;
    }
  } else {
    for (auto known = channels_.begin(); known != channels_.end();) {
      known = addresses.overlaps(Range::page(known->first)) ? drop(known) : std::next(known);
    }
  }
  revokeRetired(first);
}

template <class Access, size_t lines>
typename RouteTable<Access, lines>::Known::iterator RouteTable<Access, lines>::drop(
    typename Known::iterator known) {
  Line& line = lines_[lineOf(known->first)];
  if (line.page == known->first) line = {};
  retired_.push_back(std::move(known->second));
  return channels_.erase(known);
}

/// Revokes the channels from this index on. Their handlers may then access or change the bus at once.
template <class Access, size_t lines>
void RouteTable<Access, lines>::revokeRetired(size_t first) {
  ++accessesInProgress_;
  for (const size_t end = retired_.size(); first < end; ++first) retired_[first]->revoke();
  if (--accessesInProgress_ == 0) retired_.clear();
}

template class RouteTable<AccessRead>;
template class RouteTable<AccessWrite>;
template class RouteTable<AccessRead, 1>;
template class RouteTable<AccessWrite, 1>;

}  // namespace tq
