// The full names of queues, which are those of their tables. Only what passes the checks here ever
// becomes a part of a statement.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace persistent_queue {

// ASCII letters, digits and underscores, and no digit first.
bool IsValidQueueName(std::string_view text);

class QueueName {
 public:
  // None for a name that is not valid, or is that of a table which is no queue.
  static std::optional<QueueName> From(std::string_view prefix, std::string_view name = {});

  const std::string& text() const { return text_; }
  // The same for all names of one table, which SQLite tells without regard to case.
  std::string key() const;
  // As the name of a table; a queue may be called like a keyword.
  std::string table() const { return '"' + text_ + '"'; }
  // As a value of the column "queueName".
  std::string literal() const { return '\'' + text_ + '\''; }

 private:
  explicit QueueName(std::string text) : text_(std::move(text)) {}

  std::string text_;
};

}  // namespace persistent_queue
