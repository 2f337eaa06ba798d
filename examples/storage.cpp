// Keyed values and a queue that outlive the process. Run it twice with the same folder:
//
//   storage /tmp/oxu-data
#include <iostream>
#include <string>

#include <oxu/host/explain.h>
#include <oxu/host/host.h>
#include <oxu/host/wide_path.h>
#include <oxu/key_value_storage/key_value_storage.h>
#include <oxu/persistent_queue/persistent_queue.h>

namespace {

using namespace oxu;

vector_t<std::uint8_t> ToBytes(std::string_view text) { return {text.begin(), text.end()}; }

std::string ToText(const vector_t<std::uint8_t>& bytes) { return {bytes.begin(), bytes.end()}; }

// Reads the number under the key "runs", adds one and writes it back. A stored 4 gives 5, and a
// folder without the key gives 1.
int CountRun(const host::Host& host) {
  const auto factory =
      host.Make<data_storage::IKeyValueStorageFactory>(data_storage::CLSID_KeyValueStorageFactory);
  ObjectPtr<data_storage::IKeyValueStorage> storage;
  const auto path = host.data_folder() / "example.kvdb";
  host::ThrowIfFailedOn(path.native(),
                        factory->Create(wstring_t(host::WidePath(path)), storage.Ref()));

  // Stands in when there is no value yet: "0" is then parsed as if it had been stored.
  vector_t<std::uint8_t> former = ToBytes("0");
  const result_t found = storage->Get(ToBytes("runs"), &former, nullptr);
  // A missing key is the one failure expected here. Any other has to end the program, or the count
  // would start again at 1 and overwrite the stored one.
  if (found != eNotFound) ThrowIfFailed(found);
  const int run = std::stoi(ToText(former)) + 1;
  ThrowIfFailed(storage->Set(ToBytes("runs"), ToBytes(std::to_string(run))));
  return run;
}

// Pushes a note, takes messages until Pop gives no more, and then pushes one that this run does
// not take. In the same folder, run 2 thus finds the last message of run 1 beside its own note.
void PassMessages(const host::Host& host, int run) {
  using namespace persistent_queue;
  const auto queues = host.Make<IQueueFactory>(CLSID_SqliteQueueFactory);
  ObjectPtr<IProducer> producer;
  ObjectPtr<IAckConsumer> consumer;
  ThrowIfFailed(queues->CreateProducer("example_", "notes", 0, producer.Ref()));
  ThrowIfFailed(queues->CreateAckConsumer("example_", "notes", consumer.Ref()));

  ThrowIfFailed(producer->Push(ToBytes("a note from run " + std::to_string(run))));
  Message message;
  MessageId id = 0;
  while (consumer->Pop(&message, &id) == sOk) {
    std::cout << "Taken: " << ToText(message) << '\n';
    // Acknowledged only after it is printed, by the id that Pop gave for this message.
    ThrowIfFailed(consumer->Ack(id));
  }
  ThrowIfFailed(producer->Push(ToBytes("what run " + std::to_string(run) + " left behind")));
}

}  // namespace

int main(int count, char** arguments) try {
  const host::Host host({.data_folder = count > 1 ? arguments[1] : ""});
  const int run = CountRun(host);
  std::cout << "This is run " << run << '\n';
  PassMessages(host, run);
} catch (const std::exception& error) {
  std::cerr << host::Explain(error) << '\n';
  return 1;
}
