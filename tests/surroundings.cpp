// Linked into every test program, so that it finds its files wherever it is started, and opens no window.
#include <cstdlib>
#include <filesystem>
#include <string>

namespace {

const bool areReady [[maybe_unused]] = [] {
  // Each build has its own temporary files, so that several can be tested at a time.
  std::filesystem::current_path(std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path());
  setenv("TMPDIR", "tmp", 1);
  // As in the build, the host's own tools come first: another python3 may be too old.
  const char* const path = std::getenv("PATH");
  setenv("PATH", ("/usr/bin:" + std::string(path ? path : "/bin")).c_str(), 1);
  for (const char* const display : {"DISPLAY", "WAYLAND_DISPLAY", "SDL_VIDEODRIVER"}) unsetenv(display);
  // SDL would start a session bus for the displays of some tests, from a copy of the process that can hang
  // forever under the address sanitizer.
  setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
  return true;
}();

}  // namespace
