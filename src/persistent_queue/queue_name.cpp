#include "persistent_queue/queue_name.h"

#include <algorithm>

namespace oxu::persistent_queue {
namespace {

bool IsDigit(char ch) { return ch >= '0' && ch <= '9'; }

char ToLower(char ch) { return ch >= 'A' && ch <= 'Z' ? static_cast<char>(ch - 'A' + 'a') : ch; }

bool IsNameCharacter(char ch) {
  return IsDigit(ch) || ch == '_' || (ToLower(ch) >= 'a' && ToLower(ch) <= 'z');
}

}  // namespace

bool IsValidQueueName(std::string_view text) {
  return !text.empty() && !IsDigit(text.front()) && std::ranges::all_of(text, IsNameCharacter);
}

std::optional<QueueName> QueueName::From(std::string_view prefix, std::string_view name) {
  std::string text = std::string(prefix).append(name);
  std::string lower = text;
  std::ranges::transform(lower, lower.begin(), ToLower);
  if (!IsValidQueueName(text) || lower == "queueinfotable" || lower.starts_with("sqlite_")) {
    return std::nullopt;
  }
  return QueueName(std::move(text));
}

}  // namespace oxu::persistent_queue
