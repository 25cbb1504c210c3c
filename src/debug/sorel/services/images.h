// Programs and data that clients load into an instance, from a file of the host or from their own memory.
#pragma once

#include <cstddef>
#include <cstdio>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "debug/sorel/services/events.h"

namespace sorel {

/// One image that was loaded.
struct ImageMetaInfo {
  std::string path;                              // or what the client calls the image
  bool instanceSideFile = false;                 // it was read here, not sent by the client
  uint64_t instId = 0;                           // the client
  uint64_t rawAddr = kNone, rawSpaceId = kNone;  // of plain data

  static auto fields() {
    using R = ImageMetaInfo;
    return std::tuple{required("path", &R::path), required("instanceSideFile", &R::instanceSideFile),
                      required("instId", &R::instId), optional("rawAddr", &R::rawAddr),
                      optional("rawSpaceId", &R::rawSpaceId)};
  }
};

/// A piece of an image, in words; the last word may be longer than the piece.
struct ImageReadResult {
  Words data;
  uint64_t size = 0;  // in bytes

  static auto fields() {
    return std::tuple{required("data", &ImageReadResult::data), required("size", &ImageReadResult::size)};
  }
};

class SorelInstanceImage final : public SorelAddOn {
 public:
  explicit SorelInstanceImage(SorelInstance& instance);

  // The model's part: loading what has a format of its own. Each throws a SorelErrorException with the reason
  // when it can't.
  std::function<void(const std::string& path)> loadFile;
  std::function<void(const std::string& path, std::span<const std::byte> image)> loadData;

 private:
  void load(const SorelIncomingRequest& request);
  void loadPushed(const SorelIncomingRequest& request);
  void loadPulled(const SorelIncomingRequest& request);
  void loadWords(const SorelIncomingRequest& request, const Words& words, uint64_t size);
  void writeRaw(std::span<const std::byte> data, const ImageMetaInfo& info);

  SorelInstanceEvent& events_;
  std::vector<ImageMetaInfo> loaded_;
};

/// The client's side of "image_loadDataPull": answers from files that it has opened.
class SorelInstanceImage_Callback final : public SorelAddOn {
 public:
  explicit SorelInstanceImage_Callback(SorelInstance& instance);

  /// The tag under which the other side pulls the file, or kNone if there is no such file.
  uint64_t openImage(const std::string& path);

 private:
  struct Closer {
    void operator()(std::FILE* file) const { std::fclose(file); }
  };
  ImageReadResult read(const SorelIncomingRequest& request);

  std::vector<std::unique_ptr<std::FILE, Closer>> files_;  // by tag; null once the last piece has been read
};

}  // namespace sorel
