#include <oxu/host/persistent_file.h>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <filesystem>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

#include <oxu/host/host.h>
#include <oxu/host/persistent_storage.h>
#include <oxu/host/wide_path.h>
#include <oxu/runtime/exception.h>
#include <oxu/serialization/node_copy.h>
#include <oxu/serialization/xml_storage.h>
#include <oxu/services/scheduler.h>

namespace oxu::host {
namespace {

constexpr char kSchedules[] = "schedules";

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

enum Part { kDelivery, kIds, kSettings };

// What the file says of a schedule; nothing when there is none.
struct Schedule {
  // The entry tells when it was delivered, what is below that its ids, and all below these how it
  // was set. But how often it is still to come changes with its deliveries.
  void Read(const NodeCopy& node, int level = kDelivery) {
    for (const auto& [name, value] : node.values) {
      const int part = name == "executionCount" ? kDelivery : std::min<int>(level, kSettings);
      parts[part] += std::u16string_view(*value.get_if<wstring_t>());  // as all values in XML
      parts[part] += u'\0';
    }
    for (const NodeCopy& each : node.nodes) Read(each, level + 1);
  }
  bool operator==(const Schedule& other) const { return parts == other.parts; }

  NodeCopy entry;
  std::array<std::u16string, 3> parts;
};

using Schedules = std::map<std::u16string, Schedule>;  // by their ids

Schedules ReadSchedules(IStorage* root) {
  Schedules schedules;
  ObjectPtr<IStorage> node;
  if (Failed(root->GetNode(kSchedules, node.Ref()))) return schedules;
  for (const NodeCopy& entry : CopyNode(node.get()).nodes) {
    Schedule schedule{entry, {}};
    schedule.Read(entry);
    schedules.emplace(schedule.parts[kIds], schedule);
  }
  return schedules;
}

// Between processes. Nobody waits for long: another one may have been halted.
class SavingLock {
 public:
  explicit SavingLock(const std::filesystem::path& file)
      : lock_(open(file.c_str(), O_RDONLY | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0644)) {
    for (int left = 100; left > 0 && flock(lock_, LOCK_EX | LOCK_NB) != 0; --left) {
      if (errno != EWOULDBLOCK) break;  // there are no locks here
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
  }
  SavingLock(const SavingLock&) = delete;
  SavingLock& operator=(const SavingLock&) = delete;
  ~SavingLock() {
    flock(lock_, LOCK_UN);  // a forked process may have it too
    close(lock_);
  }

 private:
  const int lock_;
};

class PersistentFile : public PersistentStorage {
 public:
  PersistentFile(ObjectPtr<IXmlStorageFactory> factory, std::filesystem::path path,
                 ObjectPtr<IStorage> root)
      : PersistentStorage(std::move(root)),
        factory_(std::move(factory)),
        path_(std::move(path)),
        own_(ReadSchedules(root_.get())),
        saved_(own_),
        written_(own_) {
    SaveChanges();  // a new file counts as one
  }
  ~PersistentFile() { SaveChanges(); }

  result_t Flush() override try {
    const std::lock_guard guard(mutex_);
    const SavingLock lock(path_.native() + ".lock");
    // The scheduler writes all that it knows, or nothing.
    const Schedules present = ReadSchedules(root_.get());
    if (present != written_) own_ = present;
    const wstring_t path(WidePath(path_));
    ObjectPtr<IStorage> file;
    const bool is_there = Succeeded(factory_->CreateFromFile(&path, true, file.Ref()));
    Schedules all = is_there ? ReadSchedules(file.get()) : written_;
    Schedules either = own_;
    either.insert(saved_.begin(), saved_.end());
    for (const auto& [ids, unused] : either) {
      const Schedule &before = saved_[ids], &now = own_[ids];
      Schedule& there = all[ids];
      // A delivery, which may be the last, leaves what another process has set anew or removed.
      const std::u16string &known = before.parts[kSettings], &wanted = now.parts[kSettings];
      const bool is_set = !wanted.empty() && wanted != known;
      if (now != before && (is_set || there.parts[kSettings] == known)) there = now;
    }
    const auto is_none = [](const auto& each) { return each.second == Schedule(); };
    std::erase_if(all, is_none);
    std::erase_if(own_, is_none);  // or those that are gone would be looked at for ever
    if (all != present) {
      NodeCopy schedules{kSchedules, {}, {}};
      for (const auto& [ids, schedule] : all) schedules.nodes.push_back(schedule.entry);
      root_->RemoveNode(kSchedules);
      AddCopy(schedules, root_.get());
    }
    written_ = std::move(all);  // also on a full disk, or the others' would pass for own ones
    const result_t result = root_->Flush();
    if (Succeeded(result)) saved_ = own_;
    return result;
  } catch (const exception& error) {
    return error.GetResultCode();
  } catch (const std::bad_alloc&) {
    return eOutOfMemory;
  }

 private:
  // The XML storage would do so by itself at the end, but without what others have changed.
  void SaveChanges() {
    ObjectPtr<IXmlStorageChanges> changes;  // an older module has none
    oxu::QueryInterface(root_.get(), changes);
    if (!changes || changes->HasChanged() == sOk) Flush();
  }

  const ObjectPtr<IXmlStorageFactory> factory_;
  const std::filesystem::path path_;
  std::mutex mutex_;
  Schedules own_;      // what this process knows
  Schedules saved_;    // what it knew when it last saved
  Schedules written_;  // what it knows, with those of the others
};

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
  return MakeObject<PersistentFile>(factory, FileOf(host), std::move(root));
}

ObjectPtr<IObject> MakeScheduler(const Host& host) {
  const auto storage = host.Get<IPersistentStorage>();
  // The scheduler would add them, and the end of a process that changes nothing else would write
  // away what others have stored since.
  ObjectPtr<IStorage> schedules;
  if (Failed(storage->GetNode(kSchedules, schedules.Ref())) &&
      Succeeded(storage->AddNode(kSchedules, schedules.Ref()))) {
    storage->Flush();
  }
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
