#include "platform/drives/sys_folder.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include <oxu/runtime/text/ascii.h>

#include "platform/files/path.h"
#include "platform/files/whole_file.h"

namespace oxu::platform {

SysFolder::SysFolder(const std::filesystem::path& path) {
  std::error_code missing;
  if (!path.empty()) path_ = std::filesystem::canonical(path, missing);
}

SysFolder SysFolder::Child(std::string_view name) const {
  return SysFolder(exists() ? path_ / name : path_);
}

SysFolder SysFolder::Parent() const {
  return SysFolder(path_.has_relative_path() ? path_.parent_path() : std::filesystem::path());
}

bool SysFolder::Has(std::string_view name) const {
  std::error_code missing;
  return exists() && std::filesystem::exists(path_ / name, missing);
}

std::vector<std::string> SysFolder::Names() const {
  std::vector<std::string> names;
  std::error_code error;
  for (std::filesystem::directory_iterator entry(path_, error), end; entry != end;
       entry.increment(error)) {
    names.push_back(entry->path().filename());
  }
  std::ranges::sort(names, [](const std::string& a, const std::string& b) {
    return a.size() != b.size() ? a.size() < b.size() : a < b;
  });
  return names;
}

std::string SysFolder::Bytes(std::string_view name) const {
  std::string content;
  if (!exists() || ReadWholeFile(WidePath((path_ / name).native()), &content)) return {};
  return content;
}

std::string SysFolder::Text(std::string_view name) const { return WithoutBlanks(Bytes(name)); }

std::uint64_t SysFolder::Number(std::string_view name, int base) const {
  return std::strtoull(Bytes(name).c_str(), nullptr, base);
}

std::uint32_t SysFolder::DeviceNumber() const {
  unsigned major = 0, minor = 0;
  if (std::sscanf(Bytes("dev").c_str(), "%4u:%7u", &major, &minor) != 2) return 0;
  return PackDeviceNumber(major, minor);
}

std::string WithoutBlanks(std::string_view text) {
  constexpr std::string_view kBlanks(" \t\r\n\0", 5);
  return std::string(text::Trim(text, [=](char ch) { return kBlanks.find(ch) != kBlanks.npos; }));
}

}  // namespace oxu::platform
