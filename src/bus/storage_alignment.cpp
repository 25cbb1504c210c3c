#include "bus/storage_alignment.h"

#include <cstdlib>
#include <iostream>
#include <optional>

#include "foundations/numbers.h"
#include "foundations/text.h"

namespace tq {

namespace {

constexpr const char* kVariable = "QUARNEL_BUS_SLAVE_UNALIGNED";

}  // namespace

StorageAlignment StorageAlignment::parse(std::string_view text, std::ostream& out, std::ostream& errors) {
  auto complain = [&] {
    errors << "Failed to parse environment variable " << kVariable << ":-\n    " << text << std::endl;
  };
  std::optional<int> hostPage;
  int oneKiB = 0;
  for (const std::string_view item : kt::split(text, ',')) {
    const auto pair = kt::parseKeyValue(item);
    const auto number = pair ? kt::parseNumber(pair->value) : std::nullopt;
    const int percent = static_cast<int>(number.value_or(0));
    if (number && pair->key == "percent_aligned_host_page") {
      hostPage = percent;
    } else if (number && pair->key == "percent_aligned_1KiB") {
      oneKiB = percent;
    } else {
      complain();
      std::abort();
    }
  }
  const StorageAlignment alignment{hostPage.value_or(100 - oneKiB), oneKiB};
  const int unaligned = 100 - alignment.oneKiB - alignment.hostPage;
  const std::string lines =
      kt::formatText("    percent_aligned_host_page  = %d\n    percent_aligned_1KiB       = %d\n",
                     alignment.hostPage, alignment.oneKiB);
  if (unaligned < 0 || unaligned > 100) {
    complain();
    errors << "Total percentages add up to more than 100!\n" << lines;
  }
  out << kVariable << ":-\n" << lines << "    percent_unaligned_1KiB     = " << unaligned << std::endl;
  return alignment;
}

void reportStorageAlignment() {
  static const bool once = [] {
    if (const char* text = std::getenv(kVariable)) StorageAlignment::parse(text, std::cout, std::cerr);
    return true;
  }();
  (void)once;
}

}  // namespace tq
