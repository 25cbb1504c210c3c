#include "components/view/register_list.h"

#include <algorithm>
#include <cstring>

#include "foundations/text.h"

namespace kt {

using namespace eslapi;

namespace {

constexpr uint32_t kPiece = sizeof(KUMORegValue_t::bytes);  // long values are passed in pieces of this size

/// `count` bits of a little-endian number, from bit `first` on.
std::string extractBits(const std::string& number, uint32_t first, uint32_t count) {
  std::string bits((count + 7) / 8, '\0');
  for (uint32_t i = 0; i < count && (first + i) / 8 < number.size(); ++i) {
    if (number[(first + i) / 8] >> (first + i) % 8 & 1) bits[i / 8] |= char(1 << i % 8);
  }
  return bits;
}

void replaceBits(std::string& number, uint32_t first, uint32_t count, const uint8_t* bits) {
  number.resize(std::max<size_t>(number.size(), (first + count + 7) / 8));
  for (uint32_t i = 0; i < count; ++i) {
    const char mask = char(1 << (first + i) % 8);
    char& byte = number[(first + i) / 8];
    byte = bits[i / 8] >> i % 8 & 1 ? byte | mask : byte & ~mask;
  }
}

bool isText(const RegisterInfo& info) { return info.display == KUMO_REGTYPE_STRING; }

}  // namespace

bool RegisterList::add(RegisterInfo info, DebugAccess access) {
  const auto number = uint32_t(registers_.size());
  if (info.fieldOf == kNone) {
    numbers_.try_emplace(info.id, number);
  } else {
    const uint32_t parent = find(info.fieldOf);
    if (parent == kNone) return false;
    registers_[parent].fields.push_back(number);
    info.groups = registers_[parent].info.groups;
    info.isPipeStageField = registers_[parent].info.isPipeStageField;
  }
  for (const std::string_view piece : split(info.groups, ',')) {
    const std::string_view name = trim(piece);
    if (name.empty()) continue;
    auto group = groupsByName_.find(name);
    if (group == groupsByName_.end()) {
      group = groupsByName_.emplace(name, groups_.size()).first;
      groups_.push_back({std::string(name), std::string(name), info.inPseudoGroup, {}});
    }
    groups_[group->second].members.push_back(number);
  }
  registers_.push_back({std::move(info), std::move(access), {}, {}});
  return true;
}

void RegisterList::describeGroup(const std::string& name, const std::string& description) {
  const auto group = groupsByName_.find(name);
  if (group != groupsByName_.end()) groups_[group->second].description = description;
}

uint32_t RegisterList::find(uint32_t id) const {
  const auto found = numbers_.find(id);
  return found == numbers_.end() ? kNone : found->second;
}

// ---- Lists

KUMORegDesc_t RegisterList::describe(uint32_t number) const {
  const RegisterInfo& info = registers_[number].info;
  const auto fields = uint32_t(registers_[number].fields.size());
  return {.name = info.name,
          .description = info.description,
          .regNumber = number,
          .bitsWide = info.bits,
          .hasSideEffects = info.hasSideEffects,
          .details = {fields ? KUMO_REGTYPE_Compound : KUMO_REGTYPE_Simple, fields},
          .display = info.display,
          .symbols = {uint32_t(info.symbols.size()), info.symbols.data()},
          .fpFormat = info.fpFormat,
          .lsbOffset = info.lsbOffset,
          .dwarfIndex = info.dwarfIndex,
          .isPipeStageField = info.isPipeStageField,
          .attribute = info.attribute};
}

KUMOReturn_t RegisterList::getGroups(uint32_t start, uint32_t desired, uint32_t* actual,
                                     KUMORegGroup_t* out) const {
  return copyPage(groups_.size(), start, desired, actual, out, [&](size_t i, KUMORegGroup_t& record) {
    const Group& group = groups_[i];
    record = {uint32_t(i), group.description, uint32_t(group.members.size()), group.name, group.isPseudo};
  });
}

KUMOReturn_t RegisterList::getMap(uint32_t group, uint32_t start, uint32_t desired, uint32_t* actual,
                                  KUMORegDesc_t* out) const {
  if (!actual || !out) return KUMO_STATUS_IllegalArgument;
  *actual = 0;
  size_t toSkip = start;
  for (uint32_t i = 0; i < groups_.size() && *actual < desired; ++i) {
    if (group != i && group != kNone) continue;
    const auto& members = groups_[i].members;
    const size_t first = std::min(toSkip, members.size());
    toSkip -= first;
    for (size_t j = first; j < members.size() && *actual < desired; ++j)
      out[(*actual)++] = describe(members[j]);
  }
  return KUMO_STATUS_OK;
}

KUMOReturn_t RegisterList::getCompound(uint32_t number, uint32_t start, uint32_t desired, uint32_t* actual,
                                       uint32_t* out) const {
  static const std::vector<uint32_t> none;
  return copyPage(number < registers_.size() ? registers_[number].fields : none, start, desired, actual, out);
}

// ---- Values

const DebugAccess& RegisterList::accessOf(const Entry& entry) const {
  const bool hasOwn = entry.access.read || entry.access.write || entry.info.fieldOf == kNone;
  return hasOwn ? entry.access : registers_[find(entry.info.fieldOf)].access;
}

template <class Serve>
KUMOReturn_t RegisterList::serve(uint32_t count, KUMORegValue_t* values, uint32_t* actual, Serve serveOne) {
  if (!values || !actual) return KUMO_STATUS_IllegalArgument;
  *actual = 0;
  for (; *actual < count && values[*actual].regNumber < registers_.size(); ++*actual) {
    KUMORegValue_t& value = values[*actual];
    const Status status = serveOne(registers_[value.regNumber], value);
    if (status != KUMO_STATUS_OK) return status;
  }
  return KUMO_STATUS_OK;
}

KUMOReturn_t RegisterList::read(uint32_t count, KUMORegValue_t* values, uint32_t* actual) {
  return serve(count, values, actual, [this](auto&... one) { return readOne(one...); });
}

KUMOReturn_t RegisterList::write(uint32_t count, KUMORegValue_t* values, uint32_t* actual) {
  return serve(count, values, actual, [this](auto&... one) { return writeOne(one...); });
}

KUMOReturn_t RegisterList::readOne(Entry& entry, KUMORegValue_t& value) {
  if (value.attribute == KUMO_REG_WRITE_ONLY || value.attribute == KUMO_REG_WRITE_ONLY_RESTRICTED) {
    return KUMO_STATUS_PermissionDenied;
  }
  const DebugAccess& access = accessOf(entry);
  const size_t first = size_t(kPiece) * value.offset128;
  std::string bytes;
  if (isText(entry.info)) {
    // Later pieces come from the same text as the first one.
    if (first == 0) entry.text = access.read ? access.read() : "";
    bytes = entry.text;
  } else {
    bytes = extractBits(access.read ? access.read() : "", entry.info.lsbOffset, entry.info.bits);
  }
  value.bytes = {};
  if (first < bytes.size()) bytes.copy(reinterpret_cast<char*>(value.bytes.data()), kPiece, first);
  return KUMO_STATUS_OK;
}

KUMOReturn_t RegisterList::writeOne(Entry& entry, const KUMORegValue_t& value) {
  const RegisterInfo& info = entry.info;
  if (info.attribute == KUMO_REG_READ_ONLY || info.attribute == KUMO_REG_READ_ONLY_RESTRICTED) {
    return KUMO_STATUS_PermissionDenied;
  }
  const DebugAccess& access = accessOf(entry);
  if (!access.write) return KUMO_STATUS_OK;
  if (isText(info)) {
    const auto* piece = reinterpret_cast<const char*>(value.bytes.data());
    const size_t length = strnlen(piece, kPiece);
    if (value.offset128 == 0) entry.text.clear();
    entry.text.append(piece, length);
    return length < kPiece ? access.write(entry.text) : KUMO_STATUS_OK;  // another piece follows a full one
  }
  const uint32_t first = 8 * kPiece * value.offset128;
  if (first >= info.bits) return KUMO_STATUS_OK;
  const uint32_t count = std::min(info.bits - first, 8 * kPiece);
  // Reading may have side effects, so only do it if there are other bits to keep.
  const bool isWhole = count == info.bits && info.fieldOf == kNone && info.lsbOffset == 0;
  std::string bytes = isWhole || !access.read ? "" : access.read();
  replaceBits(bytes, info.lsbOffset + first, count, value.bytes.data());
  return access.write(bytes);
}

}  // namespace kt
