#include "persistent_queue/queue_manager.h"

#include "persistent_queue/queue_name.h"

namespace persistent_queue {
namespace {

// For LIKE, to which an underscore is any character.
std::string BeginsWith(std::string_view prefix) {
  std::string pattern = "'";
  for (const char ch : prefix) {
    if (ch == '_') pattern += '\\';
    pattern += ch;
  }
  return pattern + "%' ESCAPE '\\'";
}

}  // namespace

QueueManager::QueueManager(IServiceLocator* locator, ObjectPtr<IQueueFactory> factory,
                           std::shared_ptr<SqliteConnection> connection, std::string_view prefix)
    : ObjectBase(locator),
      factory_(std::move(factory)),
      connection_(std::move(connection)),
      prefix_(prefix) {}

result_t QueueManager::PurgeQueue(const string_t& name) {
  return Dispatched(tracer(), "PurgeQueue", [&] {
    const std::optional<QueueName> queue = QueueName::From(prefix_, name);
    if (!queue) return eInvalidArgument;
    const std::lock_guard lock(*connection_);
    connection_->Execute("DELETE FROM " + queue->table());
    return sOk;
  });
}

result_t QueueManager::EnumerateQueues(vector_t<string_t>* names) {
  return Dispatched(tracer(), "EnumerateQueues", [&] {
    constexpr const char* kFailure = "Failed to enumerate tables";
    const std::lock_guard lock(*connection_);
    Statement select =
        connection_->Prepare("SELECT substr(name, " + std::to_string(prefix_.size() + 1) +
                                 ") FROM sqlite_master WHERE type='table' AND name LIKE " +
                                 BeginsWith(prefix_) + " ORDER BY name",
                             kFailure);
    vector_t<string_t> found(names->allocator());
    while (connection_->Step(select, kFailure)) {
      const std::string_view name = select.ColumnText(0);
      if (QueueName::From(prefix_, name)) found.emplace_back(name);
    }
    names->swap(found);
  });
}

}  // namespace persistent_queue
