// Services that a host gives the module through its service locator.
#pragma once

#include <cstddef>

#include <oxu/runtime/object.h>
#include <oxu/runtime/text/basic_string.h>

namespace oxu {

struct IEnvironment : Interface<0x6DD4BCBB> {
  // Expands the %NAME% variables of `text`. An unknown variable is left as it stands.
  virtual result_t Expand(const char16_t* text, wstring_t* out) = 0;
};

// Optional. Without it the folder is what IEnvironment makes of "%Data%".
struct IDataFolder : Interface<0x61465DCF> {
  // The folder for what the host's processes keep between their runs.
  virtual result_t GetDataFolder(wstring_t* path) = 0;
};

// Flags and settings by name, such as "HttpClient.DisableZevChecks".
struct IFeatureFlags : Interface<0x9CAA2097> {
  struct Flag {
    bool value;
    bool has_value;
  };

  virtual result_t IsEnabled(const char* name, std::size_t length) = 0;  // a failure: it is not
  virtual result_t GetValue(const char* name, std::size_t length, string_t* out) = 0;
  virtual result_t Reserved() = 0;
  virtual Flag GetFlag(const char* name, std::size_t length) = 0;
};

}  // namespace oxu
