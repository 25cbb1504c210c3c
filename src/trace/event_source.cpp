#include "trace/event_source.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "trace/bypass.h"
#include "trace/component_trace.h"

namespace kt {
namespace {

constexpr size_t kHeaderSize = sizeof(uint16_t);

template <class T>
T load(const uint8_t* from) {
  T value;
  std::memcpy(&value, from, sizeof value);
  return value;
}

}  // namespace

KTEventFieldType::KTEventFieldType(const char* name, const char* description, std::vector<EnumEntry> names)
    : name_(name), description_(description), names_(std::move(names)) {
  std::ranges::stable_sort(names_, {}, &EnumEntry::first);
}

const char* KTEventFieldType::enumName(uint32_t value) const {
  const auto found = std::ranges::lower_bound(names_, value, {}, &EnumEntry::first);
  return found != names_.end() && found->first == value ? found->second : nullptr;
}

KTEventClass::KTEventClass(EventSourceBase& source, uint32_t mask)
    : source_(source), mask_(mask), id_([] {
        static uint16_t last = 0;
        return ++last;
      }()) {
  size_t offset = kHeaderSize;
  for (const KTEventFieldType& field : source.fields_) {
    if (!(mask >> field.fieldIndex() & 1)) continue;
    if (field.hasVariableSize()) offset += sizeof(uint16_t);
    fields_.push_back({&field, offset});
    offset += field.fieldMaxSize();
  }
  recordSize_ = offset;
  record_.resize(recordSize_);
}

uint32_t KTEventClass::classFieldPosition(std::string_view name) const {
  const auto found = std::ranges::find(
      fields_, name, [](const Field& field) { return std::string_view(field.type->fieldName()); });
  return found == fields_.end() ? kNotFound : found - fields_.begin();
}

TraceValue KTEventClass::fieldValue(size_t i, const uint8_t* record, ForSizes<sizeof(TraceValue)>) const {
  const auto& [type, offset] = fields_[i];
  const uint8_t* const data = record + offset;
  const bool isSigned = type->fieldType() == FieldType::Signed;
  if (type->fieldType() == FieldType::Float)
    return type->fieldSize() == sizeof(float) ? TraceValue(load<float>(data)) : load<double>(data);
  switch (type->fieldSize()) {
    case 1: {
      TraceValue value = isSigned ? TraceValue(load<int8_t>(data)) : TraceValue(load<uint8_t>(data));
      if (type->fieldType() == FieldType::Text)
        value.data = {reinterpret_cast<const char*>(data), 1};  // a character is a number, too
      return value;
    }
    case 2:
      return isSigned ? TraceValue(load<int16_t>(data)) : TraceValue(load<uint16_t>(data));
    case 4:
      return isSigned ? TraceValue(load<int32_t>(data)) : TraceValue(load<uint32_t>(data));
    case 8:
      return isSigned ? TraceValue(load<int64_t>(data)) : TraceValue(load<uint64_t>(data));
  }
  const uint16_t length = load<uint16_t>(data - sizeof(uint16_t));
  const bool isText = type->fieldType() == FieldType::Text;
  return std::string_view(reinterpret_cast<const char*>(data), length - isText);
}

void KTEventClass::registerCallback(Callback callback, void* user) {
  callbacks_.add({callback, user});
  source_.updateActivation();
}

bool KTEventClass::unregisterCallback(Callback callback, void* user) {
  const bool found = callbacks_.remove({callback, user});
  source_.updateActivation();
  return found;
}

void KTEventClass::dispatch(std::span<const TraceValue> values) {
  if (callbacks_.empty()) return;
  std::vector<uint8_t> inner;  // for an event within an event: the outer record is still in use
  if (callbacks_.isCalling()) inner.resize(recordSize_);
  uint8_t* const record = inner.empty() ? record_.data() : inner.data();
  write(record, values);
  callbacks_.each([&](const auto& callback) { callback.first(callback.second, *this, record); });
}

void KTEventClass::write(uint8_t* record, std::span<const TraceValue> values) const {
  std::memcpy(record, &id_, sizeof id_);
  for (const auto& [type, offset] : fields_) {
    const TraceValue& value = values[type->fieldIndex()];
    uint8_t* const to = record + offset;
    if (!type->hasVariableSize()) {
      std::memcpy(to, &value.number, type->fieldSize());
      continue;
    }
    const bool isText = type->fieldType() == FieldType::Text;
    const size_t size = std::min<size_t>(value.data.size(), type->fieldMaxSize() - isText);
    const uint16_t length = size + isText;
    std::memcpy(to - sizeof length, &length, sizeof length);
    std::copy_n(value.data.data(), size, to);
    if (isText) to[size] = 0;
  }
}

EventSourceBase::EventSourceBase(std::string name, const char* description,
                                 std::vector<KTEventFieldType> fields)
    : name_(std::move(name)), description_(description), fields_(std::move(fields)) {
  setBypassConsumer(BypassTraceConsumer::shared());
}

EventSourceBase::~EventSourceBase() {
  if (owner_) owner_->forget(*this);
}

void EventSourceBase::describeField(size_t i, FieldType type, size_t size) {
  KTEventFieldType& field = fields_[i];
  field.index_ = i;
  field.type_ = field.names_.empty() ? type : FieldType::Enumeration;
  field.size_ = size;
  if (size) field.maxSize_ = size;
  if (field.maxSize_ == 0) {
    throw std::invalid_argument("trace source " + name_ + ": field " + field.name_ + " needs a maximum size");
  }
}

std::string EventSourceBase::fullName() const {
  return (owner_ ? owner_->displayName() : "<UNKNOWN COMPONENT>") + "." +
         (name_.empty() ? "<UNNAMED TRACE>" : name_);
}

uint32_t EventSourceBase::indexInComponent() const {
  return owner_ ? owner_->visibleSourceIndex(name_) : KTEventClass::kNotFound;
}

const KTEventFieldType* EventSourceBase::fieldByName(std::string_view name) const {
  const auto found = std::ranges::find(fields_, name, &KTEventFieldType::fieldName);
  return found == fields_.end() ? nullptr : &*found;
}

KTEventClass& EventSourceBase::eventClassFor(uint32_t mask) {
  const auto found = std::ranges::find(classes_, mask, [](const auto& known) { return known->classMask(); });
  if (found != classes_.end()) return **found;
  return *classes_.emplace_back(std::make_unique<KTEventClass>(*this, mask));
}

void EventSourceBase::attachCounter(uint64_t& counter) {
  plainCounters_.add(&counter);
  updateActivation();
}

void EventSourceBase::attachCounter(EventCounter& counter) {
  counters_.add(&counter);
  updateActivation();
}

bool EventSourceBase::detachCounter(uint64_t& counter) {
  const bool found = plainCounters_.remove(&counter);
  updateActivation();
  return found;
}

bool EventSourceBase::detachCounter(EventCounter& counter) {
  const bool found = counters_.remove(&counter);
  updateActivation();
  return found;
}

void EventSourceBase::setBypassConsumer(BypassTraceConsumer* consumer) {
  bypass_ = consumer;
  updateActivation();
}

void EventSourceBase::updateActivation() {
  const bool active = bypass_ || !plainCounters_.empty() || !counters_.empty() ||
                      std::ranges::any_of(classes_, [](const auto& known) { return known->hasCallbacks(); });
  if (active == active_) return;
  active_ = active;
  if (activationChanged) activationChanged(active);
}

void EventSourceBase::deliver(std::span<const TraceValue> values) {
  plainCounters_.each([](uint64_t* number) { ++*number; });
  for (size_t i = 0; i < classes_.size(); ++i)
    classes_[i]->dispatch(values);  // a listener may add another class to the list
  counters_.each([](EventCounter* counter) {
    if (++counter->value == 0 && counter->armed) counter->counterExpired();
  });
  if (bypass_) bypass_->print(*this, values);
}

}  // namespace kt
