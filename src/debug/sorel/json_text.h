// The JSON text form of U64JSON words, both ways.
#pragma once

#include <string>
#include <string_view>

#include "debug/sorel/u64json.h"

namespace sorel {

enum class JsonFormat {
  Compact,       // JSON
  SplitNumbers,  // as Compact; numbers beyond 32 bits as {"__SorelU64H":1,"__Sorel64L":2}
  Indented,
  Log,   // one line for people, with hexadecimal comments
  Dump,  // as Log, but indented
};

/// The first value as text. An error in the words stands in the text where it was found.
std::string printJson(WordSpan words, JsonFormat format, bool* good = nullptr);

/// The text as a JSON string, quotes included.
std::string jsonQuote(std::string_view text);

/// Parses one value. Beyond JSON this takes 'text', bare member names, a comma at the end of an object, and
/// numbers in C notation. Throws SorelErrorJsonParseError.
Words parseJson(std::string_view text);

/// As parseJson, but an object that is a JSON-RPC 2.0 request, notification or response becomes a message.
Words parseJsonRpc(std::string_view text);

}  // namespace sorel
