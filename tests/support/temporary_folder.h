// A folder of its own for one test, removed with all that is in it.
#pragma once

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include <gtest/gtest.h>

class TemporaryFolder {
 public:
  TemporaryFolder() {
    std::string name = (std::filesystem::temp_directory_path() / "oxu_test_XXXXXX").string();
    if (!mkdtemp(name.data())) ADD_FAILURE() << "No folder " << name;
    path_ = name;
  }
  TemporaryFolder(const TemporaryFolder&) = delete;
  ~TemporaryFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }

  const std::filesystem::path& path() const { return path_; }

  // The name of something in the folder, as the framework takes it.
  std::u16string Name(std::string_view name) const { return (path_ / name).u16string(); }

  std::u16string Write(std::string_view name, std::string_view content) const {
    std::ofstream(path_ / name, std::ios::binary) << content;
    return Name(name);
  }
  std::string Read(std::string_view name) const {
    std::ostringstream content;
    content << std::ifstream(path_ / name, std::ios::binary).rdbuf();
    return content.str();
  }

  // What this process has open there, also without a name: the links to it in /proc.
  std::vector<std::filesystem::path> OpenFiles() const {
    std::vector<std::filesystem::path> links;
    std::error_code closed;  // by another thread meanwhile
    for (const auto& link : std::filesystem::directory_iterator("/proc/self/fd")) {
      const std::string file = read_symlink(link.path(), closed);
      if (file.starts_with(canonical(path_).native() + '/')) links.push_back(link);
    }
    return links;
  }

 private:
  std::filesystem::path path_;
};
