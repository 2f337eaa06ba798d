// A host at work: loads the module, uses what it offers and unloads it. Each step prints what came
// out of it; the first one that fails ends the program.
#include <cstdio>
#include <exception>

#include "host/module.h"
#include "host/service_locator.h"

namespace {

void Run(const char* path) {
  host::Services services;
  const host::Module module(path);
  std::printf("loaded %s\n", path);
  std::printf("can unload: %s\n", module.CanUnload() ? "yes" : "no");
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 2) {
    std::fprintf(stderr, "usage: %s path/to/liboxu.so\n", arguments[0]);
    return 2;
  }
  try {
    Run(arguments[1]);
    return 0;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "failed: %s\n", error.what());
    return 1;
  }
}
