#include "performance.h"

#include "instruction.h"

namespace pexim {
namespace {

constexpr const char* kTypeName = "ZURN_Pexim-K7";

/// The number by which plug-ins know the size of an instruction.
uint32_t codeOf(const Core::Fetch& fetch) { return fetch.length == 2; }

}  // namespace

InstructionCosts::InstructionCosts(const RefinedCore& refined, std::unique_ptr<kt::CPIPluginInterface> plugin)
    : core_(refined.core),
      plugin_(std::move(plugin)),
      handler_(plugin_->GetHandler(refined.instanceName.c_str(), kTypeName)) {
  if (!handler_) return;
  core_.refine(&Core::Refinements::cost, [this](uint32_t instruction) {
    constexpr int32_t onlyInstructionSet = 0;
    return handler_->ComputeCpi(fullInstruction(instruction), onlyInstructionSet);
  });
}

InstructionCosts::~InstructionCosts() {
  if (!handler_) return;
  core_.refine(&Core::Refinements::cost, {});
  plugin_->ReleaseHandler(handler_);
}

DataCache::DataCache(const RefinedCore& refined, std::unique_ptr<kt::DataPrefetchPluginInterface> plugin)
    : refined_(refined), plugin_(std::move(plugin)) {
  if (!plugin_->matches(0, 0, 0)) return;
  handler_.reset(plugin_->createHandler(*this));
  if (!handler_) return;
  handler_->reset();
  refined_.core.refine(&Core::Refinements::accessed, [this](uint32_t address) {
    handler_->access(0, 0, address, 0);
    if (tags_.use(address)) refined_.lines.fire(address, Cache::Data, Reason::Miss);
  });
}

DataCache::~DataCache() {
  if (!handler_) return;
  refined_.core.refine(&Core::Refinements::accessed, {});
  handler_->release();
}

void DataCache::prefetch(uint64_t address, uint64_t, uint32_t) {
  if (tags_.use(address)) refined_.lines.fire(address, Cache::Data, Reason::Prefetch);
}

InstructionCache::InstructionCache(const RefinedCore& refined,
                                   std::unique_ptr<kt::InstPrefetchPluginInterface> plugin)
    : refined_(refined), plugin_(std::move(plugin)) {
  constexpr uint32_t linesAhead = 2;
  handler_ = plugin_->createHandler(*this, linesAhead, 0, CacheTags::kLineSize);
  if (!handler_) return;
  refined_.core.refine(&Core::Refinements::fetched, [this](const Core::Fetch& fetch) { fetched(fetch); });
}

InstructionCache::~InstructionCache() {
  if (!handler_) return;
  refined_.core.refine(&Core::Refinements::fetched, {});
  handler_->release();
}

/// Reports the fetch before this one, because plug-ins also want to know what comes next.
void InstructionCache::fetched(const Core::Fetch& fetch) {
  const uint64_t instructions = refined_.core.instructions();
  const uint64_t ran = instructions - std::exchange(instructions_, instructions);
  // A loop can lead back to the instruction after the last fetch, and a handler can begin there.
  const bool trapped = std::exchange(traps_, refined_.core.traps()) != refined_.core.traps();
  const bool follows = fetch.address == last_.address + last_.length && ran == 1 && !trapped;
  const bool jumped = fetch.lengthBefore == 0 && !follows;
  if (fetch.lengthBefore) last_ = {fetch.address - fetch.lengthBefore, fetch.lengthBefore};
  constexpr uint64_t mostInLine = CacheTags::kLineSize / 2;  // a larger count comes from a checkpoint
  if (last_.length)
    handler_->instructionFetch(last_.address, codeOf(last_), fetch.address, codeOf(fetch), jumped, false,
                               ran <= mostInLine ? static_cast<uint32_t>(ran) : 0);
  if (tags_.use(fetch.address)) refined_.lines.fire(fetch.address, Cache::Instructions, Reason::Miss);
  last_ = fetch;
}

void InstructionCache::prefetch(uint64_t address, uint32_t) {
  if (tags_.use(address)) refined_.lines.fire(address, Cache::Instructions, Reason::Prefetch);
}

}  // namespace pexim
