/*
 * Runs squid on a configuration written for it into a temporary folder, and reads its requests
 * back from the access log. The log's format and the parsing in Requests() must agree on the order
 * of the fields. Squid's port also names its shared memory, which the destructor removes once the
 * process has ended.
 */
#include "support/servers/squid.h"

#include <sys/mman.h>
#include <unistd.h>

#include <sstream>

namespace fs = std::filesystem;

std::string Squid::Helper(const std::string& name) {
  return '"' + (PeersFolder() / "usr/lib/squid" / name).string() + '"';
}

Squid::Squid(const Options& options) {
  // The user that squid becomes writes its log here.
  fs::permissions(folder_.path(), fs::perms::all);
  const std::string folder = folder_.path();
  folder_.Write("mime.conf", "");
  folder_.Write("hosts", "127.0.0.1 localhost\n");

  std::ostringstream text;
  text << "http_port 127.0.0.1:" << port() << "\n"
       << "logformat requests %rm %ru %>Hs %un\n"
       << "access_log stdio:" << folder << "/requests requests\n"
       << "mime_table " << folder << "/mime.conf\n"
       << "hosts_file " << folder << "/hosts\n"
       << "icon_directory " << folder << "\n"
       << "error_directory " << folder << "\n"
       << "err_page_stylesheet " << folder << "/mime.conf\n"
       << "unlinkd_program /bin/true\n"
          "logfile_daemon /bin/true\n"
          "pid_filename none\n"
          "cache_log /dev/null\n"
          "netdb_filename none\n"
          "pinger_enable off\n"
          "visible_hostname proxy.test\n"
          "dns_nameservers 127.0.0.1\n"
          "max_filedescriptors 1024\n"
          "cache deny all\n"
          "cache_mem 0\n";
  // The helper answers each line that squid sends it, such as "me secret", by comparing it with
  // the account file. As the password isn't part of the script itself, the shell doesn't interpret
  // characters like "$" in it.
  if (!options.user.empty()) {
    folder_.Write("check", "while read -r line; do [ \"$line\" = \"$(cat " + folder +
                               "/account)\" ] && echo OK || echo ERR; done\n");
    folder_.Write("account", options.user + " " + options.password);
    text << "auth_param basic program /bin/sh " << folder << "/check\n"
         << "auth_param basic children 1\n"
            "auth_param basic casesensitive on\n"
            "acl known proxy_auth REQUIRED\n"
            "http_access deny !known\n";
  }
  // The first http_access rule that matches decides, so the refusal of unknown users has to stand
  // above, and the test's directives before these two.
  text << options.directives << "\nhttp_access allow to_localhost\nhttp_access deny all\n";
  folder_.Write("squid.conf", text.str());

  // Squid won't stay root, and its own change of user would cost it the signal that ends it with
  // the test. "nobody" needs the capability to reach the place where it was unpacked.
  std::vector<std::string> command = {FindProgram("squid")};
  // Changing the user clears the death signal, so setpriv sets it anew. Ambient capabilities
  // survive the start of squid but must be inheritable first. setpriv replaces itself with squid,
  // which so keeps the process number that ServerProcess knows.
  if (geteuid() == 0) {
    command.insert(command.begin(), {"setpriv", "--reuid=65534", "--regid=65534", "--clear-groups",
                                     "--pdeathsig=KILL", "--inh-caps=+dac_override",
                                     "--ambient-caps=+dac_override"});
  }
  // The service's name keeps its shared memory apart from that of other squids.
  command.insert(command.end(),
                 {"-N", "-d", "0", "-n", "test" + port_.text(), "-f", folder + "/squid.conf"});
  // "-N" keeps squid in the foreground, without which ServerProcess would see its child end.
  process_.emplace(command, port_, ServerProcess::Protocol::kTcp, options.environment);
}

// Squid is killed and can't clean up after itself. With port 12345 the first name is
// "/test12345-cf__metadata.shm"; a part that doesn't exist is passed over.
Squid::~Squid() {
  Stop();
  for (const char* part : {"metadata", "queues", "readers"}) {
    shm_unlink(("/test" + port_.text() + "-cf__" + part + ".shm").c_str());
  }
}

std::vector<Squid::Request> Squid::Requests(std::size_t count) const {
  std::vector<Request> requests;
  for (const std::string& line : WaitForLines(folder_.path() / "requests", count)) {
    Request& request = requests.emplace_back();
    std::istringstream(line) >> request.method >> request.target >> request.status >> request.user;
  }
  return requests;
}
