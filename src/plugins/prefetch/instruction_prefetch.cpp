// An example of a plug-in that fetches instructions ahead of their use: the line that runs next, and a few
// after it.
#include <algorithm>
#include <cstdint>
#include <iterator>
#include <memory>
#include <optional>

#include "plugins/built_in.h"
#include "plugins/factory_plugin.h"

namespace kt {
namespace {

/// The size of an instruction in bytes, by the code of its instruction set; 0 for an unknown one.
uint64_t sizeOf(uint32_t code) {
  constexpr uint64_t sizes[] = {4, 2, 1, 2, 4, 2};
  return code < std::size(sizes) ? sizes[code] : 0;
}

uint64_t align(uint64_t address, uint32_t code) {
  return address - address % std::max<uint64_t>(sizeOf(code), 1);
}

class InstPrefetchHandler final : public InstPrefetchHandlerInterface {
 public:
  InstPrefetchHandler(InstPrefetchFetchInterface& fetches, uint32_t depth, uint32_t context, uint32_t step)
      : fetches_(fetches), depth_(depth), context_(context), step_(step) {}

  void release() override { delete this; }

  uint64_t instructionFetch(uint64_t address, uint32_t code, uint64_t nextAddress, uint32_t nextCode,
                            bool taken, bool, uint32_t) override {
    address = align(address, code);
    catchUp(address);
    expected_ = taken ? align(nextAddress, nextCode) : address + sizeOf(code);
    if (fetches_.isPresent(*expected_, context_)) return true;
    return prefetchRun(*expected_);
  }

 private:
  /// Fetches the lines that were jumped over since the last fetch, unless they are too many.
  void catchUp(uint64_t address) {
    constexpr uint64_t mostLines = 64;
    if (!expected_ || *expected_ > address || address - *expected_ > mostLines * step_) return;
    for (uint64_t at = *expected_; at <= address; at += step_)
      if (!fetches_.isPresent(at, context_)) at = prefetchRun(at);
  }

  /// Prefetches a run of lines. Returns where the next run would start.
  uint64_t prefetchRun(uint64_t start) {
    fetches_.prefetch(start, context_);
    uint64_t at = start + step_;
    for (uint32_t i = 0; i < depth_; ++i, at += step_)
      if (!fetches_.isPresent(at, context_)) fetches_.prefetch(at, context_);
    return at;
  }

  InstPrefetchFetchInterface& fetches_;
  const uint32_t depth_, context_, step_;
  std::optional<uint64_t> expected_;  // none before the first fetch
};

class InstPrefetchPlugin final : public InstPrefetchPluginInterface {
  InstPrefetchHandlerInterface* createHandler(InstPrefetchFetchInterface& fetches, uint32_t depth,
                                              uint32_t context, uint32_t step) override {
    return new InstPrefetchHandler(fetches, depth, context, step);
  }
};

class InstPrefetchFactoryPlugin final : public FactoryPlugin<InstPrefetchPluginInterface> {
  std::unique_ptr<InstPrefetchPluginInterface> create() override {
    return std::make_unique<InstPrefetchPlugin>();
  }
};

}  // namespace

QTR::v0::PluginFactory& instructionPrefetchFactory() {
  static GenericPluginFactory<InstPrefetchFactoryPlugin> factory{"InstPrefetch", {}};
  return factory;
}

}  // namespace kt
