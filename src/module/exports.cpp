#include <oxu/module.h>

#include "class_tables.h"

namespace oxu {
namespace {

result_t FindFactory(IServiceLocator* locator, clsid_t id, IObjectFactory** out) {
  for (const FactoryStep& step : FactorySteps) {
    if (step.id != FactoryStep::kEveryId && step.id != id) continue;
    *out = nullptr;
    const result_t result = step.factory(locator, id, out);
    if (result != eNotImplemented) return result;
  }
  *out = nullptr;
  return eNotImplemented;
}

result_t CreateObject(clsid_t id, const ConstructionContext& context, IObject** out) {
  for (const CreateObjectClass& entry : CreateObjectClassTable) {
    if (entry.id != id) continue;
    return Guarded(context.locator, nullptr, [&] { *out = entry.creator(context); });
  }
  return eClassNotFound;
}

}  // namespace
}  // namespace oxu

extern "C" {

int oxuCanUnloadModule() { return oxu::ModuleObjectCounter.load() == 0 ? 0 : 1; }

oxu::result_t oxuCreateObject(oxu::clsid_t id, const oxu::ConstructionContext* context,
                              oxu::IObject** out) {
  if (!context || !out) return oxu::eInvalidArgument;
  return oxu::CreateObject(id, *context, out);
}

oxu::result_t oxuGetObjectFactory(oxu::IServiceLocator* locator, oxu::clsid_t id,
                                  oxu::IObjectFactory** out) {
  if (!out) return oxu::eInvalidArgument;
  return oxu::FindFactory(locator, id, out);
}
}
