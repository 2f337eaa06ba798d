/*
 * Calls ToText with room for 255 characters and, when that is too small, once more with the size
 * it asked for.
 */
#include "oxu/serialization/storage/transformed_text.h"

#include <cstdint>
#include <exception>

namespace oxu {

result_t AskForText(IValueTransformator& transformator, const variant_t& value, string_t& text) {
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
      return eOutOfMemory;
    }
    result = transformator.ToText(&value, text.data(), &size);
  }
  // A size beyond the room is not used as a length: success turns into eUnexpected, and a failure
  // empties `text`.
  if (Succeeded(result) && size > room) return eUnexpected;
  text.resize(size > room ? 0 : size);
  return result;
}

}  // namespace oxu
