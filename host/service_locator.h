// The host's services, by interface id and key.
#pragma once

#include <map>
#include <mutex>
#include <utility>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/services.h>

namespace oxu::host {

class ServiceLocator : public Implements<IServiceLocator> {
 public:
  // A null service takes the entry away.
  void Set(iid_t id, std::uint32_t key, ObjectPtr<IObject> service);
  template <class T>
  void Set(const ObjectPtr<T>& service, std::uint32_t key = 0) {
    Set(T::Id, key, ObjectPtr<IObject>(static_cast<IObject*>(service.get())));
  }

  void Clear();

  // eNoInterface, with a null `*out`, for a service that isn't there.
  result_t GetInterface(iid_t id, std::uint32_t key, void** out) override;

 private:
  std::mutex mutex_;
  std::map<std::pair<iid_t, std::uint32_t>, ObjectPtr<IObject>> services_;
};

}  // namespace oxu::host
