// Takes the queues' database from one installation to the next.
#pragma once

#include <oxu/runtime/services.h>

namespace persistent_queue {

oxu::IObject* CreatePersistentQueueUpgrader(const oxu::ConstructionContext& context);

}  // namespace persistent_queue
