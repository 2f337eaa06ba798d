#include "platform/resolver/hosts_file.h"

#include <algorithm>

#include <oxu/runtime/text/ascii.h>

#include "platform/files/whole_file.h"
#include "platform/process/process_wide.h"

namespace oxu::platform {
namespace {

// Empty when there is none left.
std::string_view TakeWord(std::string_view& line) {
  line = text::TrimStart(line, text::IsSpace);
  const std::string_view word(line.begin(), std::ranges::find_if(line, text::IsSpace));
  line.remove_prefix(word.size());
  return word;
}

// As names are compared: in small letters, and without the dot that may end them.
std::string Fold(std::string_view name) {
  if (name.ends_with('.')) name.remove_suffix(1);
  std::string folded(name);
  std::ranges::transform(folded, folded.begin(), text::ToLowerAscii);
  return folded;
}

}  // namespace

bool IsLocalhost(std::string_view name) { return ("." + Fold(name)).ends_with(".localhost"); }

std::string_view NameToAskSystemFor(std::string_view name) {
  constexpr std::string_view kLocalhost = "localhost";
  if (!IsLocalhost(name)) return name;
  // The system finds no name with a dot at its end in the file.
  if (name.ends_with('.')) name.remove_suffix(1);
  HostsFile& file = HostsFile::Get();
  if (!file.Find(name).empty()) return name;
  return file.Find(kLocalhost).empty() ? "" : kLocalhost;
}

HostsFile& HostsFile::Get() {
  struct SystemHostsFile : HostsFile {
    SystemHostsFile() : HostsFile(u"/etc/hosts") {}
  };
  return ProcessWide<SystemHostsFile>();
}

std::vector<ip_t> HostsFile::Find(std::string_view name) {
  const std::lock_guard guard(mutex_);
  // Looked at before it is read: what changes meanwhile is read the next time.
  if (const FileState state = GetFileState(path_); state != state_) {
    std::string content;
    // One that is there and can't be read, as without a free descriptor, is tried again.
    if (ReadWholeFile(path_, &content) == kNoError || state == FileState()) {
      Parse(content);
      state_ = state;
    }
  }
  const auto found = addresses_.find(Fold(name));
  return found == addresses_.end() ? std::vector<ip_t>() : found->second;
}

void HostsFile::Parse(std::string_view rest) {
  addresses_.clear();
  while (!rest.empty()) {
    std::string_view line = rest.substr(0, rest.find('\n'));
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    line = line.substr(0, line.find('#'));

    ip_t address;
    const std::string_view text = TakeWord(line);
    if (text.empty() || Failed(ParseIpAddress(text, address))) continue;
    for (std::string_view name = TakeWord(line); !name.empty(); name = TakeWord(line)) {
      std::vector<ip_t>& addresses = addresses_[Fold(name)];
      if (std::ranges::count(addresses, address) == 0) addresses.push_back(address);
    }
  }
}

}  // namespace oxu::platform
