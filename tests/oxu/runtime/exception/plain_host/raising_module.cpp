/*
 * Exports one function that throws either an exception with the given message or, for null, a
 * failed check with a fixed code and place.
 */
#include <oxu/runtime/exception.h>

extern "C" [[gnu::visibility("default")]] void Raise(const char* message) {
  if (message) throw oxu::exception(message);
  oxu::ThrowCheckResultFailed(oxu::eNotFound, {"client", 12});
}
