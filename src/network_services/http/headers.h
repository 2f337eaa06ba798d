// Lists of headers: reading those of an answer, and checking those of a request.
#pragma once

#include <cstddef>
#include <string_view>

#include <oxu/network_services/http/http_request.h>

namespace network_services::http_client {

inline std::string_view ToView(TextRange text) { return {text.data(), text.size()}; }

// Only ASCII letters have a case.
std::size_t FindIgnoringCase(std::string_view text, std::string_view part);

// Adds a header for each line that has a colon, and answers how many the list has then. A status
// line at the beginning starts a new answer: the list is emptied first.
std::size_t ParseHeaderBlock(std::string_view text, HttpHeaders& headers);

// Raises eInvalidArgument when a name or a value has a line break or a NUL in it, with which it
// would end the line and begin another header.
void CheckHeaders(const HttpHeaders& headers);

// Removes all of this name, in any case of letters.
void RemoveHeaders(HttpHeaders& headers, std::string_view name);

HttpHeaders CopyHeaders(oxu::range_t<const HttpHeaderView*> headers);

}  // namespace network_services::http_client
