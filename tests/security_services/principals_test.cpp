#include <poll.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utmp.h>

#include <atomic>
#include <csignal>
#include <deque>
#include <thread>

#include <gmock/gmock.h>

#include "oxu/serialization/registry_storage/registry_storage_factory.h"
#include "platform/accounts/directory_search.h"
#include "platform/accounts/name_service.h"
#include "platform/accounts/stand_in.h"
#include "security_services/principal_provider_impl.h"
#include "security_services/profile_enumerator_impl.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"

// The thread sanitizer takes the child that waits for an account tool for a copy of this process,
// and would let no thread start afterwards.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_options() {
  return "die_after_fork=0";
}

namespace oxu::security {
namespace {

namespace fs = std::filesystem;
using platform::DirectoryRow;
using platform::Error;
using testing::ElementsAre;
using testing::HasSubstr;

SecurityIdentifier Bytes(const Sid& sid) {
  const auto bytes = sid.ToBytes();
  return {bytes.begin(), bytes.end()};
}

std::vector<std::string> DisplayNames(IPrincipalEnumerator& principals) {
  std::vector<std::string> names;
  ObjectPtr<IPrincipal> principal;
  EXPECT_EQ(principals.GetCurrent(principal.Ref()), eInvalidState);
  for (wstring_t name; principals.MoveNext() == sOk; names.push_back(Narrow(name))) {
    EXPECT_EQ(principals.GetCurrent(principal.Ref()), sOk);
    EXPECT_EQ(principal->GetDisplayName(&name), sOk);
  }
  EXPECT_EQ(principals.MoveNext(), sFalse);
  return names;
}

// The real tables and tools, in a computer "box" whose /etc, /run and /var/log are the test's own.
class PrincipalsTest : public testing::Test {
 protected:
  void SetUp() override {
    if (unshare(CLONE_NEWNS | CLONE_NEWUTS) != 0) GTEST_SKIP() << "Takes the right to mount";
    ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
    ASSERT_EQ(sethostname("box.oxu.test", 12), 0);
    for (const char* name : {"pam.d", "security", "login.defs", "ld.so.cache"}) {
      fs::copy(fs::path("/etc") / name, etc_.path() / name, fs::copy_options::recursive);
    }
    etc_.Write("nsswitch.conf", "passwd: files\ngroup: files\nshadow: files\n");
    etc_.Write("passwd",
               "root:x:0:0::/none:/bin/sh\n"
               "daemon:x:1:1::/usr:/bin/false\nann:x:1000:1000:Ann Lee,,,:" +
                   etc_.path().string() + ":/bin/sh\nbob:x:1001:50::/none:/bin/sh\n");
    etc_.Write("group", "staff:x:50:ann,gone\nann:x:1000:\nbob:x:1001:ann\n");
    etc_.Write("shadow", "");
    ASSERT_EQ(mount(etc_.path().c_str(), "/etc", nullptr, MS_BIND, nullptr), 0);
    mounted_ = true;
    for (const char* folder : {"/run", "/var/log"}) ASSERT_EQ(mount("", folder, "tmpfs", 0, ""), 0);
    Object<PrincipalProviderImpl>::CreateInstance(services_.locator.get(), provider_);
  }
  void TearDown() override {
    if (!mounted_) return;
    for (const char* folder : {"/etc", "/run", "/var/log"}) umount2(folder, MNT_DETACH);
  }

  ObjectPtr<IPrincipal> Get(const char16_t* name, const char16_t* domain = u"") {
    ObjectPtr<IPrincipal> principal;
    EXPECT_EQ(provider_->GetPrincipal(name, domain, principal.Ref()), sOk);
    return principal;
  }
  static bool Contains(const ObjectPtr<IPrincipal>& group, const ObjectPtr<IPrincipal>& member) {
    SecurityIdentifier identifier;
    bool contains = false;
    member->GetSecurityIdentifier(&identifier);
    EXPECT_EQ(group->ContainsPrincipal(identifier, &contains), sOk);
    return contains;
  }

