#include "oxu/runtime/io/file_properties.h"

#include "oxu/runtime/file/attributes.h"
#include "oxu/runtime/trace/boundary.h"

namespace oxu {
namespace {

using filesystem::FileAttributesData;

template <class T>
result_t GetFact(const wstring_t& path, T FileAttributesData::*fact, T* out) {
  FileAttributesData data;
  const result_t result = filesystem::GetAttributesData(path, &data);
  if (Succeeded(result)) *out = data.*fact;
  return result;
}

}  // namespace

result_t FileProperties::GetPath(wstring_t* path) {
  return Guarded([&] { *path = path_; });
}

result_t FileProperties::GetAttributes(std::uint32_t* attributes) {
  return filesystem::GetAttributes(path_, attributes);
}

result_t FileProperties::GetCreationTime(datetime_t* time) {
  return GetFact(path_, &FileAttributesData::creation_time, time);
}

result_t FileProperties::GetLastWriteTime(datetime_t* time) {
  return GetFact(path_, &FileAttributesData::last_write_time, time);
}

result_t FileProperties::GetLastAccessTime(datetime_t* time) {
  return GetFact(path_, &FileAttributesData::last_access_time, time);
}

result_t FileProperties::GetSize(std::uint64_t* size) {
  return GetFact(path_, &FileAttributesData::size, size);
}

result_t FileProperties::SetAttributes(std::uint32_t attributes) {
  // Callers change one attribute of those that they got, so what only describes the file is
  // allowed.
  constexpr std::uint32_t kDescribing = kFileNormal | kFileDirectory | kFileReparsePoint;
  if (attributes & ~(kFileReadOnly | kDescribing)) return eNotSupported;
  return Win32ErrorToResult(platform::SetReadOnly(path_, attributes & kFileReadOnly));
}

result_t FileProperties::SetCreationTime(datetime_t) { return eNotSupported; }

result_t FileProperties::SetLastWriteTime(datetime_t time) {
  return Win32ErrorToResult(platform::SetFileTimes(path_, {.last_write_time = time.ticks}));
}

result_t FileProperties::SetLastAccessTime(datetime_t time) {
  return Win32ErrorToResult(platform::SetFileTimes(path_, {.last_access_time = time.ticks}));
}

}  // namespace oxu
