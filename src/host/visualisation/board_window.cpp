#include "host/visualisation/board_window.h"

#include <locale.h>
#include <pthread.h>
#include <signal.h>
#include <sys/shm.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "foundations/tasks.h"
#include "host/visualisation/sdl_functions.h"

namespace {

void warnOfLostDisplay() {
  std::fputs("Warning: The display is gone. The run continues without its window.\n", stderr);
}

/// By default, the X library ends the process when the display is lost, or refuses a request. Refused
/// requests are harmless: SDL may ask about a window that was closed during a drag from it to ours.
void surviveLostDisplay(const kt::DynamicLibrary& x11) {
  using ForConnection = int (*)(void* display);
  using ForRequest = int (*)(void* display, void* error);
  if (const auto set = x11.getSymbol<void(ForConnection)>("XSetIOErrorHandler")) {
    set([](void*) -> int {
      warnOfLostDisplay();
      for (;;) pause();  // the process would end if this returned
    });
  }
  if (const auto set = x11.getSymbol<void(ForRequest)>("XSetErrorHandler"))
    set([](void*, void*) { return 0; });
}

auto surfaceOf(Picture& picture, const SDLFunctions& sdl) {
  return std::unique_ptr<SDL_Surface, decltype(&::SDL_FreeSurface)>(
      sdl.SDL_CreateRGBSurfaceWithFormatFrom(picture.at(0, 0), picture.width(), picture.height(), 32,
                                             picture.width() * 4, SDL_PIXELFORMAT_RGB888),
      sdl.SDL_FreeSurface);
}

thread_local bool isWindowThread = false;

/// Whether a thread still waits for its display when the process ends. If so, the last step of a normal exit
/// is left out: it would destroy the libraries that this thread is using.
std::atomic<bool> isLeftBehind = false;
[[maybe_unused]] const int beforeLastStep = on_exit(
    [](int status, void*) {
      if (!isLeftBehind) return;
      std::fflush(stdout);
      _exit(status);
    },
    nullptr);

}  // namespace

/// SDL finds this function before the system's, and so doesn't share memory with the display. Shared memory
/// isn't reliable: over ssh, displays refuse it, and a display outside of our container would use another
/// program's memory with the same number.
extern "C" int shmget(key_t key, size_t size, int flags) noexcept {
  if (!isWindowThread) return static_cast<int>(syscall(SYS_shmget, key, size, flags));
  errno = ENOSYS;
  return -1;
}

/// The mutex is never locked while the thread waits for the display.
struct BoardWindow::Thread {
  const std::string title;
  const int width, height;
  const Handler handler;

  std::mutex mutex;
  std::condition_variable changed;
  bool isReady = false;  // for more changes
  std::atomic<bool> isClosing = false;
  std::vector<std::pair<Rect, Picture>> parts;  // to show next, and their places

  // Only for the thread.
  Picture picture{width, height};
  Rect place{0, 0, width, height};  // of the picture in the window
  bool isBlank = true;              // the window, until everything has been drawn again

  void run();
  void serve(const SDLFunctions& sdl, SDL_Window* window);
  void show(const SDLFunctions& sdl, SDL_Window* window);
  Rect placeIn(int windowWidth, int windowHeight) const;
  void convertToPicture(auto& mouse) const;
};

/// Without these variables, SDL would look for hardware, and might take over a console that is in use.
bool BoardWindow::hasDisplay() {
  for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY", "SDL_VIDEODRIVER"}) {
    if (const char* value = std::getenv(name); value && *value) return true;
  }
  return false;
}

BoardWindow::BoardWindow(std::string title, int width, int height, Handler handler)
    : thread_(new Thread{std::move(title), width, height, std::move(handler)}) {
  // While SDL looks for a keyboard, it sets the user's locale for the process, and numbers may be written as
  // 0,5. This thread keeps the standard format.
  uselocale(newlocale(LC_ALL_MASK, "C", nullptr));
  std::packaged_task<void()> work([thread = thread_] { thread->run(); });
  end_ = work.get_future();
  std::thread(std::move(work)).detach();
}

BoardWindow::~BoardWindow() {
  {
    const std::lock_guard lock(thread_->mutex);
    thread_->isClosing = true;
  }
  thread_->changed.notify_one();
  kt::TaskQueue::instance().withdraw(thread_.get());
  isLeftBehind = end_.wait_for(std::chrono::milliseconds(200)) != std::future_status::ready;
}

bool BoardWindow::update(Picture& picture) {
  const std::lock_guard lock(thread_->mutex);
  if (!std::exchange(thread_->isReady, false)) return false;
  for (const Rect& place : picture.takeChanges()) thread_->parts.emplace_back(place, picture.copy(place));
  thread_->changed.notify_one();
  return true;
}

// ---- On the window's thread

