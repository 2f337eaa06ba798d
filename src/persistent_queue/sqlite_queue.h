// One queue, as its producers and its consumers see it.
#pragma once

#include <array>
#include <memory>
#include <optional>

#include <oxu/persistent_queue/persistent_queue.h>

#include "oxu/runtime/object/object.h"
#include "persistent_queue/queue_name.h"
#include "persistent_queue/sqlite_connection.h"

namespace persistent_queue {

// Creates the table of a queue, unless it is there. The rules of its ids stand in the database, as
// triggers, so that they bind older modules too that work with it:
// - "last ids" has the highest id whose message has gone. A new message gets a higher one, or an
//   answer to the old one that comes late would meet it.
// - No message before that of "first unread" is unread, or Pop would look through all that are
//   taken.
void CreateQueueTable(SqliteConnection& db, const QueueName& name);

class SqliteQueue : public ObjectBase, public Implements<IAckConsumer, IProducer> {
 public:
  SqliteQueue(IServiceLocator* locator, ObjectPtr<IQueueFactory> factory,
              std::shared_ptr<SqliteConnection> connection, std::uint32_t size_limit);

  // Creates the table, within the caller's transaction. The queue has been registered.
  result_t Init(const QueueName& name);

  result_t Push(const Message& message) override;
  result_t Pop(Message* message, MessageId* id) override;
  result_t Ack(MessageId id) override;
  result_t Revert(MessageId id) override;

 protected:
  ~SqliteQueue();

 private:
  enum Query {
    kInsert,
    kInsertLarge,
    kSelectNextUnread,
    kMarkRead,
    kIncreaseSize,
    kDecreaseSize,
    kSelectLength,
    kSelectSize,
    kMarkUnread,
    kDelete,
    kRecordUnread,
    kQueryCount,
  };

  Statement Prepare(Query query);
  // The statement, prepared at its first use.
  StatementResetScope Use(Query query);
  // Runs a statement that has one parameter and gives no rows.
  template <class Parameter>
  void Run(Query query, Parameter parameter, const char* bind_failure, const char* failure,
           SourcePosition at = SourcePosition::Here());
  std::uint64_t StoredSize();
  std::int64_t LengthOf(MessageId id);

  const ObjectPtr<IQueueFactory> factory_;
  const std::shared_ptr<SqliteConnection> connection_;
  std::optional<QueueName> name_;  // since Init
  const std::uint32_t size_limit_;
  std::array<Statement, kQueryCount> statements_;
};

}  // namespace persistent_queue
