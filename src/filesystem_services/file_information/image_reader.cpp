/*
 * Reads exactly the bytes asked for, however the stream divides them, and seeks only when it isn't
 * known to be at the offset already.
 */
#include "filesystem_services/file_information/image_reader.h"

#include <utility>

namespace oxu {
namespace {

void Require(result_t result) {
  if (Failed(result)) throw ImageError{result};
}

}  // namespace

void ImageReader::Read(std::uint64_t offset, std::span<std::uint8_t> bytes) {
  // The position stays unknown until the read is complete, so that after a failure the next read
  // seeks.
  if (std::exchange(position_, std::nullopt) != offset) {
    Require(io_->Seek(kSeekBegin, static_cast<std::int64_t>(offset), nullptr));
  }
  for (std::span<std::uint8_t> rest = bytes; !rest.empty();) {
    std::uint32_t read = 0;
    Require(io_->Read(rest.data(), static_cast<std::uint32_t>(rest.size()), &read));
    if (read == 0) throw ImageError{eInvalidSize};
    rest = rest.subspan(read);
  }
  position_ = offset + bytes.size();
}

void ImageReader::RequireRange(std::uint64_t offset, std::uint64_t size) {
  std::uint64_t end;
  Require(io_->GetSize(&end));
  // Compared by subtraction, because offset + size could wrap around and seem to fit.
  if (offset > end || size > end - offset) throw ImageError{eInvalidSize};
}

}  // namespace oxu
