// How a slave or a bridge has the device behind it serve an access.
#pragma once

#include "bus/ports.h"

namespace tq {

/// Calls the device once for each beat, until the record says that all are done: a device may serve several
/// at once.
template <class Access>
Tx_Result callForEachBeat(Device& device, uint64_t address, DataTransferRecord& record) {
  auto call = [&](Transaction<Access> beat) {
    if constexpr (Access::isRead) {
      return record.attributes->isDebug() ? device.debugRead(beat) : device.read(beat);
    } else {
      return record.attributes->isDebug() ? device.debugWrite(beat) : device.write(beat);
    }
  };
  record.beatsDone = 0;
  if (record.beats <= 1) {
    const Tx_Result result = call({address, &record});
    if (record.beatResults && record.beatsDone < record.beats) {
      *record.beatResults = static_cast<uint8_t>(result);
    }
    record.beatsDone = record.beats;
    if (result != Tx_Result::OK) record.refuseDirectAccess();
    return result;
  }
  uint8_t* const data = record.data;
  Tx_Result result = Tx_Result::OK;
  for (; record.beatsDone < record.beats; ++record.beatsDone) {
    const uint64_t done = uint64_t{record.beatsDone} * record.beatSize();
    record.data = data + done;
    const Tx_Result beat = call({address + done, &record});
    if (beat != Tx_Result::OK) result = beat;
    if (record.beatsDone == record.beats) break;
    if (record.beatResults) record.beatResults[record.beatsDone] = static_cast<uint8_t>(beat);
  }
  record.data = data;
  if (result != Tx_Result::OK) record.refuseDirectAccess();
  return result;
}

}  // namespace tq
