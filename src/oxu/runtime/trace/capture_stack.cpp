#include <algorithm>
#include <array>
#include <cstdint>
#include <new>

#include <oxu/runtime/error_detail.h>

#include "platform/process/call_stack.h"

void oxu_capture_stack(oxu::ErrorStack* out) noexcept {
  using oxu::ErrorStack;
  constexpr std::size_t kMostFrames = 62;
  constexpr std::size_t kSkipped = 2;  // this function and the constructor of the exception
  std::array<std::uint64_t, kMostFrames> frames;
  const std::size_t count = oxu::platform::CaptureCallStack(frames, kSkipped);
  try {
    out->frames.assign(frames.begin(), frames.begin() + count);
    for (const std::uint64_t frame : out->frames) {
      oxu::platform::ModuleRecord found;
      if (out->FindModule(frame) || !oxu::platform::FindModule(frame, &found)) continue;
      const auto after = std::find_if(
          out->modules.begin(), out->modules.end(),
          [&](const ErrorStack::Module& module) { return module.address > found.base; });
      out->modules.insert(
          after, {oxu::string_t(found.name), oxu::string_t(found.id), found.base, found.size});
    }
  } catch (const std::bad_alloc&) {
    // What has been found so far is better than nothing.
  }
}
