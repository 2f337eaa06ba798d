// What ends a resolve before its answer has come, and what its caller then hears.
#pragma once

#include <optional>

#include <oxu/dns_client/resolver.h>

#include "oxu/threading/io_context/timeout.h"

namespace dns_client {

// Its token stops with the caller's, with the owner's source, and when the time is over.
class ResolveLimit {
 public:
  explicit ResolveLimit(oxu::CancellationToken caller,
                        const oxu::CancellationSource& owner = oxu::CancellationSource(nullptr))
      : caller_(std::move(caller)),
        source_(caller_),
        owner_(owner.GetToken(), [this] { source_.RequestStop(); }) {}

  // Without a limit it does nothing.
  void StartTimer(oxu::IIoContextProvider& io, oxu::TracerRef tracer, const TimeLimit& limit) {
    if (limit) timeout_.emplace(io, tracer, source_, *limit);
  }

  oxu::CancellationToken GetToken() const { return source_.GetToken(); }

  // In the handler of a failure. Raises eCancelled when the caller has stopped the resolve,
  // eNotFound when the owner or the time has, and else the failure itself.
  [[noreturn]] void RaiseFailure(oxu::SourcePosition at = oxu::SourcePosition::Here()) const {
    if (caller_.IsStopRequested()) oxu::ThrowCheckResultFailed(oxu::eCancelled, at);
    if (source_.IsStopRequested()) oxu::ThrowCheckResultFailed(oxu::eNotFound, at);
    throw;
  }

 private:
  const oxu::CancellationToken caller_;
  const oxu::CancellationSource source_;
  const oxu::CancellationRegistration owner_;
  std::optional<oxu::Timeout> timeout_;
};

}  // namespace dns_client
