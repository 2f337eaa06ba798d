// The loaded module.
#pragma once

#include <oxu/services.h>

namespace host {

class Module {
 public:
  // Loads liboxu.so from `path`; raises std::runtime_error when that fails.
  explicit Module(const char* path);
  Module(const Module&) = delete;
  Module& operator=(const Module&) = delete;
  ~Module();

  bool CanUnload() const { return can_unload_() == 0; }

  oxu::result_t GetObjectFactory(oxu::IServiceLocator* locator, oxu::clsid_t id,
                                 oxu::ObjectPtr<oxu::IObjectFactory>& out) const {
    return get_object_factory_(locator, id, out.Ref());
  }
  oxu::result_t CreateObject(oxu::clsid_t id, const oxu::ConstructionContext& context,
                             oxu::ObjectPtr<oxu::IObject>& out) const {
    return create_object_(id, &context, out.Ref());
  }

  // Makes an object of class `id` and asks it for the interface T.
  template <class T>
  oxu::result_t Create(oxu::IServiceLocator* locator, oxu::clsid_t id,
                       oxu::ObjectPtr<T>& out) const {
    oxu::ObjectPtr<oxu::IObjectFactory> factory;
    const oxu::result_t result = GetObjectFactory(locator, id, factory);
    return oxu::Failed(result) ? result : factory->CreateInstance(locator, T::Id, out.RefVoid());
  }

 private:
  void* handle_;
  int (*can_unload_)();
  oxu::result_t (*create_object_)(oxu::clsid_t, const oxu::ConstructionContext*, oxu::IObject**);
  oxu::result_t (*get_object_factory_)(oxu::IServiceLocator*, oxu::clsid_t, oxu::IObjectFactory**);
};

}  // namespace host
