// Accesses that cross the border of a page, an address window or a slave's region.
#pragma once

#include <algorithm>

#include "bus/transaction.h"

namespace tq {

/// Serves an access in pieces. `endOf` returns the last address that a piece may reach from a given start. If
/// a beat crosses a border or isn't aligned, it is served byte by byte. The access ends with the first piece
/// that fails, and later beats have no result. An atomic operation can't be split: it fails.
template <class EndOf, class Serve>
Tx_Result serveInPieces(uint64_t address, DataTransferRecord& record, EndOf endOf, Serve serve) {
  const uint64_t start = address;
  const uint32_t size = record.beatSize();
  if (record.beatResults)
    std::fill_n(record.beatResults, record.beats, static_cast<uint8_t>(Tx_Result::None));
  record.refuseDirectAccess();

  Tx_Result result = Tx_Result::OK;
  for (uint64_t done = 0; done < record.bytes() && result == Tx_Result::OK;) {
    const uint64_t room = std::min(record.bytes() - done, endOf(address) - address + 1);
    if (room < record.bytes() && record.atomic()) return record.finish(Tx_Result::SLVERR);
    const bool wholeBeats = address % size == 0 && room >= size;
    DataTransferRecord piece = record;
    piece.data = record.data + done;
    piece.widthCode = wholeBeats ? record.widthCode : 0;
    piece.beats = static_cast<uint32_t>(wholeBeats ? room / size : std::min(room, size - address % size));
    piece.beatsDone = 0;
    piece.beatResults =
        wholeBeats && record.beatResults ? record.beatResults + (address - start) / size : nullptr;
    result = serve(address, piece);
    if (record.beatResults && !wholeBeats) {
      for (uint64_t at = done; at < done + piece.bytes(); ++at) {
        uint8_t& beat = record.beatResults[at / size];
        beat = std::max(beat, static_cast<uint8_t>(result));
      }
    }
    done += piece.bytes();
    address += piece.bytes();
  }
  record.beatsDone = record.beats;
  return result;
}

}  // namespace tq
