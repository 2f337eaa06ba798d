// Stores a record as XML, in a JSON file and as bytes, and restores it.
#include <cstdio>
#include <stdexcept>

#include <oxu/host/explain.h>
#include <oxu/host/files.h>
#include <oxu/host/host.h>
#include <oxu/runtime/value/record.h>
#include <oxu/serialization/json_storage.h>
#include <oxu/serialization/storage_serializer.h>
#include <oxu/serialization/xml_storage.h>

using namespace oxu;

struct Settings {
  string_t name;
  std::uint32_t connections = 0;
};
// Any record becomes one that can be stored with a line like this.
OXU_RECORD(Settings, 0x5E771265, name, connections);

int main() try {
  const host::Host host;
  Settings settings{"example", 8};

  // Into a tree: XML here, JSON or the registry in the same way.
  wstring_t xml;
  ObjectPtr<IStorage> root;
  ThrowIfFailed(host.Get<IXmlStorageFactory>()->CreateFromWideString(&xml, false, root.Ref()));
  ThrowIfFailed(host.Get<IStorageSerializer>()->Serialize(anyptr_view_t(settings), root.get()));
  ThrowIfFailed(root->Flush());
  std::printf("%s", text::ToUtf8(xml).c_str());

  // Into a new file, which takes the place of an older one when it is whole: a process that is
  // killed leaves one of the two.
  const auto path = host.data_folder() / "settings.json";
  host::NewFile file(host, path);
  ThrowIfFailed(host.Get<IJsonStorageFactory>()->CreateJsonStorage(file.io(), nullptr, root.Ref()));
  ThrowIfFailed(host.Get<IStorageSerializer>()->Serialize(anyptr_view_t(settings), root.get()));
  ThrowIfFailed(root->Flush());
  std::printf("%ju bytes in %s\n", file.Keep(), path.c_str());

  // And back. What can't be read is told by the field that it is for.
  const auto json = host::OpenToRead(host, path);
  host::ThrowIfFailedOn(path.native(), host.Get<IJsonStorageFactory>()->OpenJsonStorage(
                                           json.get(), true, nullptr, root.Ref()));
  anyptr_t saved{Settings()};
  ObjectPtr<IErrorDescription> errors;
  if (Failed(host.Get<IStorageSerializer2>()->DeserializeEx(&saved, root.get(), 0, errors.Ref()))) {
    wstring_t reason;
    ThrowIfFailed(errors->GetErrorDescription(&reason));
    throw std::runtime_error(path.string() + ": " + text::ToUtf8Lossy(reason).c_str());
  }

  // Into bytes, and back.
  const auto binary = host.Get<IBinarySerializer>();
  const auto memory = host.Get<IAllocator>();
  std::uint8_t* bytes = nullptr;
  std::uint32_t size = 0;
  ThrowIfFailed(binary->SerializeToBuffer(anyptr_view_t(settings), memory.get(), &bytes, &size, 0));
  anyptr_t restored{Settings()};
  const result_t result = binary->DeserializeFromBuffer({bytes, bytes + size}, &restored, &size, 0);
  memory->Free(bytes);
  ThrowIfFailed(result);
  std::printf("%u bytes gave back \"%s\"\n", size, restored.get<Settings>().name.c_str());
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", host::Explain(error).c_str());
  return 1;
}
