/*
 * Keeps a holder from losing track of its thread: assignment and destruction go through Join,
 * while Start, which doesn't wait, passes the former thread to JoinLater, as Join does on the very
 * thread it would wait for.
 */
#include "oxu/runtime/sync/thread.h"

#include <memory>
#include <new>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/text_convert.h>

namespace oxu {

Thread& Thread::operator=(Thread&& other) noexcept {
  if (this != &other) {
    Join();
    thread_ = std::move(other.thread_);
  }
  return *this;
}

result_t Thread::Start(ThreadProcedure* procedure) {
  const auto destroy = [](ThreadProcedure* done) { done->Destroy(); };
  std::unique_ptr<ThreadProcedure, decltype(destroy)> own(procedure);
  platform::Thread former = std::move(thread_);
  try {
    // The closure owns the procedure from here on, so Destroy is called once either way: on the
    // new thread after Run, or without a run when the start fails.
    const platform::Error error = Run([own = std::move(own)] { own->Run(); });
    if (error != platform::kNoError) {
      thread_ = std::move(former);
      return Win32ErrorToResult(error);
    }
  } catch (const std::bad_alloc&) {
    thread_ = std::move(former);
    return eOutOfMemory;
  }
  if (former.held()) JoinLater(std::move(former));
  return sOk;
}

void Thread::Join() noexcept {
  if (thread_.id() == platform::CurrentThreadId()) {
    JoinLater(std::move(thread_));
  } else {
    thread_.Join();
  }
}

void Thread::ThrowIfFailed(platform::Error error) {
  if (error != platform::kNoError) ThrowOsResult({error});
}

JoiningThread& JoiningThread::operator=(JoiningThread&& other) noexcept {
  if (this != &other) {
    // Comes before the moves, because the stop has to reach the old thread through the old source.
    StopAndJoin();
    source_ = std::move(other.source_);
    thread_ = std::move(other.thread_);
  }
  return *this;
}

void JoiningThread::StopAndJoin() noexcept {
  if (!Joinable()) return;
  RequestStop();
  Join();
}

void SetCurrentThreadDescription(wstring_view_t name) {
  platform::SetCurrentThreadName(text::ToUtf8Lossy(name));
}

}  // namespace oxu
