// An example of a plug-in that fetches data ahead of its use: it finds accesses that miss the cache at
// regular distances, and fetches the lines that come next.
#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <deque>
#include <iostream>
#include <memory>
#include <random>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "plugins/built_in.h"
#include "plugins/factory_plugin.h"

namespace kt {
namespace {

constexpr uint64_t kLineSize = 64, kRegionSize = 4096;  // no stream leaves its region
constexpr int64_t kLongestStride = 3 * kLineSize;

bool isSameRegion(uint64_t a, uint64_t b) { return (a ^ b) < kRegionSize; }

/// The user's settings. Tables may have no entries.
struct DataPrefetchSettings {
  uint32_t history_length = 0;
  uint32_t history_threshold = 0;
  uint32_t lfb_entries = 0;
  uint32_t pf_count = 0;
  uint32_t pf_tracker_count = 0;
  uint32_t pf_initial_number = 0;
  uint32_t mbs_expire = 0;
  bool prefetch_all_levels = false;
};

class ExampleDataPrefetcher final : public DataPrefetchHandlerInterface {
 public:
  ExampleDataPrefetcher(std::string name, const DataPrefetchSettings& settings,
                        DataPrefetchMemoryInterface& memory)
      : name_(std::move(name)), settings_(settings), memory_(memory) {}

  void reset() override;
  void access(uint64_t, uint64_t, uint64_t address, uint64_t context) override;
  void release() override;

 private:
  /// A line whose miss may be the start of a stream. Times are counted in accesses.
  struct Candidate {
    bool isValid = false;
    bool hasStride = false;
    uint64_t line = 0;
    int64_t stride = 0;
    uint64_t lastMiss = 0;
    uint64_t context = 0;
  };
  struct Stream {
    bool isActive = false;
    uint32_t credits = 0;  // the prefetches that it may still issue
    uint64_t start = 0;
    uint64_t next = 0;
    int64_t stride = 0;
    uint64_t lastPrefetch = 0;
    uint64_t context = 0;
  };

  void issuePrefetch();
  void track(uint64_t address, Stream& stream);
  void learn(uint64_t line, uint64_t context);
  Candidate* replaceableCandidate();
  void startStream(const Candidate& candidate);
  template <class Entry, class Suits>
  Entry* chooseRandomly(std::vector<Entry>& entries, Suits suits);

