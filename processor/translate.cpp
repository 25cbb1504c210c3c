#include "translate.h"

#ifndef HAS_ASMJIT

std::unique_ptr<pexim::Translator> pexim::Translator::create(const Core&) { return nullptr; }

#else

#include <asmjit/x86.h>

#include <algorithm>
#include <cstddef>
#include <unordered_map>
#include <utility>
#include <vector>

#include "host_code.h"

namespace pexim {
namespace {

using Op = Core::Op;

constexpr size_t kMostCode = 16 << 20;  // in bytes

/// Maps its memory twice, so that no page can be both written and executed at the same address.
class HostTranslator final : public Translator {
 public:
  explicit HostTranslator(const Core& core) : core_(core) {}

  void translate(const Op* block, Core::Context& context) override {
    if (size_ > kMostCode) forget();
    block->handler = plainHandler(*block);
    const auto translation = std::make_shared<Translation>(BlockGroup(block, context));
    const std::vector<BlockGroup::Block>& blocks = translation->group.blocks();
    if (!translation->group.isWorthIt()) return;
    asmjit::CodeHolder code;
    code.init(runtime_.environment());
    const std::vector<size_t> entries = writeHostCode(core_, context, translation->group, code);
    if (entries.empty() || runtime_.add(&translation->start, &code) != asmjit::kErrorOk) return;
    translation->size = code.codeSize();
    size_ += translation->size;
    for (size_t i = 0; i < blocks.size(); ++i) {
      const Op* first = blocks[i].first;
      translations_.insert({first, translation});
      // The other blocks can also start here, unless they already have code of their own.
      if (i > 0 && first->runs >= block->runs) continue;
      first->runs = block->runs;
      first->handler = reinterpret_cast<Op::Handler>(translation->start + entries[i]);
    }
  }

  void forget(const Op* block) override {
    for (auto found = translations_.find(block); found != translations_.end();
         found = translations_.find(block)) {
      const std::shared_ptr<Translation> translation = found->second;
      restoreHandlers(*translation);
      for (const BlockGroup::Block& one : translation->group.blocks()) {
        const auto [from, to] = translations_.equal_range(one.first);
        translations_.erase(
            std::find_if(from, to, [&](const auto& entry) { return entry.second == translation; }));
      }
      size_ -= translation->size;
      runtime_.release(translation->start);
    }
  }

  void forget() override {
    for (const auto& [block, translation] : translations_) restoreHandlers(*translation);
    translations_.clear();
    if (size_) runtime_.reset(asmjit::ResetPolicy::kHard);
    size_ = 0;
  }

 private:
  struct Translation {
    explicit Translation(BlockGroup group) : group(std::move(group)) {}

    BlockGroup group;
    std::byte* start = nullptr;
    size_t size = 0;
  };

  static void restoreHandlers(const Translation& translation) {
    for (const BlockGroup::Block& block : translation.group.blocks()) {
      const auto handler = reinterpret_cast<std::byte*>(block.first->handler);
      if (handler >= translation.start && handler < translation.start + translation.size)
        countRuns(*block.first);
    }
  }

  static constexpr asmjit::JitAllocator::CreateParams kMemory{
      .options = asmjit::JitAllocatorOptions::kUseDualMapping, .blockSize = 1 << 20};

  const Core& core_;
  asmjit::JitRuntime runtime_{&kMemory};
  std::unordered_multimap<const Op*, std::shared_ptr<Translation> > translations_;  // by their blocks
  size_t size_ = 0;
};

}  // namespace

std::unique_ptr<Translator> Translator::create(const Core& core) {
  return std::make_unique<HostTranslator>(core);
}

}  // namespace pexim

// Debian's build of the library is meant for programs. Only these functions don't fit into a shared library,
// and nobody needs them.
ASMJIT_BEGIN_NAMESPACE
void DebugUtils::debugOutput(const char*) noexcept {}
const char* DebugUtils::errorAsString(Error) noexcept { return ""; }
void DebugUtils::assertionFailed(const char*, int, const char*) noexcept { std::abort(); }
ASMJIT_END_NAMESPACE

#endif
