/*
 * Loads the shared library and resolves its three exports while a Module is constructed; a missing
 * one raises the loader's message.
 */
#include <oxu/host/module.h>

#include <dlfcn.h>

#include <stdexcept>

namespace oxu::host {
namespace {

// The cast takes its type from `function`, so that declaration must match the export's real
// signature.
template <class Function>
void Find(void* handle, const char* name, Function& function) {
  function = reinterpret_cast<Function>(dlsym(handle, name));
  if (!function) throw std::runtime_error(dlerror());
}

}  // namespace

Module::Module(const char* path) : handle_(dlopen(path, RTLD_NOW | RTLD_LOCAL)) {
  if (!handle_) throw std::runtime_error(dlerror());
  Find(handle_, "oxuCanUnloadModule", can_unload_);
  Find(handle_, "oxuCreateObject", create_object_);
  Find(handle_, "oxuGetObjectFactory", get_object_factory_);
}

Module::~Module() { dlclose(handle_); }

}  // namespace oxu::host
