#include "dns_client/udp/single_dns_resolve.h"

#include "dns_client/system/address_list.h"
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

SingleDnsResolve::SingleDnsResolve(ITracer* tracer, IIoContextProvider& io,
                                   std::shared_ptr<const Question> question,
                                   const ip_endpoint_t& server, CancellationToken token,
                                   IDnsSocketCallback* callback)
    : tracer_(tracer),
      question_(std::move(question)),
      server_(server),
      socket_(io, std::move(token)) {
  Trace(tracer_, kTraceDebug) << "SingleDnsResolve " << this;
  if (!callback) return;
  const DnsSocketInfo info{.socket = socket_.native_handle()};
  if (const result_t verdict = callback->OnSocketCreated(&info); Failed(verdict)) {
    ThrowCheckResultFailed(verdict);
  }
  Trace(tracer_, kTraceDebug) << "SingleDnsResolve " << this << " socket callback was called";
}

SingleDnsResolve::~SingleDnsResolve() {
  Trace(tracer_, kTraceDebug) << "~SingleDnsResolve " << this;
}

Step<SingleResolveResult> SingleDnsResolve::Run() {
  const Question& question = *question_;
  try {
    socket_.Connect(server_);
    Send();
    const DnsMessage answer = co_await ReadAnswer();
    co_return Parse(answer);
  } catch (...) {
    Trace(tracer_, kTraceWarning) << "AsyncRead: Single resolve task " << this << " for '"
                                  << question.host << "' of type " << question.family()
                                  << " failed  for server " << server_;
    throw;
  }
}

void SingleDnsResolve::SendAgain() {
  if (Succeeded(Guarded(tracer_, nullptr, [this] { Send(); }))) return;
  // After a change of network nothing goes out from the former address. What else keeps it from
  // being sent may pass before the next time.
  Guarded(tracer_, nullptr, [this] {
    socket_.Reconnect(server_);
    Send();
  });
}

void SingleDnsResolve::Send() {
  Trace(tracer_, kTraceDebug) << "AsyncWriteTo " << question_->query.size << " to " << server_
                              << " for '" << question_->host << "' query " << question_->family();
  socket_.Write(question_->query.message());
}

Step<DnsMessage> SingleDnsResolve::ReadAnswer() {
  for (int read = 0; read < 2; ++read) {
    Trace(tracer_, kTraceDebug) << "Going to async read " << (read > 0 ? "again " : "")
                                << received_.size();
    const DnsMessage message = co_await socket_.AsyncRead(received_);
    if (PeekDnsQueryId(message) == question_->id) co_return message;
    Trace(tracer_, kTraceError) << "AsyncRead: packet query id does not match original query id "
                                << question_->id;
  }
  ThrowCheckResultFailed(eInvalidResult);
}

SingleResolveResult SingleDnsResolve::Parse(DnsMessage message) const {
  const Question& question = *question_;
  std::optional<DnsAnswer> answer = ParseDnsAnswer(message);
  if (!answer) {
    Trace(tracer_, kTraceError) << "AsyncRead: Dns answer parse error for " << question.host
                                << " from " << server_ << " query " << question.family();
    ThrowCheckResultFailed(eInvalidResult);
  }
  Trace(tracer_, kTraceDebug) << "AsyncRead: received addresses: ["
                              << AddressList(answer->addresses) << "] from " << server_ << " for '"
                              << question.host << "' query " << question.family();
  return {{std::move(answer->addresses), answer->ttl}, server_, answer->no_such_name};
}

}  // namespace dns_client