void BoardWindow::Thread::run() {
  isWindowThread = true;
  sigset_t all;  // signals are for the program's own threads
  sigfillset(&all);
  pthread_sigmask(SIG_BLOCK, &all, nullptr);

  std::string error;
  const auto x11 = kt::DynamicLibrary::load("libX11.so.6", error);  // as SDL does
  surviveLostDisplay(x11);
  const SDLFunctions sdl;
  if (!sdl.isComplete()) return;
  sdl.SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
  // SDL treats every program as a game: the screen would never be locked, and some desktops would lose their
  // effects.
  sdl.SDL_SetHint(SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1");
  sdl.SDL_SetHint(SDL_HINT_VIDEO_X11_NET_WM_BYPASS_COMPOSITOR, "0");
  sdl.SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");  // the click that activates the window counts
  // Otherwise, SDL would draw into an invisible window if the display doesn't answer.
  sdl.SDL_SetHint(SDL_HINT_VIDEODRIVER, "x11,wayland");

  SDL_Window* window = nullptr;
  if (sdl.SDL_Init(SDL_INIT_VIDEO) == 0) {
    if (isClosing) return sdl.SDL_Quit();
    // Only Wayland and displays with 30 bits of colour, a format that SDL doesn't know, need OpenGL. It takes
    // longer to load than the whole program.
    SDL_DisplayMode mode{};
    sdl.SDL_GetCurrentDisplayMode(0, &mode);
    if (mode.format != SDL_PIXELFORMAT_UNKNOWN &&
        std::string_view(sdl.SDL_GetCurrentVideoDriver()) != "wayland")
      sdl.SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
    constexpr int kTitle = 40;  // the most pixels that a title bar needs
    SDL_Rect room{};
    sdl.SDL_GetDisplayUsableBounds(0, &room);  // laptops and projectors can be too small for the picture
    if (room.h <= kTitle) room = {0, 0, width, height + kTitle};
    const Rect place = placeIn(std::min(width, room.w), std::min(height, room.h - kTitle));
    window = sdl.SDL_CreateWindow(title.c_str(), SDL_WINDOWPOS_UNDEFINED, SDL_WINDOWPOS_UNDEFINED,
                                  place.width, place.height, SDL_WINDOW_SHOWN | SDL_WINDOW_RESIZABLE);
  }
  if (window && sdl.SDL_GetWindowSurface(window)) {
    serve(sdl, window);
  } else {
    std::fprintf(stderr, "Window could not be created! SDL Error: %s\n", sdl.SDL_GetError());
  }
  sdl.SDL_Quit();  // closes the window
}

void BoardWindow::Thread::serve(const SDLFunctions& sdl, SDL_Window* window) {
  if (Picture icon = Picture::load("icon.bmp"); icon.width()) {
    sdl.SDL_SetWindowIcon(window, surfaceOf(icon, sdl).get());
  }
  for (;;) {
    for (SDL_Event event; sdl.SDL_PollEvent(&event);) {
      // Wayland reports a lost display like this. A window that the user closes sends another event first.
      if (event.type == SDL_QUIT) return warnOfLostDisplay();
      if (event.type == SDL_WINDOWEVENT && (event.window.event == SDL_WINDOWEVENT_SIZE_CHANGED ||
                                            event.window.event == SDL_WINDOWEVENT_EXPOSED))
        isBlank = true;
      if (event.type == SDL_MOUSEMOTION) convertToPicture(event.motion);
      if (event.type == SDL_MOUSEBUTTONDOWN || event.type == SDL_MOUSEBUTTONUP)
        convertToPicture(event.button);
      const std::lock_guard lock(mutex);
      if (!isClosing) kt::TaskQueue::instance().post([this, event] { handler(event); }, this);
      if (BoardWindow::isClosedBy(event)) return;
    }
    std::unique_lock lock(mutex);
    isReady = true;
    // The simulation can be held up, for example by output that nobody reads. The window still answers then.
    changed.wait_for(lock, std::chrono::milliseconds(100), [this] { return !isReady || isClosing; });
    if (isClosing) return;
    const auto next = std::exchange(parts, {});
    lock.unlock();
    for (const auto& [at, part] : next) picture.draw(part, at.x, at.y);
    show(sdl, window);
  }
}

/// Draws the changes of the picture in the window.
void BoardWindow::Thread::show(const SDLFunctions& sdl, SDL_Window* window) {
  SDL_Surface* const surface = sdl.SDL_GetWindowSurface(window);
  if (!surface) return;
  if (isBlank) {
    place = placeIn(surface->w, surface->h);
    sdl.SDL_FillRect(surface, nullptr, 0);
    picture.markChanged({0, 0, width, height});
  }
  std::vector<SDL_Rect> shown;
  for (const Rect& change : picture.takeChanges()) {
    const int left = change.x * place.width / width, top = change.y * place.height / height;
    const int right = ((change.x + change.width) * place.width + width - 1) / width;
    const int bottom = ((change.y + change.height) * place.height + height - 1) / height;
    Picture part = picture.copyScaled(place.width, place.height, {left, top, right - left, bottom - top});
    SDL_Rect rect{place.x + left, place.y + top, part.width(), part.height()};
    sdl.SDL_UpperBlit(surfaceOf(part, sdl).get(), nullptr, surface, &rect);
    shown.push_back(rect);
  }
  if (std::exchange(isBlank, false)) shown = {{0, 0, surface->w, surface->h}};
  if (!shown.empty()) sdl.SDL_UpdateWindowSurfaceRects(window, shown.data(), static_cast<int>(shown.size()));
}

/// Where the picture is in a window of this size: in the middle, and as large as possible.
Rect BoardWindow::Thread::placeIn(int windowWidth, int windowHeight) const {
  const int w = std::clamp(windowHeight * width / height, 1, windowWidth);
  const int h = std::clamp(windowWidth * height / width, 1, windowHeight);
  return {(windowWidth - w) / 2, (windowHeight - h) / 2, w, h};
}

/// Converts a position in the window into one in the picture.
void BoardWindow::Thread::convertToPicture(auto& mouse) const {
  mouse.x = (mouse.x - place.x) * width / place.width;
  mouse.y = (mouse.y - place.y) * height / place.height;
}
