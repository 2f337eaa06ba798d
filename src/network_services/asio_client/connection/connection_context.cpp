/*
 * Gets one connection for a list of addresses. AsyncConnect first looks for an idle one to each of
 * them, and when there is none it opens new ones in order until one succeeds. The attempts share
 * deadline_, which runs from the constructor, so time that passes before AsyncConnect is lost to
 * them as well.
 */
#include "network_services/asio_client/connection/connection_context.h"

#include <utility>

#include <oxu/network_services/http/http_errors.h>

#include "network_services/url/request_target.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/threading/io_context/timeout.h"

namespace network_casablanca {

using namespace oxu;

// deadline_ is made from parameters_, not from the moved argument, so parameters_ must stay
// declared before it.
ConnectionContext::ConnectionContext(TracerRef tracer, std::shared_ptr<IIoContextProvider> io,
                                     Parameters parameters)
    : tracer_(tracer.get()),
      io_(std::move(io)),
      parameters_(std::move(parameters)),
      deadline_(parameters_.timeout) {
  Trace(tracer_, kTraceInfo) << "ConnectionContext for " << parameters_.scheme << " "
                             << parameters_.host << ":" << parameters_.port << " timeout "
                             << parameters_.timeout.value_or(0);
}

ConnectionContext::~ConnectionContext() {
  Trace(tracer_, kTraceInfo) << "~ConnectionContext for " << parameters_.scheme << " "
                             << parameters_.host << ":" << parameters_.port;
}

Step<std::shared_ptr<TcpSocket>> ConnectionContext::AsyncConnect(std::span<const ip_t> addresses,
                                                                 const CancellationToken& token) {
  Trace(tracer_, kTraceInfo) << "Trying to connect to " << addresses.size();
  // An idle connection to the last address is preferred to a new one to the first.
  if (auto idle = FindIdleConnection(addresses)) co_return idle;

  std::exception_ptr failure;
  for (const ip_t& address : addresses) {
    try {
      const ip_endpoint_t endpoint = EndpointOf(address);
      // Compares places in the span, not values: an earlier duplicate of the last address still
      // counts as not the last. The loop variable must stay a reference for this.
      auto connection = co_await Connect(endpoint, &address == &addresses.back(), token);
      Trace(tracer_, kTraceInfo) << "Successfully connected to " << address;
      co_return connection;
    } catch (...) {
      TraceCurrentException(tracer_, nullptr);
      failure = std::current_exception();
    }
    // Looks at the caller's token only. An address that ran out of time leaves it untouched, and
    // the loop goes on to the next.
    if (token.IsStopRequested()) {
      Trace(tracer_, kTraceError) << "Operation cancelled";
      ThrowCheckResultFailed(eCancelled);
    }
  }
  Trace(tracer_, kTraceError) << "No more ip address to process";
  // There is no failure only when the list was empty, as each address either returns a connection
  // or sets it.
  if (failure) std::rethrow_exception(failure);
  ThrowCheckResultFailed(network_services::eCouldntConnect);
}

ip_endpoint_t ConnectionContext::EndpointOf(const ip_t& address) const {
  if (address.family() != IpFamily::kIpv6) return {address, parameters_.port};
  return ipv6_endpoint_t{address.v6(), parameters_.scope_id, parameters_.port};
}

std::shared_ptr<TcpSocket> ConnectionContext::FindIdleConnection(
    std::span<const ip_t> addresses) const {
  if (!parameters_.pool) return nullptr;
  ConnectionKey key{.partition = parameters_.partition};
  // Without https, host and type keep their defaults, so two host names at one endpoint can share
  // an idle connection if the partition is equal. With https the host must match too.
  if (network::IsHttpsScheme(parameters_.scheme)) {
    key.host = parameters_.host;
    key.type = ConnectionKey::kSsl;
  }
  for (const ip_t& address : addresses) {
    key.endpoint = EndpointOf(address);
    if (auto connection = parameters_.pool->TryAcquire(key)) {
      Trace(tracer_, kTraceInfo) << "AsyncConnect: using connection from cache host '"
                                 << parameters_.host << "' endpoint " << key.endpoint;
      return connection;
    }
  }
  Trace(tracer_, kTraceInfo) << "AsyncConnect: connection was not found in connection cache '"
                             << parameters_.host << "' " << parameters_.port;
  return nullptr;
}

Step<std::shared_ptr<TcpSocket>> ConnectionContext::Connect(ip_endpoint_t endpoint, bool is_last,
                                                            const CancellationToken& token) {
  Trace(tracer_, kTraceInfo) << "Trying to connect to host " << parameters_.host << " endpoint "
                             << endpoint;
  if (parameters_.on_connecting) parameters_.on_connecting(endpoint);
  Trace(tracer_, kTraceInfo) << "AsyncConnect: creating new connection host '" << parameters_.host
                             << "' endpoint " << endpoint;
  auto connection = std::make_shared<TcpSocket>(tracer_, io_);
  // The same partition that FindIdleConnection searches by, so that the connection can be found
  // again after its release.
  connection->SetPoolPartition(parameters_.partition);

  // Each attempt has its own source: the caller's stop reaches it, but its time limit doesn't stop
  // the attempts after it.
  const CancellationSource attempt(token);
  const CancellationToken attempt_token = attempt.GetToken();
  std::optional<Timeout> limit;
  if (deadline_) {
    // With 20000 ms left and three addresses that don't answer, the attempts get about 10000, 5000
    // and 5000 ms.
    limit.emplace(*io_, tracer_, attempt, deadline_->RemainingMilliseconds() / (is_last ? 1 : 2));
  }
  try {
    co_await connection->AsyncConnect(endpoint, attempt_token);
  } catch (...) {
    // The limit and the caller both end the attempt through the same token; only the limit's stop
    // becomes eTimeout.
    if (IsTimedOut(attempt, token)) ThrowCheckResultFailed(eTimeout);
    throw;
  }
  co_return connection;
}

}  // namespace network_casablanca
