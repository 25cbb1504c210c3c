#include "debug/kumo/diagnostics.h"

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "foundations/numbers.h"
#include "foundations/text.h"

namespace kumo {

int levelOf(Topic topic) {
  static const int levels[] = {
      [] {
        const uint64_t level = kt::environmentNumber("KUMO_COMM_LOG");
        return level <= 3 ? static_cast<int>(level) : 0;
      }(),
      std::getenv("KUMO_CALL_DEBUG") != nullptr,
      static_cast<int>(kt::environmentNumber("KMQSERVER_DEBUG")),
      static_cast<int>(kt::environmentNumber("KMQCONNSERVER_DEBUG")),
  };
  return levels[static_cast<int>(topic)];
}

void trace(Topic topic, int level, const char* format, ...) {
  if (levelOf(topic) < level) return;
  va_list arguments;
  va_start(arguments, format);
  const std::string text = kt::formatText(format, arguments);
  va_end(arguments);
  std::printf("%s%s\n", topic == Topic::Connections ? "server:KUMOComm: " : "", text.c_str());
  std::fflush(stdout);
}

void complain(int level, const char* format, ...) {
  const int error = errno;
  if (levelOf(Topic::Connections) < level) return;
  va_list arguments;
  va_start(arguments, format);
  const std::string text = kt::formatText(format, arguments);
  va_end(arguments);
  std::fprintf(stderr, "server:KUMOComm: %s, GetLastError = %d\n", text.c_str(), error);
}

}  // namespace kumo
