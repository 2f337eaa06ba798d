/*
 * Copies a file piece by piece into a newly created one with a unique name, which stays open until
 * the object ends and is then deleted. Make opens the source, has CreateIn claim a name and lets
 * Fill move the bytes. RemoveTempDatabases finds left-over copies by their common prefix and takes
 * a successful exclusive open as proof that nobody holds them.
 */
#include "system_services/drives/database/database_copy.h"

#include <vector>

#include <oxu/runtime/text/text_convert.h>

#include "oxu/runtime/file/directory.h"
#include "oxu/runtime/file/temp_path.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/runtime/value/new_guid.h"
#include "sqlite_loader/database_files.h"
#include "system_services/drives/pages/drive_trace.h"

namespace oxu::drives {
namespace {

constexpr char16_t kCopyPrefix[] = u"qmrt_temp_drives_";

result_t MakeTempDatabaseName(wstring_t& path) {
  constexpr std::size_t kLongestPath = 260;
  path += kCopyPrefix;
  path += text::ToWide(FormatGuid(NewGuid()));
  return path.size() <= kLongestPath ? sOk : eBufferTooSmall;
}

}  // namespace

// Without an open file_ no copy was created. Otherwise file_ is closed after this body, so the
// lock outlasts the deletion of the names.
DatabaseCopy::~DatabaseCopy() {
  if (!file_.IsOpen()) return;
  Guarded([this] {
    // SQLite leaves these behind when the file asks for a write-ahead log.
    for (const char16_t* suffix : {sqlite_loader::kWalSuffix, sqlite_loader::kShmSuffix, u""}) {
      filesystem::DeleteFile(sqlite_loader::WithSuffix(path_, suffix));
    }
  });
}

result_t DatabaseCopy::Make(const wstring_t& folder, wstring_view_t name, TracerRef tracer) {
  filesystem::File source;
  result_t result = source.Open(folder + name, platform::kAccessRead | platform::kShareAll,
                                platform::kOpenExisting);
  if (Succeeded(result)) {
    result = CreateIn(folder, tracer);
    // Just these two refusals lead to the temporary folder; other failures are final.
    const bool may_not_write =
        result == eAccessDenied || result == Win32ErrorToResult(platform::kWriteProtected);
    if (wstring_t temporary; may_not_write && Succeeded(filesystem::GetTempPath(temporary))) {
      result = CreateIn(temporary, tracer);
    }
  }
  // If this fails, file_ stays open, so the destructor removes the partial copy.
  if (Succeeded(result)) result = Fill(source);
  if (Failed(result)) {
    DriveTrace(tracer, kTraceError) << "Copy database failed: " << ResultCodeWithText{result};
  }
  return result;
}

result_t DatabaseCopy::CreateIn(const wstring_t& folder, TracerRef tracer) {
  // Somebody's sweep may take the file in the moment before it is locked.
  for (int attempt = 0; attempt < 8; ++attempt) {
    path_ = folder;
    if (const result_t result = MakeTempDatabaseName(path_); Failed(result)) {
      DriveTrace(tracer, kTraceError)
          << "GetTempFileName for database copy failed: " << ResultCodeWithText{result};
      return result;
    }
    const result_t result = file_.Open(path_, platform::kAccessWrite, platform::kCreateNew);
    // A sweep shows in two ways: its open handle makes the creation fail, or the creation succeeds
    // but the name is already gone. Either way the next attempt uses a fresh name.
    const bool swept =
        Failed(result) ? result == eSharingViolation : filesystem::IsExists(path_) == sFalse;
    if (!swept) return result;
  }
  return eSharingViolation;
}

result_t DatabaseCopy::Fill(filesystem::File& source) {
  constexpr std::uint32_t kPieceSize = 64 * 1024;
  std::vector<char> piece(kPieceSize);
  for (;;) {
    std::uint32_t read = 0, written = 0;
    result_t result = source.Read(piece.data(), kPieceSize, &read);
    if (Succeeded(result)) result = file_.Write(piece.data(), read, &written);
    // A read of 0 bytes is the end. With full reads, 150,000 bytes go as 65,536, 65,536 and
    // 18,928, then 0.
    if (Failed(result) || read == 0) return result;
  }
}

void RemoveTempDatabases(const wstring_t& folder) {
  // Names are gathered first, so that no deletion disturbs the running iteration.
  std::vector<wstring_t> copies;
  filesystem::DirectoryIterator entry;
  for (result_t result = entry.Open(folder); result == sOk; result = entry.Next()) {
    if (entry.name().starts_with(kCopyPrefix)) copies.push_back(folder + entry.name());
  }
  for (const wstring_t& path : copies) {
    filesystem::File unheld;
    if (Succeeded(unheld.Open(path, platform::kAccessRead, platform::kOpenExisting))) {
      filesystem::DeleteFile(path);
    }
  }
}

}  // namespace oxu::drives
