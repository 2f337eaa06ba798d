// What the host keeps across restarts: the file persistent.xml in its data folder, and the
// schedules that are in it.
//
// Processes with one data folder keep each other's schedules: each brings to the file only what it
// has changed. Of what several have changed, and of all else, the file has what was written last.
// But what one removes, or delivers for the last time, stays when another has set it anew.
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
