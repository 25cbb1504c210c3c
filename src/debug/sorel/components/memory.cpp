#include "debug/sorel/components/parts.h"

#include <algorithm>

#include "components/view/client.h"
#include "debug/sorel/services/memory.h"

namespace sorel {

using namespace eslapi;

namespace {

/// If only a part of an access was done, reports an error for each missing element.
int32_t finishAccess(MemoryAccess& access, uint32_t done, KUMOReturn_t status) {
  const int32_t code = status == KUMO_STATUS_GeneralError || status == KUMO_STATUS_PermissionDenied
                           ? E_error_memory_abort
                           : E_internal_error;
  for (uint64_t i = done; i < access.count; ++i) {
    access.error.insert(access.error.end(),
                        {access.address + i * access.byteWidth, static_cast<uint64_t>(code)});
  }
  return E_ok;
}

}  // namespace

void publishMemorySpaces(KUMO& target, SorelInstance& instance) {
  for (const KUMOMemSpaceDesc_t& description : readMemorySpaces(target)) {
    auto& space = instance.get<SorelInstanceMemory>().addMemorySpace(description.memSpaceName.str());
    space.info.description = description.description.str();
    space.info.minAddr = description.minAddress;
    space.info.maxAddr = description.maxAddress;
    constexpr const char* kEndianness[] = {"variable", "little", "big", "none"};
    space.info.endianness = kEndianness[std::min<size_t>(description.endianness, 3)];
    const auto addressOf = [id = description.memSpaceId](const MemoryAccess& access) {
      return KUMOFullAddress_t{0, {id, access.address}};
    };
    space.read = [&target, addressOf](MemoryAccess& access) {
      uint32_t done = 0;
      const auto status = target.KUMOMemRead(addressOf(access), static_cast<uint32_t>(access.count),
                                             static_cast<uint32_t>(access.byteWidth),
                                             reinterpret_cast<uint8_t*>(access.data.data()), &done, false);
      return finishAccess(access, done, status);
    };
    space.write = [&target, addressOf](MemoryAccess& access) {
      uint32_t done = 0;
      const auto status = target.KUMOMemWrite(
          addressOf(access), static_cast<uint32_t>(access.count), static_cast<uint32_t>(access.byteWidth),
          reinterpret_cast<const uint8_t*>(access.data.data()), &done, false);
      return finishAccess(access, done, status);
    };
  }
}

/// The core also sees the board's memory in its own memory space.
void publishTranslations(KUMO& target, kt::CoreControl& core, SorelInstance& instance) {
  if (readMemorySpaces(target).size() < 2) return;
  instance.get<SorelInstanceMemory>().addAddressTranslation(
      {.inSpaceId = 0,
       .outSpaceId = 1,
       .description = "Addresses that the core accesses on the bus",
       .translate = [&core](uint64_t address, Words& result) {
         if (core.isOnBus(address)) result.push_back(address);
         return E_ok;
       }});
}

}  // namespace sorel
