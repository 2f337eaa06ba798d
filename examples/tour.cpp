// A host at work, to be read from top to bottom: it loads the module, makes a service locator, uses
// what it finds there, and unloads everything again. Each step prints what came out of it; the
// first one that fails ends the program.
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>
#include <stdexcept>
#include <string>
#include <string_view>

#include <oxu/runtime/file_io.h>
#include <oxu/runtime/value/record.h>
#include <oxu/serialization/json_storage.h>
#include <oxu/serialization/storage_serializer.h>
#include <oxu/serialization/xml_storage.h>
#include <oxu/services/root_locator.h>
#include <oxu/services/scheduler.h>
#include <oxu/threading/timer.h>
#include <oxu/tracing/trace_channel.h>

#include <oxu/host/module.h>
#include <oxu/host/persistent_storage.h>
#include <oxu/host/service_locator.h>

namespace example {

using oxu::ObjectPtr;

// Any record becomes one that can be stored with a line like this.
struct Settings {
  oxu::string_t name;
  std::uint32_t connections = 0;
  oxu::types::vector_t<oxu::string_t> servers;
};
OXU_RECORD(Settings, 0x5E771265, name, connections, servers);

// Turns a failed result into an exception that names the step, as in "add a task: " and then the
// text of the code. Every success code passes, not just sOk, so a caller that must tell those
// apart has to look at the result itself, as TraceLine does.
void Check(oxu::result_t result, const char* step) {
  if (oxu::Succeeded(result)) return;
  throw std::runtime_error(std::string(step) + ": " + std::string(oxu::ResultCodeToText(result)));
}

// An object of the host's own, for the module to call: a task, which pools and timers run.
class Task : public oxu::Implements<oxu::IRunnable> {
 public:
  explicit Task(std::function<void()> work) : work_(std::move(work)) {}
  // The argument is not used, and the result is sOk whatever the work did. Work that has something
  // to report does so through what it has captured.
  oxu::result_t Run(void*) override {
    work_();
    return oxu::sOk;
  }

 private:
  const std::function<void()> work_;
};

// Tells a waiting thread that the schedule has called. The flag is set before the notification,
// and wait(false) returns at once when it is already true, so a call that comes before the wait is
// not missed.
class Receiver : public oxu::Implements<oxu::IScheduleReceiver> {
 public:
  oxu::result_t OnSchedule(std::uint32_t) override {
    called = true;
    called.notify_all();
    return oxu::sOk;
  }

  std::atomic<bool> called{false};
};

// A new temporary folder that is deleted with everything in it when this object ends. Run declares
// it before the module and the services, so it outlives both and their files stay in place while
// they work.
class Folder {
 public:
  Folder() {
    // mkdtemp writes the real name over the six X, so it needs a string that it can change. path_
    // is set only afterwards, from the changed string.
    std::string path = std::filesystem::temp_directory_path() / "oxu-example-XXXXXX";
    if (!mkdtemp(path.data())) throw std::runtime_error("no folder for the example's files");
    path_ = path;
  }
  ~Folder() { std::filesystem::remove_all(path_); }

  std::filesystem::path operator/(const char* name) const { return path_ / name; }
  const std::filesystem::path& path() const { return path_; }

 private:
  std::filesystem::path path_;
};

// Goes through UTF-16 because the strings of the module are made of char16_t, while the wide
// strings of the standard library have 32-bit characters on Linux.
oxu::wstring_t Wide(const std::filesystem::path& path) {
  return oxu::wstring_t(path.u16string().c_str());
}

// The module's services, from the making of their locator to its end.
class Services {
 public:
  explicit Services(const oxu::host::Module& module) : module_(module) {
    // There is no locator yet to make this one with, hence the nullptr. Make hands this one to the
    // objects that come later.
    Check(module.Create(nullptr, oxu::CLSID_RootServiceLocator, locator_), "make the root locator");
  }
  // The body runs before the members are destroyed, so the services are shut down while the
  // locator is still held, and it is released after that.
  ~Services() {
    ObjectPtr<oxu::IShutdown> end;
    QueryInterface(locator_.get(), end);
    end->Shutdown();
  }

  oxu::IServiceLocator* locator() const { return locator_.get(); }

  // A service that is there already.
  template <class T>
  ObjectPtr<T> Get() const {
    ObjectPtr<T> service;
    Check(GetInterface(locator_.get(), service), "find a service");
    return service;
  }

  // A new object.
  template <class T>
  ObjectPtr<T> Make(oxu::FactoryClass id) const {
    ObjectPtr<T> object;
    // The module makes the object, and the locator is only handed along. Get, in contrast, asks
    // the locator and makes nothing itself.
    Check(module_.Create(locator_.get(), id, object), "make an object");
    return object;
  }

