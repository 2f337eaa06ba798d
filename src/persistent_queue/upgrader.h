// Takes the queues' database from one installation to the next.
#pragma once

#include <oxu/runtime/services.h>

namespace oxu::persistent_queue {

IObject* CreatePersistentQueueUpgrader(const ConstructionContext& context);

}  // namespace oxu::persistent_queue
