#include "persistent_queue/sqlite_queue.h"

#include <algorithm>

namespace persistent_queue {

void CreateQueueTable(SqliteConnection& db, const QueueName& name) {
  const std::string table = name.table();
  const std::string of_queue = " WHERE queueName = " + name.literal();
  const std::string last_id = "(SELECT id FROM \"last ids\"" + of_queue + ")";
  // No queue has a name with a dot.
  const auto create_trigger = [&](const char* suffix, const std::string& event_and_action) {
    db.Execute("CREATE TRIGGER IF NOT EXISTS \"" + name.text() + suffix + "\" AFTER " +
               event_and_action + "; END");
  };

  Statement create =
      db.Prepare("CREATE TABLE IF NOT EXISTS " + table + " (isRead INTEGER, data BLOB);",
                 "Failed to prepare CREATE TABLE statement");
  db.Step(create, "Failed to execute CREATE TABLE statement");
  for (const char* ids : {"\"last ids\"", "\"first unread\""}) {
    db.Execute(std::string("INSERT OR IGNORE INTO ") + ids + " VALUES(" + name.literal() + ", 0)");
  }
  create_trigger(".deleted", "DELETE ON " + table + " WHEN NOT EXISTS (SELECT 1 FROM " + table +
                                 " WHERE rowid > old.rowid) BEGIN UPDATE \"last ids\" SET id = " +
                                 "max(id, old.rowid)" + of_queue);
  create_trigger(".pushed", "INSERT ON " + table + " WHEN new.rowid <= " + last_id +
                                " BEGIN UPDATE " + table + " SET rowid = " + last_id +
                                " + 1 WHERE rowid = new.rowid");
  create_trigger(".reverted", "UPDATE OF isRead ON " + table + " WHEN new.isRead = 0 BEGIN " +
                                  "UPDATE \"first unread\" SET id = min(id, new.rowid)" + of_queue);
  // Former versions made it, and each Push paid for it.
  db.Execute("DROP INDEX IF EXISTS \"" + name.text() + ".unread\"");
  // Never has an entry. A VACUUM gives the rows of a table without any index new ids.
  db.Execute("CREATE INDEX IF NOT EXISTS \"" + name.text() + ".ids\" ON " + table +
             " (isRead) WHERE 0");
}

SqliteQueue::SqliteQueue(IServiceLocator* locator, ObjectPtr<IQueueFactory> factory,
                         std::shared_ptr<SqliteConnection> connection, std::uint32_t size_limit)
    : ObjectBase(locator),
      factory_(std::move(factory)),
      connection_(std::move(connection)),
      size_limit_(size_limit) {}

SqliteQueue::~SqliteQueue() {
  const std::lock_guard lock(*connection_);
  statements_ = {};
}

result_t SqliteQueue::Init(const QueueName& name) {
  name_ = name;
  return Dispatched(tracer(), "Init", [&] { CreateQueueTable(*connection_, name); });
}

Statement SqliteQueue::Prepare(Query query) {
  constexpr const char* kInsertFailed = "Failed to prepare insert statement";
  constexpr const char* kSelectFailed = "Failed to prepare select statement";
  constexpr const char* kUpdateFailed = "Failed to prepare UPDATE statement";
  const std::string table = name_->table();
  const std::string of_queue = " WHERE queueName = " + name_->literal();
  // In the order of Query.
  const std::pair<std::string, const char*> queries[kQueryCount] = {
      {"INSERT INTO " + table + " (isRead, data) VALUES(0, ?)", kInsertFailed},
      // Under an id above all so far, or it would be written twice, see ".pushed".
      {"INSERT INTO " + table + " (isRead, data, rowid) VALUES(0, ?, 1 + max(" +
           "ifnull((SELECT max(rowid) FROM " + table + "), 0), (SELECT id FROM \"last ids\"" +
           of_queue + ")))",
       kInsertFailed},
      {"SELECT rowid, data FROM " + table + " WHERE isRead = 0 AND rowid >= (SELECT id FROM " +
           "\"first unread\"" + of_queue + ") ORDER BY rowid LIMIT 1",
       kSelectFailed},
      {"UPDATE " + table + " SET isRead = 1 WHERE rowid = ?", kUpdateFailed},
      {"UPDATE QueueInfoTable SET size = size + ?" + of_queue, kUpdateFailed},
      {"UPDATE QueueInfoTable SET size = size - ?" + of_queue, kUpdateFailed},
      {"SELECT length(data) FROM " + table + " WHERE rowid = ? ;", kSelectFailed},
      {"SELECT size FROM QueueInfoTable" + of_queue, kSelectFailed},
      {"UPDATE " + table + " SET isRead = 0 WHERE rowid = ?", kUpdateFailed},
      {"DELETE FROM " + table + " WHERE rowid = ?", "Failed to prepare DELETE statement"},
      // To look past a few taken messages costs less than to write.
      {"UPDATE \"first unread\" SET id = ?1" + of_queue + " AND id < ?1 - 16", kUpdateFailed},
  };
  return connection_->Prepare(queries[query].first, queries[query].second);
}

StatementResetScope SqliteQueue::Use(Query query) {
  Statement& statement = statements_[query];
  if (!statement) statement = Prepare(query);
  return StatementResetScope(statement);
}

template <class Parameter>
void SqliteQueue::Run(Query query, Parameter parameter, const char* bind_failure,
                      const char* failure, SourcePosition at) {
  const StatementResetScope statement = Use(query);
  connection_->Check(statement->Bind(1, parameter), bind_failure, at);
  connection_->Step(*statement, failure, at);
}

std::uint64_t SqliteQueue::StoredSize() {
  const StatementResetScope select = Use(kSelectSize);
  connection_->StepToRow(*select, "Failed to select data length");
  return static_cast<std::uint64_t>(std::max<std::int64_t>(select->ColumnInt64(0), 0));
}

std::int64_t SqliteQueue::LengthOf(MessageId id) {
  const StatementResetScope select = Use(kSelectLength);
  connection_->Check(select->Bind(1, id), "Failed to bind rowid");
  connection_->StepToRow(*select, "Failed to select data length");
  return select->ColumnInt64(0);
}

result_t SqliteQueue::Push(const Message& message) {
  if (message.empty()) return sFalse;
  return Dispatched(tracer(), "Push", [&] {
    ScopedTransaction transaction(*connection_);
    if (size_limit_ != 0 && StoredSize() + message.size() > size_limit_) return eOutOfSpace;
    Run(message.size() > 4096 ? kInsertLarge : kInsert, byte_range_t(message),
        "Failed to bind blob", "Failed to execute INSERT statement");
    Run(kIncreaseSize, static_cast<std::int64_t>(message.size()), "Failed to bind int",
        "Failed to execute UPDATE statement");
    transaction.Commit();
    return sOk;
  });
}

result_t SqliteQueue::Pop(Message* message, MessageId* id) {
  return Dispatched(tracer(), "Pop", [&] {
    ScopedTransaction transaction(*connection_);
    Message taken(message->allocator());
    MessageId taken_id = 0;
    {
      const StatementResetScope select = Use(kSelectNextUnread);
      if (!connection_->Step(*select, "Failed to execute select statement")) return sFalse;
      taken_id = select->ColumnInt64(0);
      // SQLite gives no pointer for an empty blob either.
      const byte_range_t bytes = select->ColumnBlob(1);
      if (bytes.empty()) throw SqliteException("Null blob pointer", SQLITE_ERROR, "");
      taken.append(bytes.begin(), bytes.end());
    }
    Run(kMarkRead, taken_id, "Failed to bind row id", "Failed to execute update statement");
    Run(kRecordUnread, taken_id, "Failed to bind row id", "Failed to execute update statement");
    transaction.Commit();
    message->swap(taken);
    *id = taken_id;
    return sOk;
  });
}

result_t SqliteQueue::Ack(MessageId id) {
  return Dispatched(tracer(), "Ack", [&] {
    ScopedTransaction transaction(*connection_);
    const std::int64_t length = LengthOf(id);
    Run(kDelete, id, "Failed to bind row id", "Failed to execute delete statement");
    Run(kDecreaseSize, length, "Failed to bind int", "Failed to execute UPDATE statement");
    transaction.Commit();
  });
}

result_t SqliteQueue::Revert(MessageId id) {
  return Dispatched(tracer(), "Revert", [&] {
    ScopedTransaction transaction(*connection_);
    Run(kMarkUnread, id, "Failed to bind rowid", "Failed to update rowid");
    transaction.Commit();
  });
}

}  // namespace persistent_queue
