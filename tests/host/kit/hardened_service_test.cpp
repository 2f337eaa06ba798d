// A service under a unit with "SystemCallFilter=~@privileged @resources", which ends the process
// that makes one of those system calls.
#include <grp.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstddef>
#include <cstdio>
#include <iterator>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include <oxu/filesystem_services/shared_file.h>
#include <oxu/filesystem_services/temporary_io.h>
#include <oxu/host/explain.h>
#include <oxu/host/files.h>
#include <oxu/host/host.h>
#include <oxu/host/request_outcome.h>
#include <oxu/host/task.h>
#include <oxu/key_value_storage/key_value_service.h>
#include <oxu/network_services/http/http_client_factory.h>
#include <oxu/persistent_queue/persistent_queue.h>
#include <oxu/serialization/xml_storage.h>
#include <oxu/services/scheduler.h>

#include "support/servers/scripted_server.h"
#include "support/temporary_folder.h"

namespace oxu::host {
namespace {

// As "systemd-analyze syscall-filter" lists them for this architecture.
constexpr unsigned kForbidden[] = {
    // @privileged
    SYS_fchown, SYS_fchownat, SYS_adjtimex, SYS_clock_adjtime, SYS_clock_settime, SYS_settimeofday,
    SYS_delete_module, SYS_finit_module, SYS_init_module, SYS_kexec_file_load, SYS_kexec_load,
    SYS_reboot, SYS_swapoff, SYS_swapon, SYS_acct, SYS_bpf, SYS_capset, SYS_chroot,
    SYS_fanotify_init, SYS_fanotify_mark, SYS_open_by_handle_at, SYS_pivot_root, SYS_quotactl,
    SYS_setdomainname, SYS_setfsuid, SYS_setgroups, SYS_sethostname, SYS_setresuid, SYS_setreuid,
    SYS_setuid, SYS_vhangup,
#ifdef __x86_64__
    SYS_chown, SYS_lchown, SYS_ioperm, SYS_iopl,
#endif
    // @resources
    SYS_ioprio_set, SYS_mbind, SYS_migrate_pages, SYS_move_pages, SYS_sched_setaffinity,
    SYS_sched_setattr, SYS_sched_setparam, SYS_sched_setscheduler, SYS_set_mempolicy,
    SYS_setpriority, SYS_setrlimit};

void Forbid() {
  std::vector<sock_filter> code{BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr))};
  for (const unsigned call : kForbidden) {
    code.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 1));
    code.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_KILL_PROCESS));
  }
  code.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
  const sock_fprog program{static_cast<unsigned short>(code.size()), code.data()};
  if (prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) != 0 ||
      prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) != 0) {
    std::perror("prctl");
    _exit(2);
  }
}

void Download(const Host& host, const std::string& url, const std::filesystem::path& path) {
  using namespace network_services::http_client;
  HttpClientConfig config;
  config.serverAuthenticationStrategy = network_services::kUseZevTrust;
  ObjectPtr<IHttpRequestSender4> client;
  ThrowIfFailed(host.Get<IHttpClientFactory3>()->CreateHttpClientEx(config, client.Ref()));
  const auto outcome = MakeObject<RequestOutcome>();
  ObjectPtr<IHttpAsyncOperation2> request;
  NewFile file(host, path);
  ThrowIfFailed(client->SendRequestAsync(url, HttpRequestParamsView{}, RequestType::kGet, nullptr,
                                         file.io(), outcome.get(), request.Ref()));
  request->Wait();
  outcome->ThrowIfFailed();
  file.Keep();
}

void Store(const Host& host) {
  using namespace persistent_queue;
  ObjectPtr<IProducer> producer;
  ThrowIfFailed(host.Make<IQueueFactory>(CLSID_SqliteQueueFactory)
                    ->CreateProducer("a_", "b", 0, producer.Ref()));
  ThrowIfFailed(producer->Push({1}));
  const vector_t<std::uint8_t> byte{1};
  ThrowIfFailed(host.Get<IKeyValueStorage>()->SetValue(byte, byte));
}