 private:
  // Only a reference, so the module has to outlive this object. In Run it does, being declared in
  // the outer block.
  const oxu::host::Module& module_;
  ObjectPtr<oxu::IServiceLocator> locator_;
};

// Builds the chain from its end: the file is opened, then set behind the formatting channel, which
// at last becomes the sink of the tracer. In this order no line can reach a chain that is only
// half linked.
void TraceToFiles(const Services& services, const Folder& folder) {
  const auto files =
      services.Make<oxu::IRotatingFileChannelFactory>(oxu::CLSID_RotatingFileChannelFactory);
  const auto format = services.Make<oxu::IFormattingChannel>(oxu::CLSID_FormattingChannel);

  oxu::RotatingFileChannelSettings settings;
  settings.folder = Wide(folder.path());
  // ShowTrace opens example.log in this folder, so a change of the folder, the base name or the
  // naming has to be made there too.
  settings.base_name = u"example";
  settings.naming = oxu::kTraceFileFixed;
  settings.maximum_file_size = 1 << 20;
  settings.maximum_files = 3;
  ObjectPtr<oxu::ITraceChannel> file;
  Check(files->Create(&settings, file.Ref()), "open a trace file");
  Check(format->SetNext(file.get()), "chain the channels");

  ObjectPtr<oxu::ITraceChannel> first;
  // The same object under another interface: IFormattingChannel sets what comes next, while a sink
  // is passed as an ITraceChannel.
  Check(QueryInterface(format.get(), first), "use the formatting channel");
  ObjectPtr<oxu::ITraceSinkHolder> tracer;
  Check(QueryInterface(services.Get<oxu::ITracer>().get(), tracer), "find the tracer");
  Check(tracer->SetSink(first.get()), "trace to the file");
}

// The tracer gives a buffer for a line that it wants, and takes it back when it is written.
void TraceLine(oxu::ITracer* tracer, oxu::TraceLevel level, std::string_view text) {
  oxu::TraceBuffer line;
  // Anything but sOk, even another success code, means that there is no buffer to fill. The line
  // is then dropped, and there is nothing to commit.
  if (tracer->GetBuffer(level, &line, static_cast<std::uint32_t>(text.size())) != oxu::sOk) return;
  // copy adds no null at the end; Commit is told the length instead.
  text.copy(line.buffer, text.size());
  tracer->Commit(line.buffer, static_cast<std::uint32_t>(text.size()));
}

// Prints the line that Run has traced and counts all lines, those of the module included. Run
// calls it once the first services have ended, when the tracer no longer writes to the file.
void ShowTrace(const Folder& folder) {
  std::ifstream file(folder / "example.log");
  int lines = 0;
  // A line is taken to end in \r\n: getline stops at the \r, and ignore skips the one character
  // after it. Without that, every line but the first would start with \n.
  for (std::string line; std::getline(file, line, '\r'); file.ignore()) {
    if (line.find("example\tat work") != line.npos) std::printf("trace     %s\n", line.c_str());
    ++lines;
  }
  std::printf("trace     %d lines in example.log\n", lines);
}

void RunTasks(const Services& services) {
  const auto pool = services.Get<oxu::IThreadPool1>();
  std::atomic<int> sum{0};
  for (int i = 1; i <= 1000; ++i) {
    // Each task keeps its own copy of i, but all add to the one sum, which is atomic because tasks
    // may run on several threads at once.
    const auto task = oxu::MakeObject<Task>([&sum, i] { sum += i; });
    Check(pool->AddTask(task.get(), 0), "add a task");
  }
  // Needed for more than the right total, 1000 * 1001 / 2 = 500500: the tasks refer to sum, which
  // is gone when this function returns.
  Check(pool->WaitForAllTasks(), "wait for the tasks");
  std::printf("tasks     1000 have run, and added up to %d\n", sum.load());
}

void RunTimer(const Services& services) {
  const auto timer = services.Get<oxu::ITimer>();
  std::atomic<int> runs{0};
  const auto tick = oxu::MakeObject<Task>([&runs] {
    ++runs;
    runs.notify_all();
  });
  Check(timer->SetPeriodic(tick.get(), 10), "set the timer");
  // wait(seen) blocks as long as runs still equals seen, and the loop then reads the new count.
  // Ticks may be skipped: seen can go from 0 to 1 to 3, and any count of 3 or more ends the loop.
  for (int seen = 0; seen < 3; seen = runs) runs.wait(seen);
  // The tick refers to runs on this stack, so the timer must have finished with it before the
  // function returns.
  Check(timer->CancelAndWait(tick.get()), "cancel the timer");
  std::printf("timer     ticked every 10 ms, until it was cancelled\n");
}

// Takes one record through XML, JSON and bytes, and compares what comes back with the original
// each time. The first two share a serializer and differ only in the storage it is given; the
// bytes have a serializer of their own.
void StoreRecord(const oxu::host::Module& module, const Services& services, const Folder& folder) {
  Settings settings;
  settings.name = "example";
  settings.connections = 8;
  settings.servers.push_back(oxu::string_t("alpha"));
  settings.servers.push_back(oxu::string_t("beta"));

  const auto storages = services.Get<oxu::IStorageSerializer>();
  const auto report = [&](const char* form, const Settings& restored, std::size_t size) {
    // The 2 and "beta" repeat the two servers added above, so a change to that list has to be made
    // here as well.
    if (restored.name != settings.name || restored.connections != settings.connections ||
        restored.servers.size() != 2 || restored.servers[1] != "beta") {
      throw std::runtime_error(std::string(form) + " gave back something else");
    }
    std::printf("%-9s %zu bytes, restored as it was\n", form, size);
  };

  // A record goes into a storage: here an XML file, which Flush writes.
  const auto xml_path = folder / "settings.xml";
  const oxu::wstring_t xml_name = Wide(xml_path);
  const auto xml = services.Get<oxu::IXmlStorageFactory>();
  {
    // The block releases this storage before another one opens the same file.
    ObjectPtr<oxu::IStorage> root;
    Check(xml->CreateFromFile(&xml_name, false, root.Ref()), "make settings.xml");
    Check(storages->Serialize(oxu::anyptr_view_t(settings), root.get()), "store as XML");
    Check(root->Flush(), "write settings.xml");
  }
  {
    ObjectPtr<oxu::IStorage> root;
    Check(xml->CreateFromFile(&xml_name, true, root.Ref()), "open settings.xml");
    // Starts with 0 connections and no servers, so the comparison in report can pass only if
    // Deserialize has filled it.
    oxu::anyptr_t restored{Settings()};
    Check(storages->Deserialize(&restored, root.get()), "restore from XML");
    report("XML", restored.get<Settings>(), std::filesystem::file_size(xml_path));
  }

  // JSON is read from and written to any stream, for instance a file.
  const auto json_path = folder / "settings.json";
  const auto json = services.Make<oxu::IJsonStorageFactory>(oxu::CLSID_JsonStorageFactory);
  {
    // Here the long way that Make shortens: the locator travels in a context, the new object comes
    // back as a plain IObject, and its real interface is asked for in a second step.
    oxu::ConstructionContext context;
    context.locator = services.locator();
    ObjectPtr<oxu::IObject> object;
    Check(module.CreateObject(oxu::CLSID_FileIoFactory, context, object), "make the file factory");
    ObjectPtr<oxu::IFileIoFactory> files;
    Check(QueryInterface(object.get(), files), "use the file factory");
    ObjectPtr<oxu::IIO> stream;
    // Opened for reading as well as writing, since the same stream is read back further down. The
    // folder is new, so the file cannot exist yet.
    Check(files->CreateFileA(json_path.u16string().c_str(), oxu::kFileRead | oxu::kFileWrite, 0,
                             oxu::kFileCreateNew, 0, stream.Ref()),
          "make settings.json");

    ObjectPtr<oxu::IStorage> root;
    Check(json->CreateJsonStorage(stream.get(), nullptr, root.Ref()), "make a JSON storage");
    Check(storages->Serialize(oxu::anyptr_view_t(settings), root.get()), "store as JSON");
    Check(root->Flush(), "write settings.json");

    // Writing has left the position behind the text, so without this the reader would start at the
    // end. The flush has to come first, or the text might not be in the stream yet.
    Check(stream->Seek(oxu::kSeekBegin, 0, nullptr), "go back to the beginning");
    Check(json->OpenJsonStorage(stream.get(), true, nullptr, root.Ref()), "open settings.json");
    oxu::anyptr_t restored{Settings()};
    Check(storages->Deserialize(&restored, root.get()), "restore from JSON");
    report("JSON", restored.get<Settings>(), std::filesystem::file_size(json_path));
  }

  // The binary form is the shortest.
  const auto binary = services.Get<oxu::IBinarySerializer>();
  const auto allocator = services.Get<oxu::IAllocator>();
  std::uint8_t* bytes = nullptr;
  std::uint32_t size = 0;
  // The bytes are allocated with the allocator passed in and belong to this function afterwards,
  // so they must go back to that same allocator.
  Check(binary->SerializeToBuffer(oxu::anyptr_view_t(settings), allocator.get(), &bytes, &size, 0),
        "store as bytes");
  oxu::anyptr_t restored{Settings()};
  std::uint32_t consumed = 0;
  // Kept and checked only after Free, because Check throws on a failure and the bytes would then
  // leak.
  const oxu::result_t result =
      binary->DeserializeFromBuffer({bytes, bytes + size}, &restored, &consumed, 0);
  allocator->Free(bytes);
  Check(result, "restore from bytes");
  report("binary", restored.get<Settings>(), size);
}

// The scheduler keeps its schedules where the host says: here in an XML file.
class ScheduleKeeper {
 public:
  // The order matters: the storage goes into the host's own locator, that locator is registered as
  // a provider, and only then is the scheduler made, so that it can find the storage.
  ScheduleKeeper(const Services& services, const Folder& folder)
      : registry_(services.Get<oxu::IServiceProviderRegistry>()),
        own_services_(oxu::MakeObject<oxu::host::ServiceLocator>()) {
    const oxu::wstring_t path = Wide(folder / "schedules.xml");
    ObjectPtr<oxu::IStorage> root;
    Check(services.Get<oxu::IXmlStorageFactory>()->CreateFromFile(&path, false, root.Ref()),
          "open schedules.xml");
    own_services_->Set(ObjectPtr<oxu::IPersistentStorage>(
        oxu::MakeObject<oxu::host::PersistentStorage>(std::move(root))));
    Check(registry_->RegisterProvider(own_services_.get()), "add the host's own services");
    scheduler_ = services.Make<oxu::IScheduler>(oxu::CLSID_Scheduler);
  }
  // Undoes the constructor backwards. The scheduler is shut down while its storage can still be
  // found, and the provider leaves the registry after that.
  ~ScheduleKeeper() {
    ObjectPtr<oxu::IShutdown> end;
    QueryInterface(scheduler_.get(), end);
    end->Shutdown();
    registry_->UnregisterProvider(own_services_.get());
  }

