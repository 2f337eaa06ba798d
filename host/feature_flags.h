// Feature flags and settings by name.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include <oxu/host_services.h>
#include <oxu/implements.h>

namespace host {

class FeatureFlags : public oxu::Implements<oxu::IFeatureFlags> {
 public:
  void Set(std::string name, std::string value);

  oxu::result_t IsEnabled(const char* name, std::size_t length) override;
  oxu::result_t GetValue(const char* name, std::size_t length, oxu::string_t* out) override;
  oxu::result_t Reserved() override { return oxu::eNotImplemented; }
  Flag GetFlag(const char* name, std::size_t length) override;

 private:
  std::mutex mutex_;
  std::map<std::string, std::string, std::less<>> values_;
};

}  // namespace host
