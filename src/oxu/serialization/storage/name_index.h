// Finding names in long lists.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <numeric>
#include <vector>

#include <oxu/runtime/text/string_view.h>

namespace oxu {

// Remembers the order of names that stand in a list elsewhere. The list may grow meanwhile; each
// name that is taken away makes its version greater by 1.
class NameIndex {
 public:
  // The first place of a name among `count`, of which `name_at(place)` answers one, or npos.
  template <class NameAt>
  std::size_t Find(string_view_t name, std::uint32_t version, std::size_t count, NameAt name_at) {
    if (count <= kFew) {
      for (std::size_t place = 0; place < count; ++place) {
        if (name_at(place) == name) return place;
      }
      return npos;
    }
    if (version != version_) order_.clear();
    version_ = version;
    Learn(count, name_at);
    const auto found = std::lower_bound(
        order_.begin(), order_.end(), name,
        [&](std::uint32_t place, string_view_t wanted) { return name_at(place) < wanted; });
    return found != order_.end() && name_at(*found) == name ? *found : npos;
  }

  // Saves learning all names anew after the one at `place` was taken away, which made `version`.
  void Removed(std::size_t place, std::uint32_t version) {
    if (version_ + 1 != version) return;
    version_ = version;
    std::erase(order_, place);
    for (std::uint32_t& later : order_) later -= later > place;
  }

 private:
  static constexpr std::size_t kFew = 16;

  template <class NameAt>
  void Learn(std::size_t count, NameAt name_at) {
    const auto is_before = [&](std::uint32_t a, std::uint32_t b) {
      const int order = string_view_t(name_at(a)).compare(name_at(b));
      return order < 0 || (order == 0 && a < b);
    };
    if (order_.empty()) {
      order_.resize(count);
      std::iota(order_.begin(), order_.end(), 0);
      std::sort(order_.begin(), order_.end(), is_before);
    }
    while (order_.size() < count) {
      const auto place = static_cast<std::uint32_t>(order_.size());
      order_.insert(std::upper_bound(order_.begin(), order_.end(), place, is_before), place);
    }
  }

  std::vector<std::uint32_t> order_;  // the places, by name and then as they stand
  std::uint32_t version_ = 0;
};

}  // namespace oxu
