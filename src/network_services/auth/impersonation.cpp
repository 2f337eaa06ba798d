#include "network_services/auth/impersonation.h"

#include <oxu/runtime/exception.h>

#include "oxu/runtime/trace/boundary.h"
#include "oxu/runtime/trace/unrecoverable_error.h"

namespace network_services {
namespace {

namespace platform = oxu::platform;
using oxu::kTraceDebug;
using oxu::kTraceNotable;
using oxu::Trace;

oxu::result_t ActFor(const std::optional<platform::UserIdentity>& user) {
  return oxu::Win32ErrorToResult(user ? platform::ImpersonateUser(*user)
                                      : platform::RevertToProcess());
}

}  // namespace

ImpersonationHelper::ImpersonationHelper(oxu::IServiceLocator* locator, oxu::TracerRef tracer,
                                         std::uint32_t strategy)
    : tracer_(tracer.get()), captured_(strategy == kCaptureCaller) {
  if (captured_) {
    user_ = platform::ImpersonatedUser();
    Trace(tracer_, kTraceNotable)
        << "ImpersonationHelper: GetCurrentThreadEffectiveSecurityContext succeeded";
  } else if (oxu::Succeeded(GetInterface(locator, impersonator_))) {
    Trace(tracer_, kTraceNotable) << "ImpersonationHelper: using IUserImpersonator";
  } else if (oxu::Succeeded(GetInterface(locator, token_provider_))) {
    Trace(tracer_, kTraceNotable) << "ImpersonationHelper: using ITokenProvider";
  }
}

ScopedImpersonator::ScopedImpersonator(const ImpersonationHelper& helper) : helper_(helper) {
  if (const oxu::result_t result = Impersonate(); oxu::Failed(result)) {
    oxu::ThrowCheckResultFailed(result);
  }
}

ScopedImpersonator::~ScopedImpersonator() {
  if (oxu::Failed(
          oxu::Guarded(helper_.tracer_, "ScopedImpersonator: revert failed", [&] { Revert(); }))) {
    oxu::AbortOnUnrecoverableError();
  }
}

void ScopedImpersonator::Revert() {
  if (reverted_) return;
  if (const oxu::result_t result = TryRevert(); oxu::Failed(result)) {
    oxu::ThrowCheckResultFailed(result);
  }
  reverted_ = true;
}

oxu::result_t ScopedImpersonator::Impersonate() {
  const oxu::TracerRef tracer = helper_.tracer_;
  if (helper_.captured_) {
    Trace(tracer, kTraceDebug) << "ImpersonationHelper: impersonate with external security context";
    former_ = platform::ImpersonatedUser();
    return ActFor(helper_.user_);
  }
  if (helper_.impersonator_) {
    Trace(tracer, kTraceDebug) << "ImpersonationHelper: userImpersonator::Impersonate";
    return helper_.impersonator_->Impersonate();
  }
  if (helper_.token_provider_) {
    Trace(tracer, kTraceDebug) << "ImpersonationHelper: impersonate with user token";
    oxu::ObjectPtr<IUserToken> token;
    oxu::result_t result = helper_.token_provider_->GetUserToken(token.Ref());
    if (oxu::Succeeded(result)) result = helper_.token_provider_->GetReverter(reverter_.Ref());
    if (oxu::Failed(result)) return result;
    return token && reverter_ ? token->Impersonate() : oxu::eUnexpected;
  }
  Trace(tracer, oxu::kTraceInfo) << "ScopedImpersonator: cant do impersonation";
  return oxu::sOk;
}

oxu::result_t ScopedImpersonator::TryRevert() {
  const oxu::TracerRef tracer = helper_.tracer_;
  if (helper_.captured_) {
    Trace(tracer, kTraceDebug) << "ScopedImpersonator: revert (from external security context)";
    return ActFor(former_);
  }
  if (helper_.impersonator_) {
    Trace(tracer, kTraceDebug) << "ScopedImpersonator: userImpersonator::Revert";
    return helper_.impersonator_->Revert();
  }
  if (reverter_) {
    Trace(tracer, kTraceDebug) << "ScopedImpersonator: revert";
    return reverter_->Revert();
  }
  return oxu::sOk;
}

}  // namespace network_services
