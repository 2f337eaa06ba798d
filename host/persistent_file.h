// What the host keeps across restarts: the file persistent.xml in its data folder, and the
// schedules that are in it.
//
// Each process reads the file when it starts, and later writes all that it knows (see host.h).
//
// A start never fails for a damaged file. It is set aside as persistent.xml.bak, and what can still
// be read of it stays.
#pragma once

#include <oxu/runtime/object.h>

namespace oxu::host {

class Host;

ObjectPtr<IObject> OpenPersistentFile(const Host& host);
ObjectPtr<IObject> MakeScheduler(const Host& host);

}  // namespace oxu::host
