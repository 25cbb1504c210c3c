// Registers, parameters and other named values of an instance, for clients to read and write.
//
//   auto& resources = instance.get<SorelInstanceResource>();
//   resources.beginResourceGroup("Timer", "The timer's registers.");
//   auto& count = resources.addRegister("COUNT", 32, "Ticks left.");
//   count.read = [&](auto&, ResourceReadResult& result) { return result.data.push_back(ticks), E_ok; };
#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "debug/sorel/services/events.h"

namespace sorel {

struct ParameterInfo {
  Words defaultData;
  std::string defaultString;
  Words min;
  Words max;
  bool initOnly = false;
  bool topology = false;

  static auto fields() {
    using R = ParameterInfo;
    return kt::listOf(optional("defaultData", &R::defaultData), optional("defaultString", &R::defaultString),
                      optional("min", &R::min), optional("max", &R::max), optional("initOnly", &R::initOnly),
                      optional("topology", &R::topology));
  }
};

struct RegisterInfo {
  std::optional<uint64_t> canonicalRn;  // by the scheme that the property "register.canonicalRnScheme" names
  uint64_t lsbOffset = kNone;
  Words writeMask;
  Words resetData;
  std::string resetString;
  std::optional<uint64_t> addressOffset;

  static auto fields() {
    using R = RegisterInfo;
    return kt::listOf(optional("canonicalRn", &R::canonicalRn), optional("lsbOffset", &R::lsbOffset),
                      optional("writeMask", &R::writeMask), optional("resetData", &R::resetData),
                      optional("resetString", &R::resetString), optional("addressOffset", &R::addressOffset));
  }
};

struct ResourceInfo {
  uint64_t rscId = kNone;
  std::string name;
  std::string cname;
  std::string description;
  std::string format;
  uint64_t bitWidth = 0;
  std::string type;  // empty for an unsigned number, "numericSigned", "numericFp", "string" or "noValue"
  std::vector<EnumElementInfo> enums;
  std::string rwMode;  // "r", "w" or empty for both
  uint64_t subRscId = kNone;
  SorelValueMap tags;
  uint64_t parentRscId = kNone;
  std::optional<ParameterInfo> parameterInfo;
  std::optional<RegisterInfo> registerInfo;

  bool isString() const { return type == "string"; }
  size_t wordCount() const { return (bitWidth + 63) / 64; }

  static auto fields() {
    using R = ResourceInfo;
    return kt::listOf(optional("rscId", &R::rscId), required("name", &R::name), required("cname", &R::cname),
                      optional("description", &R::description), optional("format", &R::format),
                      required("bitWidth", &R::bitWidth), optional("type", &R::type),
                      optional("enums", &R::enums), optional("rwMode", &R::rwMode),
                      optional("subRscId", &R::subRscId), optional("tags", &R::tags),
                      optional("parentRscId", &R::parentRscId), optional("parameterInfo", &R::parameterInfo),
                      optional("registerInfo", &R::registerInfo));
  }
};

struct ResourceGroupInfo {
  std::string name;
  std::string cname;
  std::string description;
  Words resourceList;

  static auto fields() {
    using R = ResourceGroupInfo;
    return kt::listOf(required("name", &R::name), required("cname", &R::cname),
                      optional("description", &R::description), required("resourceList", &R::resourceList));
  }
};

struct ResourceReadResult {
  Words data;                        // numbers, each in as many words as it needs
  std::vector<std::string> strings;  // texts
  Words undefinedBits;               // empty, or as long as the data
  Words error;                       // resource id and error code of each that failed

  static auto fields() {
    using R = ResourceReadResult;
    return kt::listOf(required("data", &R::data), optional("strings", &R::strings),
                      optional("undefinedBits", &R::undefinedBits), optional("error", &R::error));
  }
};

/// What a client writes to one resource.
struct ResourceWriteValue {
  WordSpan data;
  std::string_view text;
};

class SorelInstanceResource final : public SorelAddOn {
 public:
  struct ResourceEntry {
    ResourceInfo info;
    // Each returns an error code. `read` appends the value to the result.
    std::function<int32_t(const ResourceInfo&, ResourceReadResult&)> read;
    std::function<int32_t(const ResourceInfo&, const ResourceWriteValue&)> write;
  };

  explicit SorelInstanceResource(SorelInstance& instance);

  /// Resources that are added from now on belong to this group. To continue a group, call this again with its
  /// name. With `firstSubRscId`, the resources also get consecutive numbers, by which the model knows them.
  void beginResourceGroup(const std::string& name, std::string description, uint64_t firstSubRscId = kNone,
                          std::string cname = {});
  ResourceEntry& addResource(std::string type, std::string name, std::string description);

  // Registers also belong to the current register events, see register_events.h.
  ResourceEntry& addRegister(std::string name, uint64_t bitWidth, std::string description,
                             std::optional<uint64_t> addressOffset = {},
                             std::optional<uint64_t> canonicalRn = {});
  ResourceEntry& addStringRegister(std::string name, std::string description);
  ResourceEntry& addNoValueRegister(std::string name, std::string description, std::string format);
  /// Some bits of a register. They use the register's `read` and `write` unless they get their own.
  ResourceEntry& addField(const ResourceEntry& parent, std::string name, uint64_t bitWidth,
                          std::string description, uint64_t lsbOffset = kNone);
  ResourceEntry& addParameter(std::string name, uint64_t bitWidth, std::string description);
  ResourceEntry& addStringParameter(std::string name, std::string description);
  void setTag(uint64_t rscId, const std::string& tag) { resourceOf(rscId).info.tags[tag] = true; }

  /// Null if there is no such resource.
  ResourceEntry* getResource(uint64_t rscId) {
    return rscId < resources_.size() ? &resources_[rscId] : nullptr;
  }

 private:
  ResourceEntry& asRegister(ResourceEntry& resource);
  const ResourceGroupInfo& findGroup(std::string_view name) const;
  ResourceEntry& resourceOf(uint64_t rscId);
  SorelValue list(const SorelIncomingRequest& request);
  SorelValue find(const SorelIncomingRequest& request);
  SorelValue read(const SorelIncomingRequest& request);
  SorelValue write(const SorelIncomingRequest& request);

  SorelInstanceEvent& events_;
  std::deque<ResourceEntry> resources_;  // by rscId
  std::vector<ResourceGroupInfo> groups_;
  size_t currentGroup_ = 0;
  uint64_t nextSubRscId_ = kNone;
};

}  // namespace sorel
