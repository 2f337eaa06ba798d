// Files as streams, and what streams over files can do beyond reading and writing.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/io.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/datetime.h>
#include <oxu/runtime/value/variant.h>

namespace oxu {

inline constexpr DirectClass CLSID_FileIoFactory{0x313422C8};

enum FileAccess : std::uint32_t {
  kFileRead = 0x1,
  kFileWrite = 0x2,
  kFileExecute = 0x4,
  kFileDelete = 0x8,
};

// What others may do while the file is open. It binds only those who open files here, and doesn't
// keep out one who reads and shares everything: his reading depends on nobody's lock.
enum FileShare : std::uint32_t {
  kFileShareRead = 0x1,
  kFileShareWrite = 0x2,
  kFileShareDelete = 0x4,
};

enum FileDisposition : std::uint32_t {
  kFileCreateAlways = 1,  // empties an existing file
  kFileCreateNew = 2,     // eAlreadyExists for an existing file
  kFileOpenAlways = 3,    // creates a missing file
  kFileOpenExisting = 4,
  kFileTruncateExisting = 5,
};

enum FileAttribute : std::uint32_t {
  kFileReadOnly = 0x1,
  kFileHidden = 0x2,
  kFileSystem = 0x4,
  kFileDirectory = 0x10,
  kFileArchive = 0x20,
  kFileNormal = 0x80,  // none of the others
  kFileReparsePoint = 0x400,
};

// CLSID_FileIoFactory.
struct IFileIoFactory : Interface<0x5E5D84C0> {
  // `attributes` are those of a file that is created by this call; only its owner can read it.
  // Files may be read and written from several threads at once, through IRandomAccessIO.
  virtual result_t CreateFileA(const char16_t* path, std::uint32_t access, std::uint32_t share,
                               std::uint32_t disposition, std::uint32_t attributes, IIO** out) = 0;
};

struct IFileProperties : Interface<0x79E672F8> {
  virtual result_t GetPath(wstring_t* path) = 0;
  virtual result_t GetAttributes(std::uint32_t* attributes) = 0;
  virtual result_t GetCreationTime(datetime_t* time) = 0;
  virtual result_t GetLastWriteTime(datetime_t* time) = 0;
  virtual result_t GetLastAccessTime(datetime_t* time) = 0;
  virtual result_t GetSize(std::uint64_t* size) = 0;
  virtual result_t SetAttributes(std::uint32_t attributes) = 0;
  virtual result_t SetCreationTime(datetime_t time) = 0;
  virtual result_t SetLastWriteTime(datetime_t time) = 0;
  virtual result_t SetLastAccessTime(datetime_t time) = 0;
};

struct IDeletableIO : Interface<0xBBDF74F6> {
  // Deletes what has the path by now. Who reads and deletes what others replace renames it first.
  virtual result_t Delete() = 0;
};

struct IAccessModeIO : Interface<0xB9A5309B> {
  virtual result_t GetAccessMode(std::uint32_t* access) = 0;  // FileAccess
  virtual result_t SetAccessMode(std::uint32_t access) = 0;
  virtual result_t Reserved(std::uint32_t* out) = 0;
};

// It has no id of its own.
struct DeletionListener : Interface<IObject::Id> {
  virtual void OnDeleted(result_t result) = 0;
};

struct IDeleteOnRelease : Interface<0xBEEB322D> {
  // The file is deleted with the last reference to the stream, or before by IDeletableIO. The
  // listener, which may be null, hears of it either way, at once when it has already happened.
  virtual result_t DeleteOnRelease(DeletionListener* listener) = 0;
};

struct IPropertyEnumerator : Interface<0xD7D72096> {
  virtual result_t Reset() = 0;
  // Both may be null.
  virtual result_t Next(std::uint32_t* id, variant_t* value) = 0;
  virtual result_t Skip(std::uint32_t count) = 0;
};

// The file's descriptor as a signed 64-bit number; -1 when it is closed.
inline constexpr std::uint32_t kIoPropertyOsHandle = 0x30C02001;

struct IIOProperties : Interface<0x3A4E9AE4> {
  virtual result_t GetProperty(std::uint32_t id, variant_t* value) = 0;
  virtual result_t SetProperty(std::uint32_t id, const variant_t* value) = 0;
  virtual result_t EnumProperties(IPropertyEnumerator** out) = 0;
  virtual result_t GetPropertyCount(std::uint32_t* count) = 0;
};

}  // namespace oxu
