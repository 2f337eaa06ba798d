// Variables between percent signs.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include <oxu/runtime/host_services.h>
#include <oxu/runtime/implements.h>

namespace oxu::host {

class Environment : public Implements<IEnvironment> {
 public:
  // `name` without its percent signs.
  void Set(std::u16string name, std::u16string value);

  result_t Expand(const char16_t* text, wstring_t* out) override;

 private:
  std::mutex mutex_;
  std::map<std::u16string, std::u16string> variables_;
};

}  // namespace oxu::host
