// Shared by the tests of the Sorel interface.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "debug/sorel/global_instance.h"
#include "debug/sorel/json_text.h"

namespace sorel {

/// The error that an action throws, or an empty text.
inline std::string errorOf(auto action) {
  try {
    action();
  } catch (const SorelErrorException& error) {
    return std::string(errorCodeName(error.getCode())) + ": " + error.getMessage();
  }
  return "";
}

inline std::string text(const SorelValue& value) {
  SorelU64JsonWriter writer;
  writer.write(value);
  return printJson(writer.words(), JsonFormat::Log);
}

/// A hub with one client.
class Sorel : public testing::Test {
 protected:
  SorelGlobalInstance global;
  SorelInstance client{&global, "client.test"};

  uint64_t streamOf(SorelInstance& source, const char* event, Members more = {}) {
    const auto info =
        client.call<EventSourceInfo>(source.info().instId, "event_getEventSource", {{"name", event}});
    Members args{{"evSrcId", info.evSrcId}, {"ecInstId", client.info().instId}, {"ecFunc", "ec_test"}};
    args.insert(args.end(), more.begin(), more.end());
    return client.call<uint64_t>(source.info().instId, "eventStream_create", args);
  }
};

}  // namespace sorel
