/*
 * Tests the forward and reverse resolvers against the real system resolver, with its configuration
 * replaced. Each test runs in its own network and mount namespaces, where three files are mounted
 * over those in /etc and a small name server may listen on the loopback address. The server binds
 * its port at once but answers only after Serve(), so a test can hold a lookup open, let it time
 * out and release it later.
 */
#include "network_services/dns_resolver/system_resolver.h"

#include <netinet/in.h>
#include <sys/mount.h>

#include <fstream>
#include <thread>

#include "network_services/dns_resolver/caching_resolver_factory.h"
#include "network_services/dns_resolver/dns_cache.h"
#include "support/dns/scripted_dns_server.h"
#include "support/network_namespace.h"
#include "support/pool_fixture.h"
#include "support/temporary_folder.h"

namespace network_services::dns_resolver {
namespace {

using namespace oxu;

// One attempt of 30 seconds outlasts the timeouts that the tests set, so a lookup without an
// answer stays blocked in the system. The hosts file is read before the name server is asked.
constexpr std::pair<const char*, const char*> kSystemFiles[] = {
    {"/etc/nsswitch.conf", "hosts: files dns\n"},
    {"/etc/resolv.conf", "nameserver 127.0.0.1\nsearch .\noptions timeout:30 attempts:1\n"},
    {"/etc/hosts",
     "192.0.2.8 xn--bcher-kva.test alias.test\n2001:db8::6 six.test\n"
     "192.0.2.9 xn--x.test\n"}};

// Port 53. Queries wait there until it is told what to answer.
class NameServer {
 public:
  NameServer() {
    const sockaddr_in address{AF_INET, htons(53), {htonl(INADDR_LOOPBACK)}, {}};
    EXPECT_EQ(bind(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  }
  ~NameServer() {
    // This makes a blocked recvfrom return 0, which ends the loop in Serve(). The socket may be
    // closed only after the join, as the thread uses it until then.
    shutdown(socket_, SHUT_RD);
    if (thread_.joinable()) thread_.join();
    close(socket_);
  }

  // All other names don't exist.
  void Serve(std::string name, std::vector<std::string> addresses) {
    // To be called once per server, since assigning to a thread that is still joinable ends the
    // program. The arguments are copied into the thread, which outlives this call.
    thread_ = std::thread([=, this] {
      constexpr std::uint8_t kRecursionAvailable = 0x80;
      constexpr std::uint8_t kNoSuchName = 3;
      char bytes[512];
      sockaddr client;
      socklen_t length = sizeof client;
      while (const ssize_t size = recvfrom(socket_, bytes, sizeof bytes, 0, &client, &length)) {
        const dns_client::ReceivedQuery query(std::string(bytes, size));
        // The known name with an empty list gets an answer without addresses and without an error,
        // which differs from a name that does not exist.
        const std::string answer = query.name == name
                                       ? query.Answer(addresses, 300, kRecursionAvailable)
                                       : query.Answer({}, 300, kRecursionAvailable | kNoSuchName);
        sendto(socket_, answer.data(), answer.size(), 0, &client, length);
      }
    });
  }

 private:
  const int socket_ = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  std::thread thread_;
};

// The system's resolver, with files and a network of the test's own.
class SystemResolverTest : public NetworkNamespace, public ThreadPoolTest {
 protected:
  void SetUp() override {
    // The mounts are made private before anything is mounted, or the files could spread to the
    // mount namespace this one was copied from.
    if (!entered() || unshare(CLONE_NEWNS) != 0 ||
        mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0) {
      GTEST_SKIP() << "No right to make namespaces";
    }
    for (const auto& [path, text] : kSystemFiles) {
      const auto own = folder_.path() / std::filesystem::path(path).filename();
      std::ofstream(own) << text;
      ASSERT_EQ(mount(own.c_str(), path, nullptr, MS_BIND, nullptr), 0);
      // Noted after the mount has succeeded, so the destructor undoes just what was done. It does
      // so before folder_ is destroyed with the files in it.
      mounted_.push_back(path);
    }
    services_.locator->Set<IThreadPoolFactory>(manager_);
    services_.locator->Set<IDnsCache>(Object<DnsCache>::New(services_.locator.get()));
    forward_ = Object<ForwardResolver>::New(services_.locator.get());
    reverse_ = Object<ReverseLookuper>::New(services_.locator.get());
  }

  ~SystemResolverTest() override {
    for (const char* path : mounted_) umount2(path, MNT_DETACH);
    services_.locator->Set(IThreadPoolFactory::Id, 0, nullptr);
    services_.locator->Set(IDnsCache::Id, 0, nullptr);
  }

  // Replaces the plain resolver from SetUp(). The type of the pointer chooses between forward and
  // reverse.
  template <class Resolver>
  void UseCaching(ObjectPtr<Resolver>& resolver) {
    ObjectPtr<IObjectFactory> factory;
    ASSERT_EQ(GetCachingResolverFactory(services_.locator.get(), 0, factory.Ref()), sOk);
    ASSERT_EQ(factory->CreateInstance(services_.locator.get(), Resolver::Id, resolver.RefVoid()),
              sOk);
  }

  // While "a.test" has these addresses.
  result_t Resolve(const char16_t* name, std::vector<std::string> known,
                   std::uint32_t max_results = 0) {
    // Lives for this one call, so the port is free for the next server, and without one nobody
    // answers there.
    NameServer server;
    server.Serve("a.test", std::move(known));
    const ForwardResolveRequest request{max_results};
    return forward_->Resolve(name, &request, &addresses_);
  }

  TemporaryFolder folder_;
  std::vector<const char*> mounted_;
  ObjectPtr<IDnsForwardResolver> forward_;
  ObjectPtr<IDnsReverseLookuper> reverse_;
  Forward::Results addresses_;
  Reverse::Results names_;
};

TEST_F(SystemResolverTest, GivesBothFamiliesInOrderAndNoMoreThanAsked) {
  // Given in the opposite order, so the IPv4 address must have been moved to the front.
  EXPECT_EQ(Resolve(u"a.test", {"2001:db8::7", "192.0.2.7"}), sOk);
  EXPECT_EQ(addresses_, (Forward::Results{"192.0.2.7", "2001:db8::7"}));
  EXPECT_EQ(Resolve(u"a.test", {"2001:db8::7"}), sOk);
  EXPECT_EQ(addresses_, Forward::Results{"2001:db8::7"});
  EXPECT_EQ(Resolve(u"a.test", {"192.0.2.7", "192.0.2.8", "2001:db8::7"}, 1), sOk);
  EXPECT_EQ(addresses_.size(), 1u);
}

TEST_F(SystemResolverTest, TellsAMissingNameFromAMissingServer) {
  EXPECT_EQ(Resolve(u"b.test", {"192.0.2.7"}), eNotFound);
  EXPECT_EQ(Resolve(u"a.test", {}), eNotFound);
  // The servers of the calls above are gone, so the query finds a closed port. That must not look
  // like a name that doesn't exist.
  EXPECT_EQ(forward_->Resolve(u"a.test", nullptr, &addresses_), Win32ErrorToResult(11002));
}

TEST_F(SystemResolverTest, RefusesWhatCannotBeAsked) {
  using namespace std::string_literals;
  EXPECT_EQ(forward_->Resolve(u"", nullptr, &addresses_), eInvalidArgument);
  // The hosts file knows "alias.test". A name cut at its zero character would resolve to that
  // entry, so the whole name has to be refused.
  EXPECT_EQ(forward_->Resolve(u"alias.test\0.evil.test"s, nullptr, &addresses_), eUnspecified);
  EXPECT_EQ(forward_->Resolve(std::u16string(257, u'ü'), nullptr, &addresses_), eOutOfSpace);
  EXPECT_EQ(reverse_->Lookup("", nullptr, &names_), eInvalidArgument);
  EXPECT_EQ(reverse_->Lookup("alias.test", nullptr, &names_), eUnspecified);
}

TEST_F(SystemResolverTest, LooksAddressesUpAndCachesBothSpellings) {
  UseCaching(reverse_);
  // The order of the cases matters, as they share one cache. The first stores a single name under
  // a limit of 1, which must not serve the third, where both are wanted. The second asks for the
  // names as they are written in the file, and must not get the converted ones.
  const struct {
    const char* address;
    ReverseLookupRequest request;
    Reverse::Results names;
  } cases[] = {{"192.0.2.8", {1, true}, {u"bücher.test"}},
               {"192.0.2.8", {}, {u"xn--bcher-kva.test", u"alias.test"}},
               {"192.0.2.8", {0, true}, {u"bücher.test", u"alias.test"}},
               {"2001:db8::6", {}, {u"six.test"}}};
  for (const auto& test : cases) {
    EXPECT_EQ(reverse_->Lookup(test.address, &test.request, &names_), sOk);
    EXPECT_EQ(names_, test.names) << &test - cases;
  }
  // Its one name, "xn--x.test", cannot be converted to Unicode, and the request asks for that.
  EXPECT_EQ(reverse_->Lookup("192.0.2.9", &cases[0].request, &names_), eUnspecified);
}

TEST_F(SystemResolverTest, AnAnswerAfterTheTimeoutFillsTheCache) {
  UseCaching(forward_);
  const auto timeout = QueryInterfaceOrThrow<IResolverTimeout>(forward_.get());
  std::uint32_t milliseconds = 1;
  ASSERT_EQ(timeout->SetTimeout(&milliseconds), sOk);
  EXPECT_EQ(timeout->SetTimeout(nullptr), eInvalidArgument);

  NameServer server;
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(forward_->Resolve(u"例え.test", nullptr, &addresses_), eTimeout);
  // The timeout was set to 1 ms, but the resolver waits at least 50.
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(50));
  // The failure is remembered. The first lookup is still blocked meanwhile, its query waiting in
  // the server's socket, and its late answer replaces the failure once Serve() runs.
  EXPECT_EQ(forward_->Resolve(u"例え.test", nullptr, &addresses_), eNotFound);

  server.Serve("xn--r8jz45g.test", {"192.0.2.7"});
  WaitFor([&] { return forward_->Resolve(u"例え.test", nullptr, &addresses_) == sOk; });
  EXPECT_EQ(addresses_, Forward::Results{"192.0.2.7"});
}

TEST_F(SystemResolverTest, IsNotHeldUpByLookupsThatWereGivenUp) {
  const auto timeout = QueryInterfaceOrThrow<IResolverTimeoutSetter>(forward_.get());
  const std::uint32_t short_ms = 50, long_ms = 20'000;  // the system gives up after 30 s
  const ForwardResolveRequest one{1};
  timeout->SetTimeout(&short_ms);
  NameServer server;
  // Each of these gives up after 50 ms, but its lookup goes on in the system, as nobody answers.
  for (int count = 0; count < 5; ++count) {
    EXPECT_EQ(forward_->Resolve(u"a.test", &one, &addresses_), eTimeout);
  }
  // Shorter than the system's 30 s: if the next lookup had to wait for an abandoned one to end, it
  // would time out here rather than succeed late.
  timeout->SetTimeout(&long_ms);
  EXPECT_EQ(forward_->Resolve(u"alias.test", &one, &addresses_), sOk);

  server.Serve("a.test", {"192.0.2.7"});  // which releases the threads, the latest last
  EXPECT_EQ(forward_->Resolve(u"a.test", &one, &addresses_), sOk);
}

}  // namespace
}  // namespace network_services::dns_resolver
