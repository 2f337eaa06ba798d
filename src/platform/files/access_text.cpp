#include "platform/files/access_text.h"

#include <sys/stat.h>

#include <algorithm>
#include <charconv>
#include <iterator>

#include <oxu/runtime/text/ascii.h>

#include "platform/errors/native_error.h"

namespace oxu::platform {
namespace {

constexpr Permissions kOwnerReadsAndWrites = 0600;
constexpr Permissions kRead = 4;
constexpr Permissions kWrite = 2;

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

struct Account {
  std::string_view name;
  Permissions classes;  // the bits that stand for "may execute" of those whom it means
};
constexpr Account kAccounts[] = {
    {"WD", 0011}, {"S-1-1-0", 0011},       // everyone
    {"AU", 0010}, {"S-1-5-11", 0010},      // who has logged in
    {"BU", 0010}, {"S-1-5-32-545", 0010},  // users of this computer
};

bool IsAccount(std::string_view text) {
  if (text.size() == 2) return text::IsUpper(text[0]) && text::IsUpper(text[1]);
  return text.starts_with("S-1-") && text.size() > 4 &&
         text.find_first_not_of("0123456789-", 4) == text.npos;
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
  for (; !text.empty(); text.remove_prefix(2)) {
    const auto right = std::find_if(std::begin(kRights), std::end(kRights),
                                    [&](const Right& r) { return text.starts_with(r.name); });
    if (right == std::end(kRights)) return false;
    *bits |= right->bits;
  }
  return true;
}

// One entry: type;flags;rights;object;inherited object;account. What an earlier one said of someone
// holds over the later ones.
bool ReadEntry(std::string_view text, Permissions* granted, Permissions* decided) {
  if (std::count(text.begin(), text.end(), ';') < 5) return false;
  const std::string_view type = Cut(&text, ';');
  Cut(&text, ';');
  std::uint32_t bits = 0;
  if (!ReadRights(Cut(&text, ';'), &bits)) return false;
  Cut(&text, ';');
  Cut(&text, ';');
  const std::string_view name = Cut(&text, ';');
  if (!IsAccount(name) || type.empty()) return false;

  for (const Account& account : kAccounts) {
    if (account.name != name || (type != "A" && type != "D")) continue;
    const Permissions may = (bits & kReadBits ? kRead : 0) | (bits & kWriteBits ? kWrite : 0);
    const Permissions said = account.classes * may & ~*decided;
    if (type == "A") *granted |= said;
    *decided |= said;
  }
  return true;
}

bool ReadEntries(std::string_view text, Permissions* granted) {
  constexpr std::string_view kNoList = "NO_ACCESS_CONTROL";
  if (text == kNoList) {
    *granted = 0066;
    return true;
  }
  const std::string_view flags = text.substr(0, text.find('('));
  if (!std::all_of(flags.begin(), flags.end(), text::IsUpper)) return false;
  text.remove_prefix(flags.size());
  for (Permissions decided = 0; !text.empty();) {
    const std::size_t end = text.find(')');
    if (text[0] != '(' || end == text.npos) return false;
    if (!ReadEntry(text.substr(1, end - 1), granted, &decided)) return false;
    text.remove_prefix(end + 1);
  }
  return true;
}

}  // namespace

Error ReadAccessText(std::string_view text, Permissions* permissions) {
  Permissions granted = 0;
  if (text.empty()) return kInvalidParameter;
  while (!text.empty()) {
    if (text.size() < 2 || text[1] != ':') return kInvalidParameter;
    const char part = text[0];
    text.remove_prefix(2);
    // The next part begins with the letter before the next colon.
    const std::size_t colon = text.find(':');
    const std::size_t length = colon == text.npos ? text.size() : colon == 0 ? 0 : colon - 1;
    const std::string_view content = text.substr(0, length);
    text.remove_prefix(length);

    Permissions unused = 0;
    const bool valid = part == 'O' || part == 'G' ? IsAccount(content)
                       : part == 'D'              ? ReadEntries(content, &granted)
                       : part == 'S'              ? ReadEntries(content, &unused)
                                                  : false;
    if (!valid) return kInvalidParameter;
  }
  *permissions = kOwnerReadsAndWrites | granted;
  return kNoError;
}

Error SetPermissions(const File& file, Permissions permissions) {
  if (fchmod(file.descriptor(), permissions) == 0) return kNoError;
  return LastError().number();
}

}  // namespace oxu::platform
