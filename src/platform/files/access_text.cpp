/*
 * Turns a security descriptor into a POSIX access list, or refuses it. ReadAccessText cuts the
 * text into its parts and collects the entries of the D part in their order. Convert weighs them
 * only when it has them all, because the rights of one account also depend on the entries for
 * everyone and for users. The parts for owner, group and labels are checked but add nothing to the
 * list. After an error the list may be half filled, so callers must not use it.
 */
#include "platform/files/access_text.h"

#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <initializer_list>
#include <iterator>
#include <vector>

#include <oxu/runtime/text/ascii.h>

namespace oxu::platform {
namespace {

using Rights = std::uint16_t;  // as in an AccessList
constexpr Rights kRead = ACL_READ;
constexpr Rights kWrite = ACL_WRITE;

struct Right {
  std::string_view name;
  std::uint32_t bits;
};

constexpr std::uint32_t kReadBits = 0x90000001;   // all, read, read the data
constexpr std::uint32_t kWriteBits = 0x50000002;  // all, write, write the data
constexpr Right kRights[] = {
    {"GA", 0x10000000}, {"GR", 0x80000000}, {"GW", 0x40000000}, {"GX", 0x20000000},
    {"FA", 0x001F01FF}, {"FR", 0x00120089}, {"FW", 0x00120116}, {"FX", 0x001200A0},
    {"RC", 0x00020000}, {"SD", 0x00010000}, {"WD", 0x00040000}, {"WO", 0x00080000},
    {"CC", 0x00000001}, {"DC", 0x00000002}, {"LC", 0x00000004}, {"SW", 0x00000008},
    {"RP", 0x00000010}, {"WP", 0x00000020}, {"DT", 0x00000040}, {"LO", 0x00000080},
    {"CR", 0x00000100}, {"NW", 0x00000001}, {"NR", 0x00000002}, {"NX", 0x00000004},
};

enum class Who {
  kEveryone,
  kUsers,
  kUser,      // of this system, by his id
  kGroup,     // the same
  kMayAll,    // root, or the file's owner
  kNobody,    // accounts that nobody has here
  kStranger,  // accounts of other computers
};

struct Account {
  Who who;
  // Stays 0 except for kUser and kGroup, so that all accounts of any other kind compare equal.
  std::uint32_t id = 0;

