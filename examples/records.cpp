// Stores a record as XML, in a JSON file and as bytes, and restores it.
#include <cstdio>
#include <filesystem>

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

int main() {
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
  const auto path = std::filesystem::temp_directory_path() / "oxu-example-settings.json";
  host::NewFile file(host, path);
  ThrowIfFailed(
      host.Get<IJsonStorageFactory>()->CreateJsonStorage(file.io(), nullptr, root.Ref()));
  ThrowIfFailed(host.Get<IStorageSerializer>()->Serialize(anyptr_view_t(settings), root.get()));
  ThrowIfFailed(root->Flush());
  std::printf("%ju bytes in %s\n", file.Keep(), path.c_str());

  std::filesystem::remove(path);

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
}
