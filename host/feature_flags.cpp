/*
 * Keeps flags and settings as text under their names, all in one map behind one mutex. A later Set
 * replaces the earlier value, and readers see it at their next call.
 */
#include <oxu/host/feature_flags.h>

#include <string_view>

namespace oxu::host {

void FeatureFlags::Set(std::string name, std::string value) {
  std::lock_guard lock(mutex_);
  values_.insert_or_assign(std::move(name), std::move(value));
}

result_t FeatureFlags::IsEnabled(const char* name, std::size_t length) {
  std::lock_guard lock(mutex_);
  // Tells only whether the name is set, whatever its value: "false" gives sOk, too.
  return values_.contains(std::string_view(name, length)) ? sOk : eNotFound;
}

result_t FeatureFlags::GetValue(const char* name, std::size_t length, string_t* out) {
  std::lock_guard lock(mutex_);
  const auto found = values_.find(std::string_view(name, length));
  if (found == values_.end()) return eNotFound;
  try {
    out->assign(found->second.data(), static_cast<std::uint32_t>(found->second.size()));
    return sOk;
  } catch (const std::bad_alloc&) {
    return eOutOfMemory;
  }
}

IFeatureFlags::Flag FeatureFlags::GetFlag(const char* name, std::size_t length) {
  std::lock_guard lock(mutex_);
  const auto found = values_.find(std::string_view(name, length));
  if (found == values_.end()) return {false, false};
  // The second member tells that the name was found. "true" gives {true, true}, while "1" or
  // "True" gives {false, true}.
  return {found->second == "true", true};
}

}  // namespace oxu::host
