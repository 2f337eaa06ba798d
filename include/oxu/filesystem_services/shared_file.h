// One small file that several processes read and change, without a server between them.
//
//   vector_t<std::uint8_t> state;
//   std::uint32_t version = 0;
//   file->Read(&state, &version);  // ePathNotFound: there is no data yet
//   Change(state);
//   file->Write(state, version);   // eInvalidVersion or eLocked: read again and retry
//
// Whenever a writer dies or the disk fills up, the file holds the old contents or the new ones.
// Beside the file P lie the backup "P.bak" and, during a write, the lock "P.new". A link anywhere
// on the path and a second name of the file are refused with eAccessDenied.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

// Subscriptions need IThreadManager.
inline constexpr FactoryClass CLSID_SharedFileAccessorFactory{0xCFE29D72};

struct ISharedFileAccessor;

struct ISharedFileSubscriber : Interface<IObject::Id> {
  // On the monitor's thread, when writes of any process have ended, also refused ones; several may
  // be told as one. May subscribe and unsubscribe. A call that is on its way may still come after
  // Unsubscribe.
  virtual result_t OnSharedFileChanged(ISharedFileAccessor* accessor) = 0;
};

// Any thread may call it, and no operation waits for another writer.
struct ISharedFileAccessor : Interface<0x8E0C3B95> {
  // Without empty components, "." and "..".
  virtual result_t GetPath(wstring_t* path) = 0;

  // A damaged file is restored from its backup. ePathNotFound when there is no file, or nothing to
  // restore it from.
  virtual result_t Read(vector_t<std::uint8_t>* payload, std::uint32_t* version) = 0;

  // The file gets the next version; a new one gets 1, and only its owner may read it. The access
  // rights of an existing file stay. eInvalidVersion when the file has another version than
  // `expected_version`, eLocked while another write runs.
  virtual result_t Write(byte_range_t payload, std::uint32_t expected_version) = 0;

  // A subscription keeps the accessor and the subscriber alive, and ends with the accessor's
  // factory; after that both operations answer eUnspecified.
  virtual result_t Subscribe(ISharedFileSubscriber* subscriber) = 0;
  virtual result_t Unsubscribe(ISharedFileSubscriber* subscriber) = 0;  // or eNotFound
};

struct ISharedFileAccessorFactory : Interface<0x2FB0A599> {
  // The lock of a writer that died is respected until it is `*broken_lock_threshold` milliseconds
  // old. The clocks of machines that share the folder must agree within that time. ePathNotFound
  // unless the path names a folder that exists and is no link.
  virtual result_t CreateAccessor(const wstring_t& path, const std::uint32_t* broken_lock_threshold,
                                  ISharedFileAccessor** out) = 0;
};

}  // namespace oxu
