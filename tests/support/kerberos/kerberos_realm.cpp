/*
 * Builds NTLM users or a Kerberos realm in a temporary folder and leads GSSAPI there through
 * environment variables. Both kinds use Isolate, which writes krb5.conf and sets the paths for
 * configuration, tickets, keys and replay cache. KerberosRealm then fills its database with the
 * command-line tools and starts the server last. The variables have to be set before a tool runs,
 * since the tools inherit them and find the realm that way.
 */
#include "support/kerberos/kerberos_realm.h"

#include <cstdlib>
#include <stdexcept>

#include <gssapi/gssapi.h>

// The NTLM plug-in, whose leaks are suppressed, is built without frame pointers: only the slow
// unwinder finds it behind its allocations.
extern "C" [[gnu::visibility("default")]] const char* __asan_default_options() {
  return "fast_unwind_on_malloc=0";
}

namespace {

// Keeps GSSAPI from the machine's configuration and tickets, and from asking name servers.
void Isolate(const TemporaryFolder& folder, ScopedVariables& variables, const std::string& more) {
  // `more` follows while [libdefaults] is still open, so its first lines belong to that section
  // unless they begin another.
  folder.Write("krb5.conf",
               "[libdefaults]\n"
               "dns_lookup_kdc = false\ndns_lookup_realm = false\n"
               "dns_canonicalize_hostname = false\nqualify_shortname = \"\"\n" +
                   more);
  variables.Set("KRB5_CONFIG", folder.path() / "krb5.conf");
  variables.Set("KRB5CCNAME", folder.path() / "tickets");
  variables.Set("KRB5_KTNAME", folder.path() / "keys");
  variables.Set("KRB5RCACHEDIR", folder.path());
}

}  // namespace

ScopedVariables::~ScopedVariables() {
  // Removes the variable; a value from before Set does not come back.
  for (const std::string& name : names_) unsetenv(name.c_str());
}

void ScopedVariables::Set(const std::string& name, const std::string& value) {
  names_.push_back(name);
  setenv(name.c_str(), value.c_str(), 1);
}

NtlmUsers::NtlmUsers(std::string_view lines) {
  Isolate(folder_, variables_, "");
  folder_.Write("users", lines);
  variables_.Set("NTLM_USER_FILE", folder_.path() / "users");
}

bool GssapiNegotiatesNtlm() {
  char oid[] = "\x2b\x06\x01\x05\x05\x02";
  gss_OID_desc negotiate{sizeof oid - 1, oid};
  char server[] = "host@localhost";
  gss_buffer_desc text{sizeof server - 1, server}, sent{}, received{};
  gss_name_t name = GSS_C_NO_NAME;
  gss_ctx_id_t client = GSS_C_NO_CONTEXT, acceptor = GSS_C_NO_CONTEXT;
  OM_uint32 minor, ignored;
  OM_uint32 result = gss_import_name(&minor, &text, GSS_C_NT_HOSTBASED_SERVICE, &name);
  // The two sides take turns, the client first with an empty token. GSS_S_CONTINUE_NEEDED is no
  // error and keeps the loop going.
  for (bool clients_turn = true; !GSS_ERROR(result); clients_turn = !clients_turn) {
    if (clients_turn) {
      // The acceptor has used up this token by now. It is released before the call below
      // overwrites the buffer.
      gss_release_buffer(&ignored, &sent);
      result = gss_init_sec_context(&minor, GSS_C_NO_CREDENTIAL, &client, name, &negotiate,
                                    GSS_C_INTEG_FLAG, GSS_C_INDEFINITE, GSS_C_NO_CHANNEL_BINDINGS,
                                    &received, nullptr, &sent, nullptr, nullptr);
      // A side that is complete may still have a last token, which the other side needs; only
      // without one is the exchange over.
      if (result == GSS_S_COMPLETE && sent.length == 0) break;
    } else {
      gss_release_buffer(&ignored, &received);
      result = gss_accept_sec_context(&minor, &acceptor, GSS_C_NO_CREDENTIAL, &sent,
                                      GSS_C_NO_CHANNEL_BINDINGS, nullptr, nullptr, &received,
                                      nullptr, nullptr, nullptr);
      if (result == GSS_S_COMPLETE && received.length == 0) break;
    }
  }
  // Reached after success and after an error alike. What was never made is still empty here, which
  // these calls accept.
  gss_release_buffer(&ignored, &sent);
  gss_release_buffer(&ignored, &received);
  gss_delete_sec_context(&ignored, &client, GSS_C_NO_BUFFER);
  gss_delete_sec_context(&ignored, &acceptor, GSS_C_NO_BUFFER);
  gss_release_name(&ignored, &name);
  return result == GSS_S_COMPLETE;
}

KerberosRealm::KerberosRealm() {
  const std::string folder = folder_.path();
  const std::string address = "127.0.0.1:" + port_.text();
  // Continues the [libdefaults] section that Isolate has begun.
  std::string settings = "default_realm = OXU.TEST\n[realms]\nOXU.TEST = {\n";
  // Clients read "kdc", the server reads the two listen keys; one address keeps them together over
  // UDP and TCP.
  for (const char* key : {"kdc", "kdc_listen", "kdc_tcp_listen"}) {
    settings += key + (" = " + address) + "\n";
  }
  settings += "database_name = " + folder + "/database\n";
  settings += "key_stash_file = " + folder + "/stash\n}\n";
  settings +=
      "[dbmodules]\ndb_module_dir = " + (PeersLibraries() / "krb5/plugins/kdb").string() + "\n";
  settings += "[logging]\ndefault = STDERR\n";
  Isolate(folder_, variables_, settings);
  // The server's settings are in the same file as those of the clients.
  variables_.Set("KRB5_KDC_PROFILE", folder + "/krb5.conf");

  // -s stashes the master key in a file, so that krb5kdc can start without asking for the
  // password.
  Run("kdb5_util", "create -s -P master");
  Run("kadmin.local", "addprinc -pw pw alice");
  for (const std::string service : {"HTTP/localhost", "host/localhost"}) {
    Run("kadmin.local", "addprinc -randkey " + service);
    // Writes the keys to the file that KRB5_KTNAME names, where an acceptor in this process looks
    // for them.
    Run("kadmin.local", "ktadd " + service);
  }
  // Needs the finished database, hence the optional. As the last member it is destroyed first,
  // while its folder still exists.
  server_.emplace(std::vector<std::string>{"krb5kdc", "-n"}, port_);
}

void KerberosRealm::LogOn() const {
  // kinit reads the password from standard input, which the shell redirects from this file.
  folder_.Write("password", "pw\n");
  Run("kinit", "alice <'" + (folder_.path() / "password").string() + "'");
}

void KerberosRealm::Run(const std::string& program, const std::string& arguments) const {
  // The library path holds for this command alone. Each run overwrites "output", so the exception
  // below carries only the text of the program that failed.
  const std::string command = "LD_LIBRARY_PATH='" + PeersLibraries().string() + "' '" +
                              FindProgram(program).string() + "' " + arguments + " >'" +
                              (folder_.path() / "output").string() + "' 2>&1";
  if (std::system(command.c_str()) != 0) {
    throw std::runtime_error(program + ": " + folder_.Read("output"));
  }
}
