// The text in front of a trace line.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include <oxu/runtime/text/string_view.h>
#include <oxu/tracing/trace_channel.h>

namespace oxu {

// Always ends in a terminator.
class TracePrefix {
 public:
  static constexpr std::size_t kSize = 1024;

  TracePrefix() { text_[0] = 0; }

  operator std::string_view() const { return {text_, size_}; }

  // Left out when there is little room.
  void AddCharacter(char ch) {
    if (kSize - size_ >= 3) (void)Add({&ch, 1});
  }
  // False, and nothing is added, when there is no room for it.
  [[nodiscard]] bool Add(std::string_view text);
  [[nodiscard]] bool AddNumber(std::uint64_t number, std::size_t width = 1);

 private:
  std::size_t size_ = 0;
  char text_[kSize];
};

// Fills in a format, whose signs IFormattingChannel explains. What stands where there is no more
// room for a value is left out.
TracePrefix TraceFormatPrefix(string_view_t format, const TraceChannelRecord& record);

// "INF" for 700 to 799; "UNK" for levels that have no name.
std::string_view TraceLevelName(std::uint32_t level);

}  // namespace oxu
