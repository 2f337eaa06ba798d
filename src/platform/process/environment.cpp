/*
 * Looks the name up in UTF-8; only a null from secure_getenv becomes none, so a variable set to
 * nothing still counts as set.
 */
#include "platform/process/environment.h"

#include <cstdlib>

#include <oxu/runtime/text/text_convert.h>

#include "platform/files/path.h"

namespace oxu::platform {

std::optional<std::u16string> EnvironmentVariable(std::u16string_view name) {
  const char* const value = secure_getenv(text::ToUtf8Lossy(name).c_str());
  if (!value) return std::nullopt;
  return WidePath(value);
}

}  // namespace oxu::platform
