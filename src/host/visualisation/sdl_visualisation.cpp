#include "host/visualisation/sdl_visualisation.h"

#include <signal.h>

#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "framework/paths.h"

namespace {

constexpr uint32_t kFormat = SDL_PIXELFORMAT_RGB888;  // what `mapColour` gives

/// While it lives, SDL finds a handler for the signals that end the program, and so leaves them alone.
class SignalGuard {
 public:
  SignalGuard() {
    for (size_t i = 0; i < std::size(kSignals); ++i) {
      sigaction(kSignals[i], nullptr, &earlier_[i]);
      if (earlier_[i].sa_handler == SIG_DFL) ::signal(kSignals[i], [](int) {});
    }
  }
  ~SignalGuard() {
    for (size_t i = 0; i < std::size(kSignals); ++i) sigaction(kSignals[i], &earlier_[i], nullptr);
  }

 private:
  static constexpr int kSignals[] = {SIGINT, SIGTERM};
  struct sigaction earlier_[std::size(kSignals)];
};

/// The X library calls the handler when the display goes, and ends the process when it comes back from there.
void handleLossOfDisplay(int (*handler)(void* display)) {
  using Handler = decltype(handler);
  std::string error;
  static const auto x11 = kt::DynamicLibrary::load("libX11.so.6", error);  // as SDL does
  static const auto setHandler = x11.getSymbol<Handler(Handler)>("XSetIOErrorHandler");
  if (setHandler) setHandler(handler);
}

SDL_Rect toSDL(const VisRect& rect) { return {rect.x, rect.y, rect.width, rect.height}; }

/// The part that both rectangles share; of no size when there is none.
VisRect intersection(const VisRect& a, const VisRect& b) {
  const int x = std::max(a.x, b.x), y = std::max(a.y, b.y);
  return {x, y, std::max(0, std::min(a.x + a.width, b.x + b.width) - x),
          std::max(0, std::min(a.y + a.height, b.y + b.height) - y)};
}

}  // namespace

/// Without these SDL would look for hardware, and might take over a console that somebody works at.
bool Visualisation::hasDisplay() {
  for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY", "SDL_VIDEODRIVER"}) {
    if (const char* value = std::getenv(name); value && *value) return true;
  }
  return false;
}

std::unique_ptr<Visualisation> createVisualisation(std::string_view cpuName, std::string titleTemplate) {
  constexpr std::string_view keyword = "%cpu%";
  if (const size_t place = titleTemplate.find(keyword); place != std::string::npos) {
    titleTemplate.replace(place, keyword.size(), cpuName);
  }
  return std::make_unique<SDLVisualisation>(std::move(titleTemplate));
}

SDLVisualisation::SDLVisualisation(std::string title) : title_(std::move(title)) {
  if (!hasDisplay()) return;
  auto sdl = std::make_shared<SDLFunctions>();
  if (!sdl->isComplete()) return;
  sdl_ = std::move(sdl);
  // Loading OpenGL would take longer than the whole start of the program.
  sdl_->SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
  // Or else SDL would draw where nobody sees it when the display doesn't answer.
  sdl_->SDL_SetHint(SDL_HINT_VIDEODRIVER, "x11,wayland");
  const SignalGuard guard;
  available_ = true;
  withDisplay([this] {
    if (sdl_->SDL_Init(SDL_INIT_VIDEO) != 0) {
      failed("Window");
    } else if (createWindow(1, 1, SDL_WINDOW_HIDDEN)) {
      return;
    } else {  // a display that answers may still have no room for a window
      sdl_->SDL_Quit();
    }
    available_ = false;
  });
}

SDLVisualisation::~SDLVisualisation() {
  withDisplay([this] {
    if (grabbing_) releaseMouse();
    screen_.reset();
    sdl_->SDL_Quit();
  });
  (void)screen_.release();  // closing the window of a lost display would take for ever
}

/// Does what needs the display, as long as there is one. When it goes, as with a broken connection to a
/// remote one, the work is left where it is, and the run goes on.
void SDLVisualisation::withDisplay(const std::function<void()>& work) {
  static std::jmp_buf wayOut;
  if (!available_) return;
  if (setjmp(wayOut)) {
    available_ = false;
    std::fputs("Warning: The display is gone. The run goes on without its window.\n", stderr);
    return;
  }
  handleLossOfDisplay([](void*) -> int { std::longjmp(wayOut, 1); });
  work();
  handleLossOfDisplay(nullptr);
}

// ---- The window

/// Tells the user, and answers no window.
std::nullptr_t SDLVisualisation::failed(const char* what) const {
  std::fprintf(stderr, "%s could not be created! SDL Error: %s\n", what, sdl_->SDL_GetError());
  return nullptr;
}

