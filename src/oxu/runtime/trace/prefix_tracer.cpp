#include "oxu/runtime/trace/prefix_tracer.h"

#include <algorithm>
#include <limits>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/text/basic_string.h>

#include "oxu/runtime/process/live_objects.h"

namespace oxu {
namespace {

constexpr std::uint32_t kNoLimit = kTraceAny;

// Null when the tracer doesn't tell. It lives as long as the tracer.
const std::uint32_t* LimitOf(ITracer* tracer) {
  ObjectPtr<ILevelReference> reference;
  if (Failed(QueryInterface(tracer, reference))) return &kNoLimit;
  return reference->GetLevel();
}

// Asks the inner tracer for lines with room for the prefix, and gives out what lies behind it.
class PrefixTracer : public Implements<ITracer, ITracePrefix> {
 public:
  PrefixTracer(string_view_t tag, ITracer* inner)
      : inner_(inner), limit_(LimitOf(inner)), prefix_(tag) {
    prefix_ += '\t';
  }

  result_t GetBuffer(std::uint32_t level, TraceBuffer* line, std::uint32_t size) override {
    if (!line) return inner_->GetBuffer(level, nullptr, size);
    // The host may change the limit at any time.
    if (!line->buffer && level > __atomic_load_n(limit_, __ATOMIC_RELAXED)) return eNotMatched;
    if (size > std::numeric_limits<std::uint32_t>::max() - Length()) return eOutOfMemory;

    TraceBuffer whole{line->buffer ? line->buffer - Length() : nullptr};
    const result_t result = inner_->GetBuffer(level, &whole, size == 0 ? 0 : size + Length());
    line->buffer = whole.buffer ? whole.buffer + Length() : nullptr;
    return result;
  }

  result_t Commit(char* buffer, std::uint32_t length) override {
    constexpr std::uint32_t kTerminated = -1;  // a length that some tracers take
    char* const whole = buffer - Length();
    std::copy(prefix_.begin(), prefix_.end(), whole);
    return inner_->Commit(whole, length == kTerminated ? kTerminated : length + Length());
  }

  const char* GetPrefix() override { return prefix_.c_str(); }

 private:
  std::uint32_t Length() const { return static_cast<std::uint32_t>(prefix_.size()); }

  const ObjectPtr<ITracer> inner_;
  const std::uint32_t* const limit_;
  string_t prefix_;
};

}  // namespace

ObjectPtr<ITracer> MakePrefixTracer(string_view_t tag, TracerRef tracer) {
  if (tag.empty() || !tracer.get()) return ObjectPtr<ITracer>(tracer.get());
  return ObjectPtr<ITracer>::Adopt(
      Counted<PrefixTracer, LiveObject>::New(Allocator(), tag, tracer.get()));
}

ITracer* NullTracer::Get() {
  static constinit NullTracer tracer;
  return &tracer;
}

result_t NullTracer::QueryInterface(iid_t id, void** out) {
  if (id != IObject::Id && id != ITracer::Id) return eNoInterface;
  *out = static_cast<ITracer*>(this);
  return sOk;
}

}  // namespace oxu
