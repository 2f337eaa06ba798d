/*
 * Checks the parts of a request that become text on the wire, and gets its method name and body
 * size. The functions keep no state and report a bad request by raising, so a caller can run them
 * before it sends anything.
 */
#include "network_services/asio_client/transport/request_checks.h"

#include <algorithm>

namespace network_casablanca {

using namespace oxu;

namespace {

// Bytes are compared as unsigned, so those from 0x80 up pass. As a signed char they would be
// negative and count as blanks.
bool IsWord(std::string_view text) {
  return !text.empty() &&
         std::ranges::none_of(text, [](unsigned char c) { return c <= ' ' || c == 0x7F; });
}

// Unlike a word, a value may be empty and may hold blanks and tabs.
bool IsValue(std::string_view text) {
  return std::ranges::none_of(text,
                              [](unsigned char c) { return (c < ' ' && c != '\t') || c == 0x7F; });
}

}  // namespace

std::string_view GetMethodName(const RequestSettings& request) {
  const std::string_view name = HttpMethodToString(request.method);
  if (name.empty()) throw ResultCodeException(eUnexpected);
  return name;
}

void CheckRequestText(const RequestSettings& request, std::string_view target,
                      std::string_view authority) {
  const auto is_header = [](const auto& header) {
    const std::string_view name = header.Name;
    // A colon would end the name early in a header line.
    return IsWord(name) && name.find(':') == name.npos && IsValue(header.Value);
  };
  if (!IsWord(target) || !IsWord(authority) || !std::ranges::all_of(request.headers, is_header)) {
    ThrowCheckResultFailedWithMessage(eInvalidArgument, "invalid character in the request");
  }
}

std::uint64_t GetBodySize(TracerRef tracer, const RequestSettings& request) {
  const std::optional<std::uint64_t> size = request.body.GetSize();
  // A known size of 0 is fine; just a missing one raises.
  if (!size) {
    constexpr char kMessage[] = "cant get content-length for request";
    Trace(tracer, kTraceError) << kMessage;
    ThrowCheckResultFailedWithMessage(eInvalidArgument, kMessage);
  }
  return *size;
}

}  // namespace network_casablanca