std::unique_ptr<SDLVisualisation::Screen> SDLVisualisation::createWindow(int width, int height,
                                                                         uint32_t flags) {
  auto screen = std::make_unique<Screen>();
  screen->window = {sdl_->SDL_CreateWindow(title_.c_str(), SDL_WINDOWPOS_UNDEFINED, SDL_WINDOWPOS_UNDEFINED,
                                           width, height, flags),
                    sdl_->SDL_DestroyWindow};
  if (!screen->window) return failed("Window");
  screen->renderer = {sdl_->SDL_CreateRenderer(screen->window.get(), -1, SDL_RENDERER_SOFTWARE),
                      sdl_->SDL_DestroyRenderer};
  if (!screen->renderer) return failed("Renderer");
  screen->texture = {
      sdl_->SDL_CreateTexture(screen->renderer.get(), kFormat, SDL_TEXTUREACCESS_STREAMING, width, height),
      sdl_->SDL_DestroyTexture};
  if (!screen->texture) return failed("Texture");
  screen->surface = own(sdl_->SDL_CreateRGBSurfaceWithFormat(0, width, height, 32, kFormat));
  if (!screen->surface) return failed("Window surface");
  return screen;
}

void SDLVisualisation::configureWindow(int32_t width, int32_t height) {
  withDisplay([&] {
    screen_.reset();
    screen_ = createWindow(width, height, SDL_WINDOW_SHOWN);
    if (const VisBitmap icon = loadBitmap("icon.bmp"); icon && screen_)
      sdl_->SDL_SetWindowIcon(screen_->window.get(), icon.image->surface.get());
  });
  changed_ = {};
  restoreBackground({0, 0, width, height});
}

void SDLVisualisation::invalidate(const VisRect& rect) {
  if (!screen_) return;
  const VisRect now = intersection(rect, {0, 0, screen_->surface->w, screen_->surface->h});
  if (now.width == 0 || now.height == 0) return;
  if (changed_.width == 0) {
    changed_ = now;
    return;
  }
  const int right = std::max(changed_.x + changed_.width, now.x + now.width);
  const int bottom = std::max(changed_.y + changed_.height, now.y + now.height);
  changed_.x = std::min(changed_.x, now.x);
  changed_.y = std::min(changed_.y, now.y);
  changed_.width = right - changed_.x;
  changed_.height = bottom - changed_.y;
}

void SDLVisualisation::present() {
  if (!screen_ || changed_.width == 0) return;
  const SDL_Rect rect = toSDL(std::exchange(changed_, {}));
  const SDL_Surface& surface = *screen_->surface;
  const auto* pixels = static_cast<const uint8_t*>(surface.pixels) + rect.y * surface.pitch + rect.x * 4;
  sdl_->SDL_UpdateTexture(screen_->texture.get(), &rect, pixels, surface.pitch);
  sdl_->SDL_RenderCopy(screen_->renderer.get(), screen_->texture.get(), &rect, &rect);
  sdl_->SDL_RenderPresent(screen_->renderer.get());
}

// ---- Pictures

std::shared_ptr<SDL_Surface> SDLVisualisation::own(SDL_Surface* surface) const {
  if (!surface) return nullptr;
  return {surface, [sdl = sdl_](SDL_Surface* surface) { sdl->SDL_FreeSurface(surface); }};
}

VisBitmap SDLVisualisation::createBitmap(int32_t width, int32_t height, std::span<const uint32_t> pixels) {
  if (!available_ || width <= 0 || height <= 0 || pixels.size() < size_t(width) * height) return {};
  auto surface = own(sdl_->SDL_CreateRGBSurfaceWithFormat(0, width, height, 32, kFormat));
  if (!surface) return {};
  for (int y = 0; y < height; ++y) {
    std::memcpy(static_cast<uint8_t*>(surface->pixels) + y * surface->pitch, &pixels[size_t(width) * y],
                width * sizeof(uint32_t));
  }
  return {std::make_shared<VisImage>(std::move(surface)), {0, 0, width, height}};
}

VisBitmap SDLVisualisation::loadBitmap(const std::string& file) {
  if (!available_) return {};
  for (const auto& path : {kt::programPath().parent_path() / file, std::filesystem::path(file)}) {
    const auto loaded = own(sdl_->SDL_LoadBMP_RW(sdl_->SDL_RWFromFile(path.c_str(), "rb"), 1));
    if (!loaded) continue;
    auto surface = own(sdl_->SDL_ConvertSurfaceFormat(loaded.get(), kFormat, 0));
    if (!surface) return {};
    const VisRect whole{0, 0, surface->w, surface->h};
    return {std::make_shared<VisImage>(std::move(surface)), whole};
  }
  std::fprintf(stderr, "The window lacks a picture: can't load %s\n", file.c_str());
  return {};
}

