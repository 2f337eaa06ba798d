// The owner of the queues' database: it checks and prepares the file, and hands out the queues.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include <oxu/persistent_queue/persistent_queue.h>

#include "oxu/runtime/object/object.h"
#include "platform/files/file.h"

namespace persistent_queue {

using namespace oxu;

class SqliteConnection;

class SqliteFactory : public ObjectBase, public Implements<IQueueFactory> {
 public:
  // Raises CheckResultFailedException when the database can't be used.
  explicit SqliteFactory(IServiceLocator* locator);

  static wstring_t GetDatabasePath(IServiceLocator* locator);

  result_t CreateAckConsumer(const string_t& prefix, const string_t& name,
                             IAckConsumer** out) override;
  result_t CreateProducer(const string_t& prefix, const string_t& name, std::uint32_t size_limit,
                          IProducer** out) override;
  result_t CreateManager(const string_t& prefix, IQueueManager** out) override;

 private:
  struct QueueEntry {
    std::shared_ptr<SqliteConnection> connection;
    bool has_had_producer = false;
    bool has_had_consumer = false;
  };

  result_t FinalConstruct();
  // False when the file looks damaged. All other failures are raised: they are no reason to give up
  // the messages.
  bool OpenDatabase();
  bool CheckIntegrity();
  void PrepareQueues();
  // Unless another process has done it. `file` was opened before OpenDatabase.
  void SetDamagedFileAside(const platform::File& file);

  template <class Role>
  result_t CreateQueue(const string_t& prefix, const string_t& name, std::uint32_t size_limit,
                       bool QueueEntry::*has_had, Role** out);

  wstring_t path_;
  std::shared_ptr<SqliteConnection> main_connection_;
  result_t recreation_result_ = sOk;

  std::mutex lock_;  // taken before that of a connection
  std::map<std::string, QueueEntry> queues_;
};

}  // namespace persistent_queue
