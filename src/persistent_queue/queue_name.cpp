#include "persistent_queue/queue_name.h"

#include <algorithm>

#include <oxu/runtime/text/string_view.h>

namespace oxu::persistent_queue {
namespace {

using text::ToLowerAscii;

bool IsDigit(char ch) { return ch >= '0' && ch <= '9'; }

bool IsNameCharacter(char ch) {
  const char lower = ToLowerAscii(ch);
  return IsDigit(ch) || ch == '_' || (lower >= 'a' && lower <= 'z');
}

}  // namespace

bool IsValidQueueName(std::string_view text) {
  return !text.empty() && !IsDigit(text.front()) && std::ranges::all_of(text, IsNameCharacter);
}

std::optional<QueueName> QueueName::From(std::string_view prefix, std::string_view name) {
  std::string text = std::string(prefix).append(name);
  std::string lower = text;
  std::ranges::transform(lower, lower.begin(), ToLowerAscii);
  if (!IsValidQueueName(text) || lower == "queueinfotable" || lower.starts_with("sqlite_")) {
    return std::nullopt;
  }
  return QueueName(std::move(text));
}

}  // namespace oxu::persistent_queue
