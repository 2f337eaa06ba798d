// Files.
//
// Open files are not inherited by programs that the host starts. Share modes are advisory: they
// bind the programs that open their files here (or use flock), and others not at all. One writer
// that doesn't share writing keeps other such writers out, and readers that don't share writing; an
// open that shares all it needs refuses nobody. While a holder doesn't share writing, nobody
// opens the file to write or empty it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <utility>

#include "platform/errors/error.h"

namespace oxu::platform {

// What an open asks for, and what it lets others do meanwhile.
enum Access : std::uint32_t {
  kAccessRead = 1u << 0,
  kAccessWrite = 1u << 1,
  kAccessExecute = 1u << 2,
  kAccessDelete = 1u << 3,
  kShareRead = 1u << 16,
  kShareWrite = 1u << 17,
  kShareDelete = 1u << 18,
  kShareAll = kShareRead | kShareWrite | kShareDelete,
};

enum Disposition : std::uint32_t {
  kCreateAlways = 1,  // empties an existing file
  kCreateNew = 2,     // kAlreadyExists for an existing file
  kOpenAlways = 3,    // creates a missing file
  kOpenExisting = 4,
  kTruncateExisting = 5,
};

enum OpenOption : std::uint32_t {
  kOptionReadOnly = 1u << 0,  // a file that this call creates can't be opened for writing later
  kOptionRandomAccess = 1u << 17,
  kOptionSequentialScan = 1u << 18,
  kOptionBackupSemantics = 1u << 19,  // folders may be opened too
  // kAccessDenied for a file with several names, or when there is a link anywhere on the path: what
  // another user planted leads nowhere. Implies the next one.
  kOptionNoLinks = 1u << 24,
  // kSharingViolation when somebody has a lease on the file. The system lets others wait until he
  // gives it back, which may take 45 seconds.
  kOptionNoWaiting = 1u << 25,
};

// Bits of FileInformation::attributes.
enum FileAttribute : std::uint32_t {
  kAttributeReadOnly = 0x1,
  kAttributeDirectory = 0x10,
  kAttributeNormal = 0x80,  // none of the others
  kAttributeReparsePoint = 0x400,
};

// Times are ticks of 100 nanoseconds since 1601-01-01 UTC.
struct FileInformation {
  std::uint64_t size = 0;
  std::uint64_t creation_time = 0;  // where the file system keeps none: the last write
  std::uint64_t last_write_time = 0;
  std::uint64_t last_access_time = 0;
  std::uint32_t attributes = 0;
  bool is_own = false;  // belongs to the process's user
};

// Those that are 0 are left as they are. The creation time can't be set.
struct FileTimes {
  std::uint64_t last_write_time = 0;
  std::uint64_t last_access_time = 0;
};

// Owns one open file, or none. Positioned reads and writes may run on several threads at once;
// everything else assumes one caller at a time.
class File {
 public:
  File() = default;
  // Takes over an open descriptor.
  explicit File(int descriptor) : descriptor_(descriptor) {}
  File(File&& other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}
  File& operator=(File&& other) noexcept {
    std::swap(descriptor_, other.descriptor_);
    return *this;
  }
  ~File() { (void)Close(); }

  // The former file is closed after the call, also when it fails. A file that this call creates can
  // be read by its owner only. kSharingViolation when another open file forbids this one.
  Error Open(std::u16string_view path, std::uint32_t access, std::uint32_t disposition,
             std::uint32_t options = 0);
  Error Close();

  bool is_open() const { return descriptor_ >= 0; }
  int descriptor() const { return descriptor_; }

  // Fewer bytes than asked are read only at the end of the file; 0 bytes are its end, no error.
  Error Read(void* buffer, std::size_t size, std::size_t* read);
  Error ReadAt(std::uint64_t position, void* buffer, std::size_t size, std::size_t* read) const;

  // All bytes are written, or there is an error; `written` tells how far it came in any case.
  Error Write(const void* data, std::size_t size, std::size_t* written);
  Error WriteAt(std::uint64_t position, const void* data, std::size_t size,
                std::size_t* written) const;

  enum Origin : std::uint32_t { kBegin = 0, kCurrent = 1, kEnd = 2 };
  Error Seek(std::int64_t offset, Origin origin, std::uint64_t* position);

  Error GetSize(std::uint64_t* size) const;
  // The position stays where it is, even beyond the new end.
  Error SetSize(std::uint64_t size);
  Error GetInformation(FileInformation* information) const;
  Error SetTimes(const FileTimes& times);

  // Returns when the data and the size have reached the device.
  Error Flush();

  // Locks of parts of the file, between open files, not threads: each File is an owner of its own.
  // They bind only those who lock too. A length of 0 reaches to the end of the file, wherever that
  // moves. A shared lock needs read access, an exclusive one write access. kLockViolation when the
  // lock is held elsewhere and `wait` is false.
  enum class Lock { kShared, kExclusive };
  Error LockRange(std::uint64_t offset, std::uint64_t length, Lock kind, bool wait);
  Error UnlockRange(std::uint64_t offset, std::uint64_t length);

 private:
  int descriptor_ = -1;
};

// The facts of a link are those of what it leads to, with kAttributeReparsePoint added; those of a
// link that leads nowhere are its own.
Error GetFileInformation(std::u16string_view path, FileInformation* information);

Error SetFileTimes(std::u16string_view path, const FileTimes& times);

// A file that was read-only can be written by its owner afterwards.
Error SetReadOnly(std::u16string_view path, bool read_only);

enum class Existing { kReplace, kKeep };

// Atomic: at every moment `to` is the old file or the new one. With kKeep, kAlreadyExists when
// there is an old one. Both names have to be on one file system (kNotSameDevice).
Error RenameFile(std::u16string_view from, std::u16string_view to, Existing existing);

// Open files stay usable; only the name goes. kAccessDenied for a folder.
Error DeleteFile(std::u16string_view path);

}  // namespace oxu::platform
