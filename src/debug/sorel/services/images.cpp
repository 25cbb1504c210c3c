#include "debug/sorel/services/images.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace sorel {

namespace {

constexpr uint64_t kPiece = 1 << 20;  // bytes that are requested, or written to memory, at a time

uint64_t wordsFor(uint64_t bytes) { return bytes / 8 + (bytes % 8 != 0); }

ImageMetaInfo describe(const SorelIncomingRequest& request) {
  ImageMetaInfo info{.instId = request.getCallerInstId()};
  const bool hasAddress = request.getOptionalArg("rawAddr", info.rawAddr);
  if (hasAddress != request.getOptionalArg("rawSpaceId", info.rawSpaceId))
    fail(E_missing_mandatory_argument, "Both rawAddr and rawSpaceId must be specified");
  return info;
}

bool isRaw(const ImageMetaInfo& info) { return info.rawAddr != kNone || info.rawSpaceId != kNone; }

std::vector<std::byte> readFile(const std::string& path) {
  const std::string complaint = "Failed to read file '" + path + "'";
  std::error_code error;
  const uint64_t size = std::filesystem::file_size(path, error);  // only regular files have one
  std::ifstream file(path, std::ios::binary);
  if (error || !file) fail(E_error_opening_file, complaint);
  std::vector<std::byte> data(size);
  if (!file.read(reinterpret_cast<char*>(data.data()), static_cast<std::streamsize>(size)))
    fail(E_io_error, complaint);
  return data;
}

/// Lets the model load an image. If that fails, the client gets the reason with the standard message.
template <class Load, class... Arguments>
void loadFormat(const std::string& complaint, SorelInstanceEvent& events, const Load& load,
                const Arguments&... arguments) {
  if (!load) fail(E_not_implemented, complaint);
  try {
    load(arguments...);
  } catch (SorelErrorException& error) {
    events.notifyStateChanged();
    error.setReason(error.getMessage());
    error.setMessage(complaint);
    throw;
  }
  events.notifyStateChanged();
}

}  // namespace

SorelInstanceImage::SorelInstanceImage(SorelInstance& instance)
    : SorelAddOn(instance), events_(instance.get<SorelInstanceEvent>()) {
  instance.registerFunction("image_loadFile", [this](auto& request) { load(request); });
  instance.registerFunction("image_loadData", [this](auto& request) { loadPushed(request); });
  instance.registerFunction("image_getMetaInfoList", [this](auto&) { return SorelValue(loaded_); });
  instance.registerFunction("image_clearMetaInfoList", [this](auto&) { loaded_.clear(); });
  instance.registerFunction("image_loadDataPull", [this](auto& request) { loadPulled(request); });
}

void SorelInstanceImage::load(const SorelIncomingRequest& request) {
  const auto path = request.getArg<std::string>("path");
  ImageMetaInfo info = describe(request);
  info.path = path;
  info.instanceSideFile = true;
  if (isRaw(info)) {
    writeRaw(readFile(path), info);
  } else {
    loadFormat("Failed to load image from file '" + path + "'", events_, loadFile, path);
    loaded_.push_back(info);
  }
}

void SorelInstanceImage::loadPushed(const SorelIncomingRequest& request) {
  const auto data = request.getArg<Words>("data");
  const auto size = request.getArg<uint64_t>("size");
  if (data.size() != wordsFor(size))
    fail(E_data_size_error, "The length of data is always floor((size+7)/8)");
  loadWords(request, data, size);
}

