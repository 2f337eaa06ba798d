/*
 * Fetches a text into room for 255 characters and, when the transformator finds that too small,
 * once more with the size it reported.
 */
#include "oxu/storage/transformed_text.h"

#include <cstdint>
#include <new>

namespace oxu {

result_t ToTransformedText(IValueTransformator& transformator, const variant_t& value,
                           string_t& text) {
  constexpr std::uint32_t kUsualRoom = 255;
  std::uint32_t room = kUsualRoom;
  std::uint32_t size = room;
  text.resize(room);
  result_t result = transformator.ToText(&value, text.data(), &size);
  if (result == eBufferTooSmall) {
    room = size;
    try {
      text.resize(room);
    } catch (const std::exception&) {
      return eUnspecified;
    }
    result = transformator.ToText(&value, text.data(), &size);
  }
  // A size above `room` can't be the length of what fitted, so it fails, as does a second
  // eBufferTooSmall.
  if (result != sOk || size > room) return eUnspecified;
  text.resize(size);
  return sOk;
}

}  // namespace oxu
