// Requests and replies, written by hand.
#pragma once

#include <cstdint>
#include <initializer_list>

#include "support/remoting/scripted_channel.h"

namespace oxu::remoting {

inline Message Join(std::initializer_list<Message> parts) {
  Message all;
  for (const Message& part : parts) all.append(part.begin(), part.end());
  return all;
}

inline Message Varint(std::uint64_t number) {
  Message bytes{static_cast<std::uint8_t>(number & 0x7F)};
  while (number >>= 7) bytes.insert(bytes.begin(), static_cast<std::uint8_t>(number | 0x80));
  return bytes;
}

template <class Number>
Message Fixed(Number number) {
  const auto* const first = reinterpret_cast<const std::uint8_t*>(&number);
  return Message(first, first + sizeof(number));
}

// Behind the serializer's header, and the serid of a record that has none.
inline Message Arguments(std::initializer_list<Message> values) {
  return Join({{1, 0, 0, 0, 0}, Join(values)});
}

}  // namespace oxu::remoting
