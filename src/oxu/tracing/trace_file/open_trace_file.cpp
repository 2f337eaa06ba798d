#include "oxu/tracing/trace_file/open_trace_file.h"

#include "oxu/runtime/io/open_without_links.h"

namespace oxu {

result_t OpenTraceFile(wstring_view_t path, bool shared, std::uint32_t share,
                       std::uint32_t disposition, filesystem::File* file) {
  constexpr std::uint32_t kAccess = platform::kAccessRead | platform::kAccessWrite;
  share |= platform::kShareRead;
  return shared ? CreateSharedFile(kAccess, share, disposition, 0, path, file)
                : file->Open(path, kAccess | share, disposition);
}

}  // namespace oxu