  bool operator==(const Account&) const = default;
};

struct KnownAccount {
  std::string_view name;
  Who who;
};
constexpr KnownAccount kAccounts[] = {
    {"WD", Who::kEveryone},                                // everyone
    {"S-1-1-0", Who::kEveryone},    {"AU", Who::kUsers},   // who has logged in
    {"S-1-5-11", Who::kUsers},      {"BU", Who::kUsers},   // users of this computer
    {"S-1-5-32-545", Who::kUsers},  {"SY", Who::kMayAll},  // the system
    {"S-1-5-18", Who::kMayAll},     {"BA", Who::kMayAll},  // administrators
    {"S-1-5-32-544", Who::kMayAll}, {"CO", Who::kMayAll},  // the owner
    {"S-1-3-0", Who::kMayAll},      {"OW", Who::kMayAll}, {"S-1-3-4", Who::kMayAll},
    {"AN", Who::kNobody},                                  // who has not logged in
    {"S-1-5-7", Who::kNobody},      {"BG", Who::kNobody},  // guests
    {"S-1-5-32-546", Who::kNobody}, {"LS", Who::kNobody},  // accounts of services
    {"S-1-5-19", Who::kNobody},     {"NS", Who::kNobody}, {"S-1-5-20", Who::kNobody},
};

bool IsAccount(std::string_view text) {
  if (text.size() == 2) return text::IsUpper(text[0]) && text::IsUpper(text[1]);
  return text.starts_with("S-1-") && text.size() > 4 &&
         text.find_first_not_of("0123456789-", 4) == text.npos;
}

Account FindAccount(std::string_view name) {
  for (const KnownAccount& known : kAccounts) {
    if (known.name == name) return {known.who};
  }
  constexpr std::string_view kUnixUser = "S-1-22-1-";
  constexpr std::string_view kUnixGroup = "S-1-22-2-";
  const bool is_user = name.starts_with(kUnixUser);
  if (!is_user && !name.starts_with(kUnixGroup)) return {Who::kStranger};
  // Both prefixes are equally long, so this fits the group's too.
  name.remove_prefix(kUnixUser.size());
  constexpr std::uint32_t kNoId = 0xFFFFFFFF;
  std::uint32_t id = kNoId;
  const auto read = std::from_chars(name.data(), name.data() + name.size(), id);
  // Refuses an empty number, one too large for 32 bits and one with more text behind it. kNoId is
  // refused because entries that name nobody carry that value (acl::kNobodyNamed).
  if (read.ec != std::errc() || read.ptr != name.data() + name.size() || id == kNoId) {
    return {Who::kStranger};
  }
  // The caller will own the new file and root isn't bound by its list, so neither needs an entry
  // by id.
  if (is_user && (id == 0 || id == geteuid())) return {Who::kMayAll};
  return {is_user ? Who::kUser : Who::kGroup, id};
}

std::string_view Cut(std::string_view* text, char separator) {
  const std::size_t length = std::min(text->find(separator), text->size());
  const std::string_view part = text->substr(0, length);
  text->remove_prefix(std::min(length + 1, text->size()));
  return part;
}

bool ReadRights(std::string_view text, std::uint32_t* bits) {
  if (text.starts_with("0x")) {
    const char* const end = text.data() + text.size();
    const auto read = std::from_chars(text.data() + 2, end, *bits, 16);
    return read.ec == std::errc() && read.ptr == end;
  }
  *bits = 0;
  // A match proves that two characters are there to remove; a single letter left at the end
  // matches nothing. "FRFW" gives 0x0012019F.
  for (; !text.empty(); text.remove_prefix(2)) {
    const auto right = std::find_if(std::begin(kRights), std::end(kRights),
                                    [&](const Right& r) { return text.starts_with(r.name); });
    if (right == std::end(kRights)) return false;
    *bits |= right->bits;
  }
  return true;
}

using Types = std::initializer_list<std::string_view>;  // of entries that can be kept

struct Entry {
  bool allows;
  Rights may;
  Account account;
};

// One entry: type;flags;rights;object;inherited object;account.
Error ReadEntry(std::string_view text, Types types, std::vector<Entry>* entries) {
  if (std::count(text.begin(), text.end(), ';') < 5) return kInvalidParameter;
  const std::string_view type = Cut(&text, ';');
  const std::string_view flags = Cut(&text, ';');
  std::uint32_t bits = 0;
  if (!ReadRights(Cut(&text, ';'), &bits)) return kInvalidParameter;
  Cut(&text, ';');
  Cut(&text, ';');
  const std::string_view name = Cut(&text, ';');
  if (!IsAccount(name) || type.empty()) return kInvalidParameter;

  // Comes after the checks of form, so that a malformed entry is kInvalidParameter whatever its
  // type.
  if (std::ranges::count(types, type) == 0) return kNotSupported;
  // Flags go in pairs: "OICIIO" is read as OI, CI, IO. Written as i + 1, the condition also holds
  // for empty flags, where size() - 1 would wrap.
  for (std::size_t i = 0; i + 1 < flags.size(); i += 2) {
    if (flags.substr(i, 2) == "IO") return kNoError;  // only for files below a folder
  }
  Rights may = 0;
  // FA (0x001F01FF) has both low bits and gives read and write; FX (0x001200A0) has neither and
  // leaves 0.
  if (bits & kReadBits) may |= kRead;
  if (bits & kWriteBits) may |= kWrite;
  entries->push_back({type == "A", may, FindAccount(name)});
  return kNoError;
}

Error ReadEntries(std::string_view text, Types types, std::vector<Entry>* entries) {
  constexpr std::string_view kNoList = "NO_ACCESS_CONTROL";
  // Compared first, since its underscores would fail the check for capital letters below.
  if (text == kNoList) {
    entries->push_back({true, kRead | kWrite, {Who::kEveryone}});
    return kNoError;
  }
  const std::string_view flags = text.substr(0, text.find('('));
  if (!std::all_of(flags.begin(), flags.end(), text::IsUpper)) return kInvalidParameter;
  text.remove_prefix(flags.size());
  while (!text.empty()) {
    const std::size_t end = text.find(')');
    if (text[0] != '(' || end == text.npos) return kInvalidParameter;
    if (const Error error = ReadEntry(text.substr(1, end - 1), types, entries)) return error;
    text.remove_prefix(end + 1);
  }
  return kNoError;
}

// What those may do whom the entries for all `accounts` mean. What an earlier entry said holds over
// the later ones.
Rights Judge(const std::vector<Entry>& entries, std::initializer_list<Account> accounts) {
  // For everyone and users together, "(D;;FW;;;BU)(A;;FA;;;WD)" first decides write, so the second
  // entry grants only read: 6 & ~2 is 4. In the other order both rights are granted before the
  // denial comes.
  Rights granted = 0;
  Rights decided = 0;
  for (const Entry& entry : entries) {
    if (std::ranges::count(accounts, entry.account) == 0) continue;
    if (entry.allows) granted |= entry.may & ~decided;
    decided |= entry.may;
  }
  return granted;
}

// Unlike Judge, this counts a denial even when an earlier entry has granted the same right.
Rights DeniedTo(const std::vector<Entry>& entries, Account account) {
  Rights denied = 0;
  for (const Entry& entry : entries) {
    if (!entry.allows && entry.account == account) denied |= entry.may;
  }
  return denied;
}

// The system looks at one entry for a user, else at those of all his groups, else at what others
// may. Nobody may get more by that than the text grants him, nor less.
Error Convert(const std::vector<Entry>& entries, AccessList* list) {
  constexpr Account kEveryone{Who::kEveryone};
  constexpr Account kUsers{Who::kUsers};
  const Rights others = Judge(entries, {kEveryone});
  const Rights own_group = Judge(entries, {kEveryone, kUsers});
  // Refuses, for example, a denial of write to users ahead of full access for everyone: others
  // would have 6, the group 4.
  if (others & ~own_group) return kNotSupported;  // most users are others
  *list = {{acl::kOwner, kRead | kWrite}, {acl::kOwningGroup, own_group}, {acl::kOthers, others}};

  Rights of_anyone = own_group;
  for (const Entry& entry : entries) {
    const auto [who, id] = entry.account;
    if (entry.may != 0 && (who == Who::kStranger || (who == Who::kMayAll && !entry.allows))) {
      return kNotSupported;
    }
    if (who != Who::kUser && who != Who::kGroup) continue;
    // The system stops at a user's own entry, so it must hold what he gets as one of everyone,
    // too. With "(A;;FR;;;WD)(A;;FW;;;S-1-22-1-1000)", user 1000 needs 6 and not 2, unless he is
    // the caller.
    const Rights may = Judge(entries, {kEveryone, kUsers, entry.account});
    (*list)[{who == Who::kUser ? ACL_USER : ACL_GROUP, id}] = may;
    of_anyone |= may;
  }
  for (const Entry& group : entries) {
    if (group.account.who != Who::kGroup) continue;
    // Any group entry that fits a user may grant him access, so a right denied to this group could
    // reach its members through another. If the group has 4, somebody else has 6 and the text
    // denies the group write, the lacking 2 is denied and the text is refused.
    const Rights lacking = of_anyone & ~(*list)[{ACL_GROUP, group.account.id}];
    if (lacking & DeniedTo(entries, group.account)) return kNotSupported;
    for (const Entry& user : entries) {
      if (user.account.who != Who::kUser) continue;
      // Who belongs to which group isn't looked up; each named user is taken for a member of each
      // named group. If that would give him 6 where his own entry says 4, the group's right would
      // never reach him.
      const Rights as_member = Judge(entries, {kEveryone, kUsers, user.account, group.account});
      if (as_member & ~(*list)[{ACL_USER, user.account.id}]) return kNotSupported;
    }
  }
  // More than the three basic entries means that somebody is named. The mask covers all their
  // rights, so it takes nothing away.
  if (list->size() > 3) (*list)[acl::kMask] = of_anyone;
  return kNoError;
}

// A new file belongs to who makes it.
Error CheckOwner(std::string_view name) {
  // FindAccount answers kMayAll for the caller's own id, so a kUser here is somebody else.
  const Account account = FindAccount(name);
  const bool is_another =
      account.who == Who::kUser || (account.who == Who::kGroup && account.id != getegid());
  return is_another ? kNotSupported : kNoError;
}

}  // namespace

Error ReadAccessText(std::string_view text, AccessList* list) {
  std::vector<Entry> entries;
  std::vector<Entry> labels;  // no process here has one
  if (text.empty()) return kInvalidParameter;
  while (!text.empty()) {
    if (text.size() < 2 || text[1] != ':') return kInvalidParameter;
    const char part = text[0];
    text.remove_prefix(2);
    // The next part begins with the letter before the next colon.
    const std::size_t colon = text.find(':');
    // In "O:BAD:(A;;FR;;;WD)" the text after "O:" has its colon at 3, so the content is "BA" and
    // "D:" begins the next part. A colon at 0 is kept apart because colon - 1 would wrap.
    const std::size_t length = colon == text.npos ? text.size() : colon == 0 ? 0 : colon - 1;
    const std::string_view content = text.substr(0, length);
    text.remove_prefix(length);

    Error error = kInvalidParameter;
    if (part == 'D') error = ReadEntries(content, {"A", "D"}, &entries);
    if (part == 'S') error = ReadEntries(content, {"ML"}, &labels);
    if ((part == 'O' || part == 'G') && IsAccount(content)) error = CheckOwner(content);
    if (error) return error;
  }
  return Convert(entries, list);
}

}  // namespace oxu::platform
