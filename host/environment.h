// Variables between percent signs.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include <oxu/host_services.h>
#include <oxu/implements.h>

namespace host {

class Environment : public oxu::Implements<oxu::IEnvironment> {
 public:
  // `name` without its percent signs.
  void Set(std::u16string name, std::u16string value);

  oxu::result_t Expand(const char16_t* text, oxu::wstring_t* out) override;

 private:
  std::mutex mutex_;
  std::map<std::u16string, std::u16string> variables_;
};

}  // namespace host
