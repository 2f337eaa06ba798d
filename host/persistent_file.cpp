#include <oxu/host/persistent_file.h>

#include <algorithm>
#include <filesystem>
#include <utility>

#include <oxu/host/host.h>
#include <oxu/host/persistent_storage.h>
#include <oxu/host/wide_path.h>
#include <oxu/runtime/exception.h>
#include <oxu/serialization/xml_storage.h>
#include <oxu/services/scheduler.h>

namespace oxu::host {
namespace {

std::filesystem::path FileOf(const Host& host) { return host.data_folder() / "persistent.xml"; }

// Keeps a copy of the file as it is.
void SetAside(const Host& host, const char* reason) {
  const std::filesystem::path file = FileOf(host);
  std::filesystem::path copy = file;
  copy += ".bak";
  std::filesystem::copy_file(file, copy, std::filesystem::copy_options::overwrite_existing);
  host.Trace(kTraceError, file.string() + ' ' + reason + "; a copy of it is " + copy.string());
}

// What a record answers that can't be read. Other failures are no reason to give it up.
constexpr result_t kUnreadable[] = {eInvalidArgument, eNotMatched,   eInvalidType,
                                    eOutOfRange,      eFileNotFound, ePathNotFound};

}  // namespace

ObjectPtr<IObject> OpenPersistentFile(const Host& host) {
  const wstring_t path(WidePath(FileOf(host)));
  const auto factory = host.Get<IXmlStorageFactory>();
  ObjectPtr<IStorage> root;
  result_t result = factory->CreateFromFile(&path, false, root.Ref());
  if (result == eMediaError) {  // it is no XML
    SetAside(host, "is damaged");
    std::filesystem::remove(FileOf(host));
    result = factory->CreateFromFile(&path, false, root.Ref());
  }
  ThrowIfFailed(result);
  return MakeObject<PersistentStorage>(std::move(root));
}

ObjectPtr<IObject> MakeScheduler(const Host& host) {
  constexpr char kSchedules[] = "schedules";

  const auto storage = host.Get<IPersistentStorage>();
  ObjectPtr<IScheduler> scheduler;
  result_t result = host.module().Create(host.locator(), CLSID_Scheduler, scheduler);
  // A storage of the host's own is left as it is.
  if (std::ranges::count(kUnreadable, result) != 0 &&
      dynamic_cast<PersistentStorage*>(storage.get())) {
    SetAside(host, "has schedules that can't be read");
    ThrowIfFailed(storage->RemoveNode(kSchedules));
    ThrowIfFailed(storage->Flush());
    result = host.module().Create(host.locator(), CLSID_Scheduler, scheduler);
  }
  ThrowIfFailed(result);
  return scheduler;
}

}  // namespace oxu::host
