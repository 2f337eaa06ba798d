/*
 * Keeps what running checks share and delivers a check's outcome to its callback. FacadeCore
 * prepares one Asker and hands out copies that share an owner token; Close() waits until the last
 * holder has let go of it. RevocationCheckOperation awaits one check in Deliver(), calls back with
 * the verdict or the failure, and then releases those who wait.
 */
#include "network_services/revocation/facade/facade_core.h"

#include <oxu/network_services/http/http_errors.h>

#include "oxu/runtime/sync/teardown.h"
#include "oxu/threading/io_context/io_context_thread_pool.h"

namespace network_services::certificate_revocation_checker {
namespace {

ObjectPtr<ICertRevokeCache> GetCache(IServiceLocator* locator) {
  ObjectPtr<ICertRevokeCache> cache;
  if (const result_t result = GetInterface(locator, cache); Failed(result)) {
    ThrowCheckResultFailedWithMessage(result, "Cant get ICertRevokeCache from SL");
  }
  return cache;
}

}  // namespace

// The owner points to nothing and exists for its deleter, which a shared_ptr runs even for a null
// pointer once the last copy is gone. The deleter has its own reference to the event.
FacadeCore::FacadeCore(IServiceLocator* locator, HeaderDialect dialect,
                       decltype(Asker::start) start)
    : cache_(GetCache(locator)),
      asker_{locator,
             cache_.get(),
             dialect,
             CreateIoContextThreadPool(locator, u"certrev"),
             std::move(start),
             stop_.GetToken(),
             std::shared_ptr<void>(nullptr, [ended = ended_](void*) { ended->Set(); })} {}

// The stop comes first, so that running checks can end early. The core's own owner must go before
// the wait: while asker_ held it, the event could never be set.
void FacadeCore::Close() {
  stop_.RequestStop();
  asker_.owner.reset();
  ended_->Wait();
}

Asker FacadeCore::MakeAsker(const RevocationRequestSettings& settings,
                            const CancellationToken& caller, std::uint64_t time_left) const {
  Asker asker = asker_;
  asker.settings = settings;
  asker.caller = caller;
  asker.limit = Deadline(time_left);
  return asker;
}

result_t RevocationCheckOperation::WaitFor(duration_t milliseconds) {
  Trace(tracer_, kTraceInfo) << " -> TimedWait " << milliseconds << " started";
  const bool ended = delivered_.Wait(milliseconds);
  Trace(tracer_, kTraceInfo) << " -> TimedWait " << milliseconds << " ended";
  // A timeout isn't a failure: sFalse says that delivery isn't over yet, and a wait of 0 merely
  // asks.
  return ended ? sOk : sFalse;
}

result_t RevocationCheckOperation::Cancel() {
  const ObjectPtr self(this);  // the callback may run in here, and release the caller's
  Trace(tracer_, kTraceInfo) << " -> Cancel start";
  stop_.RequestStop();
  Trace(tracer_, kTraceInfo) << " -> Cancel end";
  return sOk;
}

// Takes its references by value, so the operation lives until the callback has returned even if
// the caller has dropped it. An owner taken from an asker likewise holds up FacadeCore::Close()
// until then.
Task<> RevocationCheckOperation::Deliver(ObjectPtr<RevocationCheckOperation> self,
                                         Task<Known> check,
                                         [[maybe_unused]] std::shared_ptr<void> owner) {
  Known known;
  result_t result = sOk;
  try {
    known = co_await check;
  } catch (const std::exception&) {
    result = TraceCurrentException(self->tracer_, nullptr);
  }
  // The callback may release the facade, which waits for this.
  const ModuleThreadScope module_thread;
  // An exception from the callback must stop here, or the waiters would never be released below.
  Guarded(self->tracer_, nullptr,
          [&] { Failed(result) ? self->ReportFailure(result) : self->Report(known); });
  self->callback_.reset();
  self->delivered_.Set();
}

void RevocationCheckOperation::Report(const Known& known) {
  ObjectPtr<IKnownCallback> extended;
  // A callback that also knows IKnownCallback gets the whole answer, with how long it stays fresh,
  // ahead of the bare status.
  if (Succeeded(oxu::QueryInterface(callback_.get(), extended))) extended->OnKnown(known);
  Trace(tracer_, kTraceInfo) << marks_.lead << "<- CertificateChecked " << known.status
                             << marks_.begin;
  callback_->CertificateChecked(known.status);
  Trace(tracer_, kTraceInfo) << marks_.lead << "<- CertificateChecked " << known.status
                             << marks_.end;
}

void RevocationCheckOperation::ReportFailure(result_t result) {
  const ResultCodeWithText code{result, HttpsErrorText};
  Trace(tracer_, kTraceInfo) << marks_.lead << "<- CheckFailed " << code << marks_.begin;
  callback_->CheckFailed(result);
  Trace(tracer_, kTraceInfo) << marks_.lead << "<- CheckFailed " << code << marks_.end;
}

}  // namespace network_services::certificate_revocation_checker
