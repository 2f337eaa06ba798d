#include "oxu/runtime/value/new_guid.h"

#include "platform/memory/random.h"

namespace oxu {

guid_t NewGuid() {
  guid_t guid;
  platform::RandomBytes(guid.bytes.data(), guid.bytes.size());
  // The marks of a random identifier: version 4, variant 1.
  guid.bytes[6] = (guid.bytes[6] & 0x0F) | 0x40;
  guid.bytes[8] = (guid.bytes[8] & 0x3F) | 0x80;
  return guid;
}

}  // namespace oxu
