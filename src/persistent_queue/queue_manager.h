// Lists and empties the queues of one prefix.
#pragma once

#include <memory>
#include <string>

#include <oxu/persistent_queue/persistent_queue.h>

#include "oxu/runtime/object/object.h"
#include "persistent_queue/sqlite_connection.h"

namespace persistent_queue {

class QueueManager : public ObjectBase, public Implements<IQueueManager> {
 public:
  // The prefix has passed IsValidQueueName.
  QueueManager(IServiceLocator* locator, ObjectPtr<IQueueFactory> factory,
               std::shared_ptr<SqliteConnection> connection, std::string_view prefix);

  result_t PurgeQueue(const string_t& name) override;
  result_t EnumerateQueues(vector_t<string_t>* names) override;

 private:
  const ObjectPtr<IQueueFactory> factory_;
  const std::shared_ptr<SqliteConnection> connection_;
  const std::string prefix_;
};

}  // namespace persistent_queue
