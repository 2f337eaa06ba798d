// Caches of small values under binary keys, each with a time to live.
//
// A cache keeps itself within its limits by dropping its oldest records, and starts anew when its
// database is damaged. It opens the database at its first use, acting for the process's own user.
// All operations may be called from any thread.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/vector.h>

namespace oxu::object_cache {

// In "%DataFolder%/antimalware_rollback_info_cache.db": 30 MiB, 1095 days and a million records at
// most. Needs IEnvironment and ITimer. Less than a second of life counts as none.
inline constexpr DirectClass CLSID_RollbackInfoObjectsCache{0xCA01541F};
// In the older framework's report: 30 MiB, 30 days and a million records at most. Needs
// IEnvironment and IGRootProvider, and answers eNotReady while the report can't be opened.
inline constexpr DirectClass CLSID_OrixObjectsCache{0xF40BE3DE};

using Bytes = byte_range_t;  // which hosts use
using Buffer = vector_t<std::uint8_t>;

inline constexpr result_t sExpired = 73;

struct IExpiringObjectsCache : Interface<0xFD330CCE> {
  virtual result_t Set(byte_range_t key, byte_range_t value,
                       const std::uint32_t* seconds_to_live) = 0;
  // sExpired, with the value, when its time is up; eNotFound when there is none.
  virtual result_t Get(byte_range_t key, Buffer* value) = 0;
  virtual result_t Delete(byte_range_t key) = 0;
};

}  // namespace oxu::object_cache
