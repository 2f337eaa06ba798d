// The named lock is a byte of a file in the host's data folder, which the system locks.
#pragma once

#include <atomic>
#include <cstdint>

#include <oxu/runtime/text/string_view.h>
#include <oxu/threading/named_lock.h>

#include "oxu/runtime/file/file.h"
#include "oxu/runtime/object/object.h"
#include "platform/threads/critical_section.h"
#include "platform/threads/semaphore.h"

namespace oxu {

class NamedReadWriteLock : public ObjectBase, public Implements<INamedReadWriteLock> {
 public:
  explicit NamedReadWriteLock(IServiceLocator* locator);

  // Once, before anything else. eInvalidArgument for a name that could lead to another folder.
  result_t Init(wstring_view_t name);

  result_t Reserved1() override { return eNotImplemented; }
  result_t LockShared() override;
  result_t Reserved2() override { return eNotImplemented; }
  result_t Lock() override;
  result_t Unlock() override;

 private:
  result_t UnlockWriter();
  result_t UnlockReader();

  const ObjectPtr<ITracer> trace_;
  wstring_t name_;

  // The two files are one, opened twice: the system keeps readers and writers of one process apart
  // by that.
  platform::CriticalSection readers_section_;
  filesystem::File readers_file_;
  std::int32_t readers_ = 0;

  // Taken from Lock to Unlock. Not a mutex, for a thread that asks twice must wait here too.
  platform::Semaphore writer_section_{1};
  filesystem::File writer_file_;
  // Read by each lock and written by each unlock, which orders the memory accesses of this
  // process's threads: the language doesn't know that the file lock does.
  std::atomic<bool> is_writer_{false};
};

}  // namespace oxu
