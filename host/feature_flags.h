// Feature flags and settings by name.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include <oxu/runtime/host_services.h>
#include <oxu/runtime/implements.h>

namespace oxu::host {

// One store for switches and settings alike: the value is text, and each reading method interprets
// it in its own way.
class FeatureFlags : public Implements<IFeatureFlags> {
 public:
  void Set(std::string name, std::string value);

  result_t IsEnabled(const char* name, std::size_t length) override;
  result_t GetValue(const char* name, std::size_t length, string_t* out) override;
  result_t Reserved() override { return eNotImplemented; }
  Flag GetFlag(const char* name, std::size_t length) override;

 private:
  std::mutex mutex_;
  // std::less<> lets a string_view be looked up without making a string of it.
  std::map<std::string, std::string, std::less<>> values_;
};

}  // namespace oxu::host
