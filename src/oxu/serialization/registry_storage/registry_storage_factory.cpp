#include "oxu/serialization/registry_storage/registry_storage_factory.h"

#include <algorithm>
#include <optional>
#include <string_view>

#include "oxu/runtime/trace/prefix_tracer.h"
#include "oxu/serialization/registry_storage/registry_node.h"

namespace oxu {
namespace {

using platform::KeyRoot;

// Takes the name of a root off a path, whatever its case.
std::optional<KeyRoot> TakeRoot(std::string_view* path) {
  constexpr struct {
    std::string_view name;
    KeyRoot root;
  } kRoots[] = {
      {"hklm", KeyRoot::kLocalMachine},
      {"HKEY_LOCAL_MACHINE", KeyRoot::kLocalMachine},
      {"hkcu", KeyRoot::kCurrentUser},
      {"HKEY_CURRENT_USER", KeyRoot::kCurrentUser},
      {"hkcr", KeyRoot::kClassesRoot},
      {"HKEY_CLASSES_ROOT", KeyRoot::kClassesRoot},
      {"hku", KeyRoot::kUsers},
      {"HKEY_USERS", KeyRoot::kUsers},
      {"hkpd", KeyRoot::kPerformanceData},
      {"HKEY_PERFORMANCE_DATA", KeyRoot::kPerformanceData},
      {"hkcc", KeyRoot::kCurrentConfig},
      {"HKEY_CURRENT_CONFIG", KeyRoot::kCurrentConfig},
      {"hkdd", KeyRoot::kDynData},
      {"HKEY_DYN_DATA", KeyRoot::kDynData},
  };
  for (const auto& entry : kRoots) {
    const std::string_view head = path->substr(0, entry.name.size());
    if (!text::EqualsIgnoreCaseAscii(head, entry.name)) continue;
    path->remove_prefix(head.size());
    return entry.root;
  }
  return std::nullopt;
}

void SkipSeparator(std::string_view* path) {
  if (path->starts_with('\\')) path->remove_prefix(1);
}

}  // namespace

RegistryStorageFactory::RegistryStorageFactory(IServiceLocator* locator)
    : ObjectBase(locator), trace_(MakePrefixTracer("regs", tracer())) {}

result_t RegistryStorageFactory::OpenRegistryStorage(const char* path, IStorage** out,
                                                     bool create) {
  constexpr std::uint8_t kUsualView = 0;
  return OpenRegistryStorageView(path, &kUsualView, create, out);
}

result_t RegistryStorageFactory::OpenRegistryStorageView(const char* path, const std::uint8_t* view,
                                                         bool create, IStorage** out) {
  return Guarded(trace_, "Registry storage:", [&] {
    if (!view) ThrowCheckFailed();
    const std::uint32_t access = *view <= 2 ? kRegistryUsualAccess | *view : 0;
    return OpenRegistryStorageWithAccess(path, &access, create, out);
  });
}

result_t RegistryStorageFactory::OpenRegistryStorageWithAccess(const char* path,
                                                               const std::uint32_t* access,
                                                               bool create, IStorage** out) {
  return Guarded(trace_, "Registry storage:", [&]() -> result_t {
    if (!path || !access || !out) ThrowCheckFailed();
    std::string_view rest = path;
    SkipSeparator(&rest);
    const std::optional<KeyRoot> root = TakeRoot(&rest);
    if (!root) return eInvalidArgument;
    SkipSeparator(&rest);

    const auto view =
        *access & kRegistry32BitView ? platform::KeyView::k32Bit : platform::KeyView::k64Bit;
    ObjectPtr<RegistryNode> node;
    const result_t result = RegistryNode::Open(
        {allocator(), trace_, *access}, platform::Key(*root, view), rest.data(), create, node);
    if (Succeeded(result)) *out = node.relinquish();
    return result;
  });
}

result_t RegistryStorageFactory::Load(const char16_t* path) {
  return Guarded(trace_, "Registry storage:", [&] {
    if (!path) ThrowCheckFailed();
    return Win32ErrorToResult(platform::LoadKeys(path));
  });
}

result_t RegistryStorageFactory::Save(const char16_t* path) {
  return Guarded(trace_, "Registry storage:", [&] {
    if (!path) ThrowCheckFailed();
    return Win32ErrorToResult(platform::SaveKeys(path));
  });
}

}  // namespace oxu
