// Programs and data that clients load into an instance, from a file on the host or from the client's memory.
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
  std::string path;                              // or the client's name for the image
  bool instanceSideFile = false;                 // it was read here, not sent by the client
  uint64_t instId = 0;                           // the client
  uint64_t rawAddr = kNone, rawSpaceId = kNone;  // of raw data

  static auto fields() {
    using R = ImageMetaInfo;
    return kt::listOf(required("path", &R::path), required("instanceSideFile", &R::instanceSideFile),
                      required("instId", &R::instId), optional("rawAddr", &R::rawAddr),
                      optional("rawSpaceId", &R::rawSpaceId));
  }
};

/// A piece of an image, in words. The last word may have unused bytes.
struct ImageReadResult {
  Words data;
  uint64_t size = 0;  // in bytes

  static auto fields() {
    return kt::listOf(required("data", &ImageReadResult::data), required("size", &ImageReadResult::size));
  }
};

class SorelInstanceImage final : public SorelAddOn {
 public:
  explicit SorelInstanceImage(SorelInstance& instance);

  // Implemented by the model: these load everything but raw data. If that fails, they throw a
  // SorelErrorException with the reason.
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

/// The client's side of "image_loadDataPull": returns pieces of the files that openImage() has opened.
class SorelInstanceImage_Callback final : public SorelAddOn {
 public:
  explicit SorelInstanceImage_Callback(SorelInstance& instance);

  /// The tag with which the other side requests the file, or kNone if it can't be opened.
  uint64_t openImage(const std::string& path);

 private:
  struct Closer {
    void operator()(std::FILE* file) const { std::fclose(file); }
  };
  ImageReadResult read(const SorelIncomingRequest& request);

  std::vector<std::unique_ptr<std::FILE, Closer>> files_;  // by tag; null once the last piece has been read
};

}  // namespace sorel
