#include "oxu/runtime/io/open_without_links.h"

#include <utility>

namespace oxu {

result_t CreateSharedFile(std::uint32_t access, std::uint32_t share, std::uint32_t disposition,
                          std::uint32_t options, wstring_view_t path, filesystem::File* file) {
  if (disposition == platform::kCreateAlways || disposition == platform::kTruncateExisting) {
    return eInvalidArgument;
  }
  filesystem::File opened;
  const result_t result =
      opened.Open(path, access | share, disposition, options | platform::kOptionNoLinks);
  if (Succeeded(result)) *file = std::move(opened);
  return result;
}

}  // namespace oxu
