/*
 * Resolves a host by sending two DNS queries over HTTPS, one for IPv4 and one for IPv6, and
 * merging the answers. Resolve starts both and collects them; Ask carries one through, from the
 * POST with the binary query to the parsed reply. One failed query is tolerated as long as the
 * other brings addresses.
 */
#include "dns_client/doh/proxy_doh_dns_client.h"

#include "oxu/runtime/io/buffer_io.h"
#include "oxu/runtime/io/memory_io.h"
#include "oxu/runtime/object/object.h"

namespace dns_client {

using namespace oxu;
using namespace network_casablanca;

namespace {

constexpr char kTag[] = "doh\t";
constexpr char kDnsMessageType[] = "application/dns-message";
constexpr std::uint16_t kQueryId = 0;  // so that HTTP caches see equal queries
constexpr std::uint16_t kStatusOk = 200;

// Takes no more than a DNS message can have.
class AnswerBuffer : public BufferIO {
 public:
  // Not done through the base's constructor, since `bytes_` does not exist yet while that runs.
  AnswerBuffer() { Init(bytes_); }

  result_t Write(const void* data, std::uint32_t size, std::uint32_t* written) override {
    // Tested before anything is stored, so a block is refused as a whole: with 65,000 bytes held,
    // 535 more still fit, but 600 do not.
    if (bytes_.size() + size > kMaxSize) return eInvalidSize;
    return BufferIO::Write(data, size, written);
  }

  // Points into the buffer, so the buffer must outlive it and take no more writes meanwhile.
  DnsMessage message() const { return {bytes_.data(), bytes_.size()}; }

 private:
  static constexpr std::size_t kMaxSize = 65535;

  vector_t<std::uint8_t> bytes_;
};

// A host that does not fit into a query raises here. Resolve builds its queries outside its try
// block, so this goes straight to the caller.
DnsQuery MakeQuery(QueryType type, string_view_t host) {
  DnsQuery query;
  if (!WriteDnsQuery(query, type, kQueryId, host)) ThrowCheckResultFailed(eInvalidArgument);
  return query;
}

}  // namespace

Step<DnsResolveResult> ProxyDohDnsClient::Resolve(const string_t& host, CancellationToken token) {
  // Both are under way before the first is awaited, so the wait is about that of the slower one,
  // not the sum.
  const Task<DnsResolveResult> queries[] = {Ask(MakeQuery(QueryType::kIpv4, host), token),
                                            Ask(MakeQuery(QueryType::kIpv6, host), token)};
  SingleResolveResults answers;
  std::exception_ptr failure;
  for (const Task<DnsResolveResult>& query : queries) {
    try {
      DnsResolveResult answer = co_await query;
      answers.push_back({std::move(answer), {}});
    } catch (...) {
      failure = std::current_exception();
      // A caller that has cancelled expects the failure, so it is not traced.
      if (!token.IsStopRequested()) TraceCurrentException(tracer_, kTag);
    }
  }
  DnsResolveResult merged = MergeResolveResults(answers);
  // If one query fails and the other finds nothing, the failure is raised, as the host may still
  // have addresses of the failed kind. Two empty answers give an empty result.
  if (merged.addresses.empty() && failure) std::rethrow_exception(failure);
  co_return merged;
}

Task<DnsResolveResult> ProxyDohDnsClient::Ask(DnsQuery query, CancellationToken token) {
  // Keeps the client alive while the coroutine is suspended, even if its owner lets go of it.
  const auto self = shared_from_this();
  const DnsMessage message = query.message();
  const auto input = Object<MemoryIO>::New(std::string(message.begin(), message.end()));
  const auto output = Object<AnswerBuffer>::New();

  RequestSettings request(RequestType::kPost, url_);
  // A lookup changes nothing on the server, so sending it twice does no harm.
  request.isRepeatablePost = true;
  request.headers.push_back({"Content-Type", kDnsMessageType});
  request.headers.push_back({"Accept", kDnsMessageType});
  request.body.input = CreateIioInputStream(input.get(), io_->GetScheduler());
  request.body.output = CreateIioOutputStream(output.get(), io_->GetScheduler());
  request.maxRedirectsCount = 0;  // one could lead to plain HTTP

  const Task<HttpResponse> exchange = http_->AddRequest(std::move(request), token);
  const HttpResponse response = co_await exchange;
  // The response can be there before its body is. Parsing must wait until the output buffer is
  // complete.
  co_await response->bodyDone;

  std::optional<DnsAnswer> answer = ParseDnsAnswer(output->message());
  // Both conditions are needed: an error page may come with status 200, and a readable message
  // with another status does not count either.
  if (response->statusCode != kStatusOk || !answer) {
    ThrowCheckResultFailedWithMessage(
        eInvalidResult, "No DNS answer, with status " + std::to_string(response->statusCode));
  }
  DnsResolveResult result{std::move(answer->addresses), answer->ttl};
  co_return result;
}

}  // namespace dns_client
