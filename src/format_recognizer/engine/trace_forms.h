// How recognizers and sessions show lists and data in the trace.
#pragma once

#include <functional>
#include <utility>

#include <oxu/runtime/text/hex_text.h>

#include "format_recognizer/agent/bytes.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace format_recognizer {

// [ a, b ]
template <class Range, class Projection = std::identity>
struct Listed {
  // A reference, so a Listed must not outlive its list; it is meant to be made within the trace
  // statement.
  const Range& items;
  Projection shown = {};

  friend oxu::TraceStream& operator<<(oxu::TraceStream& line, const Listed& list) {
    line << "[ ";
    // The exchange yields the empty string before the first item and the comma from then on.
    const char* separator = "";
    for (const auto& item : list.items) {
      // std::invoke also takes a pointer to a member, such as &ProgramEntry::agentIndex.
      line << std::exchange(separator, ", ") << std::invoke(list.shown, item);
    }
    return line << " ]";
  }
};
// The pack lets the projection be left out, and std::identity then applies.
template <class Range, class... Projection>
Listed(const Range&, Projection...) -> Listed<Range, Projection...>;

struct FirstBytes {
  Bytes data;

  friend oxu::TraceStream& operator<<(oxu::TraceStream& line, const FirstBytes& first) {
    // Keeps trace lines short: a portion of a mebibyte shows as its first 128 bytes.
    const Bytes shown = first.data.First(128);
    return line << oxu::text::BytesToHex(shown.begin(), shown.size());
  }
};

}  // namespace format_recognizer
