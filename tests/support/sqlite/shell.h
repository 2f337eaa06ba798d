// The sqlite3 command: a second opinion on database files, and another process that uses them.
#pragma once

#include <unistd.h>

#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>

#include <oxu/runtime/value/range.h>

namespace oxu {

// What the statements print, errors too, without the last line's end.
inline std::string Sql(const std::filesystem::path& file, std::string_view statements) {
  const std::string command = "sqlite3 -cmd '.timeout 20000' '" + file.string() +
                              "' 2>&1 <<'END'\n" + std::string(statements) + "\nEND";
  std::FILE* const shell = popen(command.c_str(), "re");
  std::string output;
  for (int ch; (ch = std::fgetc(shell)) != EOF;) output += static_cast<char>(ch);
  pclose(shell);
  if (output.ends_with('\n')) output.pop_back();
  return output;
}

// Another process that has run the statements, and keeps the file open until this object dies.
class ForeignConnection {
 public:
  ForeignConnection(const std::filesystem::path& file, std::string_view statements) {
    const std::string ready = file.string() + ".ready";
    shell_ = popen(("sqlite3 '" + file.string() + "' >/dev/null").c_str(), "we");
    std::fprintf(shell_, "%.*s\n.once %s\nselect 1;\n", static_cast<int>(statements.size()),
                 statements.data(), ready.c_str());
    std::fflush(shell_);
    while (!std::filesystem::remove(ready)) usleep(1000);
  }
  ForeignConnection(const ForeignConnection&) = delete;
  ~ForeignConnection() { pclose(shell_); }

 private:
  std::FILE* shell_;
};

// Overwrites a page of a database that nobody has open. Pages count from 1.
inline void DamagePage(const std::filesystem::path& file, int page) {
  constexpr int kPageSize = 4096;
  std::fstream stream(file, std::ios::in | std::ios::out | std::ios::binary);
  stream.seekp((page - 1) * kPageSize) << std::string(kPageSize, 'Z');
}

inline byte_range_t BytesOf(std::string_view text) {
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(text.data());
  return {bytes, bytes + text.size()};
}

inline std::string TextOfBytes(byte_range_t bytes) { return {bytes.begin(), bytes.end()}; }

}  // namespace oxu
