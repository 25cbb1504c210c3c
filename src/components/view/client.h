// Helpers for the clients of a component's debug view: whole lists, readable errors, and the commands that
// users give to a processor.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "components/view/interface.h"

namespace eslapi {

/// Reads a whole list, which a debug view returns in pages. `readPage` takes the start index and the desired
/// number of records, and pointers for the actual number and the records. A page that fails ends the list.
template <typename Record, typename ReadPage>
std::vector<Record> readList(ReadPage readPage, uint32_t pageSize = 100) {
  std::vector<Record> records;
  // Most lists are short, and the records are large: the first page is a small one.
  for (uint32_t page = std::min(4u, pageSize);; page = std::min(8 * page, pageSize)) {
    const auto start = static_cast<uint32_t>(records.size());
    uint32_t actual = 0;
    records.resize(start + page);
    const KUMOReturn_t status = readPage(start, page, &actual, records.data() + start);
    records.resize(start + std::min(actual, page));
    if (status != KUMO_STATUS_OK || actual < page) return records;
  }
}

inline std::vector<KUMOMemSpaceDesc_t> readMemorySpaces(KUMO& target) {
  return readList<KUMOMemSpaceDesc_t>([&](auto... page) { return target.KUMOMemGetSpaces(page...); });
}

/// Finds a memory space by its name or its number. Returns null if there is none.
const KUMOMemSpaceDesc_t* findMemorySpace(std::span<const KUMOMemSpaceDesc_t> spaces, std::string_view text);

/// The target's own message for its last failure, or else the status.
std::string errorText(KUMO& target, KUMOReturn_t status);

/// Both return an error text, which is empty on success. Without a thread, the breakpoint is for all threads.
std::string setBreakpoint(KUMO& target, uint64_t address, std::optional<uint32_t> thread);
std::string setProgramCounter(KUMO& target, uint64_t address);

}  // namespace eslapi
