// Writing texts that may hold credentials to the trace, with "???" in their place.
#pragma once

#include <string_view>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services::http_client {

// Hides what stands between each `marker`, in any case of letters, and the next `terminator`. When
// none follows, the rest of the text is dropped.
void WriteMaskedTrace(oxu::TraceStream& stream, std::string_view text, std::string_view marker,
                      std::string_view terminator);

// Any text with URLs in it, without their passwords.
struct MaskedUrl {
  std::string_view text;
};
oxu::TraceStream& operator<<(oxu::TraceStream& stream, MaskedUrl url);

// Header lines, without the values of Authorization, Proxy-Authorization, Cookie and Set-Cookie and
// without the passwords of URLs.
struct MaskedHeaders {
  std::string_view text;
};
oxu::TraceStream& operator<<(oxu::TraceStream& stream, MaskedHeaders headers);

// Whether the value of a header of this name is one of those.
bool IsSecretHeader(std::string_view name);

}  // namespace network_services::http_client