VisBitmap SDLVisualisation::loadKeyedBitmap(const std::string& file, uint32_t colour) {
  const VisBitmap bitmap = loadBitmap(file);
  if (bitmap) sdl_->SDL_SetColorKey(bitmap.image->surface.get(), SDL_TRUE, colour);
  return bitmap;
}

void SDLVisualisation::setBackground(VisBitmap bitmap, int32_t x, int32_t y) {
  background_ = std::move(bitmap);
  backgroundX_ = x;
  backgroundY_ = y;
  if (screen_) restoreBackground({0, 0, screen_->surface->w, screen_->surface->h});
}

void SDLVisualisation::restoreBackground(const VisRect& rect) {
  blitBitmap(background_.subBitmap(rect.movedBy(-backgroundX_, -backgroundY_)), rect.x, rect.y);
  invalidate(rect);
}

void SDLVisualisation::blitBitmap(const VisBitmap& bitmap, int x, int y) {
  if (!bitmap || !screen_) return;
  const SDL_Rect from = toSDL(bitmap.part);
  SDL_Rect to{x, y, 0, 0};
  sdl_->SDL_UpperBlit(bitmap.image->surface.get(), &from, screen_->surface.get(), &to);
}

int SDLVisualisation::drawText(uint32_t foreground, uint32_t background, std::string_view text, int x,
                               int y) {
  if (!screen_) return x;
  const auto font = fonts_.try_emplace({foreground, background}, *sdl_, foreground, background).first;
  return font->second.drawText(screen_->surface.get(), text, x, y + 1);
}

void SDLVisualisation::fillRect(uint32_t colour, const VisRect& rect) {
  if (!screen_) return;
  const SDL_Rect area = toSDL(rect);
  sdl_->SDL_FillRect(screen_->surface.get(), &area, colour);
}

VisFrameBuffer SDLVisualisation::frameBuffer() const {
  if (!screen_) return {};
  const SDL_Surface& surface = *screen_->surface;
  return {static_cast<uint32_t*>(surface.pixels), surface.pitch / 4, surface.w, surface.h};
}

// ---- Regions

std::unique_ptr<VisRenderRegion> SDLVisualisation::createRenderRegion() {
  auto region = std::make_unique<SDLRenderRegion>(*this);
  renderRegions_.push_back(region.get());
  return region;
}

std::unique_ptr<VisPushButtonRegion> SDLVisualisation::createPushButtonRegion() {
  auto button = std::make_unique<SDLPushButtonRegion>(*this);
  pushButtons_.push_back(button.get());
  return button;
}

void SDLVisualisation::removeRegion(VisRegion* region) {
  std::erase(renderRegions_, region);
  std::erase(pushButtons_, region);
  if (grabbing_ == region) releaseMouse();
  if (pressed_ == region) pressed_ = nullptr;
  if (highlighted_ == region) highlighted_ = nullptr;
}

VisFrameBuffer SDLRenderRegion::lock() {
  VisFrameBuffer buffer = owner_.frameBuffer();
  if (!buffer.pixels || !VisRect{0, 0, buffer.width, buffer.height}.contains(rect_.x, rect_.y)) return {};
  buffer.pixels += rect_.y * buffer.pitch + rect_.x;
  buffer.width = std::min(buffer.width - rect_.x, rect_.width);
  buffer.height = std::min(buffer.height - rect_.y, rect_.height);
  return buffer;
}

void SDLRenderRegion::invalidate(const VisRect& rect) {
  owner_.invalidate(intersection(rect.movedBy(rect_.x, rect_.y), rect_));
}

void SDLRenderRegion::drawBitmap(const VisBitmap& bitmap, int32_t x, int32_t y) {
  const VisRect visible{0, 0, std::min(bitmap.part.width, rect_.width - x),
                        std::min(bitmap.part.height, rect_.height - y)};
  if (!bitmap || visible.width <= 0 || visible.height <= 0) return;
  owner_.blitBitmap(bitmap.subBitmap(visible), rect_.x + x, rect_.y + y);
  owner_.invalidate(visible.movedBy(rect_.x + x, rect_.y + y));
}

void SDLPushButtonRegion::setImage(State state, VisBitmap image) {
  images_[state] = std::move(image);
  if (visible_ && state == state_) redraw();
}

void SDLPushButtonRegion::setState(State state) {
  if (std::exchange(state_, state) != state) redraw();
}

void SDLPushButtonRegion::redraw() {
  const VisBitmap& image = images_[state_];
  if (!image) return owner_.restoreBackground(rect_);
  owner_.blitBitmap(image, rect_.x, rect_.y);
  owner_.invalidate({rect_.x, rect_.y, image.part.width, image.part.height});
}
