/*
 * Joins sources, tokens and callbacks to the shared state. A source made from a token, and a
 * linked source, register a callback on what they follow; that callback requests stop on their own
 * state.
 */
#include "oxu/runtime/sync/cancellation.h"

#include "oxu/runtime/sync/insist.h"

namespace oxu {
namespace {

class ChildState : public CancellationState {
 public:
  // When the parent has already stopped, this registration requests stop before the constructor's
  // body runs.
  explicit ChildState(const CancellationToken& parent)
      : on_parent_stop_(parent, [this] { RequestStop(); }) {
    // The parent goes on stopping it when its own sources are gone.
    if (parent.IsStopPossible()) AddSource();
  }

 private:
  CancellationRegistration on_parent_stop_;
};

}  // namespace

CancellationSource::CancellationSource(const CancellationToken& parent)
    : state_(ObjectPtr<CancellationState>::Adopt(parent.object() ? new ChildState(parent)
                                                                 : new CancellationState)) {}

CancellationRegistration::CancellationRegistration(CancellationToken token,
                                                   std::function<void()> function)
    : function_(std::move(function)) {
  const auto call = [](CancellationCallbackRecord* record) {
    Insist(static_cast<CancellationRegistration*>(record)->function_);
  };
  // The token is kept only when the record was linked; after false the destructor has nothing to
  // remove.
  if (token.object() && token.object()->AddCallback(this, call)) token_ = std::move(token);
}

CancellationRegistration::~CancellationRegistration() {
  if (token_.object()) token_.object()->RemoveCallback(this);
}

LinkedCancellationSource::LinkedCancellationSource(const CancellationToken& token)
    : LinkedCancellationSource(token, CancellationSource(nullptr)) {}

// source_ is declared before the registrations, so it exists when a callback runs at once and
// outlives both.
LinkedCancellationSource::LinkedCancellationSource(const CancellationToken& token,
                                                   const CancellationSource& source)
    : source_(),
      first_(token, [this] { source_.RequestStop(); }),
      second_(source.GetToken(), [this] { source_.RequestStop(); }) {}

}  // namespace oxu
