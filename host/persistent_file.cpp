#include <oxu/host/persistent_file.h>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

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

using Nodes = std::vector<NodeCopy>;

// In XML all values are texts.
bool HaveSameValues(const NodeCopy& one, const NodeCopy& other) {
  return std::ranges::equal(one.values, other.values, [](const auto& a, const auto& b) {
    return a.first == b.first &&
           *a.second.template get_if<wstring_t>() == *b.second.template get_if<wstring_t>();
  });
}

bool AreSame(const NodeCopy& one, const NodeCopy& other) {
  return one.name == other.name && HaveSameValues(one, other) &&
         std::ranges::equal(one.nodes, other.nodes, AreSame);
}

// The entry of a schedule says when it was delivered, what is below that its ids, and what is below
// these how it was set.
bool AreOfOneSchedule(const NodeCopy& one, const NodeCopy& other) {
  return std::ranges::equal(one.nodes, other.nodes, HaveSameValues);
}
bool AreSetAlike(const NodeCopy& one, const NodeCopy& other) {
  return std::ranges::equal(one.nodes, other.nodes, AreSame);
}

Nodes ReadSchedules(IStorage* root) {
  ObjectPtr<IStorage> schedules;
  return root && Succeeded(root->GetNode(kSchedules, schedules.Ref()))
             ? CopyNode(schedules.get()).nodes
             : Nodes();
}

bool Has(const Nodes& nodes, const NodeCopy& node, decltype(AreSame)* are_same) {
  return std::ranges::any_of(nodes, [&](const NodeCopy& each) { return are_same(each, node); });
}

Nodes Without(Nodes nodes, const Nodes& others, decltype(AreSame)* are_same) {
  std::erase_if(nodes, [&](const NodeCopy& node) { return Has(others, node, are_same); });
  return nodes;
}

// Between processes. Nobody waits for long: another one may have been halted.
class SavingLock {
 public:
  explicit SavingLock(const std::filesystem::path& file)
      : lock_(open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600)) {
    for (int left = lock_ < 0 ? 0 : 100; left > 0 && flock(lock_, LOCK_EX | LOCK_NB) != 0; --left) {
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
        written_(own_) {}

  result_t Flush() override try {
    const std::lock_guard guard(mutex_);
    const SavingLock lock(path_.native() + ".lock");
    // The scheduler writes all that it knows, or nothing.
    const Nodes present = ReadSchedules(root_.get());
    const Nodes own = std::ranges::equal(present, written_, AreSame) ? own_ : present;
    Nodes all = present;
    const wstring_t path(WidePath(path_));
    ObjectPtr<IStorage> file;
    if (Succeeded(factory_->CreateFromFile(&path, true, file.Ref()))) {
      all = ReadSchedules(file.get());
      Nodes changed = Without(own, own_, AreSame);
      // A delivery brings nothing back that another process has set anew or removed.
      std::erase_if(changed, [&](const NodeCopy& node) {
        return Has(own_, node, AreSetAlike) && !Has(all, node, AreSetAlike);
      });
      const Nodes removed = Without(own_, own, AreOfOneSchedule);
      all = Without(Without(all, removed, AreOfOneSchedule), changed, AreOfOneSchedule);
      std::ranges::copy(changed, std::back_inserter(all));
    }
    if (!std::ranges::equal(all, present, AreSame)) {
      root_->RemoveNode(kSchedules);
      AddCopy({kSchedules, {}, all}, root_.get());
    }
    const result_t result = root_->Flush();
    if (Failed(result)) return result;
    own_ = own;
    written_ = std::move(all);
    return result;
  } catch (const exception& error) {
    return error.GetResultCode();
  } catch (const std::bad_alloc&) {
    return eOutOfMemory;
  }

 private:
  const ObjectPtr<IXmlStorageFactory> factory_;
  const std::filesystem::path path_;
  std::mutex mutex_;
  Nodes own_;      // what this process knows
  Nodes written_;  // with those of the others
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
