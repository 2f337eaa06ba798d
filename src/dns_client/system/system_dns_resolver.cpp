/*
 * Asks the operating system's blocking resolver for a host's addresses and gives the answer
 * through a task. ResolveAsync settles a stopped token and the text of an address at once; for
 * other hosts it hands a SystemLookup to StartLookup, and a lookup thread calls its Perform and
 * then Deliver. The resolver and the lookup share one completion, so a stop can fail the task
 * while the system call still blocks. ResolveWithSystemResolver puts a time limit around a single
 * resolve.
 */
#include "dns_client/system/system_dns_resolver.h"

#include <utility>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/udp.hpp>

#include "dns_client/messages/address_list.h"
#include "dns_client/system/lookup_threads.h"
#include "dns_client/system/resolve_limit.h"
#include "network_services/socket/boost_error.h"
#include "network_services/socket/endpoints.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/runtime/trace/prefix_tracer.h"
#include "platform/resolver/hosts_file.h"

namespace dns_client {

using namespace oxu;
using boost::asio::ip::udp;

namespace {

// The result and the failure need no lock, for only the lookup's thread uses them; a stop may come
// on another thread and changes nothing but the completion.
class SystemLookup final : public Lookup {
 public:
  SystemLookup(ObjectPtr<ITracer> tracer, string_view_t host, const CancellationToken& token,
               Completion<DnsResolveResult> completion)
      : tracer_(std::move(tracer)),
        host_(host),
        completion_(std::move(completion)),
        on_stop_(token, [this] { CancelResolve(); }) {}

  bool IsAbandoned() const override { return completion_.IsDone(); }

  // Keeps the outcome in members and leaves the completion alone: once that is done, IsAbandoned
  // is true, and the thread would take a finished lookup for an abandoned one.
  void Perform() override {
    try {
      Resolve();
    } catch (...) {
      failure_ = std::current_exception();
    }
  }

  void Deliver() override {
    Guarded(tracer_, nullptr, [&] {
      failure_ ? completion_.Fail(std::move(failure_)) : completion_.Set(std::move(result_));
    });
  }

 private:
  void Resolve() {
    boost::asio::io_context never_run;
    // Stands for a name that isn't asked at all; a resolve overwrites it, on success too.
    boost::system::error_code error = boost::asio::error::host_not_found;
    udp::resolver::results_type entries;
    // The system would take what stands before a NUL for the name, and no name for this machine.
    if (!host_.empty() && !host_.contains('\0')) {
      const std::string_view name = platform::NameToAskSystemFor(host_);
      // The port only completes the endpoints and is dropped below. Asking for UDP alone keeps the
      // system from listing an address once for each socket type.
      entries =
          udp::resolver(never_run).resolve(name, "80", udp::resolver::address_configured, error);
    }
    if (error) {
      Trace(tracer_, kTraceError) << "<- ResolveAsync failed " << error.value() << " '"
                                  << error.message() << "'";
      throw network_services::BoostErrorCodeException(error, "resolve failed");
    }
    for (const auto& entry : entries) {
      result_.addresses.push_back(network_services::FromAsio(entry.endpoint().address()));
    }
    Trace(tracer_, kTraceInfo) << "<- ResolveAsync " << host_
                               << " result: " << AddressList(result_.addresses);
  }

  void CancelResolve() {
    Guarded(tracer_, nullptr, [&] {
      Trace(tracer_, kTraceInfo) << "Cancelling async resolve with system resolver";
      completion_.Fail(
          std::make_exception_ptr(ResultCodeException(eCancelled, ErrorMessage("resolve failed"))));
    });
    // Has to follow the failure, as room is counted by IsAbandoned: with 256 lookups running and
    // awaited, this one's end leaves 255 awaited, and a waiting one can start.
    OnLookupAbandoned();  // and this lookup may be gone
  }

  const ObjectPtr<ITracer> tracer_;
  const string_t host_;
  const Completion<DnsResolveResult> completion_;
  DnsResolveResult result_;
  std::exception_ptr failure_;
  // Declared last, so that the callback finds the other members built and is unregistered before
  // they are destroyed.
  const CancellationRegistration on_stop_;
};

}  // namespace

SystemDnsResolver::SystemDnsResolver(ITracer* tracer, std::shared_ptr<IIoContextProvider> io,
                                     CancellationToken token)
    : tracer_(MakePrefixTracer("dnscli\tsystem", tracer)),
      io_(std::move(io)),
      token_(std::move(token)) {
  Trace(tracer_, kTraceInfo) << "SystemDnsResolver " << this;
}

SystemDnsResolver::~SystemDnsResolver() {
  Trace(tracer_, kTraceInfo) << "~SystemDnsResolver " << this;
}

Task<DnsResolveResult> SystemDnsResolver::ResolveAsync(string_view_t host) const {
  Trace(tracer_, kTraceInfo) << "-> ResolveAsync " << host;
  const Completion<DnsResolveResult> completion(*io_);
  ip_t address;
  if (token_.IsStopRequested()) {
    Trace(tracer_, kTraceInfo) << "Resolve was cancelled";
    completion.Fail(eCancelled);
  } else if (!host.empty() && Succeeded(ParseIpAddress(host, address))) {
    Trace(tracer_, kTraceDebug) << "host is ip address " << address;
    completion.Set(DnsResolveResult{{address}, 0});
  } else {
    // StartLookup raises when it gets no thread; the caller hears of that through the task, as of
    // other failures.
    const result_t started = Guarded(tracer_, nullptr, [&] {
      StartLookup(std::make_shared<SystemLookup>(tracer_, host, token_, completion));
    });
    if (Failed(started)) completion.Fail(started);
  }
  return completion.GetTask();
}

Task<DnsResolveResult> ResolveWithSystemResolver(ObjectPtr<ITracer> tracer,
                                                 std::shared_ptr<IIoContextProvider> io,
                                                 string_view_t host, CancellationToken token,
                                                 TimeLimit timeout) {
  ResolveLimit limit(std::move(token));
  const SystemDnsResolver resolver(tracer.get(), io, limit.GetToken());
  const Task<DnsResolveResult> resolve = resolver.ResolveAsync(host);
  limit.StartTimer(*io, tracer, timeout);
  try {
    co_return co_await resolve;
  } catch (...) {
    // When the time is over, the lookup fails with eCancelled, just as for a caller's stop; here
    // the former becomes eNotFound and the latter stays eCancelled.
    limit.RaiseFailure();
  }
}

}  // namespace dns_client
