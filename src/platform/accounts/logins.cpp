#include "platform/accounts/logins.h"

#include <utmp.h>

#include <cstring>

#include "platform/accounts/account_directory.h"
#include "platform/files/file.h"
#include "platform/process/clock.h"
#include "platform/process/shared_library.h"

namespace oxu::platform {
namespace {

bool AskLogind(std::uint32_t session, uid_t* user) {
  SharedLibrary library;
  if (library.Open(u"libsystemd.so.0")) return false;
  const auto get_user =
      reinterpret_cast<int (*)(const char*, uid_t*)>(library.Symbol("sd_session_get_uid"));
  return get_user && get_user(std::to_string(session).c_str(), user) >= 0;
}

// Of a file that is a table. The C library's own readers share their position with the host.
template <class Record>
bool ReadRecord(const File& file, std::uint64_t index, Record* record) {
  std::size_t read;
  return !file.ReadAt(index * sizeof *record, record, sizeof *record, &read) &&
         read == sizeof *record;
}

File OpenTable(std::u16string_view path) {
  File file;
  (void)file.Open(path, kAccessRead | kShareAll, kOpenExisting);  // or else it has no records
  return file;
}

}  // namespace

Error FindUserOfSession(std::uint32_t session, UserEntry* user) {
  if (uid_t id; AskLogind(session, &id)) return FindUser(id, user);

  const File logins = OpenTable(u"" _PATH_UTMP);
  utmp login;
  // Logins that record no session have 0.
  for (std::uint64_t index = 0; session != 0 && ReadRecord(logins, index, &login); ++index) {
    if (login.ut_type == USER_PROCESS && static_cast<std::uint32_t>(login.ut_session) == session) {
      return FindUser(std::string(login.ut_user, strnlen(login.ut_user, UT_NAMESIZE)), user);
    }
  }
  return kNoSuchSession;
}

std::optional<std::uint64_t> ReadLastLogin(uid_t user) {
  constexpr std::uint64_t kSecondsFrom1601To1970 = 11'644'473'600;
  lastlog login;
  if (!ReadRecord(OpenTable(u"" _PATH_LASTLOG), user, &login) || login.ll_time == 0) {
    return std::nullopt;
  }
  return (kSecondsFrom1601To1970 + static_cast<std::uint32_t>(login.ll_time)) * kTicksPerSecond;
}

}  // namespace oxu::platform
