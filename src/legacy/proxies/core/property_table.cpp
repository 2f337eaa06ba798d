#include "legacy/proxies/core/property_table.h"

#include "oxu/runtime/object/object.h"

namespace oxu::vl_oxu {
namespace {

// Entries are never removed, so its place stays valid.
class PropertyEnumerator : public ImplementsNulling<IPropertyEnumerator> {
 public:
  using Values = std::map<std::uint32_t, variant_t>;

  PropertyEnumerator(IObject* owner, std::recursive_mutex& mutex, const Values& values)
      : owner_(owner), mutex_(mutex), values_(values) {}

  result_t Reset() override {
    const std::lock_guard lock(mutex_);
    next_ = values_.begin();
    return sOk;
  }

  result_t Next(std::uint32_t* id, variant_t* value) override {
    const std::lock_guard lock(mutex_);
    if (next_ == values_.end()) return eUnspecified;
    return Guarded([&] {
      if (id) *id = next_->first;
      if (value) *value = next_->second;
      ++next_;
    });
  }

  result_t Skip(std::uint32_t count) override {
    const std::lock_guard lock(mutex_);
    for (; count != 0 && next_ != values_.end(); --count) ++next_;
    return count == 0 ? sOk : sFalse;
  }

 private:
  const ObjectPtr<IObject> owner_;
  std::recursive_mutex& mutex_;
  const Values& values_;
  Values::const_iterator next_ = values_.begin();
};

}  // namespace

result_t PropertyTable::Get(std::uint32_t id, variant_t* value) const {
  const auto found = values_.find(id);
  if (found == values_.end()) return eNotFound;
  *value = found->second;
  return sOk;
}

void PropertyTable::Set(std::uint32_t id, const variant_t& value) {
  variant_t copy;
  if (const auto* bytes = value.get_if<byte_range_t>()) {
    copy = vector_t<std::uint8_t>(bytes->begin(), bytes->end());
  } else {
    copy.AssignTyped(value.data(), value.value_tag());
  }
  values_.insert_or_assign(id, std::move(copy));
}

ObjectPtr<IPropertyEnumerator> PropertyTable::Enumerate(IObject* owner,
                                                        std::recursive_mutex& mutex) const {
  return Object<PropertyEnumerator>::New(owner, mutex, values_);
}

}  // namespace oxu::vl_oxu
