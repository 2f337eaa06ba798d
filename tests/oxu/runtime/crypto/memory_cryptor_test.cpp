/*
 * Checks secrets that are kept encrypted in memory and secrets that are stored with a user or
 * machine key. The protectors take and return encrypted blocks, so a stored secret goes through
 * EncryptBytes, a protect call, the matching unprotect call and DecryptBytes. The fixture sends
 * both key folders into a temporary folder, and most steps use newly made objects, so that success
 * cannot rest on state kept in one instance. Failures arrive as exceptions, which Raised turns
 * back into result codes. The last test runs the key files alone, from several threads at once.
 */
#include "oxu/runtime/crypto/memory_cryptor.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/crypto/key_files.h"
#include "oxu/runtime/object/factory.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"

namespace oxu {
namespace {

// Takes the length from the view, so zero bytes inside are kept and no terminator is added.
bytes_t Bytes(std::string_view text) { return {text.begin(), text.end()}; }

template <class Vector>
std::string Text(const Vector& bytes) {
  return {bytes.begin(), bytes.end()};
}

class MemoryCryptorTest : public ::testing::Test {
 protected:
  // The cryptor member is already built when this body runs. The tests get their protectors from
  // Make, which comes after both folders are set.
  MemoryCryptorTest() {
    // This changes the environment of the whole process, so the final 1 is needed to replace the
    // folder left by an earlier test.
    setenv("XDG_DATA_HOME", (folder.path() / "user").c_str(), 1);
    host.environment->Set(u"Data", folder.Name("machine"));
  }

  // As the module hands it out; each has to find its keys anew.
  ObjectPtr<IMemoryCryptor> MakeCryptor() {
    ObjectPtr<IObjectFactory> factory;
    ObjectPtr<IMemoryCryptor> made;
    const Dispatcher find = kFreeFactory<MemoryCryptor, IServiceLocator*>;
    EXPECT_EQ(find(nullptr, CLSID_MemoryCryptor, factory.Ref()), sOk);
    EXPECT_EQ(factory->CreateInstance(host.locator.get(), IMemoryCryptor::Id, made.RefVoid()), sOk);
    return made;
  }
  template <class T>
  ObjectPtr<T> Make() {
    // The pointer from MakeCryptor is released at the end of this statement, so the returned one
    // keeps the object alive by its own reference.
    return QueryInterfaceOrThrow<T>(MakeCryptor().get());
  }

