#include "runtime/parameter_listing.h"

#include <gtest/gtest.h>

#include <sstream>

#include "foundations/json.h"
#include "runtime/configuration_file.h"

namespace scx {
namespace {

using eslapi::KUMOParameterInfo_t;

KUMOParameterInfo_t parameter(const char* name, eslapi::KUMOParameterType_t type, int64_t defaultValue,
                              const char* description) {
  KUMOParameterInfo_t info;
  info.name = name;
  info.dataType = type;
  info.defaultValue = defaultValue;
  info.description = description;
  return info;
}

const std::vector<KUMOParameterInfo_t> kParameters = {
    parameter("b.port", eslapi::KUMO_PARAM_INT, 31627, "First\nSecond"),
    parameter("a.on", eslapi::KUMO_PARAM_BOOL, 1, "Switch"),
    parameter("a.count", eslapi::KUMO_PARAM_INT, 0, "Number"),
};
const std::map<std::string, std::string> kValues = {{"b.port", "0x10"}, {"a.on", "0"}, {"a.count", "-1"}};

TEST(ParameterListing, AlignsText) {
  std::ostringstream out;
  writeParameterList(out, ListingFormat::Text, kParameters, kValues);
  const std::string listing = out.str();
  EXPECT_NE(listing.find(R"(
a.count=-1                                            # (int   , init-time) default = '0x0'    : Number
a.on=0                                                # (bool  , init-time) default = '1'      : Switch
b.port=0x10                                           # (int   , init-time) default = '0x7b8b' : First
                                                      #                                        : Second
#---)"),
            std::string::npos)
      << listing;
}

TEST(ParameterListing, CanBeReadAsAConfigurationFile) {
  std::vector<KUMOParameterInfo_t> parameters;
  std::map<std::string, std::string> values, read;
  for (const char* value : {"plain", "Ada's", "#1", "say \"no\"", " : "}) {
    const std::string name = "p" + std::to_string(values.size());
    parameters.push_back(parameter(name.c_str(), eslapi::KUMO_PARAM_STRING, 0, "Text"));
    values[name] = value;
  }
  std::stringstream file;
  writeParameterList(file, ListingFormat::Text, parameters, values);
  EXPECT_TRUE(readAssignments(file, "", [&](const std::string& name, const std::string& value) {
    return read.emplace(name, value).second;
  }));
  EXPECT_EQ(read, values);
}

TEST(ParameterListing, WritesJson) {
  std::ostringstream out;
  writeParameterList(out, ListingFormat::Json, kParameters, kValues);
  kt::JSONValue document;
  ASSERT_TRUE(kt::JSONReader(out.str()).parse(document));
  const auto& list = document.at("parameter_list").getArray();
  ASSERT_EQ(list.size(), 3u);
  EXPECT_EQ(list[0].at("value").getString(), "0xffffffffffffffff");
  EXPECT_EQ(list[2].at("value").getString(), "0x10");
  EXPECT_EQ(list[2].at("default_value").getString(), "0x7b8b");
  EXPECT_EQ(list[1].at("mode").getString(), "init-time");
}

}  // namespace
}  // namespace scx
