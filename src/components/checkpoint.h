// Checkpoints: the state of the simulation's objects, in a directory with a few files for each object.
//
//   keepInCheckpoints([this](auto& state, auto&) {  // in onBuilt
//     state.field("pitch", pitch_);
//     state.object("queue", [&] { state.field("tones", tones_); });
//     findChild("timer")->serializeState("timer", &state);  // a ClockTimer: it would otherwise be off
//   });
#pragma once

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "foundations/file_descriptor.h"
#include "foundations/json.h"
#include "framework/interfaces.h"
#include "trace/component_trace.h"

namespace cp {

using Error = kt::JSONValue::SerializationException;

/// The files of one object: "DIRECTORY/OBJECT-NAME". An empty directory is the current one.
class Files {
 public:
  Files(std::string directory, std::string object)
      : directory_(std::move(directory)), object_(std::move(object)) {}

  std::string path(std::string_view name) const;
  /// Both throw an error that names the file if it can't be opened.
  std::unique_ptr<std::istream> read(std::string_view name) const;
  std::unique_ptr<std::ostream> write(std::string_view name) const;

 private:
  const std::string directory_;
  const std::string object_;
};

/// An object's state, described once for both directions: saving reads the values, restoring sets them. A
/// member that the checkpoint lacks, or that has another type there, is an error that names it.
class SerializationInterface {
 public:
  SerializationInterface(kt::JSONValue& document, bool saving) : current_(&document), saving_(saving) {}

  bool isSaving() const { return saving_; }
  /// True while restoring an older checkpoint that doesn't have the member.
  bool lacks(std::string_view name) const { return !saving_ && !current_->has(name); }

  template <class T>
  void field(std::string_view name, T& value) {
    if (saving_) {
      add(name) = toJson(value);
    } else {
      fromJson(current_->at(name), value);
    }
  }

  /// For a member that older checkpoints lack.
  template <class T>
  void field(std::string_view name, T& value, T otherwise) {
    if (!lacks(name)) return field(name, value);
    value = std::move(otherwise);
  }

  /// `content` describes the members.
  template <class Content>
  void object(std::string_view name, Content content) {
    if (saving_) add(name) = kt::JSONValue::makeObject();
    within(saving_ ? (*current_)[name] : find(name), content);
  }

  /// An array of objects: `element(i)` describes the members of each. Saving writes `count` of them,
  /// restoring reads as many as there are. Returns their number.
  template <class Element>
  size_t array(std::string_view name, size_t count, Element element) {
    if (saving_) add(name) = kt::JSONValue::Array(count, kt::JSONValue::makeObject());
    kt::JSONValue::Array& elements = (saving_ ? (*current_)[name] : find(name)).getArray();
    for (size_t i = 0; i < elements.size(); ++i) {
      within(elements[i], [&] { element(i); });
    }
    return elements.size();
  }

 private:
  kt::JSONValue& add(std::string_view name);
  kt::JSONValue& find(std::string_view name) { return const_cast<kt::JSONValue&>(current_->at(name)); }

  template <class Content>
  void within(kt::JSONValue& value, Content content) {
    kt::JSONValue* const outer = std::exchange(current_, &value);
    content();
    current_ = outer;
  }

  template <class T>
  static kt::JSONValue toJson(const T& value) {
    return value;
  }
  template <class T>
  static kt::JSONValue toJson(const std::vector<T>& values) {
    return kt::JSONValue::Array(values.begin(), values.end());
  }
  template <std::integral T>
  static void fromJson(const kt::JSONValue& stored, T& value) {
    if constexpr (std::is_same_v<T, bool>) {
      value = stored.getBool();
    } else {
      value = stored.get<T>();
    }
  }
  static void fromJson(const kt::JSONValue& stored, double& value) { value = stored.getDouble(); }
  static void fromJson(const kt::JSONValue& stored, std::string& value) { value = stored.getString(); }
  template <class T>
  static void fromJson(const kt::JSONValue& stored, std::vector<T>& values) {
    values.clear();
    for (const kt::JSONValue& element : stored.getArray()) fromJson(element, values.emplace_back());
  }

  kt::JSONValue* current_;
  const bool saving_;
};

/// Saves and restores an object: its state in a JSON file "root", and other files if it needs them.
class Checkpoint final : public eslapi::KUInterface {
 public:
  static constexpr const char* name = "CheckpointInterface0";
  static constexpr uint32_t revision = 0;
  using Serialize = std::function<void(SerializationInterface& state, const Files& files)>;

  /// A checkpoint can only be restored by an object of the same type, in the same version of the program.
  Checkpoint(std::string objectType, kt::ComponentTrace* trace, Serialize serialize);

  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) override {
    return eslapi::answerAs<Checkpoint>(this, name, minRevision, actualRevision);
  }

  /// Both return what went wrong, or an empty text. What was restored before an error stays.
  std::string save(const Files& files);
  std::string restore(const Files& files);

 private:
  template <class Work>
  std::string run(kt::EventSource<>& start, kt::EventSource<>& end, Work work);
  void checkHeader(const kt::JSONValue& document);

  const std::string objectType_;
  const Serialize serialize_;
  kt::EventSource<> saveStart_{"CHECKPOINT_SAVE_START", "Checkpoint save about to start"};
  kt::EventSource<> saveEnd_{"CHECKPOINT_SAVE_END", "Checkpoint save completed"};
  kt::EventSource<> restoreStart_{"CHECKPOINT_RESTORE_START", "Checkpoint restore about to start"};
  kt::EventSource<> restoreEnd_{"CHECKPOINT_RESTORE_END", "Checkpoint restore completed"};
  kt::EventSource<std::string_view> message_{"CHECKPOINT_MESSAGE",
                                             "Report error messages from the checkpointing process",
                                             {{"message", "Message contents.", 1024}}};
};

/// Call this before you restore from a directory. While the result exists, no other simulation replaces the
/// checkpoint there.
kt::FileDescriptor lockForReading(const std::string& directory);

/// Lets `save` write into a new folder inside the directory. Without errors, these files then replace older
/// ones; with errors, nothing changes. Returns what went wrong, or an empty text. If the process is killed
/// meanwhile, the directory has the whole old checkpoint, or the whole new one.
std::string saveAllOrNothing(const std::string& directory,
                             const std::function<std::string(const std::string& folder)>& save);

}  // namespace cp
