/*
 * A temporary file that comes into being with the first operation that needs it. Reads and
 * questions about size treat a missing file as empty, while writes, seeks and changes of size or
 * times go through EnsureFile. Operations on the file hold deleting_ shared and Delete holds it
 * alone, so the file can't be closed under a running call. creating_ is taken after deleting_ and
 * keeps two threads from both creating it.
 */
#include "filesystem_services/io_factories/temporary_file_io.h"

#include "oxu/runtime/trace/boundary.h"

namespace oxu {

using filesystem::FileAttributesData;

// The caller holds deleting_, so a file found here stays until the operation is over.
result_t TemporaryFileIo::EnsureFile() {
  if (exists_) return sOk;
  const std::lock_guard guard(creating_);
  // Another thread may have created the file while this one waited for the lock.
  if (exists_) return sOk;
  const result_t result = Guarded([&] { return OpenTemporaryFile(folder_, file_); });
  // Set after the open, since readers that see it go straight to file_. After a failure it stays
  // false, and the next call tries again.
  exists_ = Succeeded(result);
  return result;
}

result_t TemporaryFileIo::Read(void* buffer, std::uint32_t size, std::uint32_t* read) {
  const std::shared_lock in_use(deleting_);
  if (exists_) return file_.Read(buffer, size, read);
  *read = 0;
  return sOk;
}

result_t TemporaryFileIo::Write(const void* data, std::uint32_t size, std::uint32_t* written) {
  const std::shared_lock in_use(deleting_);
  *written = 0;
  const result_t result = EnsureFile();
  return Failed(result) ? result : file_.Write(data, size, written);
}

result_t TemporaryFileIo::Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) {
  const std::shared_lock in_use(deleting_);
  const result_t result = EnsureFile();
  return Failed(result) ? result : file_.Seek(origin, offset, position);
}

result_t TemporaryFileIo::GetPosition(std::uint64_t* position) {
  const std::shared_lock in_use(deleting_);
  // Without a file there is no position to tell, and asking doesn't create one.
  return exists_ ? file_.Seek(kSeekCurrent, 0, position) : eNotReady;
}

result_t TemporaryFileIo::GetSize(std::uint64_t* size) {
  const std::shared_lock in_use(deleting_);
  if (exists_) return file_.GetSize(size);
  *size = 0;
  return sOk;
}

result_t TemporaryFileIo::SetSize(std::uint64_t size) {
  const std::shared_lock in_use(deleting_);
  const result_t result = EnsureFile();
  return Failed(result) ? result : file_.SetSize(size);
}

// Nobody reads the file after a crash, so it need not reach the device.
result_t TemporaryFileIo::Flush() { return sOk; }

result_t TemporaryFileIo::ReadAt(std::uint64_t position, ByteRange* range) {
  const std::shared_lock in_use(deleting_);
  if (exists_) return file_.ReadAt(position, range);
  range->end = range->begin;
  return sOk;
}

result_t TemporaryFileIo::WriteAt(std::uint64_t position, ByteRange* range) {
  const std::shared_lock in_use(deleting_);
  // An empty write neither creates the file nor changes is_folder_full_.
  if (range->begin == range->end) return sOk;
  result_t result = EnsureFile();
  if (Succeeded(result)) {
    result = file_.WriteAt(position, range);
  } else {
    // Tells the caller that nothing was written; otherwise the range would still span the whole
    // request.
    range->end = range->begin;
  }
  // Describes the latest write that wasn't empty, so one that succeeds clears it.
  // CachedTemporaryIo relies on it to tell a full folder from a real lack of memory.
  is_folder_full_ = result == eOutOfSpace;
  return result;
}

// The file has lost its name by the time it is open.
result_t TemporaryFileIo::GetPath(wstring_t*) { return eNotSupported; }

template <class T>
result_t TemporaryFileIo::GetFact(T FileAttributesData::*fact, T* out) const {
  const std::shared_lock in_use(deleting_);
  if (!exists_) return eNotReady;
  platform::FileInformation information;
  const platform::Error error = file_.system().GetInformation(&information);
  if (!error) *out = FileAttributesData(information).*fact;
  return Win32ErrorToResult(error);
}

result_t TemporaryFileIo::GetAttributes(std::uint32_t* attributes) {
  return GetFact(&FileAttributesData::attributes, attributes);
}

result_t TemporaryFileIo::GetCreationTime(datetime_t* time) {
  return GetFact(&FileAttributesData::creation_time, time);
}

result_t TemporaryFileIo::GetLastWriteTime(datetime_t* time) {
  return GetFact(&FileAttributesData::last_write_time, time);
}

result_t TemporaryFileIo::GetLastAccessTime(datetime_t* time) {
  return GetFact(&FileAttributesData::last_access_time, time);
}

result_t TemporaryFileIo::SetAttributes(std::uint32_t) { return eNotSupported; }

result_t TemporaryFileIo::SetCreationTime(datetime_t) { return eNotSupported; }

// The callers name a single time each; the other fields keep their defaults.
result_t TemporaryFileIo::SetTimes(const platform::FileTimes& times) {
  const std::shared_lock in_use(deleting_);
  const result_t result = EnsureFile();
  return Failed(result) ? result : Win32ErrorToResult(file_.system().SetTimes(times));
}

result_t TemporaryFileIo::SetLastWriteTime(datetime_t time) {
  return SetTimes({.last_write_time = time.ticks});
}

result_t TemporaryFileIo::SetLastAccessTime(datetime_t time) {
  return SetTimes({.last_access_time = time.ticks});
}

result_t TemporaryFileIo::Delete() {
  // Waits for running operations to end and holds off new ones.
  const std::lock_guard unused(deleting_);
  exists_ = false;
  // With its name gone, the file disappears on closing. The object remains usable, and the next
  // write starts a new, empty file.
  file_.Close();
  return sOk;
}

result_t TemporaryFileIo::GetAccessMode(std::uint32_t* access) {
  *access = kFileRead | kFileWrite | kFileExecute;
  return sOk;
}

result_t TemporaryFileIo::SetAccessMode(std::uint32_t) { return sOk; }

result_t TemporaryFileIo::Reserved(std::uint32_t*) { return eNotImplemented; }

}  // namespace oxu
