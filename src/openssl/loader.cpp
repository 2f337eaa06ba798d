/*
 * Keeps the library behind the bound OpenSSL functions open while it has users, and fills their
 * entries on demand. Acquire lets the first user find the path, open the library and check it;
 * Entry::Bind leads to Resolve, which chains each filled entry from bound_ so that the last
 * Release can empty them. One process-wide lock guards the count, the chain, the library and the
 * error text; it is recursive because SetLastErrorText takes it again under Acquire and Resolve.
 */
#include "openssl/loader.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <stdexcept>

#include <openssl/ssl.h>

#include <oxu/runtime/text/text_convert.h>

#include "oxu/runtime/file/attributes.h"
#include "oxu/runtime/file/file.h"
#include "oxu/runtime/file/path.h"
#include "platform/process/environment.h"
#include "platform/process/own_library.h"
#include "platform/process/process_wide.h"

namespace oxu {
namespace {

constexpr char kPrefix[] = "CryptoSSL-loader: ";
constexpr char16_t kLibraryName[] = u"crypto_ssl_1_1.so";
constexpr char16_t kConfigName[] = u"crypto_ssl.config";
constexpr std::uint32_t kByteOrderMarkSize = 2;
constexpr std::uint32_t kMaxConfigSize = 65536;

// One for all loaders. A forked process keeps what they have counted, but not who had it locked.
struct LoaderLock : std::recursive_mutex {};

wstring_t Joined(wstring_t folder, wstring_view_t name) {
  filesystem::AppendPath(folder, name);
  return folder;
}

std::string Narrow(wstring_view_t path) {
  const string_t text = text::ToUtf8Lossy(path);
  return {text.data(), text.size()};
}

std::string ResultText(result_t result) {
  // Room for "0x", eight digits and the final zero: 2 + 8 + 1 = 11.
  char code[11];
  std::snprintf(code, sizeof code, "0x%08x", static_cast<unsigned>(result));
  return std::string(code) + " (" + std::string(ResultCodeToText(result)) + ")";
}

// sOk for a plain file, sFalse for a folder or a link, else why it can't be told.
result_t PathFileState(wstring_view_t path) {
  std::uint32_t attributes = 0;
  if (const result_t result = filesystem::GetAttributes(path, &attributes); Failed(result)) {
    return result;
  }
  return attributes & (platform::kAttributeDirectory | platform::kAttributeReparsePoint) ? sFalse
                                                                                         : sOk;
}

// An unknown variable stays as it stands; an empty one is a failure.
result_t ExpandPercentVariables(std::u16string_view text, wstring_t* out) {
  // With A set to x and B unknown, "%A%/%B%" first gives x and leaves "/%B%", which is then copied
  // as it stands. Values aren't expanded again, and a single percent sign is plain text.
  for (;;) {
    const std::size_t open = text.find(u'%');
    const std::size_t close = open == text.npos ? open : text.find(u'%', open + 1);
    if (close == text.npos) break;
    const auto value = platform::EnvironmentVariable(text.substr(open + 1, close - open - 1));
    if (value && value->empty()) return eUnspecified;
    out->append(text.substr(0, value ? open : close + 1));
    if (value) out->append(*value);
    text.remove_prefix(close + 1);
  }
  out->append(text);
  return sOk;
}

}  // namespace

void* openssl::Entry::Bind() noexcept { return CryptoSslLoader::Instance().Resolve(*this); }

// Never destroyed: a host may release its last client in a static destructor of its own.
CryptoSslLoader& CryptoSslLoader::Instance() {
  static CryptoSslLoader* const instance = new CryptoSslLoader;
  return *instance;
}

void CryptoSslLoader::Acquire() {
  const std::lock_guard lock(platform::ProcessWide<LoaderLock>());
  // Loading comes before counting: when it throws, the count stays 0 and the next caller tries
  // again.
  if (references_ == 0) LoadModule();
  ++references_;
}

void CryptoSslLoader::Release() noexcept {
  const std::lock_guard lock(platform::ProcessWide<LoaderLock>());
  if (references_ == 0 || --references_ != 0) return;
  // The addresses lie in the library that is about to go, so the entries are emptied first; a
  // later call then binds afresh instead of jumping into unloaded code.
  while (openssl::Entry* const entry = bound_) {
    bound_ = entry->next_bound_;
    entry->address_ = nullptr;
  }
  library_.Close();
}

void* CryptoSslLoader::Resolve(openssl::Entry& entry) noexcept {
  const std::lock_guard lock(platform::ProcessWide<LoaderLock>());
  // Another thread may have filled the entry between the lock-free look in Address and the lock.
  // Chaining an entry twice could make it its own successor, and Release would never reach the
  // end.
  if (void* const bound = entry.address_) return bound;
  void* const address = library_.Symbol(entry.name_);
  if (!address) {
    SetLastErrorText({kPrefix, "Can't resolve address of '", entry.name_,
                      "': system result code: ", library_.is_open() ? "127" : "126"});
    return nullptr;
  }
  entry.next_bound_ = std::exchange(bound_, &entry);
  // Published last, because Address reads it without the lock.
  entry.address_ = address;
  return address;
}

wstring_t CryptoSslLoader::GetModulePath() {
  const wstring_t home = GetHome();
  wstring_t configured;
  return ReadConfigPath(home, &configured) ? configured : Joined(home, kLibraryName);
}

void CryptoSslLoader::LoadModule() {
  const wstring_t path = GetModulePath();
  platform::SharedLibrary library;
  platform::Error error = library.Open(path);
  if (!error) {
    const auto method = reinterpret_cast<decltype(&::TLS_method)>(library.Symbol("TLS_method"));
    if (!method) error = platform::kSymbolNotFound;
    // Each copy of OpenSSL answers the address of a static table of its own, so equal pointers
    // show that the library leads to the same copy this program is linked with.
    if (method && method() != ::TLS_method()) error = platform::kBadImageFormat;
  }
  if (error) {
    Fail("Can't load crypto_ssl module: '" + Narrow(path) +
         "'. Error: system result code: " + std::to_string(error));
  }
  // Reached only after the checks, so a failed load leaves library_ as it was.
  library_ = std::move(library);
}

wstring_t CryptoSslLoader::GetHome() {
  if (!home_.empty()) return home_;
  std::u16string folder;
  if (platform::OwnLibraryFolder(&folder)) Fail("Can't get crypto_ssl module path");
  return wstring_t(folder);
}

bool CryptoSslLoader::ReadConfigPath(const wstring_t& home, wstring_t* path) {
  const wstring_t config = Joined(home, kConfigName);
  // No plain config file means the default path; once there is one, each failure below raises
  // instead of falling back.
  if (PathFileState(config) != sOk) return false;

  filesystem::File file;
  if (Failed(file.Open(config, platform::kAccessRead | platform::kShareAll,
                       platform::kOpenExisting))) {
    Fail("Can't open config file");
  }
  std::uint64_t size = 0;
  if (Failed(file.GetSize(&size)) || size < kByteOrderMarkSize || size > kMaxConfigSize) {
    Fail("Invalid config file size");
  }
  // Half of what follows the first two bytes, rounded down: a file of 7 bytes gives (7 - 2) / 2 =
  // 2 characters, and one of 2 bytes an empty text, thus the folder ".".
  std::u16string text((size - kByteOrderMarkSize) / sizeof(char16_t), u'\0');
  std::uint64_t position = 0;
  if (Failed(file.Seek(kSeekBegin, kByteOrderMarkSize, &position))) {
    Fail("Failed to seek config file");
  }
  std::uint32_t read = 0;
  if (Failed(file.Read(text.data(), text.size() * sizeof(char16_t), &read))) {
    Fail("Failed to read config file");
  }

  wstring_t folder;
  if (Failed(ExpandPercentVariables(text, &folder))) {
    Fail("Failed to expand environment variables in config");
  }
  // Without a folder the system would search its own places for the name.
  *path = Joined(folder.empty() ? wstring_t(u".") : folder, kLibraryName);
  if (const result_t state = PathFileState(*path); state != sOk) {
    Fail("Config file contains invalid path: '" + Narrow(*path) + "'. Error: " + ResultText(state));
  }
  return true;
}

void CryptoSslLoader::Fail(std::string_view text) {
  SetLastErrorText({kPrefix, text});
  throw std::runtime_error(kPrefix + std::string(text));
}

void CryptoSslLoader::SetLastErrorText(std::initializer_list<std::string_view> pieces) noexcept {
  const std::lock_guard lock(platform::ProcessWide<LoaderLock>());
  std::size_t length = 0;
  for (const std::string_view piece : pieces) {
    // copy takes no more than the room left, so length stops at 579 and the final zero still fits
    // into the array of 580.
    length += piece.copy(last_error_ + length, kLastErrorLength - length);
  }
  last_error_[length] = 0;
}

}  // namespace oxu
