// A window of the host in which a board shows its front panel: pictures, text, buttons, keys and the mouse.
// The library behind it doesn't show through. All calls come from the simulation thread.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

/// In pixels from the top left corner: of the window, unless something else is said.
struct VisRect {
  int32_t x = 0, y = 0, width = 0, height = 0;

  bool contains(int32_t px, int32_t py) const {
    return px >= x && px < x + width && py >= y && py < y + height;
  }
  VisRect movedBy(int32_t dx, int32_t dy) const { return {x + dx, y + dy, width, height}; }
};

struct VisImage;  // the pixels that bitmaps share

/// A rectangle of a picture, or nothing. The pixels live as long as a bitmap shows them.
struct VisBitmap {
  std::shared_ptr<VisImage> image;
  VisRect part;

  explicit operator bool() const { return image != nullptr; }
  /// A rectangle of this bitmap.
  VisBitmap subBitmap(const VisRect& rect) const {
    return {image, {part.x + rect.x, part.y + rect.y, rect.width, rect.height}};
  }
};

enum class VisEventType : uint32_t { None, KeyDown, KeyUp, MouseDown, MouseUp, MouseMove, Quit };

/// Keys are numbered along the rows of a PC keyboard; 0 stands for all that have no number.
enum VisKey : uint32_t { kKey1 = 21, kKey0 = 30 };

class VisRegion;

struct VisEvent {
  VisEventType type = VisEventType::None;  // None: something happened that means nothing to the caller
  uint32_t keyCode = 0;                    // of a key, or of the push button that stands for it
  int32_t dx = 0, dy = 0;                  // how far the mouse moved
  int32_t x = 0, y = 0;                    // the mouse, from the region's corner and within the region
  uint32_t button = 0;                     // 1 left, 2 middle, 3 right
  VisRegion* region = nullptr;             // where the mouse is
};

/// The pixels of a region, for a caller that reads or writes them itself.
struct VisFrameBuffer {
  uint32_t* pixels = nullptr;
  int32_t pitch = 0;  // pixels from one row to the next
  int32_t width = 0, height = 0;
};

/// A rectangle of the window. The caller owns it and deletes it before the window.
class VisRegion {
 public:
  virtual ~VisRegion() = default;
  void setVisible(bool visible) { visible_ = visible; }
  void setRect(const VisRect& rect) { rect_ = rect; }
  const VisRect& rect() const { return rect_; }

 protected:
  VisRect rect_;
  bool visible_ = false;
};

/// A region to draw in. Its coordinates start at its own corner. Only `drawBitmap` shows by itself; other
/// changes show when they have been passed to `invalidate`.
class VisRenderRegion : public VisRegion {
 public:
  /// Null pixels when the region doesn't begin within the window.
  virtual VisFrameBuffer lock() = 0;
  virtual void invalidate(const VisRect& rect) = 0;
  /// The end of the text, in the window.
  virtual int32_t drawText(uint32_t foreground, uint32_t background, std::string_view text, int32_t x,
                           int32_t y) = 0;
  virtual void drawBitmap(const VisBitmap& bitmap, int32_t x, int32_t y) = 0;
  virtual void fillRect(uint32_t colour, const VisRect& rect) = 0;
};

/// A button that acts like a key. Where it has no image it shows the background.
class VisPushButtonRegion : public VisRegion {
 public:
  virtual void setNormalImage(VisBitmap image) = 0;
  virtual void setPressedImage(VisBitmap image) = 0;
  virtual void setHighlightImage(VisBitmap image) = 0;  // with the mouse over it
  virtual void setKeyCode(uint32_t keyCode) = 0;
};

class Visualisation {
 public:
  virtual ~Visualisation() = default;
  /// Whether the host seems to have a display. Asking costs nothing.
  static bool hasDisplay();
  /// False without a display or without the library. Then every call does nothing.
  virtual bool isAvailable() const = 0;
  /// Opens the window, black and with the background, in place of an earlier one.
  virtual void configureWindow(int32_t width, int32_t height) = 0;

  virtual VisBitmap createBitmap(int32_t width, int32_t height, std::span<const uint32_t> pixels) = 0;
  /// A BMP file; a relative name is looked up beside the program first.
  virtual VisBitmap loadBitmap(const std::string& file) = 0;
  /// Pixels of the colour are transparent.
  virtual VisBitmap loadKeyedBitmap(const std::string& file, uint32_t colour) = 0;
  virtual void setBackground(VisBitmap bitmap, int32_t x, int32_t y) = 0;

  virtual std::unique_ptr<VisRenderRegion> createRenderRegion() = 0;
  virtual std::unique_ptr<VisPushButtonRegion> createPushButtonRegion() = 0;

  /// Shows what was drawn, and takes the next event; false when there is none.
  virtual bool pollEvent(VisEvent& event) = 0;
  /// Sends all that the mouse does to one region, and hides it. True when that is a push button.
  virtual bool grabMouse(VisRegion& region) = 0;
  virtual void releaseMouse() = 0;
  virtual bool quitRequested() const = 0;

  static constexpr uint32_t mapColour(uint8_t red, uint8_t green, uint8_t blue) {
    return red << 16 | green << 8 | blue;
  }
};

/// "%cpu%" in the title stands for the processor's name.
std::unique_ptr<Visualisation> createVisualisation(std::string_view cpuName, std::string titleTemplate);
