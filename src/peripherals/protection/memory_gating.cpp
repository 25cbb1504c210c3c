#include "peripherals/protection/memory_gating.h"

#include <algorithm>
#include <cstring>

#include "bus/pieces.h"

using tq::DataTransferRecord;
using tq::Downstream;
using tq::Tx_Result;

void MemGating::configure(const Layout& layout) {
  layout_ = layout;
  const uint32_t wordBits = layout.blockConfig + 10;  // 32 blocks
  table_.resize(wordBits < 64 ? layout.size >> wordBits : 0);
}

bool MemGating::isBlockNonSecure(uint64_t offset) const {
  if (layout_.hasWindow && (offset < layout_.windowFirst || offset > layout_.windowLast)) return false;
  if (!layout_.hasTable) return layout_.hasWindow;
  const uint64_t block = offset >> std::min(layout_.blockConfig + 5, 63u);
  return tableWord(static_cast<uint32_t>(block / 32)) >> block % 32 & 1;
}

bool MemGating::isUniform(uint64_t pageOffset) const {
  // Pages aren't uniform if the region or the window ends or starts inside them, or if their blocks differ.
  const uint64_t last = pageOffset + tq::kPageSize - 1;
  if (last >= layout_.size) return false;
  const bool isNonSecure = isBlockNonSecure(pageOffset);
  if (layout_.hasWindow) {
    for (const uint64_t edge : {uint64_t{layout_.windowFirst}, uint64_t{layout_.windowLast} + 1}) {
      if (edge > pageOffset && edge <= last) return false;
    }
  }
  const uint64_t blockSize = uint64_t{1} << std::min(layout_.blockConfig + 5, 12u);
  for (uint64_t offset = pageOffset; offset <= last; offset += blockSize) {
    if (isBlockNonSecure(offset) != isNonSecure) return false;
  }
  return true;
}

uint32_t MemGating::decide(const Access& access) {
  const uint64_t offset = layout_.size ? access.address % layout_.size : 0;
  const Verdict verdict = judge(access, isBlockNonSecure(offset));
  if (verdict == Verdict::Pass) return tq::kPass;
  if (verdict == Verdict::RefuseAndReport) reportViolation(access);
  return respondWithError(access) ? tq::kBusError : tq::kReadAsZero;
}

uint32_t MemGating::check(tq::RemapRequest& request) {
  const uint32_t answer = decide({request.address, request.isRead, request.attributes});
  const uint64_t page = layout_.size ? request.page() % layout_.size : 0;
  if (answer == tq::kPass && !isUniform(page)) request.intermediary = this;
  return answer;
}

template <bool isRead>
Tx_Result MemGating::accessInPieces(uint64_t address, DataTransferRecord& record, Downstream& downstream) {
  if (record.beats == 0) return Tx_Result::WONT_PREFETCH;
  // Blocks and the window start and end at multiples of 32 bytes.
  auto endOfBlock = [](uint64_t address) { return address | 31; };
  return tq::serveInPieces(address, record, endOfBlock, [&](uint64_t address, DataTransferRecord& piece) {
    switch (decide({address, isRead && !piece.atomic(), downstream.attributes()})) {
      case tq::kPass:
        return downstream.pass(address, piece);
      case tq::kReadAsZero:
        if (isRead) std::memset(piece.data, 0, piece.bytes());
        return piece.finish(Tx_Result::OK);
      default:
        return piece.finish(Tx_Result::SLVERR);
    }
  });
}

Tx_Result MemGating::read(uint64_t address, DataTransferRecord& record, Downstream& downstream) {
  return accessInPieces<true>(address, record, downstream);
}

Tx_Result MemGating::write(uint64_t address, DataTransferRecord& record, Downstream& downstream) {
  return accessInPieces<false>(address, record, downstream);
}