  TemporaryFolder folder;
  TestServices host;
  ObjectPtr<IMemoryCryptor> cryptor = MakeCryptor();
};

// Runs an operation that must raise, and answers the result code of the exception.
template <class Operation>
result_t Raised(const char* text, Operation operation) {
  try {
    operation();
  } catch (const exception& error) {
    // The expected text needs to be only a part of the message.
    EXPECT_NE(std::string(error.what()).find(text), std::string::npos) << error.what();
    // The exception has to be raised in this source file itself, so one that merely passes through
    // from elsewhere fails the check.
    EXPECT_STREQ(error.position().file, "memory_cryptor.cpp");
    return error.GetResultCode();
  }
  // The failure is recorded without ending the test, and sOk then also fails a caller that expects
  // an error code.
  ADD_FAILURE() << "nothing raised in place of " << text;
  return sOk;
}

TEST_F(MemoryCryptorTest, BlocksHideTheirSecretInWholeUnits) {
  // A block holds four bytes more than the secret, rounded up to a multiple of 16: 12 + 4 fills
  // one unit exactly, 13 + 4 = 17 takes two, and 100,000 + 4 rounds up to 100,016.
  const struct {
    std::size_t size;
    std::size_t block_size;
  } kCases[] = {{0, 16}, {12, 16}, {13, 32}, {28, 32}, {29, 48}, {100'000, 100'016}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.size);
    const std::string secret(test.size, 's');
    const bytes_t block = cryptor->EncryptBytes(Bytes(secret));
    EXPECT_EQ(block.size(), test.block_size);
    // Any three bytes stand somewhere in the long block by chance, once in 170 runs.
    EXPECT_EQ(Text(block).find(test.size < 100 ? "sss" : "ssssss"), std::string::npos);
    EXPECT_EQ(Text(MakeCryptor()->DecryptBytes(block)), secret);
  }
  // No block at all opens as an empty secret, although encrypting an empty secret yields a block
  // of 16 bytes.
  EXPECT_TRUE(cryptor->DecryptBytes({}).empty());
}

TEST_F(MemoryCryptorTest, TextsComeBackWithoutTheirTerminator) {
  for (const char* text : {"", "a", "a longer password"}) {
    const secure_string_t secret(text);
    const bytes_t block = cryptor->EncryptString(secret);
    // The terminator is encrypted along with the text, so even "" holds one byte. DecryptString
    // drops it again.
    EXPECT_EQ(cryptor->DecryptBytes(block).size(), secret.size() + 1);
    EXPECT_EQ(std::string_view(cryptor->DecryptString(block)), text);
  }
  for (const char16_t* text : {u"", u"p", u"p\u00E4ssword \U0001F511"}) {
    const bytes_t block = cryptor->EncryptWideString(secure_wstring_t(text));
    EXPECT_EQ(std::u16string_view(cryptor->DecryptWideString(block)), text);
  }
  // Bytes that were no text, the last of them half a unit.
  EXPECT_EQ(std::string_view(cryptor->DecryptString(cryptor->EncryptBytes(Bytes("abc")))), "abc");
  // The explicit length 3 keeps the zero byte in. The bytes 61 00 form u"a", low byte first, and
  // the lone 62 is dropped.
  EXPECT_EQ(
      std::u16string_view(cryptor->DecryptWideString(cryptor->EncryptBytes(Bytes({"a\0b", 3})))),
      u"a");
}

TEST_F(MemoryCryptorTest, ComparesSecrets) {
  // This interface reports through result codes where the cryptor itself raises.
  const auto results = QueryInterfaceOrThrow<IMemoryCryptorResults>(cryptor.get());
  const bytes_t secret = cryptor->EncryptBytes(Bytes("secret"));
  const bytes_t same = cryptor->EncryptBytes(Bytes("secret"));
  const bytes_t other = cryptor->EncryptBytes(Bytes("secreT"));
  const bytes_t damaged = Bytes("x");
  EXPECT_EQ(results->TryEquals(secret, same), sOk);
  EXPECT_EQ(results->TryEquals(secret, other), sFalse);
  // An absent block and an encrypted empty secret count as equal.
  EXPECT_EQ(results->TryEquals({}, cryptor->EncryptBytes({})), sOk);
  EXPECT_EQ(results->TryEquals(damaged, damaged), sOk);  // not looked into
  EXPECT_EQ(results->TryEquals(secret, damaged), eInvalidArgument);
}

TEST_F(MemoryCryptorTest, DamagedBlocksAreRaised) {
  const bytes_t block = cryptor->EncryptBytes(Bytes("secret"));
  EXPECT_EQ(Raised("Error decrypting memory.",
                   [&] {
                     // One byte less leaves a size that is no multiple of 16.
                     cryptor->DecryptBytes({block.begin(), block.end() - 1});
                   }),
            eInvalidArgument);
  // The length comes out as noise, which fits the block once in 2^28 times.
  bytes_t changed = block;
  changed[3] ^= 1;
  Raised("Wrong plaintext size.", [&] { cryptor->DecryptBytes(changed); });

  secure_bytes_t plain;
  const auto results = QueryInterfaceOrThrow<IMemoryCryptorResults>(cryptor.get());
  // The exception for a wrong size brings no result code of its own, so the caller gets this
  // general one.
  EXPECT_EQ(results->TryDecrypt(changed, &plain), eExceptionWithoutResult);
}

TEST_F(MemoryCryptorTest, StoredSecretsOpenLater) {
  const bytes_t secret = cryptor->EncryptBytes(Bytes("secret"));
  // The entropy is handed over as an encrypted block too, and is long enough to span many units.
  const bytes_t entropy = cryptor->EncryptBytes(Bytes(std::string(5000, 'e')));

  const bytes_t user_blob = Make<IUserDataProtector>()->ProtectData(secret);
  EXPECT_EQ(Text(user_blob).find("secret"), std::string::npos);
  // A second protector opens the blob, so it has to find the key that the first one used.
  EXPECT_EQ(Text(cryptor->DecryptBytes(Make<IUserDataProtector>()->UnprotectData(user_blob))),
            "secret");

  // The empty range stands for protection without entropy.
  for (const byte_range_t with : {byte_range_t(entropy), byte_range_t()}) {
    const bytes_t blob = Make<IMachineDataProtector>()->ProtectDataWithEntropy(with, secret);
    const bytes_t opened = Make<IMachineDataProtector>()->UnprotectDataWithEntropy(with, blob);
    EXPECT_EQ(Text(cryptor->DecryptBytes(opened)), "secret");
  }

  EXPECT_TRUE(Make<IUserDataProtector>()->ProtectData({}).empty());
  EXPECT_TRUE(Make<IUserDataProtector>()->UnprotectData({}).empty());
  const bytes_t nothing = Make<IUserDataProtector>()->ProtectData(cryptor->EncryptBytes({}));
  // An encrypted empty secret is not treated like empty input: it comes back as a block of one
  // unit, 16 bytes.
  EXPECT_EQ(Make<IUserDataProtector>()->UnprotectData(nothing).size(), 16u);
}

TEST_F(MemoryCryptorTest, StoredSecretsOpenOnlyWithAllThatTheyWereMadeWith) {
  const auto user = Make<IUserDataProtector>();
  const auto machine = Make<IMachineDataProtector>();
  const bytes_t secret = cryptor->EncryptBytes(Bytes("secret"));
  const bytes_t entropy = cryptor->EncryptBytes(Bytes("entropy"));
  const bytes_t blob = machine->ProtectDataWithEntropy(entropy, secret);
  const auto refused = [&](byte_range_t with, byte_range_t changed) {
    return Raised("CryptUnprotectData failure.",
                  [&] { machine->UnprotectDataWithEntropy(with, changed); });
  };

  EXPECT_EQ(refused({}, blob), eInvalidSignature);
  EXPECT_EQ(refused(secret, blob), eInvalidSignature);
  // A blob of the user protector is told apart by its kind, with another code than a wrong entropy
  // gives.
  EXPECT_EQ(refused(entropy, user->ProtectData(secret)), eInvalidType);
  // Flips the top bit of each byte in turn and also tries the blob cut to each shorter length.
  // Only the raising is checked, since the code may depend on which part was hit.
  for (std::size_t i = 0; i < blob.size(); ++i) {
    bytes_t changed = blob;
    changed[i] ^= 0x80;
    refused(entropy, changed);
    // The last round would pass the whole blob, which opens, so it cuts one byte off instead.
    refused(entropy, {blob.begin(), i + 1 < blob.size() ? blob.begin() + i + 1 : blob.end() - 1});
  }
}

TEST_F(MemoryCryptorTest, WithoutASafeKeyNothingIsStored) {
  namespace fs = std::filesystem;
  const bytes_t secret = cryptor->EncryptBytes(Bytes("secret"));
  // Makes a new protector for each attempt, so the key file is looked at again after every change
  // below.
  const auto protect = [&] { Make<IMachineDataProtector>()->ProtectDataWithEntropy({}, secret); };
  const auto refused = [&] { return Raised("CryptProtectData failure.", protect); };
  // The first call has to succeed, as it creates the key file that the following steps spoil.
  protect();
  const fs::path key = folder.path() / "machine" / "oxu_secrets.key";
  struct stat status;
  ASSERT_EQ(stat(key.c_str(), &status), 0);
  // The mask covers the special bits as well, so the file must be readable and writable by its
  // owner and nothing else.
  EXPECT_EQ(status.st_mode & 07777, 0600u);

  fs::permissions(key, fs::perms::others_read, fs::perm_options::add);
  EXPECT_EQ(refused(), eAccessDenied);
  // The permission is put back first, so that the next refusal can only come from the size.
  fs::permissions(key, fs::perms::others_read, fs::perm_options::remove);
  fs::resize_file(key, 31);
  EXPECT_EQ(refused(), eInvalidArgument);

  fs::remove_all(folder.path() / "machine");
  folder.Write("machine", "a file in the way");
  // Which error the system gives for a file in place of the folder is left open; it just has to be
  // a failure.
  EXPECT_LT(refused(), 0);
  host.environment->Set(u"Data", u"relative");
  EXPECT_EQ(refused(), ePathNotFound);
}

TEST_F(MemoryCryptorTest, HostsKeysComeFirst) {
  class Keys : public Implements<IKeySource> {
   public:
    result_t GetKey(std::uint32_t scope, std::uint8_t* key) override {
      // Keys are given out for the machine scope only, which lets the end of the test see how a
      // refusal is passed on.
      if (scope != kMachine) return eLocked;
      std::fill_n(key, kKeySize, value);
      return sOk;
    }
    std::uint8_t value = 1;
  };
  const auto keys = MakeObject<Keys>();
  host.locator->Set<IKeySource>(keys);

  const bytes_t secret = cryptor->EncryptBytes(Bytes("secret"));
  const auto machine = Make<IMachineDataProtector>();
  const bytes_t blob = machine->ProtectDataWithEntropy({}, secret);
  machine->UnprotectDataWithEntropy({}, blob);
  // The protector stays the same while the host's key changes. The blob no longer opens, so the
  // key is asked for again and not remembered from the earlier calls.
  keys->value = 2;
  Raised("CryptUnprotectData failure.", [&] { machine->UnprotectDataWithEntropy({}, blob); });
  // The host's refusal comes through unchanged, with no fallback to a key file.
  EXPECT_EQ(
      Raised("CryptProtectData failure.", [&] { Make<IUserDataProtector>()->ProtectData(secret); }),
      eLocked);
  // Neither the user nor the machine folder was created.
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST(KeyFiles, ManyAtOnceAgreeOnOneKey) {
  const TemporaryFolder folder;
  // The vector keeps its size from here on, because the threads write through references to its
  // elements.
  std::vector<std::string> keys(8, std::string(IKeySource::kKeySize, 0));
  std::vector<std::thread> threads;
  for (std::string& key : keys) {
    threads.emplace_back([&] {
      // Each thread has its own source, so they can agree only through the folder, which does not
      // exist yet when they start.
      const auto source = MakeObject<KeyFiles>(wstring_t(folder.Name("a/b")), wstring_t());
      EXPECT_EQ(source->GetKey(IKeySource::kUser, reinterpret_cast<std::uint8_t*>(key.data())),
                sOk);
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(std::count(keys.begin(), keys.end(), keys[0]), 8);
  // Eight buffers that nobody wrote to would agree as well, so one is also compared with its
  // initial content.
  EXPECT_NE(keys[0], std::string(IKeySource::kKeySize, 0));
  const std::filesystem::directory_iterator left(folder.path() / "a" / "b");
  // A single file may remain, with no leftovers from the threads that came too late.
  EXPECT_EQ(std::distance(begin(left), end(left)), 1);
}

}  // namespace
}  // namespace oxu
