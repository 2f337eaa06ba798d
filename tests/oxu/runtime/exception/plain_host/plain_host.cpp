/*
 * Loads the module named by the first argument, lets its Raise function throw across the boundary,
 * and checks that the handlers here match by type and find the result code, place and call stack.
 * There is no test framework: Expect counts the failed checks and main returns that count, so 0
 * means success.
 */
#include <dlfcn.h>

#include <cstdio>
#include <string_view>

#include <oxu/runtime/exception.h>

namespace {

int failures = 0;

void Expect(bool holds, const char* what) {
  if (holds) return;
  std::fprintf(stderr, "failed: %s\n", what);
  ++failures;
}

}  // namespace

int main(int, char** arguments) {
  // RTLD_NOW resolves all symbols at once, so a missing one is reported here and not in the middle
  // of a check.
  void* const module = dlopen(arguments[1], RTLD_NOW | RTLD_LOCAL);
  if (!module) {
    std::fprintf(stderr, "%s\n", dlerror());
    return 1;
  }
  const auto raise = reinterpret_cast<void (*)(const char*)>(dlsym(module, "Raise"));

  try {
    // A null message selects the failed check with its fixed place, client(12).
    raise(nullptr);
    Expect(false, "the module raises");
  } catch (const oxu::CheckResultFailedException& error) {
    Expect(error.GetResultCode() == oxu::eNotFound, "the result code arrives");
    Expect(error.GetLocationText() == u"0x8000004c (Not found). At client(12) ", "and the place");
  }

  try {
    raise("Can't get interface");
  } catch (oxu::exception& error) {
    const oxu::ErrorStack& stack = error.GetDetail().stack();
    Expect(!stack.frames.empty(), "the module's exceptions have a call stack");
    // Guarded, so that an empty stack is reported as a failed check and doesn't crash the host.
    const auto* innermost = stack.frames.empty() ? nullptr : stack.FindModule(stack.frames[0]);
    Expect(innermost && innermost->name == "libraising_module.so", "which begins in the module");
    Expect(std::string_view(error.what()).find("libraising_module.so!") != std::string_view::npos,
           "and shows in the text");
  }

  try {
    throw oxu::GetInterfaceException(1, 0, oxu::eNoInterface);
  } catch (oxu::exception& error) {
    Expect(error.GetResultCode() == oxu::eNoInterface, "a host can raise too");
    Expect(error.GetDetail().stack().frames.empty(), "without a call stack");
  }
  return failures;
}
