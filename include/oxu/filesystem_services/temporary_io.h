// Storage for data that nobody needs once it is closed.
//
// It stays in memory while the memory cache has room, and goes to a file that only this process can
// use. Every stream that is made here also has IRandomAccessIO.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/io.h>

namespace oxu {

// Needs IEnvironment, and IMemoryCacheManager for storage that is cached.
inline constexpr DirectClass CLSID_TemporaryIoFactory{0xA8B8B2F5};

// CLSID_TemporaryIoFactory.
struct ITemporaryIoFactory : Interface<0x5A039E5E> {
  virtual result_t CreateTemporaryIo(IIO** out) = 0;
};

// The same object. Data of a higher priority stays in memory longer.
struct IPriorityTemporaryIoFactory : Interface<0xADDDB4CE> {
  virtual result_t CreateTemporaryIo(std::uint8_t priority, IIO** out) = 0;
};

}  // namespace oxu
