/*
 * Makes one instance of each service and registers it in the locator under its interface, so a
 * test and the code it runs share them.
 */
#include "support/test_services.h"

namespace oxu {

TestServices::TestServices()
    : allocator(MakeObject<CountingAllocator>()),
      tracer(MakeObject<CollectingTracer>()),
      environment(MakeObject<host::Environment>()),
      flags(MakeObject<host::FeatureFlags>()),
      locator(MakeObject<host::ServiceLocator>()) {
  locator->Set<IAllocator>(allocator);
  locator->Set<ITracer>(tracer);
  locator->Set<IEnvironment>(environment);
  locator->Set<IFeatureFlags>(flags);
}

}  // namespace oxu
