// A server's header lines: into the list of an answer, and masked into the trace.
#include <cstdlib>

#include "network_services/http/headers.h"
#include "network_services/http/masked_trace.h"
#include "support/collecting_tracer.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace network_services::http_client;
  const std::string text(data, data + size);

  HttpHeaders headers;
  ParseHeaderBlock(text, headers);
  for (const auto& [name, value] : headers) {
    if (ToView(name + value).find_first_of("\r\n") != text.npos) std::abort();
  }

  // Whatever comes before and after it, a secret stays out.
  constexpr char kSecret[] = "s3cr3t";
  if (text.find(kSecret) != text.npos) return 0;
  const auto tracer = oxu::MakeObject<oxu::CollectingTracer>();
  oxu::Trace(tracer, oxu::kTraceInfo)
      << MaskedHeaders{text + "\r\nAuthorization: " + kSecret + text}
      << MaskedUrl{std::string("https://user:") + kSecret + "@" + text};
  if (tracer->Contains(kSecret)) std::abort();
  return 0;
}
