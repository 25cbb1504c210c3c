// The window with SDL2. Everything is drawn on a surface in memory; what has changed of it is shown when the
// caller next asks for events.
#pragma once

#include <array>
#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "host/visualisation/glyph_font.h"
#include "host/visualisation/sdl_functions.h"
#include "host/visualisation/visualisation.h"

struct VisImage {
  std::shared_ptr<SDL_Surface> surface;
};

class SDLPushButtonRegion;

class SDLVisualisation final : public Visualisation {
 public:
  explicit SDLVisualisation(std::string title);
  ~SDLVisualisation() override;

  bool isAvailable() const override { return available_; }
  void configureWindow(int32_t width, int32_t height) override;
  VisBitmap createBitmap(int32_t width, int32_t height, std::span<const uint32_t> pixels) override;
  VisBitmap loadBitmap(const std::string& file) override;
  VisBitmap loadKeyedBitmap(const std::string& file, uint32_t colour) override;
  void setBackground(VisBitmap bitmap, int32_t x, int32_t y) override;
  std::unique_ptr<VisRenderRegion> createRenderRegion() override;
  std::unique_ptr<VisPushButtonRegion> createPushButtonRegion() override;
  bool pollEvent(VisEvent& event) override;
  bool grabMouse(VisRegion& region) override;
  void releaseMouse() override;
  bool quitRequested() const override { return quitRequested_; }

  // For the regions, in the window's coordinates.
  void invalidate(const VisRect& rect);
  void restoreBackground(const VisRect& rect);
  void blitBitmap(const VisBitmap& bitmap, int x, int y);
  int drawText(uint32_t foreground, uint32_t background, std::string_view text, int x, int y);
  void fillRect(uint32_t colour, const VisRect& rect);
  VisFrameBuffer frameBuffer() const;
  void removeRegion(VisRegion* region);

 private:
  /// What one open window consists of; each part belongs to the one before it.
  struct Screen {
    std::shared_ptr<SDL_Surface> surface;
    std::shared_ptr<SDL_Window> window;
    std::shared_ptr<SDL_Renderer> renderer;
    std::shared_ptr<SDL_Texture> texture;
  };

  void withDisplay(const std::function<void()>& work);
  std::nullptr_t failed(const char* what) const;
  std::unique_ptr<Screen> createWindow(int width, int height, uint32_t flags);
  std::shared_ptr<SDL_Surface> own(SDL_Surface* surface) const;
  void present();

  void routeMouse(VisEvent& event, int x, int y);
  VisRegion* findMouseTarget(int x, int y) const;
  void pushButton(SDLPushButtonRegion& button, VisEvent& event);

  const std::string title_;
  std::shared_ptr<const SDLFunctions> sdl_;
  bool available_ = false;
  std::unique_ptr<Screen> screen_;
  VisRect changed_;                                              // what isn't shown yet
  std::map<std::pair<uint32_t, uint32_t>, SDLGlyphFont> fonts_;  // by foreground and background
  VisBitmap background_;
  int backgroundX_ = 0, backgroundY_ = 0;

  std::vector<VisRegion*> renderRegions_;
  std::vector<SDLPushButtonRegion*> pushButtons_;
  VisRegion* grabbing_ = nullptr;  // gets all that the mouse does
  VisRegion* pressed_ = nullptr;   // where a mouse button went down; what follows belongs to it
  SDLPushButtonRegion* highlighted_ = nullptr;
  bool quitRequested_ = false;
};

class SDLRenderRegion final : public VisRenderRegion {
 public:
  explicit SDLRenderRegion(SDLVisualisation& owner) : owner_(owner) {}
  ~SDLRenderRegion() override { owner_.removeRegion(this); }

  VisFrameBuffer lock() override;
  void invalidate(const VisRect& rect) override;
  int32_t drawText(uint32_t foreground, uint32_t background, std::string_view text, int32_t x,
                   int32_t y) override {
    return owner_.drawText(foreground, background, text, rect_.x + x, rect_.y + y);
  }
  void drawBitmap(const VisBitmap& bitmap, int32_t x, int32_t y) override;
  void fillRect(uint32_t colour, const VisRect& rect) override {
    owner_.fillRect(colour, rect.movedBy(rect_.x, rect_.y));
  }

 private:
  SDLVisualisation& owner_;
};

class SDLPushButtonRegion final : public VisPushButtonRegion {
 public:
  enum State { Normal, Highlighted, Pressed };

  explicit SDLPushButtonRegion(SDLVisualisation& owner) : owner_(owner) {}
  ~SDLPushButtonRegion() override { owner_.removeRegion(this); }

  void setNormalImage(VisBitmap image) override { setImage(Normal, std::move(image)); }
  void setPressedImage(VisBitmap image) override { setImage(Pressed, std::move(image)); }
  void setHighlightImage(VisBitmap image) override { setImage(Highlighted, std::move(image)); }
  void setKeyCode(uint32_t keyCode) override { keyCode_ = keyCode; }
  uint32_t keyCode() const { return keyCode_; }
  void setState(State state);

 private:
  void setImage(State state, VisBitmap image);
  void redraw();

  SDLVisualisation& owner_;
  std::array<VisBitmap, 3> images_;
  State state_ = Normal;
  uint32_t keyCode_ = 0;
};
