/*
 * Keeps records under text keys, each in a child of one storage node that the serializer fills and
 * reads. Calls with a key go through RunWithName, which converts the key to UTF-8, and then
 * through Run, which holds the mutex while the operation works on the node. Save stores through
 * Add, which creates the child with AddNamedNode. The enumerator keeps just a count of the records
 * it has passed and uses the storage's Run, so it sees the node as it is at each call and not a
 * snapshot.
 */
#include "oxu/serialization/storage_serializer/serializable_data_storage.h"

#include <utility>
#include <vector>

#include <oxu/runtime/text/text_convert.h>

#include "oxu/serialization/registry_storage/key_holder.h"
#include "oxu/serialization/storage/index_name.h"
#include "oxu/serialization/storage/node_key.h"
#include "oxu/serialization/walker/serializer_base.h"

namespace oxu {
namespace {

bool Has(IStorage& node, const string_t& name) {
  ObjectPtr<IStorage> child;
  return Succeeded(node.GetNode(name.c_str(), child.Ref()));
}

// A long number as its first name would make a list of a JSON node, whose elements change their
// names when others go. So another child stands there meanwhile.
result_t AddNamedNode(IStorage& node, const string_t& name, ObjectPtr<IStorage>& child) {
  constexpr char kPlaceholder[] = "placeholder";
  // The order of the tests matters, as the last one already adds the placeholder. "12345" as the
  // first child gets one, but "123" doesn't, nor does any name in a node that has children.
  const bool needs_placeholder = name.size() >= 4 && IsIndexName(name) &&
                                 Failed(node.GetNode(0u, child.Ref())) &&
                                 Succeeded(node.AddNode(kPlaceholder, child.Ref()));
  const result_t result = node.AddNode(name.c_str(), child.Ref());
  if (needs_placeholder) node.RemoveNode(kPlaceholder);
  return result;
}

// The registry takes a name with backslashes for a path, which may lead to other keys' records.
// What older versions have stored there can still be loaded.
bool IsPathIn(IStorage& node, const string_t& name) {
  ObjectPtr<IKeyHolder> registry;
  return name.find('\\') != npos && Succeeded(QueryInterface(&node, registry));
}

// Leaves nothing behind when the record can't be stored.
result_t Add(IStorage& node, const string_t& name, IStorageSerializer& serializer,
             const AnyRecordPointer& value) {
  ObjectPtr<IStorage> child;
  result_t result = AddNamedNode(node, name, child);
  if (Failed(result)) return result;
  // Looks the new child up by name, as Load will do later.
  if (!Has(node, name)) {  // in JSON a value of that name may hide it
    const variant_t nothing{};
    node.SetValue(name.c_str(), &nothing, nullptr);
  }
  result = serializer.Serialize(value, child.get());
  if (Failed(result)) node.RemoveNode(name.c_str());
  return result;
}

}  // namespace

SerializableDataStorage::SerializableDataStorage(IServiceLocator* locator,
                                                 ObjectPtr<IStorageSerializer> serializer,
                                                 ObjectPtr<IStorage> node)
    : ObjectBase(locator), serializer_(std::move(serializer)), node_(std::move(node)) {}

template <class Operation>
result_t SerializableDataStorage::Run(Operation operation) {
  return Guarded(tracer(), "Serializable data storage:", [&] {
    const std::lock_guard lock(mutex_);
    return operation(*node_, *serializer_);
  });
}

template <class Operation>
result_t SerializableDataStorage::RunWithName(const wstring_t& key, Operation operation) {
  return Run([&](IStorage& node, IStorageSerializer& serializer) {
    string_t name;
    const result_t result =
        text::ConvertEx<text::Utf16CharConverter, text::Utf8CharConverter>(key, name);
    // When the key can't be converted, the operation doesn't run and the node isn't touched.
    return Failed(result) ? result : operation(node, serializer, name);
  });
}

result_t SerializableDataStorage::Load(const wstring_t& key, anyptr_t* value) {
  return RunWithName(key,
                     [&](IStorage& node, IStorageSerializer& serializer, const string_t& name) {
                       ObjectPtr<IStorage> child;
                       const result_t result = node.GetNode(name.c_str(), child.Ref());
                       return Failed(result) ? result : serializer.Deserialize(value, child.get());
                     });
}

result_t SerializableDataStorage::Save(const wstring_t& key, const AnyRecordPointer& value) {
  return RunWithName(key,
                     [&](IStorage& node, IStorageSerializer& serializer, const string_t& name) {
                       if (IsPathIn(node, name)) return eInvalidArgument;
                       if (Has(node, name)) {
                         // The old record only goes when the new one is known to fit into this
                         // storage.
                         string_t trial = name;
                         // For "a" this tries "a_new", then "a_new_new" if that is taken, so the
                         // trial doesn't touch another record.
                         do trial += "_new";
                         while (Has(node, trial));
                         // Replacing a record therefore serializes the value twice, once under the
                         // trial name and once under its own.
                         result_t result = Add(node, trial, serializer, value);
                         if (Succeeded(result)) result = node.RemoveNode(trial.c_str());
                         if (Succeeded(result)) result = node.RemoveNode(name.c_str());
                         // A trial that fails returns here before the old record has been touched.
                         if (Failed(result)) return result;
                       }
                       return Add(node, name, serializer, value);
                     });
}

result_t SerializableDataStorage::Remove(const wstring_t& key) {
  return RunWithName(key, [](IStorage& node, IStorageSerializer&, const string_t& name) {
    return IsPathIn(node, name) ? eInvalidArgument : node.RemoveNode(name.c_str());
  });
}

result_t SerializableDataStorage::Contains(const wstring_t& key) {
  return RunWithName(key, [](IStorage& node, IStorageSerializer&, const string_t& name) {
    ObjectPtr<IStorage> child;
    const result_t result = node.GetNode(name.c_str(), child.Ref());
    // A missing key is sFalse and not an error; other failures are passed on, so callers should
    // compare with sOk.
    return IsAbsent(result) ? sFalse : result;
  });
}

result_t SerializableDataStorage::CreateEnumerator(ISerializableDataEnumerator** out) {
  if (!out) return eInvalidArgument;
  ObjectPtr<SerializableDataEnumerator> enumerator;
  const result_t result =
      Object<SerializableDataEnumerator>::CreateInstance(GetServiceLocator(), enumerator, this);
  if (Succeeded(result)) *out = enumerator.relinquish();
  return result;
}

result_t SerializableDataStorage::Clear() {
  return Run([](IStorage& node, IStorageSerializer&) {
    std::uint32_t count = 0;
    result_t result = node.GetNodesCount(&count);
    // All names are read before the first removal, and if one can't be read, nothing is removed.
    std::vector<string_t> names(Succeeded(result) ? count : 0);
    for (std::uint32_t index = 0; Succeeded(result) && index < count; ++index) {
      result = ReadNodeName(node, index, &names[index]);
    }
    // The last one first: no other has to move up.
    for (; Succeeded(result) && count > 0; --count)
      result = node.RemoveNode(names[count - 1].c_str());
    // When a removal fails, the records behind that one are already gone and those before it
    // remain.
    return result;
  });
}

result_t SerializableDataEnumerator::Reset() {
  return storage_->Run([&](IStorage&, IStorageSerializer&) {
    // 0 means before the first record; otherwise the current record has the index `passed_ - 1`.
    passed_ = 0;
    return sOk;
  });
}

result_t SerializableDataEnumerator::MoveNext() {
  return storage_->Run([&](IStorage& node, IStorageSerializer&) {
    std::uint32_t count = 0;
    // Counts on even past the end: with 2 records, three calls give sOk, sOk and sFalse, and
    // GetKey then asks for index 2 and answers eOutOfRange.
    ++passed_;
    // The count is read at each call, so records added at the end meanwhile are still reached. If
    // the current record is removed, the next one takes its index, and MoveNext passes over it.
    if (Failed(node.GetNodesCount(&count))) return eUnspecified;
    return passed_ <= count ? sOk : sFalse;
  });
}

result_t SerializableDataEnumerator::GetKey(wstring_t* key) {
  return storage_->Run([&](IStorage& node, IStorageSerializer&) {
    string_t name;
    // Any failure to read the name is answered as eOutOfRange, not only an index past the end.
    if (passed_ == 0 || Failed(ReadNodeName(node, passed_ - 1, &name))) return eOutOfRange;
    *key = ToKey(node, name);
    return sOk;
  });
}

result_t SerializableDataEnumerator::GetCurrent(wstring_t* key, anyptr_t* value) {
  return storage_->Run([&](IStorage& node, IStorageSerializer& serializer) {
    ObjectPtr<IStorage> child;
    if (passed_ == 0 || Failed(node.GetNode(passed_ - 1, child.Ref()))) return eOutOfRange;
    // GetKey enters Run again on the same thread, so `mutex_` has to be recursive. `*key` is
    // already set when Deserialize fails.
    const result_t result = GetKey(key);
    return Failed(result) ? result : serializer.Deserialize(value, child.get());
  });
}

result_t SerializableDataStorageFactory::CreateSerializableDataStorage(
    IStorage* node, ISerializableDataStorage** out) {
  if (!node || !out) return eInvalidArgument;
  ObjectPtr<IStorageSerializer> serializer;
  // The serializer is fetched before the storage is made, so without one there is no storage and
  // `*out` stays as it was.
  result_t result = GetInterface(GetServiceLocator(), serializer, CLSID_StorageSerializer);
  if (Failed(result)) return result;
  ObjectPtr<SerializableDataStorage> storage;
  result = Object<SerializableDataStorage>::CreateInstance(
      GetServiceLocator(), storage, std::move(serializer), ObjectPtr<IStorage>(node));
  if (Succeeded(result)) *out = storage.relinquish();
  return result;
}

}  // namespace oxu
