#include "sqlite_loader/database_files.h"

#include <vector>

#include "oxu/runtime/file/attributes.h"
#include "oxu/runtime/file/file.h"

namespace oxu::sqlite_loader {
namespace {

using safe_sqlite3::Connection;

constexpr const char16_t* kCompanionSuffixes[] = {kWalSuffix, kShmSuffix};

result_t UnlessMissing(result_t result) {
  return result == eFileNotFound || result == ePathNotFound ? sOk : result;
}

result_t DeleteCompanions(wstring_view_t path) {
  for (const char16_t* suffix : kCompanionSuffixes) {
    const result_t result = UnlessMissing(filesystem::DeleteFile(WithSuffix(path, suffix)));
    if (Failed(result)) return result;
  }
  return sOk;
}

void Discard(wstring_view_t path) {
  filesystem::DeleteFile(path);
  DeleteCompanions(path);
}

result_t Rename(wstring_view_t from, wstring_view_t to) {
  return Win32ErrorToResult(platform::RenameFile(from, to, platform::Existing::kReplace));
}

// At no moment does a log lie beside a database that it doesn't belong to.
result_t Move(wstring_view_t from, wstring_view_t to) {
  result_t result = DeleteCompanions(to);
  if (Succeeded(result)) result = Rename(from, to);
  for (const char16_t* suffix : kCompanionSuffixes) {
    if (Failed(result)) break;
    result = UnlessMissing(Rename(WithSuffix(from, suffix), WithSuffix(to, suffix)));
  }
  return result;
}

result_t CopyFile(wstring_view_t from, wstring_view_t to) {
  filesystem::File source, target;
  result_t result =
      source.Open(from, platform::kAccessRead | platform::kShareAll, platform::kOpenExisting);
  if (Succeeded(result)) result = target.Open(to, platform::kAccessWrite, platform::kCreateNew);
  std::vector<std::uint8_t> block(0x40000);
  while (Succeeded(result)) {
    std::uint32_t count = 0;
    result = source.Read(block.data(), static_cast<std::uint32_t>(block.size()), &count);
    if (Failed(result)) break;
    if (count == 0) return target.Flush();
    result = target.Write(block.data(), count, &count);
  }
  return result;
}

// The database comes last: closing it ends the lock that the claim holds.
result_t CopyFiles(wstring_view_t from, wstring_view_t to) {
  for (const char16_t* suffix : kCompanionSuffixes) {
    const result_t result = CopyFile(WithSuffix(from, suffix), WithSuffix(to, suffix));
    if (Failed(UnlessMissing(result))) return result;
  }
  return CopyFile(from, to);
}

result_t CopySnapshot(wstring_view_t from, wstring_view_t to) {
  const auto source = Connection::Open(from, SQLITE_OPEN_READONLY);
  if (source->opened() != SQLITE_OK) return MapSqliteResult(source->opened());
  const auto target = Connection::Open(to, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE);
  if (target->opened() != SQLITE_OK) return MapSqliteResult(target->opened());
  return MapSqliteResult(target->CopyFrom(*source));
}

result_t Copy(wstring_view_t from, wstring_view_t to) {
  if (const DatabaseClaim claim(from); claim.granted()) return CopyFiles(from, to);
  return CopySnapshot(from, to);
}

}  // namespace

wstring_t WithSuffix(wstring_view_t path, wstring_view_t suffix) {
  wstring_t whole(path);
  whole.append(suffix);
  return whole;
}

std::uint64_t FileSizeOrZero(wstring_view_t path) {
  filesystem::FileAttributesData data;
  return Succeeded(filesystem::GetAttributesData(path, &data)) ? data.size : 0;
}

DatabaseClaim::DatabaseClaim(wstring_view_t path)
    : no_opening_(OpenFiles::Instance()), path_(path) {
  granted_ =
      filesystem::IsExists(path_) != sOk || (!OpenFiles::Instance().Find(path_) && LockOutOthers());
}

DatabaseClaim::~DatabaseClaim() {
  if (locked_) locked_->pMethods->xUnlock(locked_, SQLITE_LOCK_NONE);
}

// Through SQLite's own file object, which knows the host's connections too, locks a damaged file
// like any other, and can be closed without harm to anybody's locks.
bool DatabaseClaim::LockOutOthers() {
  connection_ = Connection::Open(path_, SQLITE_OPEN_READWRITE);
  if (connection_->opened() != SQLITE_OK ||
      connection_->FileControl(SQLITE_FCNTL_FILE_POINTER, &locked_) != SQLITE_OK) {
    return true;
  }
  for (const int level : {SQLITE_LOCK_SHARED, SQLITE_LOCK_RESERVED, SQLITE_LOCK_EXCLUSIVE}) {
    const int result = locked_->pMethods->xLock(locked_, level);
    if (result != SQLITE_OK) return result != SQLITE_BUSY;  // a read-only file takes no write lock
  }
  return true;
}

result_t DatabaseClaim::Delete() const {
  if (!granted_) return eSharingViolation;
  const result_t result = filesystem::DeleteFile(path_);
  return Failed(result) ? result : DeleteCompanions(path_);
}

result_t DatabaseClaim::MoveTo(wstring_view_t target) const {
  return granted_ ? Move(path_, target) : eSharingViolation;
}

result_t DatabaseClaim::ReplaceWithCopyOf(wstring_view_t source) const {
  if (!granted_) return eSharingViolation;
  const wstring_t copy = WithSuffix(path_, u".new");
  Discard(copy);
  result_t result = Copy(source, copy);
  if (Succeeded(result)) result = Move(copy, path_);
  if (Failed(result)) Discard(copy);
  return result;
}

}  // namespace oxu::sqlite_loader
