// The three functions that liboxu.so exports. A host finds them with dlsym; see host/module.h.
#pragma once

#include <oxu/runtime/services.h>

#define OXU_EXPORT __attribute__((visibility("default")))

extern "C" {

// Answers 0 when no object of the module is alive, else 1.
OXU_EXPORT int oxuCanUnloadModule();

// Makes one object of a class. `*out` receives its only reference. eClassNotFound, with `*out`
// untouched, for an id that is not in the creation table.
OXU_EXPORT oxu::result_t oxuCreateObject(oxu::clsid_t id, const oxu::ConstructionContext* context,
                                         oxu::IObject** out);

// Gives the factory of a class, which makes its objects with services of `locator`.
// eNotImplemented, with a null `*out`, for an id that no component knows.
OXU_EXPORT oxu::result_t oxuGetObjectFactory(oxu::IServiceLocator* locator, oxu::clsid_t id,
                                             oxu::IObjectFactory** out);
}
