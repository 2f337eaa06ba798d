// Lists of headers: reading those of an answer, and checking those of a request.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

#include <oxu/network_services/http/http_request.h>

namespace network_services::http_client {

inline std::string_view ToView(TextRange text) { return {text.data(), text.size()}; }

// Only ASCII letters have a case.
std::size_t FindIgnoringCase(std::string_view text, std::string_view part);

// Adds a header for each line that has a colon, without the blanks around its value, and answers
// how many the list has then. A status line at the beginning starts a new answer: the list is
// emptied first.
std::size_t ParseHeaderBlock(std::string_view text, HttpHeaders& headers);

// Raises eInvalidArgument when a name or a value has a line break or a NUL in it, with which it
// would end the line and begin another header.
void CheckHeaders(const HttpHeaders& headers);

// The value of the first of this name, in any case of letters; else empty.
std::string_view FindHeader(const HttpHeaders& headers, std::string_view name);

// Whether a WWW-Authenticate or Proxy-Authenticate header has a challenge of this scheme. A header
// can have several challenges, and any word in their parameters.
bool OffersScheme(const HttpHeaders& headers, std::string_view name, std::string_view scheme);

inline constexpr std::string_view kContentLength = "Content-Length";

// The size that a request's headers name for its body, if they do. Raises eInvalidArgument for one
// that is no number.
std::optional<std::uint64_t> FindContentLength(const HttpHeaders& headers);

// Removes all of this name, in any case of letters.
void RemoveHeaders(HttpHeaders& headers, std::string_view name);

// In SecretMemory, where all further copies stay.
HttpHeaderItem MakeHeader(std::string_view name, std::string_view value);
HttpHeaders CopyHeaders(oxu::range_t<const HttpHeaderView*> headers);
HttpHeaders CopyHeaders(const HttpHeaders& headers);

}  // namespace network_services::http_client
