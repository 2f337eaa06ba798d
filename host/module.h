// The loaded module.
#pragma once

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/services.h>

namespace oxu::host {

class Module {
 public:
  // Loads liboxu.so from `path`; raises std::runtime_error when that fails.
  explicit Module(const char* path = OXU_MODULE_PATH);
  Module(const Module&) = delete;
  Module& operator=(const Module&) = delete;
  ~Module();

  bool CanUnload() const { return can_unload_() == 0; }

  result_t GetObjectFactory(IServiceLocator* locator, clsid_t id,
                            ObjectPtr<IObjectFactory>& out) const {
    return get_object_factory_(locator, id, out.Ref());
  }
  result_t CreateObject(clsid_t id, const ConstructionContext& context,
                        ObjectPtr<IObject>& out) const {
    return create_object_(id, &context, out.Ref());
  }

  // Makes an object of a class, through the export that makes it, and asks it for the interface T.
  template <Identified T>
  result_t Create(IServiceLocator* locator, FactoryClass id, ObjectPtr<T>& out) const {
    ObjectPtr<IObjectFactory> factory;
    const result_t result = GetObjectFactory(locator, id, factory);
    return Failed(result) ? result : factory->CreateInstance(locator, T::Id, out.RefVoid());
  }
  template <Identified T>
  result_t Create(IServiceLocator* locator, DirectClass id, ObjectPtr<T>& out) const {
    ObjectPtr<IObject> object;
    const result_t result = CreateObject(id, {.locator = locator}, object);
    return Failed(result) ? result : object->QueryInterface(T::Id, out.RefVoid());
  }

 private:
  void* handle_;
  int (*can_unload_)();
  result_t (*create_object_)(clsid_t, const ConstructionContext*, IObject**);
  result_t (*get_object_factory_)(IServiceLocator*, clsid_t, IObjectFactory**);
};

}  // namespace oxu::host
