/*
 * Turns the lowered priorities of a calling thread into one code per kind and, on the serving
 * thread, turns those codes back into a mask. The mask is kept per thread, so a call made while
 * another is served is captured with the same kinds lowered, even those that were never set on the
 * thread itself. Scopes have to nest, since each puts back the mask it found.
 */
#include "oxu/remoting/calls/call_priority.h"

#include "oxu/runtime/sync/thread_priority.h"

namespace oxu::remoting {
namespace {

constexpr CallPriority kNormalCodes = {64, 64, 64, 0};
constexpr CallPriority kLoweredCodes = {63, 62, 63, 0};
constexpr int kPriorityKindCount = 3;

constexpr std::int32_t kLoweredThreadPriority = -1;
constexpr std::uint32_t kLoweredIoPriority = 0;
constexpr std::uint32_t kLoweredMemoryPriority = 2;

constinit thread_local std::uint16_t lowered_by_caller = 0;

}  // namespace

std::optional<CallPriority> CaptureCallPriority(std::uint16_t kinds) {
  if (kinds == 0) return std::nullopt;
  std::uint16_t lowered = lowered_by_caller;
  if (GetCurrentThreadCpuPriority() == kLoweredThreadPriority) lowered |= kThreadPriority;
  if (GetCurrentThreadIoPriority() == kLoweredIoPriority) lowered |= kIoPriority;
  if (GetCurrentThreadMemoryPriority() == kLoweredMemoryPriority) lowered |= kMemoryPriority;
  lowered &= kinds;
  if (lowered == 0) return std::nullopt;
  // With kinds 0x3 and only the I/O priority lowered, the mask is 0x2 and the answer {64, 62, 64,
  // 0}.
  CallPriority priority = kNormalCodes;
  for (int kind = 0; kind < kPriorityKindCount; ++kind) {
    if (lowered >> kind & 1) priority[kind] = kLoweredCodes[kind];
  }
  return priority;
}

ScopedCallPriority::ScopedCallPriority(std::uint16_t kinds,
                                       const std::optional<CallPriority>& priority)
    : outer_lowered_(lowered_by_caller) {
  if (!priority) return;
  std::uint16_t lowered = 0;
  for (int kind = 0; kind < kPriorityKindCount; ++kind) {
    // Only the exact lowered code counts; a kind with another code, or one outside `kinds`, is
    // left alone.
    if ((*priority)[kind] == kLoweredCodes[kind]) lowered |= kinds & 1 << kind;
  }
  lowered_by_caller |= lowered;
  if (lowered & kIoPriority) {
    // Read before it is changed; its presence tells the destructor to restore it.
    outer_io_priority_ = GetCurrentThreadIoPriority();
    SetThreadIoPriority(kLoweredIoPriority);
  }
}

ScopedCallPriority::~ScopedCallPriority() {
  lowered_by_caller = outer_lowered_;
  if (outer_io_priority_) SetThreadIoPriority(*outer_io_priority_);
}

}  // namespace oxu::remoting