void Save(const Host& host, const std::filesystem::path& folder) {
  const wstring_t xml(WidePath(folder / "saved.xml")), shared(WidePath(folder / "shared"));
  const std::uint32_t patience = 1000;
  ObjectPtr<ISharedFileAccessor> file;
  ThrowIfFailed(host.Make<ISharedFileAccessorFactory>(CLSID_SharedFileAccessorFactory)
                    ->CreateAccessor(shared, &patience, file.Ref()));
  for (const std::uint32_t version : {0, 1}) {
    ThrowIfFailed(file->Write({}, version));
    ObjectPtr<IStorage> root;
    ThrowIfFailed(host.Get<IXmlStorageFactory>()->CreateFromFile(&xml, false, root.Ref()));
    ThrowIfFailed(root->Flush());
  }
}

void Work(const Host& host) {
  const auto pool = host.Get<IThreadPool1>();
  ThrowIfFailed(pool->AddTask(MakeTask([] {}).get(), 0));
  ThrowIfFailed(pool->WaitForAllTasks());
  SecondsSchedule every_second;
  every_second.periodInSeconds = 1;
  ThrowIfFailed(host.Get<IScheduler>()->SetSchedule({'a'}, 1, every_second));
  ThrowIfFailed(host.Get<IScheduler>()->StartScheduling());
  ObjectPtr<IIO> temporary;
  ThrowIfFailed(host.Get<ITemporaryIoFactory>()->CreateTemporaryIo(temporary.Ref()));
  std::uint32_t written;
  ThrowIfFailed(temporary->Write("x", 1, &written));
}

void Trace(const Host& host, const std::filesystem::path& folder) {
  const auto path = WidePath(folder);
  RotatingFileChannelSettings settings;
  settings.folder = path.c_str();
  settings.base_name = u"trace";
  settings.maximum_file_size = 1 << 20;
  settings.maximum_files = 3;
  ObjectPtr<ITraceChannel> file;
  ThrowIfFailed(host.Make<IRotatingFileChannelFactory>(CLSID_RotatingFileChannelFactory)
                    ->Create(&settings, file.Ref()));
  host.TraceTo(file.get());
}

TEST(HardenedService, MakesNoPrivilegedCallInOrdinaryUse) {
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
  GTEST_SKIP() << "A process forked beside threads can't work on here";
#endif
  ScriptedServer server(AnswerRequests([](const auto&) { return HttpAnswer(200, "fine"); }));
  constexpr uid_t kNobody = 65534;
  for (const uid_t user : {geteuid(), kNobody}) {
    const TemporaryFolder folder;
    chmod(folder.path().c_str(), 0777);
    const pid_t service = fork();
    if (service == 0) try {
        if (user != geteuid()) {
          const bool is_nobody =
              setgroups(0, nullptr) == 0 && setgid(user) == 0 && setuid(user) == 0;
          if (!is_nobody || access(OXU_MODULE_PATH, R_OK) != 0) _exit(0);  // can't be shown here
        }
        constexpr int kOneThread = 1, kLow = 2 << 13 | 7;
        syscall(SYS_ioprio_set, kOneThread, 0, kLow);  // as "IOSchedulingPriority=7" does
        Forbid();
        {
          const Host host({.data_folder = folder.path() / "data"});
          Trace(host, folder.path());
          Work(host);
          for (int i = 0; i < 2; ++i) Download(host, server.Url(), folder.path() / "page");
          Store(host);
          Save(host, folder.path());
        }
        _exit(0);
      } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", Explain(error).c_str());
        _exit(1);
      }
    int status = -1;
    EXPECT_EQ(waitpid(service, &status, 0), service);
    EXPECT_EQ(status, 0) << "as user " << user;  // SIGSYS: a forbidden call
  }
}

}  // namespace
}  // namespace oxu::host
