// Linked into every test program, so that it finds its files wherever it is started, and opens no window.
#include <cstdlib>
#include <filesystem>

namespace {

const bool areReady [[maybe_unused]] = [] {
  // Each build has its own temporary files, so that several can be tested at a time.
  std::filesystem::current_path(std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path());
  setenv("TMPDIR", "tmp", 1);
  unsetenv("DISPLAY");
  unsetenv("WAYLAND_DISPLAY");
  // SDL would start a session bus for the displays of some tests, from a copy of the process that can hang
  // forever under the address sanitizer.
  setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
  return true;
}();

}  // namespace
