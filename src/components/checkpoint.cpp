#include "components/checkpoint.h"

#include <fcntl.h>
#include <sys/file.h>

#include <array>
#include <cerrno>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "foundations/temporary_folder.h"

namespace cp {
namespace {

namespace fs = std::filesystem;

constexpr std::array<uint32_t, 3> kVersion = {11, 14, 24};
/// While a checkpoint is being replaced, this folder in it has the new files that aren't in their places yet.
constexpr const char* kReplacement = "unfinished-replacement";

std::string toText(const kt::JSONValue& value) {
  std::ostringstream text;
  kt::JSONStreamWriter(false, false).write(text, value);
  return text.str();
}

/// Locks a folder as flock() does, but waits for 1 s at most: a script may have locked it for this very run.
/// Does nothing where folders can't be locked, as on some network drives.
kt::FileDescriptor lock(const fs::path& folder, int operation) {
  kt::FileDescriptor file(open((folder / ".").c_str(), O_RDONLY | O_CLOEXEC));
  for (int tries = 0; tries < 200 && flock(file.get(), operation | LOCK_NB) && errno == EWOULDBLOCK; ++tries)
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  return file;
}

void finishReplacing(const fs::path& place) {
  const fs::path replacement = place / kReplacement;
  if (!fs::is_directory(fs::symlink_status(replacement))) return;  // a link may lead to the user's own files
  for (const fs::path& file : fs::directory_iterator(replacement)) fs::rename(file, place / file.filename());
  fs::remove(replacement);
}

}  // namespace

std::string Files::path(std::string_view name) const {
  const fs::path place = directory_, file = object_ + "-" + std::string(name);
  const fs::path newer = place / kReplacement / file;  // if a run was killed while it moved the files
  std::error_code none;
  return fs::exists(newer, none) ? newer : place / file;
}

std::unique_ptr<std::istream> Files::read(std::string_view name) const {
  const std::string place = path(name);
  auto file = std::make_unique<std::ifstream>();
  std::error_code none;
  if (fs::is_regular_file(place, none)) file->open(place, std::ios::binary);  // a device may have no end
  if (!file->is_open()) throw Error("Failed to read stream: there is no readable file '" + place + "'");
  return file;
}

std::unique_ptr<std::ostream> Files::write(std::string_view name) const {
  auto file = std::make_unique<std::ofstream>(path(name), std::ios::binary);
  if (!*file) throw Error("The file '" + path(name) + "' can't be written");
  return file;
}

kt::JSONValue& SerializationInterface::add(std::string_view name) {
  if (current_->has(name)) throw Error("field \"" + std::string(name) + "\" already exists");
  return (*current_)[name];
}

Checkpoint::Checkpoint(std::string objectType, kt::ComponentTrace* trace, Serialize serialize)
    : objectType_(std::move(objectType)), serialize_(std::move(serialize)) {
  if (!trace) return;
  for (kt::EventSourceBase* source : std::initializer_list<kt::EventSourceBase*>{
           &saveStart_, &saveEnd_, &restoreStart_, &restoreEnd_, &message_}) {
    trace->registerEventSource(*source);
  }
}

template <class Work>
std::string Checkpoint::run(kt::EventSource<>& start, kt::EventSource<>& end, Work work) {
  start.fire();
  std::string errors;
  try {
    work();
  } catch (const Error& error) {
    errors = std::string("Error: ") + error.what();
    message_.fire(errors);
  }
  end.fire();
  return errors;
}

std::string Checkpoint::save(const Files& files) {
  return run(saveStart_, saveEnd_, [&] {
    kt::JSONValue document = kt::JSONValue::makeObject();
    document["component"] = objectType_;
    document["version"] = kt::JSONValue::Array(kVersion.begin(), kVersion.end());
    document["preconditions"] = kt::JSONValue::makeObject();
    SerializationInterface state(document, true);
    serialize_(state, files);
    const auto file = files.write("root");
    kt::JSONStreamWriter(false, true, {"component", "version"}).write(*file, document);
    if (!file->flush()) throw Error("The file '" + files.path("root") + "' can't be written completely");
  });
}

std::string Checkpoint::restore(const Files& files) {
  return run(restoreStart_, restoreEnd_, [&] {
    std::ostringstream text;
    text << files.read("root")->rdbuf();
    kt::JSONValue document;
    kt::JSONReader reader(text.view());
    if (!reader.parse(document) || !document.isObject()) {
      throw Error("Error parsing JSON in '" + files.path("root") + "'\n" + reader.errorText());
    }
    checkHeader(document);
    SerializationInterface state(document, false);
    serialize_(state, files);
  });
}

void Checkpoint::checkHeader(const kt::JSONValue& document) {
  const auto check = [&](const char* member, const kt::JSONValue& own) {
    const kt::JSONValue& stored = document.at(member);
    if (stored == own) return;
    throw Error("Checkpointing preconditions do not hold true: " + std::string(member) +
                " is inconsistent: Expected " + toText(stored) + ", found " + toText(own));
  };
  check("component", objectType_);
  check("version", kt::JSONValue::Array(kVersion.begin(), kVersion.end()));
}

kt::FileDescriptor lockForReading(const std::string& directory) { return lock(directory, LOCK_SH); }

std::string saveAllOrNothing(const std::string& directory,
                             const std::function<std::string(const std::string& folder)>& save) {
  try {
    const fs::path place = directory;
    const kt::TemporaryFolder folder(place / "unfinished-");
    const std::string errors = save(folder.path);
    if (!errors.empty()) return errors;
    const kt::FileDescriptor writing = lock(place, LOCK_EX);
    finishReplacing(place);                         // for a run that was killed
    fs::rename(folder.path, place / kReplacement);  // from now on, the new checkpoint counts
    finishReplacing(place);
    return {};
  } catch (const std::system_error& error) {
    return std::string("Error: ") + error.what();
  }
}

}  // namespace cp
