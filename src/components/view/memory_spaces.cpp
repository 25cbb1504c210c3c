#include "components/view/memory_spaces.h"

#include <algorithm>

namespace kt {

using namespace eslapi;

uint32_t MemorySpaces::add(DebugMemorySpace space) {
  spaces_.push_back(std::move(space));
  return uint32_t(spaces_.size() - 1);
}

const DebugMemoryBlock* MemorySpaces::findBlock(const KUMOAddress_t& address) const {
  if (address.spaceId >= spaces_.size()) return nullptr;
  for (const DebugMemoryBlock& block : spaces_[address.spaceId].blocks) {
    if (address.addr >= block.start && address.addr - block.start < block.size) return &block;
  }
  return nullptr;
}

KUMOReturn_t MemorySpaces::getSpaces(uint32_t start, uint32_t desired, uint32_t* actual,
                                     KUMOMemSpaceDesc_t* out) const {
  return copyPage(spaces_.size(), start, desired, actual, out, [&](size_t i, KUMOMemSpaceDesc_t& record) {
    const DebugMemorySpace& space = spaces_[i];
    record = {.memSpaceName = space.name,
              .description = space.description,
              .memSpaceId = uint32_t(i),
              .bitsPerMau = space.bitsPerMau,
              .maxAddress = space.maxAddress,
              .nrMemBlocks = uint32_t(space.blocks.size()),
              .isProgramMemory = space.isProgramMemory,
              .isVirtualMemory = space.isVirtualMemory,
              .isCache = space.isCache,
              .endianness = space.endianness,
              .invariance = space.invariance,
              .dwarfMemSpaceId = record.dwarfMemSpaceId,  // unchanged, like the next one
              .canonicalMemoryNumber = record.canonicalMemoryNumber};
  });
}

KUMOReturn_t MemorySpaces::getBlocks(uint32_t space, uint32_t start, uint32_t desired, uint32_t* actual,
                                     KUMOMemBlockInfo_t* out) const {
  static const std::vector<DebugMemoryBlock> none;
  const auto& blocks = space < spaces_.size() ? spaces_[space].blocks : none;
  return copyPage(blocks.size(), start, desired, actual, out, [&](size_t i, KUMOMemBlockInfo_t& record) {
    const DebugMemoryBlock& block = blocks[i];
    record = {.name = block.name,
              .description = block.description,
              .id = uint16_t(i),
              .parentID = block.parentID,
              .startAddr = block.start,
              .endAddr = block.start + block.size - 1,
              .cyclesToAccess = block.cyclesToAccess,
              .readWrite = !block.write  ? KUMO_MEM_ReadOnly
                           : !block.read ? KUMO_MEM_WriteOnly
                                         : KUMO_MEM_ReadWrite,
              .endianness = block.endianness,
              .invariance = block.invariance};
    std::ranges::copy(block.unitSizes, record.supportedMultiplesOfMAU.begin());
  });
}

template <class Function, class Data>
KUMOReturn_t MemorySpaces::access(const KUMOAddress_t& start, uint32_t units, uint32_t unitSize, Data* data,
                                  uint32_t* actual, bool doSideEffects,
                                  Function DebugMemoryBlock::*function) const {
  if (!data || !actual) return KUMO_STATUS_IllegalArgument;
  *actual = 0;
  if (units == 0) return KUMO_STATUS_OK;
  if (unitSize == 0) return KUMO_STATUS_IllegalArgument;
  const DebugMemoryBlock* block = findBlock(start);
  if (!block) return KUMO_STATUS_ArgNotSupported;
  const uint32_t bytesPerMau = (spaces_[start.spaceId].bitsPerMau + 7) / 8;
  const uint32_t mausPerUnit = unitSize / bytesPerMau;
  const bool isSupported =
      mausPerUnit == 1 || std::ranges::find(block->unitSizes, mausPerUnit) != block->unitSizes.end();
  if (unitSize % bytesPerMau || !isSupported) return KUMO_STATUS_ArgNotSupported;
  if (!(block->*function)) return KUMO_STATUS_PermissionDenied;

  const uint64_t room = (block->size - (start.addr - block->start)) / mausPerUnit;
  const size_t size = size_t(std::min<uint64_t>(units, room)) * unitSize;
  const size_t done = (block->*function)(start.addr, data, size, unitSize, doSideEffects);
  *actual = uint32_t(done / unitSize);
  return done == size ? KUMO_STATUS_OK : KUMO_STATUS_GeneralError;
}

KUMOReturn_t MemorySpaces::read(const KUMOFullAddress_t& start, uint32_t units, uint32_t unitSize,
                                uint8_t* data, uint32_t* actual, bool doSideEffects) const {
  return access(start.location, units, unitSize, data, actual, doSideEffects, &DebugMemoryBlock::read);
}

KUMOReturn_t MemorySpaces::write(const KUMOFullAddress_t& start, uint32_t units, uint32_t unitSize,
                                 const uint8_t* data, uint32_t* actual, bool doSideEffects) const {
  const Status status =
      access(start.location, units, unitSize, data, actual, doSideEffects, &DebugMemoryBlock::write);
  return status == KUMO_STATUS_OK && *actual < units ? KUMO_STATUS_GeneralError : status;
}

KUMOFullAddress_t MemorySpaces::toPhysical(const KUMOAddress_t& address) const {
  const DebugMemoryBlock* block = findBlock(address);
  uint64_t physical = 0;
  if (block && block->translate && block->translate(address.addr, physical))
    return {.location = {address.spaceId, physical}};
  return {.location = {kNone, ~uint64_t(0)}};
}

}  // namespace kt
