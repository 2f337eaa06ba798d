// Squeezed files ("SQZE"), as streams of their unpacked bytes. Those streams lie in memory and
// can't be written.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/io.h>

namespace oxu {

inline constexpr FactoryClass CLSID_PackedIo{0xF8A6F064};

// `mode` and `disposition` are those of <oxu/runtime/file_io.h>.
struct IPackedIo : Interface<0x5FD8DDFF> {
  // eUnexpected for any mode but 1 (read); the disposition is not used. eUnspecified when the file
  // can't be read or unpacked, or holds nothing.
  virtual result_t OpenPackedFile(const char16_t* path, std::uint32_t mode,
                                  std::uint32_t disposition, IIO** out) = 0;
  // Where that fails, opens the file as it is: also a damaged packed one.
  virtual result_t OpenFile(const char16_t* path, std::uint32_t mode, std::uint32_t disposition,
                            IIO** out) = 0;
  // `input` has to stand at its beginning. sFalse, with a copy of the input, when that can't be
  // unpacked. eUnspecified in place of an empty stream.
  virtual result_t UnpackIo(IIO* input, IIO** out) = 0;
};

struct IPackedIoUnpacker : Interface<0xDA8573D3> {
  // eUnspecified for what can't be unpacked. The stream may be empty.
  virtual result_t Unpack(IIO* input, IIO** out) = 0;
};

}  // namespace oxu
