// Keeps the thread sanitizer of GCC 12 from losing signals. It allocates memory for them when a thread first
// waits, and forgets a signal that arrives just then. In a build with that sanitizer, every program that
// simulates is linked with this file.
#include <csignal>

namespace {

[[maybe_unused]] const int allocated = std::raise(0);  // sends nothing

}  // namespace
