// Which component answers which class id.
#pragma once

#include <span>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/services.h>

#include "oxu/runtime/object/factory.h"

namespace oxu {

// One step of the search for a factory: a single class, or a dispatcher that knows its own ids and
// is therefore asked for every one.
struct FactoryStep {
  static constexpr clsid_t kEveryId = 0;

  clsid_t id;
  Dispatcher factory;
};

// Makes an object with one reference, which is the caller's. Failures are raised.
using ObjectCreator = IObject* (*)(const ConstructionContext& context);

struct CreateObjectClass {
  DirectClass id;
  ObjectCreator creator;
};

// In the order in which they are searched.
extern const std::span<const FactoryStep> FactorySteps;
extern const std::span<const CreateObjectClass> CreateObjectClassTable;

}  // namespace oxu
