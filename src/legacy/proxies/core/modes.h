// The words that say how a file is opened, in the older framework's bits.
#pragma once

#include <cstdint>

#include <oxu/runtime/file_io.h>

namespace oxu::vl_oxu {

// The attributes that both frameworks have, under the same bits.
inline constexpr std::uint32_t kCommonAttributes = 0xFF7;

constexpr std::uint32_t ToVarnelAccess(std::uint32_t access) {
  return (access & (kFileRead | kFileWrite)) | (access & kFileExecute ? 0x10000 : 0) |
         (access & kFileDelete ? 0x04000100 : 0);
}

constexpr std::uint32_t FromVarnelAccess(std::uint32_t mode) {
  return (mode & (kFileRead | kFileWrite)) | (mode & 0x10000 ? kFileExecute : 0u) |
         (mode & 0x100 ? kFileDelete : 0u);
}

// Its bits deny what ours allow.
constexpr std::uint32_t ToVarnelOpenMode(std::uint32_t share, std::uint32_t disposition) {
  constexpr std::uint32_t kDispositions[] = {0, 7, 2, 3, 1, 4};
  return ((share ^ 0x7) & 0xF) << 4 |
         (disposition <= kFileTruncateExisting ? kDispositions[disposition] : 0);
}

}  // namespace oxu::vl_oxu
