// The host's services, by interface id and key.
#pragma once

#include <map>
#include <mutex>
#include <utility>

#include <oxu/implements.h>
#include <oxu/services.h>

#include "host/allocator.h"
#include "host/environment.h"
#include "host/feature_flags.h"
#include "host/tracer.h"

namespace host {

class ServiceLocator : public oxu::Implements<oxu::IServiceLocator> {
 public:
  // A null service takes the entry away.
  void Set(oxu::iid_t id, std::uint32_t key, oxu::ObjectPtr<oxu::IObject> service);
  template <class T>
  void Set(const oxu::ObjectPtr<T>& service, std::uint32_t key = 0) {
    Set(T::Id, key, oxu::ObjectPtr<oxu::IObject>(static_cast<oxu::IObject*>(service.get())));
  }

  // eNoInterface, with a null `*out`, for a service that isn't there.
  oxu::result_t GetInterface(oxu::iid_t id, std::uint32_t key, void** out) override;

 private:
  std::mutex mutex_;
  std::map<std::pair<oxu::iid_t, std::uint32_t>, oxu::ObjectPtr<oxu::IObject>> services_;
};

// A locator with the services that nearly every object asks for, ready to look into.
struct Services {
  Services();

  oxu::ObjectPtr<CountingAllocator> allocator;
  oxu::ObjectPtr<CollectingTracer> tracer;
  oxu::ObjectPtr<Environment> environment;
  oxu::ObjectPtr<FeatureFlags> flags;
  oxu::ObjectPtr<ServiceLocator> locator;
};

}  // namespace host
