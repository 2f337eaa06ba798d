/*
 * Loads a real OpenSSL library from a temporary folder and checks how names are bound to it, when
 * they are unbound, and which libraries and configurations are refused. The fixture puts a library
 * and sometimes a configuration file into the folder, which the loader reads when it is acquired.
 * The binding tests at the end go through module references instead, and compare calls made with
 * and without the library.
 */
#include "openssl/loader.h"

#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "openssl/binding.h"
#include "support/temporary_folder.h"

namespace oxu {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::ThrowsMessage;

constexpr char kLibrary[] = "crypto_ssl_1_1.so";

class LoaderTest : public testing::Test {
 protected:
  void PutLibrary(const fs::path& folder) {
    create_directories(folder);
    // The library lies beside the test program. The copy throws if the target exists, so tests
    // remove an old file first.
    copy_file(fs::canonical("/proc/self/exe").parent_path() / kLibrary, folder / kLibrary);
  }
  void Configure(std::u16string text) {
    // The file is UTF-16 behind a byte order mark, so its size in bytes is twice the number of
    // units.
    text.insert(0, 1, u'\uFEFF');
    home_.Write("crypto_ssl.config", {reinterpret_cast<char*>(text.data()), text.size() * 2});
  }
  void ExpectRefusal(const std::string& text) {
    EXPECT_THAT([&] { loader_.Acquire(); }, ThrowsMessage<std::runtime_error>(HasSubstr(text)));
  }

  TemporaryFolder home_;
  // Takes its folder from home_, which must therefore be declared first.
  CryptoSslLoader loader_{wstring_t(home_.path().u16string())};
};

TEST_F(LoaderTest, BindsFromTheFirstUserToTheLast) {
  PutLibrary(home_.path());
  openssl::Entry entry("SSL_new");
  // A release without an acquire must not upset the count of users.
  loader_.Release();
  // The second round shows that the library can be loaded again after its last user has gone.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(loader_.Resolve(entry), nullptr);
    loader_.Acquire();
    loader_.Acquire();
    const auto bind = [&] {
      EXPECT_EQ(loader_.Resolve(entry), reinterpret_cast<void*>(&::SSL_new));
    };
    // Two threads resolve the same entry at once, and both must get the same address.
    std::thread rival(bind);
    bind();
    rival.join();
    loader_.Release();
    EXPECT_TRUE(entry.IsBound());
    loader_.Release();
    EXPECT_FALSE(entry.IsBound());
  }
}

TEST_F(LoaderTest, HasNoAddressForAMissingName) {
  PutLibrary(home_.path());
  loader_.Acquire();
  openssl::Entry entry("SSL_nothing");
  // The library is loaded here, so the null comes from the name alone.
  EXPECT_EQ(loader_.Resolve(entry), nullptr);
  loader_.Release();
}

TEST_F(LoaderTest, RefusesALibraryThatIsMissingOrJunkOrAnotherOpenSsl) {
  ExpectRefusal("Can't load crypto_ssl module: '" + (home_.path() / kLibrary).string() +
                "'. Error: system result code: 126");
  home_.Write(kLibrary, "junk");
  ExpectRefusal("system result code: 193");
  fs::remove(home_.path() / kLibrary);
  fs::copy_file(FOREIGN_OPENSSL, home_.path() / kLibrary);
  ExpectRefusal("system result code: 193");

  fs::remove(home_.path() / kLibrary);
  PutLibrary(home_.path());
  // The earlier failures must not stop the same loader from loading a good library.
  loader_.Acquire();
  loader_.Release();
}

TEST_F(LoaderTest, FollowsTheConfiguration) {
  setenv("OXU_TEST_HOME", home_.path().c_str(), 1);
  // An unset variable and a lone percent sign stay in the path as they are written.
  PutLibrary(home_.path() / "%OXU_TEST_UNSET%" / "100%");
  Configure(u"%OXU_TEST_HOME%/%OXU_TEST_UNSET%/100%");
  EXPECT_EQ(loader_.GetModulePath(), home_.Name("%OXU_TEST_UNSET%/100%/crypto_ssl_1_1.so"));
  loader_.Acquire();
  loader_.Release();
}

TEST_F(LoaderTest, RefusesABadConfiguration) {
  PutLibrary(home_.path());
  for (const std::size_t size : {0, 1, 65537}) {
    home_.Write("crypto_ssl.config", std::string(size, 'x'));
    ExpectRefusal("Invalid config file size");
  }
  setenv("OXU_TEST_EMPTY", "", 1);
  Configure(u"%OXU_TEST_EMPTY%");
  ExpectRefusal("Failed to expand environment variables in config");
  // The line break is not trimmed: it becomes part of the folder name and appears in the message.
  Configure(home_.path().u16string() + u"\n");
  ExpectRefusal("\n/crypto_ssl_1_1.so'. Error: 0x80010103 (");

  Configure(u"/" + std::u16string(700, u'x'));
  ExpectRefusal(std::string(700, 'x'));
}

TEST(BindingTest, TheLibraryHasEveryName) {
  const CryptoSslModuleRef module;
// The included list expands to one such check for each name.
#define OXU_OPENSSL(name, ...) EXPECT_NE(openssl::name##_entry.Address(), nullptr);
#include "openssl/functions.inc"
#undef OXU_OPENSSL
}

TEST(BindingTest, CallsFailWithoutTheLibrary) {
  {
    const ScopedCryptoSslModule module;
    EXPECT_EQ(openssl::TLS_client_method(), ::TLS_client_method());
  }
  EXPECT_EQ(openssl::TLS_client_method(), nullptr);
  // X509_V_OK, SSL_ERROR_NONE and an equal comparison are all 0, so a plain zero from an unbound
  // call would pass for success.
  EXPECT_NE(openssl::SSL_get_verify_result(nullptr), X509_V_OK);
  EXPECT_NE(openssl::SSL_get_error(nullptr, 1), SSL_ERROR_NONE);
  EXPECT_NE(openssl::OBJ_cmp(nullptr, nullptr), 0);
}

}  // namespace
}  // namespace oxu
