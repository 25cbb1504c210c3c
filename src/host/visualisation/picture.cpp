#include "host/visualisation/picture.h"

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <string>

#include "foundations/paths.h"

Picture Picture::load(const char* file) {
  const auto folder = kt::moduleDirectory(reinterpret_cast<const void*>(&load));
  std::ifstream stream(folder / file, std::ios::binary);
  if (!stream) stream.open(file, std::ios::binary);
  const std::string data(std::istreambuf_iterator<char>(stream), {});
  const auto byte = [&](size_t place) -> uint8_t { return place < data.size() ? data[place] : 0; };
  const auto number = [&](size_t place) { return byte(place) | byte(place + 1) << 8; };
  // The places of fields in the file's two headers.
  constexpr size_t kPixelsAt = 10, kHeaderSizeAt = 14, kWidthAt = 18, kHeightAt = 22, kBitsAt = 28,
                   kCompressionAt = 30;
  constexpr int kLongest = 4096;  // a damaged file may claim gigabytes
  if (byte(kBitsAt) != 8 || byte(kCompressionAt) != 1 || number(kWidthAt) > kLongest ||
      number(kHeightAt) > kLongest) {
    std::fprintf(stderr, "The window lacks a picture: %s %s\n", file,
                 stream.is_open() ? "isn't a run-length encoded BMP file with 256 colours" : "can't be read");
    return {};
  }
  const int colours = 14 + number(kHeaderSizeAt);  // they follow the headers, the first of which has 14 bytes
  const auto colour = [&](int index) {
    return number(colours + 4 * index) | byte(colours + 4 * index + 2) << 16;
  };
  Picture picture(number(kWidthAt), number(kHeightAt));
  int x = 0, y = picture.height() - 1;  // from the lowest row upwards
  for (size_t place = number(kPixelsAt); y >= 0; place += 2) {
    const int count = byte(place), value = byte(place + 1);
    if (count > 0) {
      picture.fill({x, y, count, 1}, colour(value));
      x += count;
    } else if (value == 0) {  // the row ends
      x = 0;
      --y;
    } else if (value == 1) {  // the picture ends
      break;
    } else if (value == 2) {  // continue further right and up
      x += byte(place + 2);
      y -= byte(place + 3);
      place += 2;
    } else {  // `value` single pixels follow
      for (int i = 0; i < value; ++i) picture.fill({x++, y, 1, 1}, colour(byte(place + 2 + i)));
      place += (value + 1) & ~1;
    }
  }
  return picture;
}

void Picture::fill(const Rect& rect, uint32_t colour) {
  const Rect part = markChanged(rect);
  for (int y = part.y; y < part.y + part.height; ++y) std::fill_n(at(part.x, y), part.width, colour);
}

void Picture::draw(const Picture& picture, int x, int y) {
  const Rect part = markChanged({x, y, picture.width_, picture.height_});
  for (int row = part.y; row < part.y + part.height; ++row) {
    std::copy_n(picture.at(part.x - x, row - y), part.width, at(part.x, row));
  }
}

Picture Picture::copy(const Rect& rect) const {
  Picture part(rect.width, rect.height);
  part.draw(*this, -rect.x, -rect.y);
  return part;
}

Picture Picture::copyScaled(int width, int height, const Rect& part) const {
  if (width == width_ && height == height_) return copy(part);
  // Visits the pixels of a row or column that one pixel of the result covers, with the covered length of
  // each. In these units, a pixel of this picture is `scaled` long, and one of the result is `size` long.
  const auto covered = [](int pixel, int size, int scaled, auto visit) {
    const int begin = pixel * size, end = begin + size;
    for (int place = begin / scaled; place * scaled < end; ++place) {
      visit(place, std::min(end, (place + 1) * scaled) - std::max(begin, place * scaled));
    }
  };
  Picture result(part.width, part.height);
  const uint32_t whole = width_ * height_;
  for (int y = 0; y < part.height; ++y) {
    for (int x = 0; x < part.width; ++x) {
      uint32_t red = whole / 2, green = red, blue = red;
      covered(part.y + y, height_, height, [&](int row, uint32_t rowShare) {
        covered(part.x + x, width_, width, [&](int column, uint32_t share) {
          const uint32_t colour = *at(column, row);
          red += rowShare * share * (colour >> 16);
          green += rowShare * share * (colour >> 8 & 0xFF);
          blue += rowShare * share * (colour & 0xFF);
        });
      });
      *result.at(x, y) = red / whole << 16 | green / whole << 8 | blue / whole;
    }
  }
  return result;
}

Rect Picture::markChanged(const Rect& rect) {
  const int left = std::max(rect.x, 0), right = std::min(rect.x + rect.width, width_);
  const int top = std::max(rect.y, 0), bottom = std::min(rect.y + rect.height, height_);
  const Rect part{left, top, right - left, bottom - top};
  if (part.isEmpty()) return {};
  // Merges neighbouring changes. Distant ones stay separate while there are only a few: a counter and the
  // display together would be the whole window.
  constexpr size_t kMost = 8;
  auto near = std::ranges::find_if(changes_, [&](const Rect& other) {
    return left <= other.x + other.width && other.x <= right && top <= other.y + other.height &&
           other.y <= bottom;
  });
  if (near == changes_.end()) {
    if (changes_.size() < kMost) return changes_.emplace_back(part);
    --near;
  }
  const int x = std::min(near->x, left), y = std::min(near->y, top);
  *near = {x, y, std::max(near->x + near->width, right) - x, std::max(near->y + near->height, bottom) - y};
  return part;
}
