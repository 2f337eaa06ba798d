#include "dns_client/udp/single_dns_resolve.h"

#include "dns_client/messages/address_list.h"
#include "network_services/socket/boost_error.h"
#include "oxu/runtime/trace/boundary.h"
#include "platform/memory/random.h"

namespace dns_client {

using namespace oxu;

Question::Question(ITracer* tracer, string_view_t name, QueryType asked) : host(name), type(asked) {
  platform::RandomBytes(&id, sizeof id);
  if (WriteDnsQuery(query, type, id, host)) return;
  Trace(tracer, kTraceError) << "Failed to fill " << (type == QueryType::kIpv4 ? "ipv4 " : "")
                             << "DNS query for \"" << host << "\"";
  ThrowCheckResultFailed(eInvalidArgument);
}

SingleDnsResolve::SingleDnsResolve(ITracer* tracer, std::shared_ptr<const Question> question,
                                   std::shared_ptr<UdpSocket> socket,
                                   std::function<void(bool)> on_end)
    : tracer_(tracer),
      question_(std::move(question)),
      socket_(std::move(socket)),
      on_end_(std::move(on_end)) {
  Trace(tracer_, kTraceDebug) << "SingleDnsResolve " << this;
}

SingleDnsResolve::~SingleDnsResolve() {
  Trace(tracer_, kTraceDebug) << "~SingleDnsResolve " << this;
}

void SingleDnsResolve::Send() {
  const auto send = [this] {
    Trace(tracer_, kTraceDebug) << "AsyncWriteTo " << question_->query.size << " to "
                                << socket_->server() << " for '" << question_->host << "' query "
                                << question_->family();
    socket_->Send(question_->query.message());
    Trace(tracer_, kTraceDebug) << "Going to async read " << kMaxDatagramSize;
  };
  // What keeps it from being sent again may pass before the next time.
  std::exchange(is_sent_, true) ? void(Guarded(tracer_, nullptr, send)) : Try(send);
}

void SingleDnsResolve::OnReceived(DnsMessage message) {
  // A port that was used before still gets answers to others.
  if (!is_pending_ || !IsAbout(message, question_->query)) return;
  Try([&] {
    if (PeekDnsQueryId(message) == question_->id) return Parse(message);
    Trace(tracer_, kTraceError) << "AsyncRead: packet query id does not match original query id "
                                << question_->id;
    if (has_read_again_) ThrowCheckResultFailed(eInvalidResult);
    // On a shared socket it may be for somebody else who asks for the same name.
    has_read_again_ = !socket_->is_shared();
    Trace(tracer_, kTraceDebug) << "Going to async read again " << kMaxDatagramSize;
  });
}

void SingleDnsResolve::OnFailure(const boost::system::error_code& error) {
  if (!is_pending_) return;
  is_heard_ = error == boost::asio::error::connection_refused;
  Try([&] { throw network_services::BoostErrorCodeException(error, "read failed"); });
}

template <class Function>
void SingleDnsResolve::Try(Function function) {
  try {
    function();
    if (!answer_) return;
  } catch (...) {
    Trace(tracer_, kTraceWarning) << "AsyncRead: Single resolve task " << this << " for '"
                                  << question_->host << "' of type " << question_->family()
                                  << " failed  for server " << socket_->server();
    const std::string text = "'" + std::string(question_->host) + "' single resolve task failed ";
    TraceCurrentException(tracer_, text.c_str());
  }
  Trace(tracer_, kTraceInfo) << "ResolveTask completed for " << question_->host;
  is_pending_ = false;
  on_end_(is_heard_);
}

void SingleDnsResolve::Parse(DnsMessage message) {
  is_heard_ = true;
  std::optional<DnsAnswer> answer = ParseDnsAnswer(message);
  if (!answer) {
    Trace(tracer_, kTraceError) << "AsyncRead: Dns answer parse error for " << question_->host
                                << " from " << socket_->server() << " query "
                                << question_->family();
    ThrowCheckResultFailed(eInvalidResult);
  }
  Trace(tracer_, kTraceDebug) << "AsyncRead: received addresses: ["
                              << AddressList(answer->addresses) << "] from " << socket_->server()
                              << " for '" << question_->host << "' query " << question_->family();
  answer_ = {{std::move(answer->addresses), answer->ttl}, socket_->server(), answer->no_such_name};
}

}  // namespace dns_client