  bool mounted_ = false;
  TemporaryFolder etc_;
  TestServices services_;
  ObjectPtr<PrincipalProviderImpl> provider_;
  ObjectPtr<IPrincipal> principal_;
  ObjectPtr<IPrincipalEnumerator> principals_;
};

TEST_F(PrincipalsTest, FindsAccountsByNameIdentifierAndSession) {
  ObjectPtr<IPrincipalGroup> group;
  EXPECT_EQ(QueryInterface(Get(u"ann").get(), group), eNoInterface);
  EXPECT_EQ(QueryInterface(Get(u"ann", u"Unix Group").get(), group), sOk);
  EXPECT_EQ(provider_->GetPrincipal(u"ann", u"other", principal_.Ref()), eNoneMapped);
  EXPECT_EQ(provider_->GetPrincipal(u"", u"", principal_.Ref()), eInvalidArgument);
  EXPECT_EQ(provider_->GetPrincipalBySid({1, 5, 0, 0, 0, 0, 0, 5}, u"", principal_.Ref()),
            eInvalidArgument);

  wstring_t name;
  ASSERT_EQ(provider_->GetPrincipalBySid(Bytes({22, {1, 1001}}), u"", principal_.Ref()), sOk);
  EXPECT_EQ(principal_->GetDomainName(&name), sOk);
  EXPECT_EQ(Narrow(name), "box");
  std::uint64_t time;
  EXPECT_EQ(principal_->GetProfileTime(&time), eNotSupported);

  utmp login{};
  login.ut_type = USER_PROCESS, login.ut_session = 7;
  std::strcpy(login.ut_user, "bob");
  std::ofstream(_PATH_UTMP).write(reinterpret_cast<char*>(&login), sizeof login);
  EXPECT_EQ(provider_->GetSessionPrincipal(8, principal_.Ref()), eNotFound);
  ASSERT_EQ(provider_->GetSessionPrincipal(7, principal_.Ref()), sOk);
  EXPECT_TRUE(Contains(Get(u"bob"), principal_));
}

TEST_F(PrincipalsTest, FindsTheAccountsOfAJoinedDomain) {
  etc_.Write("passwd", etc_.Read("passwd") + "CORP\\bob:x:70001:50::/none:/bin/sh\n");
  etc_.Write("group", etc_.Read("group") + "CORP\\team:x:70002:ann,CORP\\bob\n");
  for (const auto& user : {Get(u"bob", u"CORP"), Get(u"CORP\\bob")}) {
    SecurityIdentifier identifier;
    EXPECT_EQ(user->GetSecurityIdentifier(&identifier), sOk);
    EXPECT_EQ(identifier, Bytes({22, {1, 70001}}));
  }
  const auto team = QueryInterfaceOrThrow<IPrincipalGroup>(Get(u"team", u"CORP").get());
  ASSERT_EQ(team->EnumerateMembers(kFilterUsers, principals_.Ref()), sOk);
  EXPECT_THAT(DisplayNames(*principals_), ElementsAre("Ann Lee", "CORP\\bob"));
  EXPECT_EQ(provider_->GetPrincipal(u"staff", u"CORP", principal_.Ref()), eNoneMapped);
}

TEST_F(PrincipalsTest, TellsMembership) {
  EXPECT_TRUE(Contains(Get(u"staff"), Get(u"ann")));
  EXPECT_TRUE(Contains(Get(u"staff"), Get(u"bob")));
  EXPECT_FALSE(Contains(Get(u"staff"), Get(u"daemon")));
  EXPECT_FALSE(Contains(Get(u"bob"), Get(u"ann")));  // she is in the group of that name
  EXPECT_TRUE(Contains(Get(u"Everyone"), Get(u"ann")));
  bool contains;
  EXPECT_EQ(Get(u"Everyone")->ContainsPrincipal({1, 15}, &contains), eInvalidArgument);
}

TEST_F(PrincipalsTest, EnumeratesGroupsUsersMembersAndProfiles) {
  ASSERT_EQ(provider_->CreatePrincipalEnumerator(u"box", 3, principals_.Ref()), sOk);
  for (int round = 0; round < 2; ++round, principals_->Reset()) {
    EXPECT_THAT(DisplayNames(*principals_),
                ElementsAre("Unix Group\\staff", "Unix Group\\ann", "Unix Group\\bob", "box\\root",
                            "box\\daemon", "Ann Lee", "box\\bob"));
  }
  ASSERT_EQ(provider_->CreatePrincipalEnumerator(u"", 0, principals_.Ref()), sOk);
  EXPECT_THAT(DisplayNames(*principals_), ElementsAre());

  const auto staff = QueryInterfaceOrThrow<IPrincipalGroup>(Get(u"staff").get());
  ASSERT_EQ(staff->EnumerateMembers(kFilterUsers, principals_.Ref()), sOk);
  EXPECT_THAT(DisplayNames(*principals_), ElementsAre("box\\bob", "Ann Lee"));
  ASSERT_EQ(staff->EnumerateMembers(kFilterGroups, principals_.Ref()), sOk);
  EXPECT_THAT(DisplayNames(*principals_), ElementsAre());

  ObjectPtr<RegistryStorageFactory> registry;
  Object<RegistryStorageFactory>::CreateInstance(services_.locator.get(), registry);
  services_.locator->Set<IRegistryStorageFactory>(registry);
  ObjectPtr<IStorage> service;
  ASSERT_EQ(registry->OpenRegistryStorage(
                "HKLM\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion\\ProfileList\\s-1-5-18",
                service.Ref(), true),
            sOk);
  const types::variant_t sid = Bytes({5, {18}}), folder = wstring_t(u"/");
  service->SetValue("Sid", &sid, nullptr);
  service->SetValue("ProfileImagePath", &folder, nullptr);

  ObjectPtr<ProfileEnumeratorImpl> profiles;
  ASSERT_EQ(Object<ProfileEnumeratorImpl>::CreateInstance(services_.locator.get(), profiles), sOk);
  services_.locator->Set(IRegistryStorageFactory::Id, 0, nullptr);
  EXPECT_THAT(DisplayNames(*profiles), ElementsAre("Ann Lee"));
  profiles->Reset();
  profiles->MoveNext();
  ASSERT_EQ(profiles->GetCurrent(principal_.Ref()), sOk);
  std::uint64_t time = 0;
  EXPECT_EQ(principal_->GetProfileTime(&time), sOk);
  EXPECT_GT(time, 0u);
}

TEST_F(PrincipalsTest, ChangesAccountsThroughTheSystemsTools) {
  ObjectPtr<IPrincipal> team, user;
  ASSERT_EQ(provider_->CreateLocalGroup(u"team", u"", team.Ref()), sOk);
  ASSERT_EQ(provider_->CreatePrincipalUser(u"eve", u"", u"sec:ret", u"hint", nullptr, user.Ref()),
            sOk);
  EXPECT_TRUE(services_.tracer->Contains("set password hint error - 0x80000043"));
  EXPECT_THAT(etc_.Read("shadow"), HasSubstr("eve:$"));
  EXPECT_EQ(provider_->ChangePassword(u"eve", u"box", u"\u00F6:ther ", u""), sOk);
  EXPECT_EQ(
      std::system(R"(perl -e '$h = (getpwnam "eve")[1]; exit(crypt("\xC3\xB6:ther ", $h) ne $h)')"),
      0);

  const auto group = QueryInterfaceOrThrow<IPrincipalGroup>(team.get());
  EXPECT_EQ(group->AddMember(user.get()), sOk);
  EXPECT_TRUE(Contains(team, user));
  EXPECT_EQ(group->AddMember(user.get()), Win32ErrorToResult(platform::kAlreadyAMember));
  EXPECT_EQ(group->DeleteMember(user.get()), sOk);
  EXPECT_FALSE(Contains(team, user));

  for (const char16_t* name : {u"eve", u"team"}) {
    EXPECT_EQ(provider_->DeletePrincipal(name, u""), sOk);
    EXPECT_EQ(provider_->DeletePrincipal(name, u""), eNotFound);
  }
  EXPECT_FALSE(services_.tracer->Contains("sec:ret"));
}

TEST_F(PrincipalsTest, MakesNoChangeWhoseOutcomeItCouldNotLearn) {
  const std::string before = etc_.Read("passwd");
  const auto handler = std::signal(SIGCHLD, SIG_IGN);
  EXPECT_EQ(provider_->CreatePrincipalUser(u"eve", u"", u"pw", u"", nullptr, principal_.Ref()),
            eNotSupported);
  std::signal(SIGCHLD, handler);
  EXPECT_EQ(etc_.Read("passwd"), before);
}

TEST_F(PrincipalsTest, LearnsTheOutcomeThoughTheHostWaitsForAnyChild) {
  const std::jthread host([](std::stop_token stop) {
    while (!stop.stop_requested()) waitpid(-1, nullptr, WNOHANG);
  });
  for (const char16_t* name : {u"eve", u"fay", u"gil"}) {
    EXPECT_EQ(provider_->CreatePrincipalUser(name, u"", u"pw", u"", nullptr, principal_.Ref()),
              sOk);
  }
}

TEST_F(PrincipalsTest, LetsNothingOddReachATool) {
  const std::tuple<const char16_t*, const char16_t*, const char16_t*, result_t> cases[] = {
      {u"x;id", u"", u"pw", eInvalidArgument},
      {u"-o", u"", u"pw", eInvalidArgument},
      {u"x", u"", u"pw\nann:hers", ePasswordInvalid},
      {u"x", u"", u"", ePasswordInvalid},
      {u"x", u"other", u"pw", eNotFound},
      {u"staff", u"", u"pw", eAlreadyExists}};
  const std::string before = etc_.Read("passwd");
  for (const auto& [name, domain, password, result] : cases) {
    EXPECT_EQ(
        provider_->CreatePrincipalUser(name, domain, password, u"", nullptr, principal_.Ref()),
        result);
  }
  EXPECT_EQ(etc_.Read("passwd"), before);
  EXPECT_EQ(provider_->ChangePassword(u"x", u"", u"pw", u""), eNotFound);
  EXPECT_EQ(provider_->CreatePrincipalEnumerator(u"a/dc=b?x", 1, principals_.Ref()),
            eInvalidArgument);
}

struct FakeSearch : platform::DirectorySearch {
  Error Next(DirectoryRow* row) override {
    if (rows.empty()) return platform::kNoMoreItems;
    const std::optional<DirectoryRow> next = rows.front();
    rows.pop_front();
    if (next) *row = *next;
    return next ? platform::kNoError : platform::kMoreData;
  }
  std::deque<std::optional<DirectoryRow>> rows;
};

// A computer that knows one account, "corp\carl", and a domain.
struct FakeDomain final : AccountDirectory {
  std::string HostName() override { return "box"; }
  Error FindByName(std::string_view name, Account* account) override {
    *account = {{5, {21, 1, 2}}};
    return name == "corp\\carl" ? platform::kNoError : platform::kNoneMapped;
  }
  Error SearchDomain(const std::string&, const char* text,
                     std::unique_ptr<platform::DirectorySearch>* out) override {
    filter = text;
    *out = std::make_unique<FakeSearch>(search);
    return platform::kNoError;
  }

