#include "persistent_queue/queue_name.h"

#include <algorithm>

#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/string_view.h>

namespace persistent_queue {
namespace {

using namespace oxu;

bool IsNameCharacter(char ch) { return text::IsLetterOrDigit(ch) || ch == '_'; }

std::string LowerCase(std::string text) {
  std::ranges::transform(text, text.begin(), text::ToLowerAscii);
  return text;
}

}  // namespace

bool IsValidQueueName(std::string_view text) {
  return !text.empty() && !text::IsDigit(text.front()) &&
         std::ranges::all_of(text, IsNameCharacter);
}

std::optional<QueueName> QueueName::From(std::string_view prefix, std::string_view name) {
  std::string text = std::string(prefix).append(name);
  const std::string lower = LowerCase(text);
  if (!IsValidQueueName(text) || lower == "queueinfotable" || lower.starts_with("sqlite_")) {
    return std::nullopt;
  }
  return QueueName(std::move(text));
}

std::string QueueName::key() const { return LowerCase(text_); }

}  // namespace persistent_queue
