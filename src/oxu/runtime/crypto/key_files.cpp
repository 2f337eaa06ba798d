/*
 * Keeps one random key for each scope in a file and hands it out on request. GetKey picks the
 * scope's folder and reads the key; only when the file or its folder is missing does it create the
 * folder, make a key and read again. A new key goes to a draft with a random name that is then
 * renamed, so processes that start together settle on the file that got the final name first. That
 * is why the caller gets the key read back from the file.
 */
#include "oxu/runtime/crypto/key_files.h"

#include <string>
#include <utility>

#include <oxu/runtime/text/format.h>

#include "oxu/runtime/file/directory.h"
#include "oxu/runtime/file/path.h"
#include "platform/files/file.h"
#include "platform/files/secret_file.h"
#include "platform/memory/random.h"
#include "platform/process/identity.h"

namespace oxu {
namespace {

using platform::Error;

Error ReadKey(const wstring_t& path, std::uint8_t* key) {
  platform::File file;
  if (const Error error =
          file.Open(path, platform::kAccessRead | platform::kShareAll, platform::kOpenExisting)) {
    return error;
  }
  // Asked of the open file before any byte is read, so the file that is judged is the one that is
  // read, and a refused one leaves the key buffer untouched.
  if (const Error error = platform::CheckSecrecy(file)) return error;
  std::uint64_t file_size = 0;
  if (const Error error = file.GetSize(&file_size)) return error;
  if (file_size != IKeySource::kKeySize) return platform::kInvalidParameter;
  std::size_t read = 0;
  const Error error = file.Read(key, IKeySource::kKeySize, &read);
  return !error && read != IKeySource::kKeySize ? platform::kInvalidParameter : error;
}

Error WriteRandomKey(const wstring_t& path) {
  secure_bytes_t key(IKeySource::kKeySize);
  platform::RandomBytes(key.data(), key.size());
  platform::File file;
  std::size_t written = 0;
  if (const Error error =
          file.Open(path, platform::kAccessWrite | platform::kShareAll, platform::kCreateNew)) {
    return error;
  }
  if (const Error error = file.Write(key.data(), key.size(), &written)) return error;
  // Without this, a crash after the rename could leave the final name on a file whose contents
  // were never stored.
  return file.Flush();
}

// Returns when the names in a folder have reached the device.
Error FlushFolder(const wstring_t& folder) {
  platform::File file;
  if (const Error error = file.Open(folder, platform::kAccessRead | platform::kShareAll,
                                    platform::kOpenExisting, platform::kOptionBackupSemantics)) {
    return error;
  }
  return file.Flush();
}

// The file appears whole or not at all, and never replaces one that another process has made.
Error MakeKey(const wstring_t& folder, const wstring_t& path) {
  std::uint64_t unique = 0;
  platform::RandomBytes(&unique, sizeof unique);
  wstring_t draft = path;
  draft += u'.';
  WideStringFormatter(draft).WriteUnsigned(unique, 16);

  Error error = WriteRandomKey(draft);
  if (!error) error = platform::RenameFile(draft, path, platform::Existing::kKeep);
  if (error) (void)platform::DeleteFile(draft);
  // Losing the race counts as success: the other process's key stays, the draft is already gone,
  // and GetKey reads the winner's file.
  if (error == platform::kAlreadyExists) error = platform::kNoError;
  return error ? error : FlushFolder(folder);
}

}  // namespace

KeyFiles::KeyFiles(wstring_t user_folder, wstring_t machine_folder)
    : user_folder_(std::move(user_folder)), machine_folder_(std::move(machine_folder)) {}

result_t KeyFiles::GetKey(std::uint32_t scope, std::uint8_t* key) {
  const wstring_t& folder = scope == kUser ? user_folder_ : machine_folder_;
  if (!filesystem::IsAbsolutePath(folder)) return ePathNotFound;
  wstring_t path = folder;
  filesystem::AppendPath(path, kFileName);

  const platform::ActAsProcess process_user;
  Error error = ReadKey(path, key);
  if (error == platform::kFileNotFound || error == platform::kPathNotFound) {
    const result_t result = filesystem::CreateDirectories(folder);
    if (Failed(result)) return result;
    error = MakeKey(folder, path);
    if (!error) error = ReadKey(path, key);
  }
  return Win32ErrorToResult(error);
}

}  // namespace oxu
