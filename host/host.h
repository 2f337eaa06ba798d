// A host, ready to use: the loaded module, its root locator, and the services that its components
// expect.
//
//   oxu::host::Host host;
//   auto timer = host.Get<oxu::ITimer>();                            // a service that is there
//   auto files = host.Make<oxu::IFileIoFactory>(CLSID_FileIoFactory);  // a new object of any class
//
// Failures are raised as oxu::exception, which tells the result code. Objects should be released
// before their Host ends. All operations may be called on any thread.
//
// The process may fork. The child has no threads of the module's, so it can use neither its copy of
// the Host nor the objects that came from it, only a Host of its own. Even that can crash or wait for
// good when another thread of the parent was just loading a library, as parts of the module do when
// they are first used, or calling one of the system's, such as the resolver: what was begun there
// stays half done. A child had better leave with _exit: the copy's end waits for nothing and leaves
// the folder to the parent, but that of other objects may wait for good.
#pragma once

#include <unistd.h>

#include <filesystem>
#include <string_view>

#include <oxu/host/default_services.h>
#include <oxu/host/environment.h>
#include <oxu/host/feature_flags.h>
#include <oxu/host/module.h>
#include <oxu/host/service_locator.h>
#include <oxu/runtime/class_id.h>
#include <oxu/runtime/get_interface.h>
#include <oxu/tracing/trace_channel.h>

namespace oxu::host {

struct HostOptions {
  std::filesystem::path module_path = OXU_MODULE_PATH;
  // "%Data%": where databases, caches and keys outlive the process. What lies there is only as safe
  // as the folder, which keeps its rights; one that is missing is made for the process's user alone.
  // Processes may share it, save for settings and schedules (IPersistentStorage). These are for one
  // at a time: each process saves all that it knows, and of several the last one wins. Give each a
  // folder, or a storage of its own (see Provide).
  // Empty: a temporary one, removed with the Host. What a killed process leaves is the system's to
  // clean. Cleaners that ask for no lock, as tmpreaper, take an idle service's folder, too.
  // In any case the folder that TMPDIR names, or else /tmp, must exist.
  std::filesystem::path data_folder = {};
  // Both optional. The module's own tracer writes nowhere until it is given a channel.
  ObjectPtr<IAllocator> allocator = {};
  ObjectPtr<ITracer> tracer = {};
};

class Host {
 public:
  explicit Host(const HostOptions& options = {});
  Host(const Host&) = delete;
  Host& operator=(const Host&) = delete;
  // Ends the services, the latest first, and waits for their threads. In a forked process it does
  // neither.
  ~Host();

  // A new object of any class, as the interface T.
  template <class T, class Class>
  ObjectPtr<T> Make(Class id) const {
    ObjectPtr<T> object;
    ThrowIfFailed(module_.Create(locator(), id, object));
    return object;
  }

  // A service: the framework's, the host's own, or else the kit's, which is made on first use (see
  // wiring.cpp).
  template <class T>
  ObjectPtr<T> Get(std::uint32_t key = 0) const {
    return GetInterfaceOrThrow<T>(locator(), key, SourcePosition::Here());
  }

  // Adds a service, or replaces one of the kit for all who look for it from now on.
  template <class T>
  void Provide(const ObjectPtr<T>& service, std::uint32_t key = 0) {
    own_services_->Set(service, key);
  }
  // Components find no such service of the kit from now on.
  void Withhold(iid_t id) { default_services_->Withhold(id); }

  // One line for the trace, if its level is wanted.
  void Trace(std::uint32_t level, std::string_view text) const;
  // For the module's own tracer: its lines up to `level` go, with time and level in front, to a
  // channel or the console. Without a channel none is even formatted.
  void TraceTo(ITraceChannel* channel, std::uint32_t level = kTraceInfo) const;
  void TraceToConsole(std::uint32_t level) const;

  // Knows "Data", "DataFolder", "BaseFolder", "TempIODirectory", "Report" and "Localization".
  Environment& environment() const { return *environment_; }
  FeatureFlags& flags() const { return *flags_; }
  IServiceLocator* locator() const { return locator_.get(); }
  const Module& module() const { return module_; }
  const std::filesystem::path& data_folder() const { return data_folder_.path(); }

 private:
  class DataFolder {
   public:
    explicit DataFolder(const std::filesystem::path& path);
    ~DataFolder();
    void Abandon() { temporary_ = false; }
    const std::filesystem::path& path() const { return path_; }

   private:
    bool temporary_;
    int lock_ = -1;  // not closed in a forked process, where its number may be another file's
    std::filesystem::path path_;
  };

  void MakeRootLocator(const HostOptions& options);
  void AddServices(const HostOptions& options);
  void Shutdown();
  void Abandon();

  const pid_t process_ = getpid();
  const Module module_;
  DataFolder data_folder_;
  const ObjectPtr<Environment> environment_ = MakeObject<Environment>();
  const ObjectPtr<FeatureFlags> flags_ = MakeObject<FeatureFlags>();
  const ObjectPtr<ServiceLocator> own_services_ = MakeObject<ServiceLocator>();
  const ObjectPtr<DefaultServices> default_services_ = MakeObject<DefaultServices>(*this);
  ObjectPtr<IServiceLocator> locator_;
};

}  // namespace oxu::host
