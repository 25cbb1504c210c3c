#include "debug/sorel/resources.h"

#include <algorithm>

#include "framework/text.h"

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

void SorelInstanceResource::beginResourceGroup(const std::string& name, std::string description) {
  const auto group = std::ranges::find(groups_, name, &ResourceGroupInfo::name);
  currentGroup_ = group - groups_.begin();
  if (group == groups_.end()) groups_.push_back({name, kt::makeIdentifier(name), std::move(description), {}});
}

SorelInstanceResource::ResourceEntry& SorelInstanceResource::addResource(std::string type, std::string name,
                                                                         std::string description) {
  if (groups_.empty()) {
    throw SorelInternalError(
        "Please call SorelInstanceResource::beginResourceGroup() before calling addResource(). All resources must be in (at least one) resource group.");
  }
  ResourceEntry& resource = resources_.emplace_back();
  resource.info.rscId = resources_.size() - 1;
  resource.info.cname = kt::makeIdentifier(name);
  resource.info.name = std::move(name);
  resource.info.type = std::move(type);
  resource.info.description = std::move(description);
  groups_[currentGroup_].resourceList.push_back(resource.info.rscId);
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
    // Each resource takes exactly its place, whatever its reader did.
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
