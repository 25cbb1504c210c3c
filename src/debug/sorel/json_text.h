// Converts U64JSON words to JSON text and back.
#pragma once

#include <string>
#include <string_view>

#include "debug/sorel/u64json.h"

namespace sorel {

enum class JsonFormat {
  Compact,       // JSON
  SplitNumbers,  // like Compact, but numbers beyond 32 bits are {"__SorelU64H":1,"__Sorel64L":2}
  Indented,
  Log,   // one line for people, with hexadecimal comments
  Dump,  // like Log, but indented
};

/// The first value as text. If the words are damaged, the text ends with the error, and `good` becomes false.
std::string printJson(WordSpan words, JsonFormat format, bool* good = nullptr);

/// The text as a JSON string, quotes included.
std::string jsonQuote(std::string_view text);

/// Parses one value. In addition to JSON, this accepts 'text', member names without quotes, a comma at the
/// end of an object, and numbers in C notation. Throws SorelErrorJsonParseError.
Words parseJson(std::string_view text);

/// Like parseJson, but an object that is a JSON-RPC 2.0 request, notification or response becomes a message.
Words parseJsonRpc(std::string_view text);

}  // namespace sorel
