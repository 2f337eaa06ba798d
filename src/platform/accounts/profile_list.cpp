#include "platform/accounts/profile_list.h"

#include <mutex>
#include <set>

#include "platform/files/file.h"
#include "platform/files/path.h"
#include "platform/key_tree/key_tree.h"
#include "platform/process/process_wide.h"

namespace oxu::platform {
namespace {

constexpr std::u16string_view kOwnUsers = u"S-1-22-1-";

struct RefreshLock : std::mutex {};

std::u16string Widen(std::string_view ascii) { return {ascii.begin(), ascii.end()}; }

bool IsFolder(std::u16string_view path) {
  FileInformation information;
  return !GetFileInformation(path, &information) && (information.attributes & kAttributeDirectory);
}

Error WriteProfile(const Key& list, const std::u16string& name, const Sid& sid,
                   const std::u16string& folder) {
  Key key;
  if (const Error error = list.Create(name, kKeyReadWrite, &key)) return error;
  if (const Error error = key.SetValue(u"Sid", {kValueBinary, sid.ToBytes()})) return error;
  return key.SetValue(u"ProfileImagePath", KeyValue::OfText(folder + u'\0'));
}

}  // namespace

Error RefreshProfileList(AccountDirectory& accounts, std::vector<Account>* users) {
  const std::lock_guard refreshing(ProcessWide<RefreshLock>());

  if (const Error error = accounts.ListUsers(users)) return error;
  Key list;
  if (const Error error =
          Key(KeyRoot::kLocalMachine).Create(Widen(kProfileListKey), kKeyReadWrite, &list)) {
    return error;
  }

  std::set<std::u16string> present;
  for (const Account& user : *users) {
    const std::u16string name = Widen(user.sid.ToText()), folder = WidePath(user.profile);
    if (!IsFolder(folder) || !present.insert(name).second) continue;
    if (const Error error = WriteProfile(list, name, user.sid, folder)) return error;
  }

  std::u16string name;
  for (std::size_t index = 0; !list.GetKeyName(index, &name);) {
    const bool gone = name.starts_with(kOwnUsers) && !present.contains(name);
    if (!gone || list.Delete(name)) ++index;
  }
  return kNoError;
}

}  // namespace oxu::platform
