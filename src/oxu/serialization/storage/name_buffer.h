// How storages hand out names.
#pragma once

#include <algorithm>
#include <cstdint>

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/string_view.h>

namespace oxu {

// As IStorage promises it. eBufferTooSmall leaves `*size` as it was.
inline result_t CopyName(string_view_t name, char* buffer, std::uint32_t* size) {
  const auto length = static_cast<std::uint32_t>(name.size());
  if (!buffer) {
    *size = length + 1;
    return sOk;
  }
  if (*size <= length) return eBufferTooSmall;
  *std::copy_n(name.data(), length, buffer) = '\0';
  *size = length;
  return sOk;
}

}  // namespace oxu
