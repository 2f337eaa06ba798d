// Named queues of byte messages that outlive the process, all in "%Data%/persistent_q.db".
// Processes with the same data folder share them.
//
//   factory->CreateProducer("app_", "events", 0, producer.Ref());
//   producer->Push(message);
//
//   factory->CreateAckConsumer("app_", "events", consumer.Ref());
//   while (consumer->Pop(&message, &id) == sOk) Handle(message) ? consumer->Ack(id) : ...
//
// A message is delivered at least once: one that was taken but not acknowledged comes again after
// Revert, and whenever a factory is made, in any process. What an operation has done survives the
// end of the process, however that comes, but it is not flushed against a loss of power.
//
// All operations may be called from any thread. They wait up to ten seconds for a lock, and answer
// eUnspecified for that and every other failure of the database.
//
// The file has the access rights that its folder and the process's umask give it, but only its
// owner may write: a group that shares it needs a `chmod g+w`. Whoever can read it can also hold up
// its writers, with a lock; the kit keeps it in a folder of its user alone. Its path may have 500
// bytes, links resolved.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/vector.h>

namespace persistent_queue {

// IQueueFactory. Without IEnvironment the file is in the current folder. A damaged one is moved to
// "persistent_q.db.bak", and all queues start empty.
inline constexpr oxu::FactoryClass CLSID_SqliteQueueFactory{0x6BBEA5CA};
// IComponentUpgrader (upgrade.h), which brings the file to the data folder of a new installation.
inline constexpr oxu::DirectClass CLSID_PersistentQueueUpgrader{0x2CFF7440};

// A success that tells of lost messages: the database was damaged and has been made anew.
inline constexpr oxu::result_t sDatabaseRecreated = 0x20000001;

using Message = oxu::vector_t<std::uint8_t>;
// Names a message. No later one gets the same id, as long as the database isn't made anew.
using MessageId = std::int64_t;

struct IProducer : oxu::Interface<0x7C92A48C> {
  // sFalse for an empty message, which is not stored. eOutOfSpace when the queue's messages, taken
  // or not, would exceed the producer's limit.
  virtual oxu::result_t Push(const Message& message) = 0;
};

struct IAckConsumer : oxu::Interface<0x218626D5> {
  // Takes the oldest message that is not taken; sFalse when there is none.
  virtual oxu::result_t Pop(Message* message, MessageId* id) = 0;
  // Deletes the message. eUnspecified for an id that names none, so also when it comes too late.
  virtual oxu::result_t Ack(MessageId id) = 0;
  // The message is no longer taken.
  virtual oxu::result_t Revert(MessageId id) = 0;
};

// Over the queues of one prefix; names are given and told without it.
struct IQueueManager : oxu::Interface<0x02FF4A7C> {
  // The purged bytes count against the limits of producers until the next factory is made.
  virtual oxu::result_t PurgeQueue(const oxu::string_t& name) = 0;
  virtual oxu::result_t EnumerateQueues(oxu::vector_t<oxu::string_t>* names) = 0;
};

// Prefix and name together are made of ASCII letters, digits and underscores, don't begin with a
// digit or "sqlite_" and are not "QueueInfoTable"; anything else is eInvalidArgument. Names that
// differ only in case mean the same messages.
struct IQueueFactory : oxu::Interface<0x03ED713C> {
  // Both create the queue when it is missing. The first consumer and the first producer of each
  // queue are answered sDatabaseRecreated when the factory had to do that.
  virtual oxu::result_t CreateAckConsumer(const oxu::string_t& prefix, const oxu::string_t& name,
                                          IAckConsumer** out) = 0;
  // The limit is in bytes, 0 for none.
  virtual oxu::result_t CreateProducer(const oxu::string_t& prefix, const oxu::string_t& name,
                                       std::uint32_t size_limit, IProducer** out) = 0;
  virtual oxu::result_t CreateManager(const oxu::string_t& prefix, IQueueManager** out) = 0;
};

}  // namespace persistent_queue
