// Pictures in plain memory, and drawing on them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <utility>
#include <vector>

/// In pixels from the top left corner.
struct Rect {
  int x = 0, y = 0, width = 0, height = 0;

  bool operator==(const Rect&) const = default;
  bool isEmpty() const { return width <= 0 || height <= 0; }
  bool contains(int px, int py) const { return px >= x && px < x + width && py >= y && py < y + height; }
};

/// Colours are 0xRRGGBB. What lies outside isn't drawn.
class Picture {
 public:
  Picture() = default;
  /// A black one.
  Picture(int width, int height) : width_(width), height_(height), pixels_(size_t(width) * height) {}
  /// A BMP file beside the program or in the current folder, of 256 colours and run-length encoded. Without
  /// it the picture is empty, and the user is told.
  static Picture load(const char* file);

  int width() const { return width_; }
  int height() const { return height_; }
  uint32_t* at(int x, int y) { return &pixels_[size_t(y) * width_ + x]; }
  const uint32_t* at(int x, int y) const { return &pixels_[size_t(y) * width_ + x]; }

  void fill(const Rect& rect, uint32_t colour);
  void draw(const Picture& picture, int x, int y);
  void drawText(std::string_view text, int x, int y, uint32_t colour);
  Picture copy(const Rect& rect) const;
  /// A part of what the picture is at another size. Each pixel has the mean colour of what it covers.
  Picture copyScaled(int width, int height, const Rect& part) const;

  /// Lets a rectangle count as changed; answers the part of it that lies on the picture.
  Rect touch(const Rect& rect);
  /// What has changed since the last call.
  std::vector<Rect> takeChanges() { return std::exchange(changes_, {}); }

 private:
  int width_ = 0, height_ = 0;
  std::vector<uint32_t> pixels_;
  std::vector<Rect> changes_;
};
