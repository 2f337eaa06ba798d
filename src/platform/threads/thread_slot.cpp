/*
 * Keeps a pthread key, with `kNone` standing for none; Get and Set need a successful Create first.
 */
#include "platform/threads/thread_slot.h"

#include <pthread.h>

#include "platform/errors/native_error.h"

namespace oxu::platform {

static_assert(sizeof(pthread_key_t) == sizeof(std::uint32_t));

ThreadSlot::~ThreadSlot() {
  if (key_ != kNone) pthread_key_delete(key_);
}

Error ThreadSlot::Create() {
  // Without a destructor, a value that is left when its thread ends isn't freed.
  const int error = pthread_key_create(&key_, nullptr);
  if (error == 0) return kNoError;
  key_ = kNone;
  return error == EAGAIN ? kNoMoreItems : TranslateErrno(error);
}

void* ThreadSlot::Get() const { return pthread_getspecific(key_); }

Error ThreadSlot::Set(void* value) const {
  return TranslateErrno(pthread_setspecific(key_, value));
}

}  // namespace oxu::platform