  oxu::IScheduler* operator->() const { return scheduler_.get(); }

 private:
  const ObjectPtr<oxu::IServiceProviderRegistry> registry_;
  const ObjectPtr<oxu::host::ServiceLocator> own_services_;
  // Declared last, so it is released before the services that it works with.
  ObjectPtr<oxu::IScheduler> scheduler_;
};

constexpr oxu::schedule_receiver_id_t kReceiver = {'e', 'x', 'a', 'm', 'p', 'l', 'e'};

// Only stores the schedule and never starts the scheduler. The keeper ends on return, and what
// remains for AwaitSchedule is schedules.xml.
void SetSchedule(const Services& services, const Folder& folder) {
  const ScheduleKeeper scheduler(services, folder);
  oxu::SecondsSchedule every_second;
  every_second.periodInSeconds = 1;
  Check(scheduler->SetSchedule(kReceiver, 1, every_second), "set a schedule");
  std::printf("schedule  set for every second\n");
}

// Sets no schedule of its own, so the call can come only from the one that SetSchedule has left in
// the file. If that were lost, the wait would not end.
void AwaitSchedule(const Services& services, const Folder& folder) {
  const ScheduleKeeper scheduler(services, folder);
  const auto receiver = oxu::MakeObject<Receiver>();
  // Attached before scheduling starts, so that the first call already has a receiver.
  Check(scheduler->AttachReceiver(kReceiver, receiver.get()), "attach the receiver");
  Check(scheduler->StartScheduling(), "start scheduling");
  receiver->called.wait(false);
  std::printf("schedule  kept over the restart: the receiver was called\n");
}

// Runs two sets of services, one after the other, on one module and one folder; only the files
// carry over. Locals end in reverse order, so the services go before the module, and the module
// before the folder.
void Run(const char* path) {
  const Folder folder;
  const oxu::host::Module module(path);
  std::printf("module    loaded from %s\n", path);
  {
    const Services services(module);
    TraceToFiles(services, folder);
    // ShowTrace looks for exactly this text, tab included.
    TraceLine(services.Get<oxu::ITracer>().get(), oxu::kTraceInfo, "example\tat work");
    RunTasks(services);
    RunTimer(services);
    StoreRecord(module, services, folder);
    SetSchedule(services, folder);
  }
  ShowTrace(folder);
  std::printf("services  shut down, and started again\n");
  {
    const Services services(module);
    AwaitSchedule(services, folder);
  }
  // Both sets of services have ended by now, so an object that still counts here was not released
  // by the steps above.
  if (!module.CanUnload()) throw std::runtime_error("some object of the module is still alive");
  std::printf("module    can be unloaded: no object is left\n");
}

}  // namespace example

int main() {
  try {
    example::Run(OXU_MODULE_PATH);
    return 0;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "failed: %s\n", error.what());
    return 1;
  }
}
