/*
 * Restores a record from the input, stores it as JSON, restores that JSON and stores it again;
 * both JSON texts must be equal byte for byte. Open turns text into a storage, the serializer
 * makes a record of it, and Store writes a record through a JSON storage into a vector. An input
 * that fails before the first JSON is complete is dropped, while a failure after that aborts. The
 * factories and the serializer share one service locator.
 */
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "oxu/runtime/io/buffer_io.h"
#include "oxu/serialization/json_storage/json_storage_factory.h"
#include "oxu/serialization/storage_serializer/free_storage_adapter.h"
#include "oxu/serialization/storage_serializer/storage_serializer.h"
#include "oxu/serialization/xml_storage/xml_storage_factory.h"
#include "serializer_services.h"

namespace {

using namespace oxu;

constexpr JsonStorageSettings kCompact{.layout = -1, .indent = -1};

// Made at the first call and kept for the whole process, so the raw pointers handed to the
// factories and the serializer stay valid.
const ObjectPtr<IServiceLocator>& Services() {
  static const ObjectPtr<IServiceLocator> services = MakeObject<SerializerServices>();
  return services;
}

// JSON, XML or, behind a "-", XML without values. Null when the text is malformed.
ObjectPtr<IStorage> Open(std::string_view text) {
  ObjectPtr<IStorage> root;
  if (text.starts_with("{")) {
    const auto stream = MakeObject<BufferIO>();
    vector_t<std::uint8_t> bytes(text.begin(), text.end());
    stream->Init(bytes);
    MakeObject<JsonStorageFactory>(Services().get())
        ->OpenJsonStorage(stream.get(), true, &kCompact, root.Ref());
    return root;
  }
  const bool is_free = text.starts_with("-");
  // As a number is_free is 0 or 1, so it skips just the "-": five characters "-<a/>" become the
  // four of "<a/>". The copy supplies the ending zero that c_str needs.
  const string_t xml(text.data() + is_free, text.size() - is_free);
  MakeObject<XmlStorageFactory>(Services().get())->CreateFromString(xml.c_str(), root.Ref());
  // Plain XML is done here, and a null root never gets to the adapter.
  if (!is_free || !root) return root;
  ObjectPtr<IStorage> adapted;
  MakeObject<FreeStorageAdapterFactory>(Services().get())->CreateAdapter(root.get(), adapted.Ref());
  return adapted;
}

// Answers false when the record holds something that JSON doesn't, such as a time before 1601.
bool Store(IStorageSerializer& serializer, const anyptr_t& record, vector_t<std::uint8_t>& bytes) {
  const auto stream = MakeObject<BufferIO>();
  stream->Init(bytes);
  ObjectPtr<IStorage> root;
  MakeObject<JsonStorageFactory>(Services().get())
      ->CreateJsonStorage(stream.get(), &kCompact, root.Ref());
  // The flush is tried only after the record went in whole, and its failure counts as a failure to
  // store.
  return Succeeded(serializer.Serialize(record, root.get())) && Succeeded(root->Flush());
}

}  // namespace

// What was restored and stored once is restored as the same.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const auto serializer = Object<StorageSerializer>::New(Services().get());
  const auto root = Open({reinterpret_cast<const char*>(data), size});
  anyptr_t record;
  vector_t<std::uint8_t> stored;
  if (!root || Failed(serializer->Deserialize(&record, root.get()))) return 0;
  if (!Store(*serializer, record, stored)) return 0;

  anyptr_t restored;
  vector_t<std::uint8_t> again;
  const auto copy = Open({reinterpret_cast<const char*>(stored.data()), stored.size()});
  if (Failed(serializer->Deserialize(&restored, copy.get()))) std::abort();
  // Comparing bytes needs no equality of records.
  if (!Store(*serializer, restored, again) || again != stored) std::abort();
  return 0;
}
