// A locator with the services that nearly every object asks for, ready to look into.
#pragma once

#include <oxu/host/environment.h>
#include <oxu/host/feature_flags.h>
#include <oxu/host/service_locator.h>

#include "support/collecting_tracer.h"
#include "support/counting_allocator.h"

namespace oxu {

struct TestServices {
  TestServices();

  ObjectPtr<CountingAllocator> allocator;
  ObjectPtr<CollectingTracer> tracer;
  ObjectPtr<host::Environment> environment;
  ObjectPtr<host::FeatureFlags> flags;
  ObjectPtr<host::ServiceLocator> locator;
};

}  // namespace oxu
