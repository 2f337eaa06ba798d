// Finding names in long lists.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include <oxu/runtime/text/string_view.h>

namespace oxu {

// Remembers the names that stand in a list elsewhere. The list may grow meanwhile; each name that
// is taken away makes its version greater by 1.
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
    if (version != version_) {
      places_.clear();
      names_.clear();
    }
    version_ = version;
    while (places_.size() < count) Learn(name_at(places_.size()));

    const std::string_view wanted(name);
    const auto found = names_.lower_bound(wanted);
    if (found == names_.end() || found->first != wanted) return npos;
    const auto number_of = [](Names::iterator entry) { return entry->second; };
    return std::ranges::lower_bound(places_, found->second, {}, number_of) - places_.begin();
  }

  // Saves learning all names anew after the one at `place` was taken away, which made `version`.
  void Removed(std::size_t place, std::uint32_t version) {
    if (version_ + 1 != version) return;
    version_ = version;
    if (place >= places_.size()) return;
    names_.erase(places_[place]);
    places_.erase(places_.begin() + place);
  }

 private:
  // Each name with a number that grows along the list, and that no removal changes.
  using Names = std::multimap<std::string, std::uint64_t, std::less<>>;

  static constexpr std::size_t kFew = 32;

  void Learn(string_view_t name) {
    if (places_.size() == places_.capacity()) places_.reserve(2 * places_.size() + 1);
    places_.push_back(names_.emplace(std::string_view(name), next_number_++));
  }

  Names names_;
  std::vector<Names::iterator> places_;
  std::uint64_t next_number_ = 0;
  std::uint32_t version_ = 0;
};

}  // namespace oxu
