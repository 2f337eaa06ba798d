// The names that no server is asked for.
#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>

#include <thread>

#include <gmock/gmock.h>

#include "dns_client/udp/async_dns_client_impl.h"
#include "platform/resolver/hosts_file.h"
#include "support/dns/resolve_outcome.h"
#include "support/temporary_folder.h"

namespace dns_client {
namespace {

using namespace oxu;

std::string Describe(const std::vector<ip_t>& addresses) {
  return Join(ToString(vector_t<ip_t>(addresses.begin(), addresses.end())));
}

TEST(HostsFile, KnowsWhatItSaysNow) {
  const TemporaryFolder folder;
  platform::HostsFile file(folder.Name("hosts"));
  // Nothing has been written under this name yet, and a missing file counts as an empty one.
  EXPECT_EQ(Describe(file.Find("a")), "");

  folder.Write("hosts",
               "# 192.0.2.9 a\n192.0.2.1\tA.test a # b\r\nnonsense a\n\n  2001:db8::1 a\n"
               "192.0.2.1 a\n192.0.2.2 c");
  EXPECT_EQ(Describe(file.Find("a")), "192.0.2.1 2001:db8::1");
  // Neither case nor a final dot matters, and a line may give several names to one address.
  EXPECT_EQ(Describe(file.Find("a.TEST.")), "192.0.2.1");
  EXPECT_EQ(Describe(file.Find("b")), "");
  EXPECT_EQ(Describe(file.Find("c")), "192.0.2.2");
  folder.Write("hosts", "192.0.2.3 b\n");
  EXPECT_EQ(Describe(file.Find("a")), "");
  EXPECT_EQ(Describe(file.Find("b")), "192.0.2.3");
}

TEST(HostsFile, IsReadAgainAfterALackOfDescriptors) {
  const TemporaryFolder folder;
  platform::HostsFile file(folder.Write("hosts", "192.0.2.1 a\n"));
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  // With a soft limit of 0 no file can be opened. The hard limit stays as it was, so the usual one
  // can be restored without special rights.
  const rlimit none{0, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  EXPECT_EQ(Describe(file.Find("a")), "");
  setrlimit(RLIMIT_NOFILE, &usual);
  EXPECT_EQ(Describe(file.Find("a")), "192.0.2.1");
}

TEST(LocalNames, AreThoseOfThisMachineAndOfItsHostsFile) {
  const TemporaryFolder folder;
  folder.Write("hosts", "192.0.2.1 host.test\n");
  // unshare moves the calling thread alone into a new mount namespace, so the false /etc/hosts
  // goes away with this thread and the other tests don't see it. MS_PRIVATE keeps the mount from
  // spreading to the outer namespace.
  std::thread([&] {
    const bool mounted =
        unshare(CLONE_NEWNS) == 0 &&
        mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
        mount((folder.path() / "hosts").c_str(), "/etc/hosts", nullptr, MS_BIND, nullptr) == 0;
    if (!mounted) GTEST_SKIP() << "Needs the right to mount";
    const std::pair<const char*, const char*> cases[] = {
        {"host.test", "192.0.2.1"},          {"localhost", "127.0.0.1 ::1"},
        {"App.LocalHost.", "127.0.0.1 ::1"}, {"notlocalhost", "none"},
        {"localhost.test", "none"},          {"", "none"}};
    // "notlocalhost" and "localhost.test" show that localhost has to be the whole last label, not
    // just some part of the name.
    for (const auto& [host, expected] : cases) {
      const std::optional<DnsResolveResult> found = ResolveLocalName(host);
      EXPECT_EQ(found ? Join(ToString(found->addresses)) : "none", expected) << host;
    }
    // What to ask the system for, which would ask a server for any name that isn't in the file.
    for (const auto& [host, asked] :
         {std::pair("localhost", ""), {"a.localhost", ""}, {"host.test", "host.test"}}) {
      // The file has no line for localhost at this point, so there is nothing to ask the system
      // for.
      EXPECT_EQ(platform::NameToAskSystemFor(host), asked);
    }
    // The bind mount shows this same file as /etc/hosts, so the change is seen there without
    // mounting again. Names below localhost are now looked up as plain "localhost".
    folder.Write("hosts", "127.0.0.2 localhost\n");
    for (const char* host : {"a.localhost", "localhost."}) {
      EXPECT_EQ(platform::NameToAskSystemFor(host), "localhost");
    }
  }).join();
}

}  // namespace
}  // namespace dns_client
