// Opens squeezed files and streams.
#pragma once

#include <oxu/filesystem_services/packed_io.h>

#include "oxu/runtime/object/object.h"

namespace oxu {

// Has no fields of its own: a call reads its input afresh and gives out a new stream.
class PackedIoFactory : public ObjectBase, public Implements<IPackedIo, IPackedIoUnpacker> {
 public:
  explicit PackedIoFactory(IServiceLocator* locator) : ObjectBase(locator) {}

  result_t OpenPackedFile(const char16_t* path, std::uint32_t mode, std::uint32_t disposition,
                          IIO** out) override;
  result_t OpenFile(const char16_t* path, std::uint32_t mode, std::uint32_t disposition,
                    IIO** out) override;
  // sFalse when the input couldn't be unpacked and its bytes are handed out as they came.
  result_t UnpackIo(IIO* input, IIO** out) override;

  // Fails where UnpackIo would fall back to the input's own bytes.
  result_t Unpack(IIO* input, IIO** out) override;

 private:
  bool ReadFile(const char16_t* path, vector_t<std::uint8_t>& bytes) const;
};

}  // namespace oxu
