// For whom a thread acts while it takes the current user's credentials.
#pragma once

#include <cstdint>
#include <optional>

#include <oxu/network_services/tls/http_auth.h>
#include <oxu/runtime/services.h>

#include "oxu/runtime/trace/trace_stream.h"
#include "platform/process/identity.h"

namespace network_services {

// Does not change after its construction: any thread may use it.
class ImpersonationHelper {
 public:
  // For the one whom the constructing thread acts for. With any other strategy, for the one whom
  // the host's IUserImpersonator or else its ITokenProvider chooses; without both, nothing changes.
  static constexpr std::uint32_t kCaptureCaller = 1;

  ImpersonationHelper(oxu::IServiceLocator* locator, oxu::TracerRef tracer, std::uint32_t strategy);

  // Whether it is always the process's own user.
  bool IsProcessItself() const { return !user_ && !impersonator_ && !token_provider_; }

 private:
  friend class ScopedImpersonator;

  oxu::ObjectPtr<oxu::ITracer> tracer_;
  bool captured_;
  std::optional<oxu::platform::UserIdentity> user_;  // none: the process's own
  oxu::ObjectPtr<IUserImpersonator> impersonator_;
  oxu::ObjectPtr<ITokenProvider> token_provider_;
};

// A scope of one thread, which no coroutine may be suspended in.
class ScopedImpersonator {
 public:
  // Raises CheckResultFailedException. The helper must outlive it.
  explicit ScopedImpersonator(const ImpersonationHelper& helper);
  ScopedImpersonator(const ScopedImpersonator&) = delete;
  ScopedImpersonator& operator=(const ScopedImpersonator&) = delete;

  // A thread that can't get rid of a foreign identity must not go on to other work: that failure is
  // an unrecoverable error.
  ~ScopedImpersonator();

  // Ends it early. Raises CheckResultFailedException, and the end of the scope tries again.
  void Revert();

 private:
  oxu::result_t Impersonate();
  oxu::result_t TryRevert();

  const ImpersonationHelper& helper_;
  std::optional<oxu::platform::UserIdentity> former_;
  oxu::ObjectPtr<IImpersonationReverter> reverter_;
  bool reverted_ = false;
};

}  // namespace network_services
