// By which an asynchronous operation learns that its caller has given it up.
//
//   const auto sources = host.Make<ICancellationSourceFactory>(CLSID_SyncPrimitivesFactory);
//   ObjectPtr<ICancellationSource> stop;
//   ThrowIfFailed(sources->CreateCancellationSource(stop));
//   const auto task = resolver->ResolveAsync("host", kUseCache, CancellationToken(*stop), 5000);
//   stop->RequestStop();
#pragma once

#include <utility>

#include <oxu/threading/sync_objects.h>

namespace oxu {

class CancellationToken {
 public:
  // It never stops.
  CancellationToken() = default;
  explicit CancellationToken(ObjectPtr<ICancellationToken> object) noexcept
      : object_(std::move(object)) {}
  explicit CancellationToken(ICancellationSource& source) { source.GetToken(object_); }

  bool IsStopRequested() const { return object_ && object_->IsStopRequested(); }
  bool IsStopPossible() const { return object_ && object_->IsStopPossible(); }

  // For callbacks; null when it never stops.
  ICancellationToken* object() const { return object_.get(); }

 private:
  ObjectPtr<ICancellationToken> object_;
};

}  // namespace oxu
