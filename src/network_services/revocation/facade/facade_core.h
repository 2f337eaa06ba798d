// What both facades have: checks that run, and callers who wait for them.
#pragma once

#include "network_services/revocation/status/source.h"
#include "oxu/runtime/object/object.h"
#include "platform/threads/event.h"

namespace network_services::certificate_revocation_checker {

class FacadeCore {
 public:
  // Raises when the host has no cache. `start` may use the facade, until that has closed this.
  FacadeCore(IServiceLocator* locator, HeaderDialect dialect, decltype(Asker::start) start);

  // Ends the checks with their downloads, and waits until the last callback has returned.
  void Close();

  // `time_left` is that of the request for connecting, in milliseconds.
  Asker MakeAsker(const RevocationRequestSettings& settings, const CancellationToken& caller,
                  std::uint64_t time_left = UINT64_MAX) const;
  const std::shared_ptr<IIoContextProvider>& io() const { return asker_.io; }

 private:
  const std::shared_ptr<Memo> memo_ = Memo::Get();
  const ObjectPtr<ICertRevokeCache> cache_;
  const CancellationSource stop_;
  const std::shared_ptr<platform::Event> ended_ =
      std::make_shared<platform::Event>(platform::Event::kManualReset);
  Asker asker_;
};

// A check that was started with a callback, until that has returned.
class RevocationCheckOperation : public ImplementsNulling<IAsyncRequest> {
 public:
  // What the facades write around a callback's name.
  struct Marks {
    const char* lead;
    const char* begin;
    const char* end;
  };

  // `stop` is what the check observes.
  RevocationCheckOperation(ITracer* tracer, const Marks& marks, IRevocationCheckCallback* callback,
                           CancellationSource stop)
      : tracer_(tracer), marks_(marks), callback_(callback), stop_(std::move(stop)) {}

  result_t Wait() override { return WaitFor(platform::kForever); }
  result_t WaitFor(duration_t milliseconds) override;
  result_t Cancel() override;

  // Calls back where the check ends: in this call, on the I/O thread, or where it is cancelled.
  static Task<> Deliver(ObjectPtr<RevocationCheckOperation> self, Task<Known> check,
                        std::shared_ptr<void> owner);

 private:
  void Report(const Known& known);
  void ReportFailure(result_t result);

  const ObjectPtr<ITracer> tracer_;
  const Marks marks_;
  ObjectPtr<IRevocationCheckCallback> callback_;
  const CancellationSource stop_;
  platform::Event delivered_{platform::Event::kManualReset};
};

}  // namespace network_services::certificate_revocation_checker