void SorelInstanceImage::loadPulled(const SorelIncomingRequest& request) {
  const auto tag = request.getArg<uint64_t>("tag");
  const auto pull = [&](uint64_t position, uint64_t size, bool end) {
    Members args{{"tag", tag}, {"position", position}, {"size", size}};
    if (end) args.emplace_back("end", true);
    try {
      return instance_.call<ImageReadResult>(request.getCallerInstId(), "image_loadDataRead", args);
    } catch (const SorelErrorException& error) {
      fail(error.getCode(), "Failed to pull data from the caller");
    }
  };
  Words data;
  uint64_t size = 0;
  for (bool more = true; more;) {
    const ImageReadResult piece = pull(size, kPiece, false);
    if (piece.size > kPiece || piece.data.size() != wordsFor(piece.size))
      fail(E_data_size_error, "Failed to pull data from the caller");
    data.insert(data.end(), piece.data.begin(), piece.data.end());
    size += piece.size;
    more = piece.size == kPiece;
  }
  pull(0, 0, true);
  events_.notifyStateChanged();
  loadWords(request, data, size);
}

void SorelInstanceImage::loadWords(const SorelIncomingRequest& request, const Words& words, uint64_t size) {
  ImageMetaInfo info = describe(request);
  request.getOptionalArg("path", info.path);
  const auto data = std::as_bytes(std::span(words)).first(size);
  if (isRaw(info)) {
    writeRaw(data, info);
  } else {
    loadFormat("Failed to load image from data", events_, loadData, info.path, data);
    loaded_.push_back(info);
  }
}

/// Writes through the instance's own memory service. After a failure, a part of the data remains in memory,
/// so the image is listed anyway.
void SorelInstanceImage::writeRaw(std::span<const std::byte> data, const ImageMetaInfo& info) {
  loaded_.push_back(info);
  for (uint64_t done = 0; done < data.size(); done += kPiece) {
    const auto piece = data.subspan(done, std::min<uint64_t>(kPiece, data.size() - done));
    Words words(wordsFor(piece.size()));
    std::ranges::copy(piece, std::as_writable_bytes(std::span(words)).begin());
    SorelValueMap result;
    try {
      result = instance_.call<SorelValueMap>(instance_.info().instId, "memory_write",
                                             {{"spaceId", info.rawSpaceId},
                                              {"address", info.rawAddr + done},
                                              {"byteWidth", 1u},
                                              {"count", piece.size()},
                                              {"data", words}});
    } catch (const SorelErrorException& error) {
      fail(error.getCode(), "Failed to write memory");
    }
    if (result.contains("error")) fail(E_data_size_error, "Failed to write all the data in memory");
  }
}

// --- The client's side ---

SorelInstanceImage_Callback::SorelInstanceImage_Callback(SorelInstance& instance) : SorelAddOn(instance) {
  instance.registerFunction("image_loadDataRead",
                            [this](auto& request) { return SorelValue(read(request)); });
}

uint64_t SorelInstanceImage_Callback::openImage(const std::string& path) {
  std::FILE* file = std::fopen(path.c_str(), "rb");
  if (!file) return kNone;
  files_.emplace_back(file);
  return files_.size() - 1;
}

ImageReadResult SorelInstanceImage_Callback::read(const SorelIncomingRequest& request) {
  const auto tag = request.getArg<uint64_t>("tag"), position = request.getArg<uint64_t>("position"),
             size = request.getArg<uint64_t>("size");
  const bool end = request.getArg("end", false);
  std::FILE* file = tag < files_.size() ? files_[tag].get() : nullptr;
  ImageReadResult result;
  if (!file || (size > 0 && (position > INT64_MAX || fseeko(file, static_cast<off_t>(position), SEEK_SET))))
    fail(E_io_error, "Failed to read data");
  while (result.size < size) {  // piece by piece, because the size may be far beyond the file's end
    const uint64_t wanted = std::min(size - result.size, kPiece);
    result.data.resize(wordsFor(result.size + wanted));
    const auto room = std::as_writable_bytes(std::span(result.data)).subspan(result.size);
    const uint64_t count = std::fread(room.data(), 1, wanted, file);
    result.size += count;
    if (count < wanted) break;
  }
  result.data.resize(wordsFor(result.size));
  if (end) files_[tag].reset();
  return result;
}

}  // namespace sorel