  static constexpr Error kNo = platform::kNotSupported;
  Error FindBySid(const Sid&, Account*) override { return platform::kNoneMapped; }
  Error ListUsers(std::vector<Account>*) override { return kNo; }
  Error ListGroups(std::vector<Account>*) override { return kNo; }
  Error ListMembers(const std::string&, std::vector<Account>*) override { return kNo; }
  Error ListGroupsOf(const Sid&, std::vector<Sid>*) override { return kNo; }
  Error FindSessionUser(std::uint32_t, Account*) override { return kNo; }
  std::optional<std::uint64_t> LastLogin(const Sid&) override { return {}; }
  Error AddGroup(std::string_view, const std::string&) override { return kNo; }
  Error AddUser(std::string_view, const std::string&, std::string_view) override { return kNo; }
  Error DeleteGroup(std::string_view, const std::string&) override { return kNo; }
  Error DeleteUser(std::string_view, const std::string&) override { return kNo; }
  Error SetPassword(std::string_view, const std::string&, std::string_view) override { return kNo; }
  Error AddMember(const std::string&, const Sid&) override { return kNo; }
  Error DeleteMember(const std::string&, const Sid&) override { return kNo; }

  FakeSearch search;
  std::string filter;
};

// It would wait there for ever.
TEST(DirectorySearch, ReadsNothingInTheWorkingFolder) {
  const TemporaryFolder folder;
  ASSERT_EQ(mkfifo((folder.path() / "ldaprc").c_str(), 0600), 0);
  const auto search = [&folder] {
    alarm(60);
    fs::current_path(folder.path());
    std::unique_ptr<platform::DirectorySearch> found;
    const bool fails =
        platform::SearchLdapDirectory("localhost", "(cn=*)", &found) != platform::kNoError;
    _exit(fails && fs::current_path() == folder.path() ? 0 : 1);
  };
  EXPECT_EXIT(search(), testing::ExitedWithCode(0), "");
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // which lock their own memory
TEST(NameService, AForkedProcessWaitsForNoListOfItsParent) {
  std::atomic<bool> end = false;
  std::vector<platform::UserEntry> users;
  std::thread lists([&] {
    while (!end) EXPECT_EQ(platform::ReadUsers(&users), platform::kNoError);
  });
  for (int i = 0; i < 10; ++i) {
    const pid_t child = fork();
    if (child == 0) {
      alarm(10);
      std::vector<platform::UserEntry> own;
      (void)platform::ReadUsers(&own);
      _exit(0);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
  }
  end = true;
  lists.join();
}
#endif

// Its work may take long, as when a name server is silent.
TEST(StandIn, KeepsNoFilesOpenWhenTheProcessHasEnded) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  const pid_t process = fork();
  if (process == 0) {
    const auto work = [](void* end) {
      (void)write(*static_cast<int*>(end), "", 1);
      sleep(60);
    };
    _exit(platform::RunInStandIn(work, &ends[1]));
  }
  close(ends[1]);
  char byte;
  EXPECT_EQ(read(ends[0], &byte, 1), 1);
  kill(process, SIGKILL);
  waitpid(process, nullptr, 0);
  pollfd end{.fd = ends[0], .events = POLLIN, .revents = 0};
  EXPECT_EQ(poll(&end, 1, 30'000), 1);
  close(ends[0]);
}

TEST(DirectoryEnumerator, MakesPrincipalsOfRows) {
  const auto bytes = Sid{5, {21, 1, 1}}.ToBytes();
  const std::string sid(bytes.begin(), bytes.end());
  FakeDomain domain;
  domain.search.rows = {DirectoryRow{sid, "", "dora", "Dora D", "cn"}, std::nullopt,
                        DirectoryRow{"", "unknown@corp"}, DirectoryRow{"", "carl@corp", "other"},
                        DirectoryRow{sid, "", "admins", "", "Admins", true}};
  const TestServices services;
  ObjectPtr<PrincipalProviderImpl> provider;
  Object<PrincipalProviderImpl>::CreateInstance(services.locator.get(), provider, domain);
  ObjectPtr<IPrincipalEnumerator> principals;
  ASSERT_EQ(provider->CreatePrincipalEnumerator(u"corp", 3, principals.Ref()), sOk);
  EXPECT_THAT(domain.filter, testing::StartsWith("(|(&(objectClass=user)"));
  for (int round = 0; round < 2; ++round, principals->Reset()) {
    EXPECT_THAT(DisplayNames(*principals), ElementsAre("Dora D", "corp\\carl", "Admins"));
  }
  EXPECT_EQ(provider->CreatePrincipalEnumerator(u"box", 3, principals.Ref()), ePlatform);
}

}  // namespace
}  // namespace oxu::security
