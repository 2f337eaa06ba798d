#include "platform/accounts/account_tools.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

#include <oxu/runtime/text/ascii.h>

#include "platform/accounts/stand_in.h"
#include "platform/errors/native_error.h"
#include "platform/files/file.h"
#include "platform/process/identity.h"

namespace oxu::platform {
namespace {

// The tool gets its input, and nothing else of the host's files and signals.
class Spawner {
 public:
  Spawner() {
    posix_spawn_file_actions_init(&files_);
    posix_spawnattr_init(&attributes_);
  }
  Spawner(const Spawner&) = delete;
  ~Spawner() {
    posix_spawnattr_destroy(&attributes_);
    posix_spawn_file_actions_destroy(&files_);
  }

  // Answers an errno, or else how the tool has ended.
  int Run(std::vector<const char*> arguments, const File& input, int* status) {
    sigset_t none, all;
    sigemptyset(&none);
    sigfillset(&all);
    if (posix_spawn_file_actions_adddup2(&files_, input.descriptor(), STDIN_FILENO) ||
        posix_spawn_file_actions_addopen(&files_, STDOUT_FILENO, "/dev/null", O_WRONLY, 0) ||
        posix_spawn_file_actions_adddup2(&files_, STDOUT_FILENO, STDERR_FILENO) ||
        posix_spawn_file_actions_addclosefrom_np(&files_, STDERR_FILENO + 1) ||
        posix_spawnattr_setsigmask(&attributes_, &none) ||
        posix_spawnattr_setsigdefault(&attributes_, &all) ||
        posix_spawnattr_setflags(&attributes_, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF)) {
      return ENOMEM;
    }
    arguments.push_back(nullptr);
    arguments_ = const_cast<char**>(arguments.data());

    // The host may be waiting for just any child, and would learn in our place how the tool has
    // ended. A child without a signal for its end is none that it sees, but to run another program
    // would give it one. So it only waits for the tool, in this thread's stead and memory, and with
    // its files, so that what the host closes meanwhile is closed.
    const int failure = RunInStandIn(StartAndWait, this);
    *status = status_;
    return failure ? failure : failure_;
  }

 private:
  static void StartAndWait(void* spawner) {
    auto& self = *static_cast<Spawner*>(spawner);
    const char* variables[] = {"PATH=/usr/sbin:/usr/bin:/sbin:/bin", "LC_ALL=C", nullptr};
    pid_t tool;
    const int failure = posix_spawn(&tool, self.arguments_[0], &self.files_, &self.attributes_,
                                    self.arguments_, const_cast<char**>(variables));
    const bool ended =
        !failure && RetryInterrupted([&] { return waitpid(tool, &self.status_, 0); }) == tool;
    self.failure_ = failure || ended ? failure : errno;
  }

  char** arguments_ = nullptr;
  int failure_ = ECHILD;  // should that child be killed
  int status_ = 0;
  posix_spawn_file_actions_t files_;
  posix_spawnattr_t attributes_;
};

// Where the host has the system clear away its children, nobody learns how one has ended.
bool ExitStatusIsKept() {
  struct sigaction action;
  return sigaction(SIGCHLD, nullptr, &action) == 0 && action.sa_handler != SIG_IGN &&
         !(action.sa_flags & SA_NOCLDWAIT);
}

// All of it is in the pipe before the tool starts, so nothing depends on how that reads.
Error MakeInput(std::initializer_list<std::string_view> pieces, File* input) {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) return LastError().number();
  *input = File(ends[0]);
  File output(ends[1]);
  for (const std::string_view piece : pieces) {
    std::size_t written;
    if (const Error error = output.Write(piece.data(), piece.size(), &written)) return error;
  }
  return kNoError;
}

}  // namespace

bool IsPlainAccountName(std::string_view name) {
  constexpr std::size_t kLongest = 32;
  const auto may_begin = [](char c) { return text::IsLetter(c) || c == '_'; };
  const auto may_follow = [&](char c) {
    return may_begin(c) || text::IsDigit(c) || c == '.' || c == '-';
  };
  return !name.empty() && name.size() <= kLongest && may_begin(name[0]) &&
         std::all_of(name.begin(), name.end(), may_follow);
}

bool MayChangeAccounts() {
  const std::optional<UserIdentity>& other = ImpersonatedUser();
  return geteuid() == 0 && (!other || other->user == 0);
}

Error RunAccountTool(std::initializer_list<const char*> command,
                     std::initializer_list<ExitMeaning> meanings,
                     std::initializer_list<std::string_view> input) {
  if (!ExitStatusIsKept()) return kNotSupported;
  File pipe;
  if (const Error error = MakeInput(input, &pipe)) return error;
  int status;
  if (const int failure = Spawner().Run(command, pipe, &status)) {
    return failure == ENOENT ? kNotSupported : TranslateErrno(failure);
  }
  if (!WIFEXITED(status)) return kGeneralFailure;
  for (const ExitMeaning& meaning : meanings) {
    if (meaning.status == WEXITSTATUS(status)) return meaning.error;
  }
  return WEXITSTATUS(status) == 0 ? kNoError : kGeneralFailure;
}

}  // namespace oxu::platform
