// Memory spaces of an instance, for clients to read and write.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <string>

#include "debug/sorel/services/events.h"

namespace sorel {

struct MemorySpaceInfo {
  uint64_t spaceId = 0;
  std::string name;
  std::string description;
  uint64_t minAddr = 0;
  uint64_t maxAddr = ~uint64_t{0};
  uint64_t canonicalMsn = kNone;  // by the scheme that the property "memory.canonicalMsnScheme" names
  std::string endianness;         // "little", "big", "variable" or "none"
  std::map<std::string, ValueInfo, std::less<>> attrib;
  SorelValueMap attribDefaults;

  static auto fields() {
    using R = MemorySpaceInfo;
    return kt::listOf(required("spaceId", &R::spaceId), required("name", &R::name),
                      optional("description", &R::description), optional("minAddr", &R::minAddr),
                      optional("maxAddr", &R::maxAddr), optional("canonicalMsn", &R::canonicalMsn),
                      optional("endianness", &R::endianness), optional("attrib", &R::attrib),
                      optional("attribDefaults", &R::attribDefaults));
  }
};

/// One access by a client. The elements are packed into the words of `data` from the lowest bits up.
struct MemoryAccess {
  uint64_t address = 0;
  uint64_t byteWidth = 0;
  uint64_t count = 0;
  SorelValueMap attrib;
  Words data;   // already has the size of the access, for reads too
  Words error;  // address and error code of each element that failed

  size_t byteCount() const { return byteWidth * count; }
};

class SorelInstanceMemory final : public SorelAddOn {
 public:
  struct MemorySpace {
    MemorySpaceInfo info;
    // Each returns an error code.
    std::function<int32_t(MemoryAccess&)> read;
    std::function<int32_t(MemoryAccess&)> write;
    /// Gets additional information about an address; empty if the model has none.
    std::function<int32_t(uint64_t address, const SorelValueMap& attrib,
                          const std::vector<std::string>& request, SorelValueMap& result)>
        getSideband;
  };
  /// Translates addresses of one memory space to those of another.
  struct AddressTranslation {
    uint64_t inSpaceId = 0;
    uint64_t outSpaceId = 0;
    std::string description;
    std::function<int32_t(uint64_t address, Words& result)> translate;

    static auto fields() {
      using R = AddressTranslation;
      return kt::listOf(required("inSpaceId", &R::inSpaceId), required("outSpaceId", &R::outSpaceId),
                        required("description", &R::description));
    }
  };

  explicit SorelInstanceMemory(SorelInstance& instance);
  MemorySpace& addMemorySpace(std::string name);
  void addAddressTranslation(AddressTranslation translation) {
    translations_.push_back(std::move(translation));
  }

 private:
  const MemorySpace& spaceOf(uint64_t spaceId) const;
  SorelValue read(const SorelIncomingRequest& request);
  SorelValue write(const SorelIncomingRequest& request);
  SorelValue translate(const SorelIncomingRequest& request) const;
  SorelValue getSideband(const SorelIncomingRequest& request) const;

  SorelInstanceEvent& events_;
  std::deque<MemorySpace> spaces_;  // by spaceId
  std::vector<AddressTranslation> translations_;
};

}  // namespace sorel
