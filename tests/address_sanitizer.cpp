// Prevents false reports of the address sanitizer after an exception. The sanitizer has to know the stack on
// which an exception is thrown, but SystemC doesn't tell it when a process ends and the main stack continues.
// In a build with that sanitizer, every program that simulates is linked with this file.
#include <dlfcn.h>
#include <pthread.h>
#include <sanitizer/common_interface_defs.h>

#include <cstddef>

namespace {

struct Stack {
  char* bottom = nullptr;
  size_t size = 0;
};

Stack stackOfThisThread() {
  void* bottom = nullptr;
  size_t size = 0;
  pthread_attr_t attributes;
  pthread_getattr_np(pthread_self(), &attributes);
  pthread_attr_getstack(&attributes, &bottom, &size);
  pthread_attr_destroy(&attributes);
  return {static_cast<char*>(bottom), size};
}

}  // namespace

/// Instrumented code calls this before it throws.
extern "C" __attribute__((no_sanitize_address)) void __asan_handle_no_return() {
  static const auto next = reinterpret_cast<void (*)()>(dlsym(RTLD_NEXT, "__asan_handle_no_return"));
  thread_local const Stack own = stackOfThisThread();
  const char* here = static_cast<const char*>(__builtin_frame_address(0));
  if (here >= own.bottom && here < own.bottom + own.size) {
    void* fakeStack = nullptr;
    __sanitizer_start_switch_fiber(&fakeStack, own.bottom, own.size);
    __sanitizer_finish_switch_fiber(fakeStack, nullptr, nullptr);
  }
  next();
}
