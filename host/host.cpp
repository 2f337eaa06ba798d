/*
 * Builds a running host from the loaded module: a data folder, a root locator made by the module,
 * and two providers registered with it, one for the host's own services and one for the kit's. The
 * constructor makes the locator first, since AddServices gets the registry through it. Shutdown
 * undoes this in the process that made the host, whereas a forked copy goes through Abandon.
 * Members are destroyed in reverse order, so module_ outlasts the objects that came from it.
 */
#include <oxu/host/host.h>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <initializer_list>
#include <system_error>

#include <openssl/crypto.h>

#include <oxu/host/private_folder.h>
#include <oxu/host/wide_path.h>
#include <oxu/services/root_locator.h>

namespace oxu::host {
namespace {

class HeapAllocator : public Implements<IAllocator> {
 public:
  void* Alloc(std::size_t size) override { return std::malloc(size); }
  void* Realloc(void* block, std::size_t size) override { return std::realloc(block, size); }
  void Free(void* block) override { std::free(block); }
};

}  // namespace

// An empty path asks for a temporary folder, which the destructor removes. A given one is made
// absolute, so that a later change of the working directory doesn't move it.
Host::DataFolder::DataFolder(const std::filesystem::path& path) : temporary_(path.empty()) {
  if (!temporary_) {
    path_ = std::filesystem::absolute(path);
    MakePrivateFolder(path_);
    CloseOldFiles(path_);
    return;
  }
  std::string name = std::filesystem::temp_directory_path() / "oxu-XXXXXX";
  if (!mkdtemp(name.data())) throw std::system_error(errno, std::generic_category(), name);
  // mkdtemp has by now replaced the X's in `name` with the folder's real ending.
  path_ = name;
  // systemd-tmpfiles, which cleans by age, passes over a folder that somebody has locked.
  lock_ = open(path_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  flock(lock_, LOCK_SH);
}

Host::DataFolder::~DataFolder() {
  if (!temporary_) return;
  std::error_code ignored;
  std::filesystem::remove_all(path_, ignored);
  close(lock_);
}

Host::Host(const HostOptions& options)
    : module_(options.module_path.c_str()), data_folder_(options.data_folder) {
  // A request on libcurl may outlive the host, and `exit` must not free OpenSSL's tables under it.
  // This has no effect when the program has used OpenSSL before.
  OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
  MakeRootLocator(options);
  try {
    AddServices(options);
  } catch (...) {
    // The destructor doesn't run for a constructor that throws, so what has been started must be
    // ended here.
    Shutdown();
    throw;
  }
}

Host::~Host() {
  // A forked child has another process number than the one saved at construction.
  if (process_ == getpid()) {
    Shutdown();
  } else {
    Abandon();
  }
}

void Host::MakeRootLocator(const HostOptions& options) {
  ObjectPtr<ServiceLocator> parent;
  // Without either option the parent stays null. If only one is given, the other is filled in,
  // from the module's own tracer or the C heap.
  if (options.allocator || options.tracer) {
    ObjectPtr<ITracer> tracer = options.tracer;
    if (!tracer) ThrowIfFailed(module_.Create(nullptr, CLSID_Tracer, tracer));
    parent = MakeObject<ServiceLocator>();
    parent->Set(tracer);
    parent->Set<IAllocator>(options.allocator ? options.allocator : MakeObject<HeapAllocator>());
  }
  ThrowIfFailed(module_.Create(parent.get(), CLSID_RootServiceLocator, locator_));
  // Only the module's own tracer is silenced; one from the caller keeps its level and sink.
  if (!options.tracer) TraceTo(nullptr);
}

void Host::AddServices(const HostOptions& options) {
  environment_->Set(u"Data", WidePath(data_folder()));
  environment_->Set(u"DataFolder", WidePath(data_folder()));
  environment_->Set(u"Report", WidePath(data_folder() / "report"));
  environment_->Set(u"BaseFolder", WidePath(options.module_path.parent_path()));
  // Temporary files are made in no folder that is a link.
  environment_->Set(u"TempIODirectory",
                    WidePath(canonical(std::filesystem::temp_directory_path())));
  environment_->Set(u"Localization", u"en");
  SetDefaultFlags(*flags_);
  Provide<IEnvironment>(environment_);
  Provide<IFeatureFlags>(flags_);

  const auto providers = Get<IServiceProviderRegistry>();
  ThrowIfFailed(providers->RegisterProvider(own_services_.get()));
  ThrowIfFailed(providers->RegisterProvider(default_services_.get()));
}

void Host::Shutdown() {
  // The kit's services end while the host's own and the locator are still there for them to use.
  default_services_->Close();
  own_services_->Clear();
  QueryInterfaceOrThrow<IShutdown>(locator_.get())->Shutdown();
}

// In a forked process, whose copies of the services would wait for threads that they don't have.
void Host::Abandon() {
  for (IObject* const held : std::initializer_list<IObject*>{locator_.get(), own_services_.get(),
                                                             default_services_.get()}) {
    // This reference is never given back, so the members' destructors don't bring the count to
    // zero and the objects are left as they are.
    held->AddRef();
  }
  data_folder_.Abandon();
}

void Host::Trace(std::uint32_t level, std::string_view text) const {
  const auto tracer = Get<ITracer>();
  const auto size = static_cast<std::uint32_t>(text.size());
  TraceBuffer line;
  // Without a buffer there is nothing to commit, and the line is dropped.
  if (tracer->GetBuffer(level, &line, size) != sOk) return;
  text.copy(line.buffer, size);
  tracer->Commit(line.buffer, size);
}

// Lines go from the tracer through a new formatting channel to `channel`. With null, the level
// becomes 0 and the sink is taken away.
void Host::TraceTo(ITraceChannel* channel, std::uint32_t level) const {
  ObjectPtr<ITraceChannel> first;
  if (channel) {
    const auto format = Make<IFormattingChannel>(CLSID_FormattingChannel);
    ThrowIfFailed(format->SetNext(channel));
    first = QueryInterfaceOrThrow<ITraceChannel>(format.get());
  }
  const auto tracer = QueryInterfaceOrThrow<ITraceSinkHolder>(Get<ITracer>().get());
  ThrowIfFailed(tracer->SetLevel(channel ? level : 0));
  ThrowIfFailed(tracer->SetSink(first.get()));
}

void Host::TraceToConsole(std::uint32_t level) const {
  TraceTo(Make<ITraceChannel>(CLSID_ConsoleChannel).get(), level);
}

}  // namespace oxu::host
