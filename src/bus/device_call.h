// How slaves and bridges let the device behind them serve an access.
#pragma once

#include "bus/ports.h"

namespace tq {

template <class Access>
inline Tx_Result callDevice(Device& device, uint64_t address, DataTransferRecord& record) {
  const Transaction<Access> transaction{address, &record};
  if constexpr (Access::isRead) {
    return record.attributes->isDebug() ? device.debugRead(transaction) : device.read(transaction);
  } else {
    return record.attributes->isDebug() ? device.debugWrite(transaction) : device.write(transaction);
  }
}

/// Calls the device once for each beat. A device that serves all of them at once sets `beatsDone` to `beats`.
template <class Access>
[[gnu::noinline]] Tx_Result callForManyBeats(Device& device, uint64_t address, DataTransferRecord& record) {
  uint8_t* const data = record.data;
  Tx_Result result = Tx_Result::OK;
  record.beatsDone = 0;
  do {
    const uint64_t done = uint64_t{record.beatsDone} * record.beatSize();
    record.data = data + done;
    const Tx_Result beat = callDevice<Access>(device, address + done, record);
    if (beat != Tx_Result::OK) result = beat;
    if (record.beatsDone >= record.beats) break;
    if (record.beatResults) record.beatResults[record.beatsDone] = static_cast<uint8_t>(beat);
  } while (++record.beatsDone < record.beats);
  record.data = data;
  return result;
}

template <class Access>
Tx_Result callForEachBeat(Device& device, uint64_t address, DataTransferRecord& record) {
  Tx_Result result;
  if (record.isSingleBeat()) {
    result = callDevice<Access>(device, address, record);
    record.beatsDone = 1;
  } else {
    result = callForManyBeats<Access>(device, address, record);
  }
  if (result != Tx_Result::OK) record.refuseDirectAccess();
  return result;
}

}  // namespace tq
