#include "peripherals/timers/diagnostics.h"

#include <cstdarg>
#include <iostream>

#include "foundations/text.h"

void Diagnostics::say(uint32_t from, const char* format, ...) const {
  if (level < from) return;
  va_list arguments;
  va_start(arguments, format);
  std::cout << component_.relativeInstancePath() << ": " << kt::formatText(format, arguments) << std::flush;
  va_end(arguments);
}

void Diagnostics::add(uint32_t from, const char* format, ...) const {
  if (level < from) return;
  va_list arguments;
  va_start(arguments, format);
  std::cout << kt::formatText(format, arguments) << std::flush;
  va_end(arguments);
}
