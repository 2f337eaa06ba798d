// The properties that a proxy keeps because its object doesn't.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>

#include <oxu/runtime/file_io.h>

namespace oxu::vl_oxu {

class PropertyTable {
 public:
  // eNotFound for an id that was never set.
  result_t Get(std::uint32_t id, variant_t* value) const;
  // Keeps a copy, also of what the variant only refers to.
  void Set(std::uint32_t id, const variant_t& value);
  std::uint32_t size() const { return static_cast<std::uint32_t>(values_.size()); }

  // In the order of the ids. The enumerator keeps `owner`, and so this table, alive; it reads
  // under the lock that the owner holds to change the table.
  ObjectPtr<IPropertyEnumerator> Enumerate(IObject* owner, std::recursive_mutex& mutex) const;

 private:
  std::map<std::uint32_t, variant_t> values_;
};

}  // namespace oxu::vl_oxu
