#include <oxu/host/files.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <fstream>
#include <string>
#include <thread>

#include <gtest/gtest.h>

#include <oxu/host/explain.h>
#include <oxu/host/request_outcome.h>
#include <oxu/key_value_storage/key_value_service.h>
#include <oxu/network_services/http/http_errors.h>

#include "support/temporary_folder.h"

namespace oxu::host {
namespace {

namespace fs = std::filesystem;

class FilesTest : public testing::Test {
 protected:
  void Write(IIO* file, std::string_view text) {
    std::uint32_t written = 0;
    ASSERT_EQ(file->Write(text.data(), static_cast<std::uint32_t>(text.size()), &written), sOk);
  }
  void Save(const fs::path& path, std::string_view text) {
    NewFile file(host_, path);
    Write(file.io(), text);
    EXPECT_EQ(file.Keep(), text.size());
  }
  static std::size_t Count(const fs::path& folder) {
    return static_cast<std::size_t>(std::distance(fs::directory_iterator(folder), {}));
  }
  static struct stat StatusOf(const fs::path& path) {
    struct stat status {};
    EXPECT_EQ(lstat(path.c_str(), &status), 0) << path;
    return status;
  }

  const Host host_;
  const TemporaryFolder folder_;
};

TEST_F(FilesTest, OpensAndSavesFilesWithAnyName) {
  const std::string names[] = {"plain",
                               "\u00e9\u65e5\U0001F600",
                               "caf\xe9",
                               "a\\b",
                               "\xed\xb2\x80",              // a surrogate
                               "\xed\xa0\xbd\xed\xb8\x80",  // two that make a pair
                               std::string(255, 'x')};
  for (const std::string& name : names) {
    const fs::path path = folder_.path() / name;
    EXPECT_EQ(NativePath(WidePath(path)), path);
    Save(path, name);
    EXPECT_EQ(folder_.Read(path.native()), name);
    std::uint32_t read = 0;
    std::string content(name.size(), 0);
    EXPECT_EQ(OpenToRead(host_, path)->Read(content.data(), content.size(), &read), sOk);
    EXPECT_EQ(content, name);
  }
  EXPECT_EQ(NativePath(u"a\\b"), "a/b");
  const Host host({.data_folder = folder_.path() / "d\xe9"});
  EXPECT_TRUE(host.Get<IKeyValueStorage>());
}

TEST_F(FilesTest, AMissingFileIsNamed) {
  const fs::path path = folder_.path() / "missing";
  try {
    OpenToRead(host_, path);
    ADD_FAILURE();
  } catch (const std::exception& error) {
    EXPECT_EQ(Explain(error), path.string() + ": File not found");
  }
}

TEST_F(FilesTest, ACaFileWithoutCertificatesIsNamed) {
  const fs::path key = folder_.path() / "key.pem";
  Save(key, "-----BEGIN PRIVATE KEY-----");
  for (const fs::path& path : {folder_.path(), key}) {
    try {
      const CaFile file(path);
      ADD_FAILURE();
    } catch (const std::exception& error) {
      EXPECT_TRUE(Explain(error).ends_with(path.string())) << Explain(error);
    }
  }
}

TEST(Explain, SaysInWordsHowARequestHasFailed) {
  for (unsigned low = 1; low <= 0x20; ++low) {
    const auto code = static_cast<result_t>(0xA0010000u | low);
    EXPECT_NE(Explain(code).find(' '), std::string::npos) << network_services::HttpsErrorText(code);
  }
}

TEST(Explain, TellsTheProxyFromTheServer) {
  const auto outcome = MakeObject<RequestOutcome>();
  network_services::http_client::HttpResponseView response;
  for (const auto& [status, words] : {std::pair(404, "the server answers with status 404"),
                                      std::pair(407, "the proxy wants other credentials")}) {
    response.statusCode = static_cast<std::uint16_t>(status);
    outcome->RequestCompleted(sOk, &response);
    try {
      outcome->ThrowIfFailed();
      ADD_FAILURE();
    } catch (const std::exception& error) {
      EXPECT_EQ(Explain(error), words);
    }
  }
}

TEST_F(FilesTest, ANewFileAppearsWholeOrNotAtAll) {
  const fs::path path = folder_.path() / "file";
  {
    NewFile first(host_, path), second(host_, path);
    Write(first.io(), "first");
    Write(second.io(), "second");
    EXPECT_FALSE(exists(path));
    second.Keep();
  }
  EXPECT_EQ(folder_.Read(path.native()), "second");
  EXPECT_EQ(Count(folder_.path()), 1u);
  EXPECT_THROW(NewFile(host_, folder_.path()), std::runtime_error);
}

TEST_F(FilesTest, ANewFileStandsTheOldOnesDeletion) {
  const fs::path path = folder_.path() / "file";
  const std::jthread deleter([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      std::ofstream{path};
      fs::remove(path);
    }
  });
  for (int i = 0; i < 1000; ++i) EXPECT_NO_THROW(NewFile(host_, path));
}

TEST_F(FilesTest, ANewFileKeepsTheRightsOfTheUsersOwnFormerOneOnly) {
  const fs::path path = folder_.path() / "file";
  Save(path, "private");
  EXPECT_EQ(StatusOf(path).st_mode & 0777, 0600u);
  ASSERT_EQ(chmod(path.c_str(), 0664), 0);
  const bool is_root = geteuid() == 0;
  constexpr unsigned kOther = 4321;
  if (is_root) {
    ASSERT_EQ(chown(path.c_str(), 0, kOther), 0);
  }
  const int leased = open(path.c_str(), O_RDWR | O_CLOEXEC);  // as file servers do
  fcntl(leased, F_SETLEASE, F_WRLCK);
  Save(path, "shared");
  close(leased);
  EXPECT_EQ(StatusOf(path).st_mode & 0777, 0664u);
  if (!is_root) return;
  EXPECT_EQ(StatusOf(path).st_gid, kOther);

  ASSERT_EQ(chown(path.c_str(), kOther, kOther), 0);
  Save(path, "taken back");
  EXPECT_EQ(StatusOf(path).st_mode & 0777, 0600u);
  EXPECT_EQ(StatusOf(path).st_uid, 0u);
  EXPECT_EQ(StatusOf(path).st_gid, getegid());
}

TEST_F(FilesTest, ANewFileIsForThoseWhomTheFormerOneNamed) {
  using namespace std::string_literals;
  constexpr char kName[] = "system.posix_acl_access";
  // The owner and user 77 may write, the group and all others nothing.
  const std::string list =
      "\2\0\0\0\1\0\6\0\377\377\377\377\2\0\6\0\115\0\0\0\4\0\0\0\377\377\377\377"
      "\20\0\6\0\377\377\377\377\40\0\0\0\377\377\377\377"s;
  const fs::path path = folder_.path() / "file";
  Save(path, "old");
  if (setxattr(path.c_str(), kName, list.data(), list.size(), 0) != 0) {
    GTEST_SKIP() << "Takes a file system with access lists";
  }
  Save(path, "new");
  std::string kept(list.size(), '\0');
  getxattr(path.c_str(), kName, kept.data(), kept.size());
  EXPECT_EQ(kept, list);
}

TEST_F(FilesTest, ANewFileGoesThroughNoLink) {
  folder_.Write("settings", "secret");
  fs::create_symlink("settings", folder_.path() / "page");
  fs::create_symlink("settings", folder_.path() / "page.part");
  Save(folder_.path() / "page", "from outside");
  EXPECT_EQ(folder_.Read("settings"), "secret");
  EXPECT_TRUE(fs::is_regular_file(fs::symlink_status(folder_.path() / "page")));
}

}  // namespace
}  // namespace oxu::host
