// Users for NTLM and Kerberos. While one of these lives, the variables of the process lead GSSAPI
// to it; make it before the threads that use GSSAPI. Failures raise std::runtime_error.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "support/servers/server_process.h"

// Sets variables of the process, and removes them at its end.
class ScopedVariables {
 public:
  ScopedVariables() = default;
  ScopedVariables(const ScopedVariables&) = delete;
  ~ScopedVariables();

  void Set(const std::string& name, const std::string& value);

 private:
  std::vector<std::string> names_;
};

// Those whom a server accepts by NTLM: one "DOMAIN:user:password" in each line. The first is also
// the current user of clients. Kerberos has no realm meanwhile.
class NtlmUsers {
 public:
  explicit NtlmUsers(std::string_view lines);

 private:
  TemporaryFolder folder_;
  ScopedVariables variables_;
};

// Whether GSSAPI by itself can settle on NTLM for them: MIT Kerberos 1.21 fails at the last step.
bool GssapiNegotiatesNtlm();

// The realm OXU.TEST on a real server, with the user "alice", whose password is "pw". The process
// has the keys of "HTTP/localhost" and "host/localhost".
class KerberosRealm {
 public:
  KerberosRealm();

  // From now on the current user has alice's tickets.
  void LogOn() const;

 private:
  void Run(const std::string& program, const std::string& arguments) const;

  TemporaryFolder folder_;
  ScopedVariables variables_;
  ReservedPort port_;
  std::optional<ServerProcess> server_;
};
