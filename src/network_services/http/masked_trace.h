// Writing texts that may hold secrets to the trace, with "???" in their place. Control characters,
// with which a peer could act on the terminal of whoever reads the trace, are written as "\x1b".
#pragma once

#include <string_view>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services::http_client {

// Hides what stands between each `marker`, in any case of letters, and the next `terminator`. When
// none follows, the rest of the text is dropped.
void WriteMaskedTrace(oxu::TraceStream& stream, std::string_view text, std::string_view marker,
                      std::string_view terminator);

// Any text with a URL in it, also a relative one, without its user and password, either of which
// may be a token, and without the values in its query and fragment:
// "//???@host/list?key=???&page=???".
struct MaskedUrl {
  std::string_view text;
};
oxu::TraceStream& operator<<(oxu::TraceStream& stream, MaskedUrl url);

// The value of a header. Only those that are known to be harmless are shown, as MaskedUrl.
struct MaskedValue {
  std::string_view header;
  std::string_view value;
};
oxu::TraceStream& operator<<(oxu::TraceStream& stream, MaskedValue value);

// Header lines, and the line that they follow.
struct MaskedHeaders {
  std::string_view text;
};
oxu::TraceStream& operator<<(oxu::TraceStream& stream, MaskedHeaders headers);

}  // namespace network_services::http_client