  const std::string name_;
  const DataPrefetchSettings settings_;
  DataPrefetchMemoryInterface& memory_;
  uint64_t accesses_ = 0, issued_ = 0, useful_ = 0;
  uint64_t history_ = 0;  // a bit for each access, the last one lowest; set for misses
  std::vector<Candidate> candidates_;
  std::vector<Stream> streams_;
  size_t turn_ = 0;  // the stream that may issue next
  std::deque<uint64_t> tracked_;
  std::unordered_map<uint64_t, Stream*> trackedStreams_;
  std::minstd_rand random_;  // not shared, so that runs are repeatable
};

void ExampleDataPrefetcher::reset() {
  candidates_.assign(settings_.lfb_entries, {});
  streams_.assign(settings_.pf_count, {});
  tracked_.clear();
  trackedStreams_.clear();
  turn_ = 0;
}

void ExampleDataPrefetcher::access(uint64_t, uint64_t, uint64_t address, uint64_t context) {
  ++accesses_;
  const bool hit = memory_.isPresent(address, context, DataPrefetchMemoryInterface::kNoLevel);
  if (hit && address % kLineSize == 0) {  // like the address of every prefetch
    if (const auto found = trackedStreams_.find(address); found != trackedStreams_.end()) {
      ++found->second->credits;
      ++useful_;
    }
  }
  history_ = (history_ << 1 | !hit) & ((uint64_t{1} << settings_.history_length) - 1);
  if (std::popcount(history_) <= static_cast<int>(settings_.history_threshold)) issuePrefetch();
  if (!hit) learn(address & ~(kLineSize - 1), context);
}

/// Issues a prefetch for the next stream in turn.
void ExampleDataPrefetcher::issuePrefetch() {
  if (streams_.empty()) return;
  const auto after = [&](size_t turn) { return turn + 1 == streams_.size() ? 0 : turn + 1; };
  size_t turn = std::exchange(turn_, after(turn_));
  for (size_t i = 0; i < streams_.size(); ++i, turn = after(turn)) {
    Stream& stream = streams_[turn];
    if (!stream.isActive) continue;
    track(stream.next, stream);
    if (settings_.prefetch_all_levels) {
      for (uint32_t level = 0; level < memory_.cacheLevels(); ++level)
        memory_.prefetch(stream.next, stream.context, level);
    } else {
      memory_.prefetch(stream.next, stream.context, DataPrefetchMemoryInterface::kNoLevel);
    }
    ++issued_;
    stream.next += stream.stride;
    stream.lastPrefetch = accesses_;
    stream.isActive = --stream.credits > 0 && isSameRegion(stream.next, stream.start);
    return;
  }
}

/// Remembers which stream issued the prefetch, in case it turns out to be useful.
void ExampleDataPrefetcher::track(uint64_t address, Stream& stream) {
  if (!settings_.pf_tracker_count || !trackedStreams_.emplace(address, &stream).second) return;
  if (tracked_.size() == settings_.pf_tracker_count) {
    trackedStreams_.erase(tracked_.front());
    tracked_.pop_front();
  }
  tracked_.push_back(address);
}

void ExampleDataPrefetcher::learn(uint64_t line, uint64_t context) {
  bool isKnown = false;
  for (Candidate& one : candidates_) {
    if (one.hasStride && accesses_ - one.lastMiss > settings_.mbs_expire) one.isValid = false;
    if (!one.isValid || !isSameRegion(line, one.line)) continue;
    const int64_t distance = static_cast<int64_t>(line - one.line);
    if (std::abs(distance) > kLongestStride) continue;
    isKnown = true;
    if (distance == 0) continue;
    one.line = line;
    one.lastMiss = accesses_;
    if (one.hasStride && one.stride == distance) {
      startStream(one);
    } else {
      one.hasStride = !one.hasStride;
      one.stride = distance;
    }
  }
  if (isKnown) return;
  if (Candidate* const place = replaceableCandidate())
    *place = {.isValid = true, .line = line, .lastMiss = accesses_, .context = context};
}

/// Returns a free entry, or else the oldest one without a stride, or else any.
ExampleDataPrefetcher::Candidate* ExampleDataPrefetcher::replaceableCandidate() {
  if (Candidate* const free = chooseRandomly(candidates_, [](const auto& one) { return !one.isValid; }))
    return free;
  Candidate* oldest = nullptr;
  for (Candidate& one : candidates_)
    if (!one.hasStride && (!oldest || one.lastMiss < oldest->lastMiss)) oldest = &one;
  return oldest ? oldest : chooseRandomly(candidates_, [](const auto&) { return true; });
}

void ExampleDataPrefetcher::startStream(const Candidate& candidate) {
  if (streams_.empty() || !settings_.pf_initial_number) return;
  Stream* stream = chooseRandomly(streams_, [](const auto& one) { return !one.isActive; });
  if (!stream) stream = &*std::ranges::min_element(streams_, {}, &Stream::lastPrefetch);
  *stream = {.isActive = true,
             .credits = settings_.pf_initial_number,
             .start = candidate.line,
             .next = candidate.line + candidate.stride,
             .stride = candidate.stride,
             .lastPrefetch = accesses_,
             .context = candidate.context};
}

template <class Entry, class Suits>
Entry* ExampleDataPrefetcher::chooseRandomly(std::vector<Entry>& entries, Suits suits) {
  const auto count = std::ranges::count_if(entries, suits);
  if (!count) return nullptr;
  auto chosen = random_() % count;
  return &*std::ranges::find_if(entries, [&](const Entry& entry) { return suits(entry) && !chosen--; });
}

void ExampleDataPrefetcher::release() {
  std::cout << name_ << ": " << issued_ << " prefetches issued\n"
            << name_ << ": " << useful_ << " hits detected on recent prefetches" << std::endl;
}

class DataPrefetchFactoryPlugin final : public FactoryPlugin<DataPrefetchPluginInterface>,
                                        public DataPrefetchSettings {
 public:
  uint32_t cluster = 0, subcluster = 0;
  uint32_t cores = 0;  // a bit for each

 private:
  class DataPrefetchPlugin final : public DataPrefetchPluginInterface {
   public:
    explicit DataPrefetchPlugin(DataPrefetchFactoryPlugin& owner) : owner_(owner) {}
    bool matches(uint32_t cluster, uint32_t subcluster, uint32_t core) override {
      return cluster == owner_.cluster && subcluster == owner_.subcluster && core < 32 &&
             (owner_.cores >> core & 1);
    }
    DataPrefetchHandlerInterface* createHandler(DataPrefetchMemoryInterface& memory) override {
      return new ExampleDataPrefetcher(owner_.GetName(), owner_, memory);
    }

   private:
    DataPrefetchFactoryPlugin& owner_;
  };

  std::unique_ptr<DataPrefetchPluginInterface> create() override {
    return std::make_unique<DataPrefetchPlugin>(*this);
  }
};

}  // namespace

QTR::v0::PluginFactory& dataPrefetchFactory() {
  using P = DataPrefetchFactoryPlugin;
  static GenericPluginFactory<P> factory{
      "DataPrefetch",
      {{"cluster", &P::cluster, 0, {0, 7}, "Cluster number to bind to"},
       {"subcluster", &P::subcluster, 0, {0, 7}, "Subcluster number to bind to"},
       {"cores", &P::cores, Hex{0xffff}, {0, 0xffff}, "Bitmap of cores to bind to"},
       {"history_length", &P::history_length, 12, {1, 63}, "Length of history to maintain"},
       {"history_threshold",
        &P::history_threshold,
        3,
        {0, 63},
        "Number of historic misses before issuing pf"},
       {"lfb_entries", &P::lfb_entries, 8, {0, 1024}, "Number of access streams to track"},
       {"pf_count", &P::pf_count, 4, {0, 1024}, "Number of prefetch streams available"},
       {"pf_tracker_count",
        &P::pf_tracker_count,
        100,
        {0, 1024},
        "Number of prefetches tracked for utility measurement"},
       {"pf_initial_number",
        &P::pf_initial_number,
        4,
        {0, 1024},
        "Initial number of prefetches to issue for new stream"},
       {"mbs_expire", &P::mbs_expire, 256, {0, 1024}, "Lifetime for unused potential stride detection"},
       {"prefetch_all_levels", &P::prefetch_all_levels, false, "Prefetch to all cache levels"}}};
  return factory;
}

}  // namespace kt
