#include "debug/sorel/memory.h"

#include <bit>

#include "debug/sorel/message_stream.h"

namespace sorel {

namespace {

[[noreturn]] void fail(int32_t code, std::string message) {
  throw SorelErrorException(code, std::move(message));
}

uint64_t addressOf(const SorelIncomingRequest& request, const MemorySpaceInfo& space,
                   const std::string& complaint) {
  const auto address = request.getArg<uint64_t>("address");
  if (address < space.minAddr || address > space.maxAddr) fail(E_address_out_of_range, complaint);
  return address;
}

SorelValueMap attributesOf(const SorelIncomingRequest& request, const MemorySpaceInfo& space,
                           const char* unknown = "Unsupported attribute name.",
                           const char* wrong = "Unsupported attribute value.") {
  auto attributes = request.getArg("attrib", SorelValueMap());
  for (const auto& [name, value] : attributes) {
    const auto known = space.attrib.find(name);
    if (known == space.attrib.end()) fail(E_unsupported_attribute_name, unknown);
    if (value.typeName().empty() || value.typeName() != known->second.type) {
      fail(E_unsupported_attribute_value, wrong);
    }
  }
  return attributes;
}

MemoryAccess accessOf(const SorelIncomingRequest& request, const MemorySpaceInfo& space,
                      const std::string& verb) {
  MemoryAccess access;
  access.address = addressOf(request, space, "address " + verb + " be within [minAddr...maxAddr]");
  access.byteWidth = request.getArg<uint64_t>("byteWidth");
  if (!std::has_single_bit(access.byteWidth)) fail(E_data_size_error, "byteWidth " + verb + " be power of 2");
  if (access.address % access.byteWidth != 0) fail(E_unaligned_access, "address must be naturally aligned");
  access.count = request.getArg<uint64_t>("count");
  if (access.count == 0) fail(E_data_size_error, "Count " + verb + " be non-zero");
  constexpr uint64_t kErrorBytes = 2 * sizeof(uint64_t);  // that each element may add to the answer
  if (access.byteWidth > kMaxMessageBytes ||
      access.count > kMaxMessageBytes / (access.byteWidth + kErrorBytes))
    fail(E_data_size_error, "The access is too large");
  access.attrib = attributesOf(request, space);
  return access;
}

}  // namespace

SorelInstanceMemory::SorelInstanceMemory(SorelInstance& instance)
    : SorelAddOn(instance), events_(instance.get<SorelInstanceEvent>()) {
  instance.registerFunction("memory_getMemorySpaces", [this](auto&) {
    std::vector<MemorySpaceInfo> infos;
    for (const MemorySpace& space : spaces_) infos.push_back(space.info);
    return SorelValue(infos);
  });
  instance.registerFunction("memory_read", [this](auto& request) {
    const MemorySpace& space = spaceOf(request);
    MemoryAccess access = accessOf(request, space.info, "must");
    access.data.resize((access.byteCount() + 7) / 8);
    const int32_t code = space.read ? space.read(access) : E_not_implemented;
    if (code != E_ok) fail(code, "Failed to read memory");
    Members result{{"data", access.data}};
    if (!access.error.empty()) result.emplace_back("error", access.error);
    return SorelValue(result);
  });
  instance.registerFunction("memory_write", [this](auto& request) {
    const MemorySpace& space = spaceOf(request);
    MemoryAccess access = accessOf(request, space.info, "should");
    access.data = request.template getArg<Words>("data");
    if (access.data.size() < (access.byteCount() + 7) / 8)
      fail(E_data_size_error, "Not enough data for count elements");
    const int32_t code = space.write ? space.write(access) : E_not_implemented;
    events_.notifyStateChanged();
    if (code != E_ok) fail(code, "Failed to read memory");
    Members result;
    if (!access.error.empty()) result.emplace_back("error", access.error);
    return SorelValue(result);
  });
  // Nobody offers translations or more to know about an address, but clients may ask.
  instance.registerFunction("memory_translateAddress", [this](auto& request) -> SorelInstance::Answer {
    const MemorySpace& space = spaceOf(request);
    spaceOf(request, "outSpaceId");
    addressOf(request, space.info, "address should be within [minAddr...maxAddr]");
    fail(E_unsupported_translation, "Unsupported translation.");
  });
  instance.registerFunction("memory_getUsefulAddressTranslations",
                            [](auto&) { return SorelValue(std::vector<SorelValue>()); });
  instance.registerFunction("memory_getSidebandInfo", [this](auto& request) {
    const MemorySpace& space = spaceOf(request);
    addressOf(request, space.info, "The address is out of range");
    attributesOf(request, space.info, "Invalid attribute.", "Invalid attribute.");
    return SorelValue(SorelValueMap());
  });
}

SorelInstanceMemory::MemorySpace& SorelInstanceMemory::addMemorySpace(std::string name) {
  MemorySpace& space = spaces_.emplace_back();
  space.info.spaceId = spaces_.size() - 1;
  space.info.name = std::move(name);
  return space;
}

const SorelInstanceMemory::MemorySpace& SorelInstanceMemory::spaceOf(const SorelIncomingRequest& request,
                                                                     const char* argument) const {
  const auto spaceId = request.getArg<uint64_t>(argument);
  if (spaceId >= spaces_.size()) fail(E_unknown_memory_space_id, "Unknown memory space id.");
  return spaces_[spaceId];
}

}  // namespace sorel
