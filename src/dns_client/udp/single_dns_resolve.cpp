/*
 * Builds the query in the constructor, hands the same bytes to the socket at each Send, and picks
 * its answer out of the datagrams that the socket passes on. The first Send, the datagrams and the
 * failures go through Try, which ends the query on an exception or once there is an answer:
 * is_pending_ is cleared, then on_end_ is called. After a failure answer_ stays empty.
 */
#include "dns_client/udp/single_dns_resolve.h"

#include "dns_client/messages/address_list.h"
#include "network_services/socket/boost_error.h"
#include "oxu/runtime/trace/boundary.h"

namespace dns_client {

using namespace oxu;

SingleDnsResolve::SingleDnsResolve(ITracer* tracer, string_view_t host, QueryType type,
                                   std::shared_ptr<UdpSocket> socket, std::function<void()> on_end)
    : tracer_(tracer),
      host_(host),
      family_(type == QueryType::kIpv4 ? "ipv4" : "ipv6"),
      socket_(std::move(socket)),
      on_end_(std::move(on_end)),
      id_(static_cast<std::uint16_t>(socket_->secret() + static_cast<int>(type))) {
  // Of those who share a socket, only who asks the same has the same id: one with another is wrong.
  for (const char letter : host) {
    // Names that differ only in letter case get the same id, modulo 65536: from 1000, both 'A' and
    // 'a' lead to 1000 * 31 + 97 = 31097.
    id_ = static_cast<std::uint16_t>(id_ * 31 + text::ToLowerAscii(letter));
  }
  if (!WriteDnsQuery(query_, type, id_, host)) {
    Trace(tracer_, kTraceError) << "Failed to fill " << (type == QueryType::kIpv4 ? "ipv4 " : "")
                                << "DNS query for \"" << host << "\"";
    ThrowCheckResultFailed(eInvalidArgument);
  }
  Trace(tracer_, kTraceDebug) << "SingleDnsResolve " << this;
}

SingleDnsResolve::~SingleDnsResolve() {
  Trace(tracer_, kTraceDebug) << "~SingleDnsResolve " << this;
}

// A first send that fails ends the query, and on_end_ then runs inside this call. The result of a
// later one is dropped, so the query stays pending and can still be answered.
void SingleDnsResolve::Send() {
  const auto send = [this] {
    Trace(tracer_, kTraceDebug) << "AsyncWriteTo " << query_.size << " to " << socket_->server()
                                << " for '" << host_ << "' query " << family_;
    socket_->Send(query_.message());
    Trace(tracer_, kTraceDebug) << "Going to async read " << kMaxDatagramSize;
  };
  // What keeps it from being sent again may pass before the next time.
  std::exchange(is_sent_, true) ? void(Guarded(tracer_, nullptr, send)) : Try(send);
}

void SingleDnsResolve::OnReceived(DnsMessage message) {
  // A port that was used before still gets answers to others.
  if (!is_pending_ || !IsAbout(message, query_)) return;
  Try([&] {
    if (PeekDnsQueryId(message) == id_) return Parse(message);
    Trace(tracer_, kTraceError) << "AsyncRead: packet query id does not match original query id "
                                << id_;
    // One datagram with the right question but another id is passed over, and the query stays
    // pending. The second one ends it.
    if (has_read_again_) ThrowCheckResultFailed(eInvalidResult);
    has_read_again_ = true;
    Trace(tracer_, kTraceDebug) << "Going to async read again " << kMaxDatagramSize;
  });
}

void SingleDnsResolve::OnFailure(const boost::system::error_code& error) {
  if (!is_pending_) return;
  Try([&] { throw network_services::BoostErrorCodeException(error, "read failed"); });
}

// Runs a step and finds out whether it was the last: with neither an exception nor an answer, the
// query goes on. on_end_ is called after is_pending_ is cleared, so the callback sees the final
// state, and outside the try block, so what it raises goes to the caller and isn't taken for a
// failed query.
template <class Function>
void SingleDnsResolve::Try(Function function) {
  try {
    function();
    if (!answer_) return;
  } catch (...) {
    Trace(tracer_, kTraceWarning) << "AsyncRead: Single resolve task " << this << " for '" << host_
                                  << "' of type " << family_ << " failed  for server "
                                  << socket_->server();
    const std::string text = "'" + std::string(host_) + "' single resolve task failed ";
    TraceCurrentException(tracer_, text.c_str());
  }
  Trace(tracer_, kTraceInfo) << "ResolveTask completed for " << host_;
  is_pending_ = false;
  on_end_();
}

void SingleDnsResolve::Parse(DnsMessage message) {
  std::optional<DnsAnswer> answer = ParseDnsAnswer(message);
  if (!answer) {
    Trace(tracer_, kTraceError) << "AsyncRead: Dns answer parse error for " << host_ << " from "
                                << socket_->server() << " query " << family_;
    ThrowCheckResultFailed(eInvalidResult);
  }
  Trace(tracer_, kTraceDebug) << "AsyncRead: received addresses: ["
                              << AddressList(answer->addresses) << "] from " << socket_->server()
                              << " for '" << host_ << "' query " << family_;
  // Set as the last step, so that a datagram that can't be parsed leaves no answer. That there is
  // no such name is an answer too, and ends the query without a failure.
  answer_ = {{std::move(answer->addresses), answer->ttl}, socket_->server(), answer->no_such_name};
}

}  // namespace dns_client
