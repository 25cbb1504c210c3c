// Pictures in memory, and functions to draw on them.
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

/// Colours are 0xRRGGBB. Whatever is outside of the picture isn't drawn.
class Picture {
 public:
  Picture() = default;
  /// A black picture.
  Picture(int width, int height) : width_(width), height_(height), pixels_(size_t(width) * height) {}
  /// Loads a BMP file from the program's folder or the current one. It must have 256 colours and be
  /// run-length encoded. If this fails, prints a message and returns an empty picture.
  static Picture load(const char* file);

  int width() const { return width_; }
  int height() const { return height_; }
  uint32_t* at(int x, int y) { return &pixels_[size_t(y) * width_ + x]; }
  const uint32_t* at(int x, int y) const { return &pixels_[size_t(y) * width_ + x]; }

  void fill(const Rect& rect, uint32_t colour);
  void draw(const Picture& picture, int x, int y);
  void drawText(std::string_view text, int x, int y, uint32_t colour);
  Picture copy(const Rect& rect) const;
  /// A part of the picture, scaled to this size. Each pixel has the mean colour of the area that it covers.
  Picture copyScaled(int width, int height, const Rect& part) const;

  /// Marks a rectangle as changed. Returns the part of it that is inside the picture.
  Rect markChanged(const Rect& rect);
  /// What has changed since the last call.
  std::vector<Rect> takeChanges() { return std::exchange(changes_, {}); }

 private:
  int width_ = 0, height_ = 0;
  std::vector<uint32_t> pixels_;
  std::vector<Rect> changes_;
};
