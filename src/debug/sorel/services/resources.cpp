#include "debug/sorel/services/resources.h"

#include <algorithm>

#include "debug/sorel/services/register_events.h"
#include "foundations/text.h"

namespace sorel {

SorelInstanceResource::SorelInstanceResource(SorelInstance& instance)
    : SorelAddOn(instance), events_(instance.get<SorelInstanceEvent>()) {
  instance.registerFunction("resource_getList", [this](auto& request) { return list(request); });
  instance.registerFunction("resource_getListOfResourceGroups",
                            [this](auto&) { return SorelValue(groups_); });
  instance.registerFunction("resource_getResourceInfo", [this](auto& request) { return find(request); });
  instance.registerFunction("resource_read", [this](auto& request) { return read(request); });
  instance.registerFunction("resource_write", [this](auto& request) { return write(request); });
}

void SorelInstanceResource::beginResourceGroup(const std::string& name, std::string description,
                                               uint64_t firstSubRscId, std::string cname) {
  const auto group = std::ranges::find(groups_, name, &ResourceGroupInfo::name);
  currentGroup_ = group - groups_.begin();
  nextSubRscId_ = firstSubRscId;
  if (cname.empty()) cname = kt::makeIdentifier(name);
  if (group == groups_.end()) groups_.push_back({name, std::move(cname), std::move(description), {}});
}

SorelInstanceResource::ResourceEntry& SorelInstanceResource::addResource(std::string type, std::string name,
                                                                         std::string description) {
  if (groups_.empty()) {
    throw SorelInternalError(
        "Please call SorelInstanceResource::beginResourceGroup() before calling addResource(). All resources must be in (at least one) resource group.");
  }
  ResourceEntry& resource = resources_.emplace_back();
  resource.info.rscId = resources_.size() - 1;
  if (nextSubRscId_ != kNone) resource.info.subRscId = nextSubRscId_++;
  resource.info.cname = kt::makeIdentifier(name);
  resource.info.name = std::move(name);
  resource.info.type = std::move(type);
  resource.info.description = std::move(description);
  groups_[currentGroup_].resourceList.push_back(resource.info.rscId);
  return resource;
}

SorelInstanceResource::ResourceEntry& SorelInstanceResource::addRegister(
    std::string name, uint64_t bitWidth, std::string description, std::optional<uint64_t> addressOffset,
    std::optional<uint64_t> canonicalRn) {
  ResourceEntry& resource = asRegister(addResource("", std::move(name), std::move(description)));
  resource.info.bitWidth = bitWidth;
  resource.info.registerInfo->addressOffset = addressOffset;
  resource.info.registerInfo->canonicalRn = canonicalRn;
  return resource;
}

SorelInstanceResource::ResourceEntry& SorelInstanceResource::addStringRegister(std::string name,
                                                                               std::string description) {
  return asRegister(addResource("string", std::move(name), std::move(description)));
}

SorelInstanceResource::ResourceEntry& SorelInstanceResource::addNoValueRegister(std::string name,
                                                                                std::string description,
                                                                                std::string format) {
  ResourceEntry& resource = asRegister(addResource("noValue", std::move(name), std::move(description)));
  resource.info.format = std::move(format);
  return resource;
}

SorelInstanceResource::ResourceEntry& SorelInstanceResource::asRegister(ResourceEntry& resource) {
  resource.info.registerInfo.emplace();
  instance_.get<SorelInstanceRegisterEvents>().add(resource.info.rscId);
  return resource;
}

SorelInstanceResource::ResourceEntry& SorelInstanceResource::addField(const ResourceEntry& parent,
                                                                      std::string name, uint64_t bitWidth,
                                                                      std::string description,
                                                                      uint64_t lsbOffset) {
  ResourceEntry& field = addResource("", std::move(name), std::move(description));
  field.info.bitWidth = bitWidth;
  field.info.parentRscId = parent.info.rscId;
  field.info.rwMode = parent.info.rwMode;
  field.info.registerInfo.emplace().lsbOffset = lsbOffset;
  field.read = parent.read;
  field.write = parent.write;
  return field;
}

SorelInstanceResource::ResourceEntry& SorelInstanceResource::addParameter(std::string name, uint64_t bitWidth,
                                                                          std::string description) {
  ResourceEntry& resource = addResource("", std::move(name), std::move(description));
  resource.info.bitWidth = bitWidth;
  resource.info.parameterInfo.emplace();
  return resource;
}

SorelInstanceResource::ResourceEntry& SorelInstanceResource::addStringParameter(std::string name,
                                                                                std::string description) {
  ResourceEntry& resource = addResource("string", std::move(name), std::move(description));
  resource.info.parameterInfo.emplace();
  return resource;
}

const ResourceGroupInfo& SorelInstanceResource::findGroup(std::string_view name) const {
  const auto group = std::ranges::find(groups_, name, &ResourceGroupInfo::name);
  if (group == groups_.end()) throw SorelErrorException(E_unknown_resource_group, "Unknown resource group.");
  return *group;
}

SorelInstanceResource::ResourceEntry& SorelInstanceResource::resourceOf(uint64_t rscId) {
  if (rscId >= resources_.size()) throw SorelErrorException(E_unknown_resource_id, "Unknown resource id.");
  return resources_[rscId];
}

SorelValue SorelInstanceResource::list(const SorelIncomingRequest& request) {
  uint64_t rscId = kNone;
  const bool one = request.getOptionalArg("rscId", rscId);
  if (one) resourceOf(rscId);
  std::string group;
  Words ids;
  if (request.getOptionalArg("group", group)) {
    ids = findGroup(group).resourceList;
  } else {
    for (const ResourceEntry& resource : resources_) ids.push_back(resource.info.rscId);
  }
  std::vector<ResourceInfo> infos;
  for (const uint64_t id : ids) {
    if (!one || id == rscId) infos.push_back(resources_[id].info);
  }
  return infos;
}

SorelValue SorelInstanceResource::find(const SorelIncomingRequest& request) {
  const auto name = request.getArg<std::string>("name");
  const ResourceGroupInfo& group = findGroup(request.getArg<std::string>("group"));
  for (auto id = group.resourceList.rbegin(); id != group.resourceList.rend(); ++id) {
    if (resources_[*id].info.name == name) return resources_[*id].info;
  }
  throw SorelErrorException(E_unknown_resource_name, "Unknown resource name.");
}

SorelValue SorelInstanceResource::read(const SorelIncomingRequest& request) {
  ResourceReadResult result;
  for (const uint64_t rscId : request.getArg<Words>("rscIds")) {
    const ResourceEntry& resource = resourceOf(rscId);
    const size_t data = result.data.size(), strings = result.strings.size(),
                 undefined = result.undefinedBits.size();
    const int32_t code = resource.read ? resource.read(resource.info, result) : E_not_implemented;
    if (code != E_ok) {
      result.error.insert(result.error.end(), {rscId, static_cast<uint64_t>(int64_t{code})});
      result.data.resize(data);
      result.strings.resize(strings);
      result.undefinedBits.resize(undefined);
    }
    // Each resource must fill exactly its own part of the result, whatever its `read` has added.
    if (resource.info.isString()) {
      result.strings.resize(strings + 1);
      continue;
    }
    result.data.resize(data + resource.info.wordCount());
    if (result.undefinedBits.empty()) continue;
    if (undefined == 0) result.undefinedBits.insert(result.undefinedBits.begin(), data, 0);
    result.undefinedBits.resize(result.data.size());
  }
  return result;
}

SorelValue SorelInstanceResource::write(const SorelIncomingRequest& request) {
  const auto rscIds = request.getArg<Words>("rscIds");
  const auto data = request.getArg<Words>("data");
  const auto strings = request.getArg("strings", std::vector<std::string>());
  size_t nextWord = 0, nextString = 0;
  SorelValueMap result;
  Words errors;
  for (const uint64_t rscId : rscIds) {
    const ResourceEntry& resource = resourceOf(rscId);
    ResourceWriteValue value;
    if (resource.info.isString()) {
      if (nextString == strings.size()) {
        throw SorelErrorException(E_data_size_error, "Not enough strings for specified resources.");
      }
      value.text = strings[nextString++];
    } else if (resource.info.type != "noValue") {
      const size_t count = resource.info.wordCount();
      if (count > data.size() - nextWord) {
        throw SorelErrorException(E_data_size_error, "Not enough data for specified resources.");
      }
      value.data = WordSpan(data).subspan(nextWord, count);
      nextWord += count;
    }
    const int32_t code = resource.write ? resource.write(resource.info, value) : E_not_implemented;
    if (code != E_ok) errors.insert(errors.end(), {rscId, static_cast<uint64_t>(int64_t{code})});
    events_.notifyStateChanged();
  }
  if (!errors.empty()) result["error"] = errors;
  return result;
}

}  // namespace sorel
