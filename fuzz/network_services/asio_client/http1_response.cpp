// An HTTP/1.1 answer, at once and in pieces: where both readings come to its end, they must agree.
// The first byte gives the request and the size of the pieces.
#include <algorithm>
#include <cstdlib>
#include <optional>
#include <vector>

#include <oxu/runtime/exception.h>

#include "network_services/asio_client/http1/response_parser.h"

namespace {

using network_casablanca::ResponseParser;

struct Answer {
  std::uint16_t status = 0;
  network_services::http_client::HttpHeaders headers;
  std::vector<std::uint8_t> body;
  std::size_t left = 0;

  bool operator==(const Answer&) const = default;
};

std::optional<Answer> Read(oxu::byte_range_t input, ResponseParser::Request request,
                           std::size_t step) try {
  ResponseParser parser(nullptr, request);
  Answer answer;
  std::vector<std::uint8_t> buffer;
  while (!input.empty() && !parser.IsDone()) {
    const oxu::byte_range_t next = input.first(std::min(step, input.size()));
    input.remove_prefix(next.size());
    buffer.insert(buffer.end(), next.begin(), next.end());
    buffer.shrink_to_fit();  // so that a read beyond the end is seen

    oxu::byte_range_t unread = buffer;
    parser.PutHeader(unread);
    for (oxu::byte_range_t piece;
         parser.IsHeaderDone() && !(piece = parser.PutBody(unread)).empty();) {
      answer.body.insert(answer.body.end(), piece.begin(), piece.end());
    }
    buffer.erase(buffer.begin(), buffer.end() - unread.size());
  }
  if (!parser.IsHeaderDone() || !(parser.IsDone() || parser.EndsWithConnection())) return {};
  answer.status = parser.status();
  answer.headers = parser.headers();
  answer.left = buffer.size() + input.size();
  return answer;
} catch (const oxu::ResultCodeException&) {
  return {};
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size < 2) return 0;
  const auto request = static_cast<ResponseParser::Request>(data[0] % 3);
  const oxu::byte_range_t input(data + 1, data + size);
  // Most of the parser lies behind a header that is hard to guess.
  for (const std::string_view head :
       {"", "HTTP/1.1 200 OK\r\n", "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n"}) {
    std::vector<std::uint8_t> bytes(head.begin(), head.end());
    bytes.insert(bytes.end(), input.begin(), input.end());
    const auto whole = Read(bytes, request, bytes.size());
    const auto pieces = Read(bytes, request, 1 + data[0] / 3);
    if (whole && pieces && *whole != *pieces) std::abort();
  }
  return 0;
}
