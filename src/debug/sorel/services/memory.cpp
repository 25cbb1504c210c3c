#include "debug/sorel/services/memory.h"

#include <bit>

#include "debug/sorel/transport/message_stream.h"

namespace sorel {

namespace {

uint64_t checkAddress(uint64_t address, const MemorySpaceInfo& space, const std::string& complaint) {
  if (address < space.minAddr || address > space.maxAddr) fail(E_address_out_of_range, complaint);
  return address;
}

void checkAttributes(const SorelValueMap& attributes, const MemorySpaceInfo& space,
                     const char* unknown = "Unsupported attribute name.",
                     const char* wrong = "Unsupported attribute value.") {
  for (const auto& [name, value] : attributes) {
    const auto known = space.attrib.find(name);
    if (known == space.attrib.end()) fail(E_unsupported_attribute_name, unknown);
    if (value.typeName().empty() || value.typeName() != known->second.type) {
      fail(E_unsupported_attribute_value, wrong);
    }
  }
}

MemoryAccess accessOf(const SorelIncomingRequest& request, const MemorySpaceInfo& space,
                      const std::string& verb) {
  MemoryAccess access;
  access.address = checkAddress(request.getArg<uint64_t>("address"), space,
                                "address " + verb + " be within [minAddr...maxAddr]");
  access.byteWidth = request.getArg<uint64_t>("byteWidth");
  if (!std::has_single_bit(access.byteWidth)) fail(E_data_size_error, "byteWidth " + verb + " be power of 2");
  if (access.address % access.byteWidth != 0) fail(E_unaligned_access, "address must be naturally aligned");
  access.count = request.getArg<uint64_t>("count");
  if (access.count == 0) fail(E_data_size_error, "Count " + verb + " be non-zero");
  constexpr uint64_t kErrorBytes = 2 * sizeof(uint64_t);  // that each element may add to the answer
  if (access.byteWidth > kMaxMessageBytes ||
      access.count > kMaxMessageBytes / (access.byteWidth + kErrorBytes))
    fail(E_data_size_error, "The access is too large");
  access.attrib = request.getArg("attrib", SorelValueMap());
  checkAttributes(access.attrib, space);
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
  instance.registerFunction("memory_read", [this](auto& request) { return read(request); });
  instance.registerFunction("memory_write", [this](auto& request) { return write(request); });
  instance.registerFunction("memory_translateAddress", [this](auto& request) { return translate(request); });
  instance.registerFunction("memory_getUsefulAddressTranslations",
                            [this](auto&) { return SorelValue(translations_); });
  instance.registerFunction("memory_getSidebandInfo", [this](auto& request) { return getSideband(request); });
}

SorelValue SorelInstanceMemory::read(const SorelIncomingRequest& request) {
  const MemorySpace& space = spaceOf(request.getArg<uint64_t>("spaceId"));
  MemoryAccess access = accessOf(request, space.info, "must");
  access.data.resize((access.byteCount() + 7) / 8);
  perform("Failed to read memory", space.read, access);
  Members result{{"data", access.data}};
  if (!access.error.empty()) result.emplace_back("error", access.error);
  return result;
}

SorelValue SorelInstanceMemory::write(const SorelIncomingRequest& request) {
  const MemorySpace& space = spaceOf(request.getArg<uint64_t>("spaceId"));
  MemoryAccess access = accessOf(request, space.info, "should");
  access.data = request.getArg<Words>("data");
  const size_t words = (access.byteCount() + 7) / 8;
  if (access.data.size() < words) fail(E_data_size_error, "Not enough data for count elements");
  if (access.data.size() > words)
    fail(E_data_size_error, "More data than count elements need: they are packed into 64-bit words");
  const int32_t code = space.write ? space.write(access) : E_not_implemented;
  events_.notifyStateChanged();
  require(code, "Failed to read memory");  // clients know this text for both functions
  Members result;
  if (!access.error.empty()) result.emplace_back("error", access.error);
  return result;
}

SorelValue SorelInstanceMemory::translate(const SorelIncomingRequest& request) const {
  const auto spaceId = request.getArg<uint64_t>("spaceId"),
             outSpaceId = request.getArg<uint64_t>("outSpaceId");
  const MemorySpaceInfo& space = spaceOf(spaceId).info;
  spaceOf(outSpaceId);
  const uint64_t address = checkAddress(request.getArg<uint64_t>("address"), space,
                                        "address should be within [minAddr...maxAddr]");
  for (const AddressTranslation& translation : translations_) {
    if (translation.inSpaceId != spaceId || translation.outSpaceId != outSpaceId) continue;
    Words addresses;
    perform("Failed to translate address", translation.translate, address, addresses);
    return Members{{"address", addresses}};
  }
  fail(E_unsupported_translation, "Unsupported translation.");
}

SorelValue SorelInstanceMemory::getSideband(const SorelIncomingRequest& request) const {
  const auto spaceId = request.getArg<uint64_t>("spaceId"), address = request.getArg<uint64_t>("address");
  const auto attributes = request.getArg("attrib", SorelValueMap());
  const auto names = request.getArg("request", std::vector<std::string>());
  const MemorySpace& space = spaceOf(spaceId);
  checkAddress(address, space.info, "The address is out of range");
  checkAttributes(attributes, space.info, "Invalid attribute.", "Invalid attribute.");
  SorelValueMap result;
  if (space.getSideband)
    perform("Failed to get sideband info.", space.getSideband, address, attributes, names, result);
  return result;
}

SorelInstanceMemory::MemorySpace& SorelInstanceMemory::addMemorySpace(std::string name) {
  MemorySpace& space = spaces_.emplace_back();
  space.info.spaceId = spaces_.size() - 1;
  space.info.name = std::move(name);
  return space;
}

const SorelInstanceMemory::MemorySpace& SorelInstanceMemory::spaceOf(uint64_t spaceId) const {
  if (spaceId >= spaces_.size()) fail(E_unknown_memory_space_id, "Unknown memory space id.");
  return spaces_[spaceId];
}

}  // namespace sorel
