#include "network_services/curl_client/transfer/debug_trace.h"

#include <oxu/runtime/text/hex_text.h>

#include "network_services/http/headers.h"
#include "network_services/http/masked_trace.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

std::string_view WithoutLineEnd(std::string_view text) {
  return text.substr(0, text.find_last_not_of("\r\n") + 1);
}

void WriteText(TraceStream& stream, std::string_view text) {
  // Each header of HTTP/2 is told as "[name: value]", after words that change with the version.
  const std::size_t colon = text.find(": ");
  const std::size_t name = text.rfind('[', colon) + 1;
  if (colon != text.npos && name != 0) {
    const std::size_t value = colon + 2;
    const std::size_t end = text.size() - text.ends_with(']');
    stream << text.substr(0, value)
           << MaskedValue{text.substr(name, colon - name), text.substr(value, end - value)}
           << text.substr(end);
    return;
  }
  constexpr std::string_view kUser = "with user '";
  if (text.find(kUser) != text.npos) return WriteMaskedTrace(stream, text, kUser, "'");
  stream << MaskedUrl{text};
}

}  // namespace

void CurlDebugTrace(const RequestLog& log, bool show_data, curl_infotype type,
                    std::string_view data) {
  const bool incoming =
      type == CURLINFO_HEADER_IN || type == CURLINFO_DATA_IN || type == CURLINFO_SSL_DATA_IN;
  const char* const direction = incoming ? "< " : "> ";
  const bool is_text = type <= CURLINFO_HEADER_OUT;
  RequestLine line = log(is_text ? kTraceInfo : kTraceDebug);
  TraceStream* const stream = line.stream();
  if (!stream) return;

  *stream << " CURL: ";
  if (type == CURLINFO_TEXT) {
    WriteText(*stream, WithoutLineEnd(data));
  } else if (is_text) {
    *stream << "HEADER: " << direction << MaskedHeaders{WithoutLineEnd(data)};
  } else {
    *stream << direction << "(" << data.size() << "b)\t";
    if (show_data) *stream << text::BytesToHex(data.data(), data.size());
  }
}

}  // namespace network_services::http_client
