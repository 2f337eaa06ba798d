/*
 * Gives the version string fixed when the module was built.
 */
#include "oxu/runtime/process/product_version.h"

namespace oxu {

string_t GetThisModuleProductVersion() { return OXU_PRODUCT_VERSION; }

}  // namespace oxu
