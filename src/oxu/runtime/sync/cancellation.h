// Cooperative cancellation. An owner holds a CancellationSource and gives CancellationTokens to the
// work, which asks them now and then, or registers a function to be called when stop is requested.
//
//   CancellationSource source;
//   Start([stop = source.GetToken()] { while (!stop.IsStopRequested()) Step(); });
//   source.RequestStop();
//
// Sources and tokens are counted references: copies stand for the same cancellation and may be
// made, used and dropped on any thread. Only making a new source can fail, with std::bad_alloc.
#pragma once

#include <functional>
#include <utility>

#include <oxu/threading/cancellation_token.h>

#include "oxu/runtime/sync/cancellation_state.h"

namespace oxu {

class CancellationSource {
 public:
  CancellationSource() : CancellationSource(CancellationToken()) {}
  // Stops with its parent too; born stopped when the parent has stopped.
  explicit CancellationSource(const CancellationToken& parent);
  // Stands for nothing: it can't stop, nor can its tokens.
  explicit CancellationSource(std::nullptr_t) {}

  CancellationSource(const CancellationSource& other) noexcept : state_(other.state_) {
    if (state_) state_->AddSource();
  }
  CancellationSource(CancellationSource&& other) noexcept = default;
  CancellationSource& operator=(CancellationSource other) noexcept {
    state_.swap(other.state_);
    return *this;
  }
  // Does not request stop.
  ~CancellationSource() {
    if (state_) state_->ReleaseSource();
  }

  CancellationToken GetToken() const noexcept {
    return CancellationToken(ObjectPtr<ICancellationToken>(state_));
  }
  bool IsStopRequested() const noexcept { return state_ && state_->IsStopRequested(); }

  // Runs the callbacks on this thread, in the order of their registration. True for the one call
  // that stopped it.
  bool RequestStop() const noexcept { return state_ && state_->RequestStop(); }

 private:
  ObjectPtr<CancellationState> state_;
};

// Has a callback called when stop is requested, for as long as it lives. The callback runs once, on
// the thread that requests stop, or at once on this one when that has happened. It must raise
// nothing but std::bad_alloc, and that before it has done anything: it is called again then.
// Destruction waits for a callback that runs on another thread, so what it uses stays valid; the
// callback itself may destroy it.
class CancellationRegistration : private CancellationCallbackRecord {
 public:
  CancellationRegistration(CancellationToken token, std::function<void()> function);
  CancellationRegistration(const CancellationRegistration&) = delete;
  CancellationRegistration& operator=(const CancellationRegistration&) = delete;
  ~CancellationRegistration();

 private:
  std::function<void()> function_;
  CancellationToken token_;  // holds nothing when there is nothing to remove
};

// A source of its own that also stops when a token does, or either of a token and a source.
class LinkedCancellationSource {
 public:
  explicit LinkedCancellationSource(const CancellationToken& token);
  LinkedCancellationSource(const CancellationToken& token, const CancellationSource& source);

  CancellationToken GetToken() const noexcept { return source_.GetToken(); }
  bool IsStopRequested() const noexcept { return source_.IsStopRequested(); }
  bool RequestStop() const noexcept { return source_.RequestStop(); }

 private:
  CancellationSource source_;
  CancellationRegistration first_;
  CancellationRegistration second_;
};

}  // namespace oxu
