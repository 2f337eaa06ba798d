// The requests that an owner has in flight, and waits for when it dies. `Pointer` keeps a request
// alive: std::shared_ptr or ObjectPtr.
#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace oxu {

template <class Pointer>
class PendingRequests {
 public:
  void Add(Pointer request) {
    const CriticalSectionGuard guard(section_);
    requests_.push_back(std::move(request));
  }

  // False when it isn't there, for instance because a drain has it.
  bool Remove(const Pointer& request) {
    Pointer removed;  // may die, and then outside the lock
    const CriticalSectionGuard guard(section_);
    const auto found = std::find(requests_.begin(), requests_.end(), request);
    if (found == requests_.end()) return false;
    removed = std::move(*found);
    requests_.erase(found);
    return true;
  }

  // Takes all requests out, so that later ones are not waited for, and calls `wait(request)` for
  // each, which returns when the request has ended.
  template <class Wait>
  void Drain(ITracer* tracer, Wait wait, string_view_t remaining = "Remaining requests ") {
    std::vector<Pointer> requests;
    {
      const CriticalSectionGuard guard(section_);
      requests.swap(requests_);
    }
    if (requests.empty()) return;
    Trace(tracer, kTraceWarning) << remaining << requests.size();
    for (const Pointer& request : requests) {
      Trace(tracer, kTraceWarning) << "Waiting for " << &*request;
      wait(request);
    }
  }

 private:
  platform::CriticalSection section_;
  std::vector<Pointer> requests_;
};

}  // namespace oxu
