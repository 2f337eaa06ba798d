// Tracers that stand between a component and the host's trace.
#pragma once

#include <oxu/runtime/object.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/tracer.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace oxu {

// A tracer whose lines begin with the tag and a tab, over the given one, which it keeps alive. An
// empty tag gives the tracer itself, and null stays null. Raises only std::bad_alloc.
ObjectPtr<ITracer> MakePrefixTracer(string_view_t tag, TracerRef tracer);

// Wants no line. There is one for all, and it never dies.
class NullTracer final : public ITracer {
 public:
  static ITracer* Get();

  std::uint32_t AddRef() override { return kReferences; }
  std::uint32_t Release() override { return kReferences; }
  result_t QueryInterface(iid_t id, void** out) override;
  result_t GetBuffer(std::uint32_t, TraceBuffer*, std::uint32_t) override { return eNotSupported; }
  result_t Commit(char*, std::uint32_t) override { return eNotSupported; }

 private:
  static constexpr std::uint32_t kReferences = 10;

  constexpr NullTracer() = default;
};

}  // namespace oxu
