// Inserting plain elements into a buffer that has the room.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <type_traits>

namespace oxu {

// Moves the elements from `gap` to `end` up by `count` and copies `source` into the gap. The source
// may lie in the buffer itself, even across the gap.
//
// Not inlined: the compiler would warn of the path for an inner source where it sees an outer one.
template <class T>
[[gnu::noinline]] void InsertInPlace(T* gap, T* end, const T* source, std::size_t count) {
  static_assert(std::is_trivially_copyable_v<T>);
  if (count == 0) return;
  // Of a source in the buffer, what stands before the gap stays, and the rest moves up.
  std::size_t staying = count;
  if (gap <= source && source < end) {
    staying = 0;
  } else if (source < gap) {
    staying = std::min(count, static_cast<std::size_t>(gap - source));
  }
  std::memmove(gap + count, gap, (end - gap) * sizeof(T));
  std::memmove(gap, source, staying * sizeof(T));
  if (staying < count) {
    std::memmove(gap + staying, source + staying + count, (count - staying) * sizeof(T));
  }
}

}  // namespace oxu
