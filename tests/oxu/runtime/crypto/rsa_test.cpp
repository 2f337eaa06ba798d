/*
 * Checks that CryptoProvider and the openssl command understand each other: keys written by
 * openssl must load, and each side must be able to read what the other encrypted. A test writes
 * key files into its own temporary folder with Openssl, loads one with Import into the shared key
 * member, and may then build ciphers with MakeCipher. MakeCipher uses whatever key was imported
 * last, so a successful Import has to come first. Failures are compared by result code and, where
 * it matters, by the text that the host's tracer collected.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <string>
#include <string_view>

#include "oxu/runtime/crypto/crypto_provider.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"

namespace oxu {
namespace {

// Hands on two pointers into the text and copies nothing here, so the text has to live as long as
// the range is in use. A temporary string in the same call expression lives long enough.
byte_range_t BytesOfText(std::string_view text) {
  const auto* data = reinterpret_cast<const std::uint8_t*>(text.data());
  return {data, data + text.size()};
}

std::string Text(const bytes_t& bytes) { return {bytes.begin(), bytes.end()}; }

// Works with the openssl command on files of one folder.
class RsaTest : public ::testing::Test {
 protected:
  // The command runs inside the folder, so the arguments can use bare file names. Its error output
  // goes to openssl.log, which is shown when the command fails, and reading standard input meets
  // the end of file at once. ASSERT_EQ leaves this helper only: after a failed command the calling
  // test is marked as failed but goes on.
  void Openssl(const std::string& arguments) {
    const std::string command =
        "cd '" + folder.path().string() + "' && openssl " + arguments + " 2>openssl.log </dev/null";
    ASSERT_EQ(std::system(command.c_str()), 0) << arguments << "\n" << folder.Read("openssl.log");
  }

  // Asks for an importer of algorithm 77, the same number that the key must later report from
  // GetAlgorithm. The result of ImportKey is returned without a check, because some tests expect
  // it to fail.
  result_t Import(const char* file, std::uint32_t format, std::uint32_t kind) {
    const std::string data = folder.Read(file);
    ObjectPtr<IKeyImporter> importer;
    EXPECT_EQ(provider->CreateKeyImporter(77, importer.Ref()), sOk);
    return importer->ImportKey(BytesOfText(data), format, kind, key.Ref());
  }

  // Reads the key member at the moment of the call. A cipher made earlier is not changed by a
  // later Import, as the key is handed over here.
  ObjectPtr<ICipher> MakeCipher(std::uint32_t operation) {
    ObjectPtr<ICipherFactory> factory;
    ObjectPtr<ICipher> cipher;
    EXPECT_EQ(provider->CreateCipherFactory(kAlgorithmRsa, 0, kPaddingPkcs1, factory.Ref()), sOk);
    EXPECT_EQ(factory->CreateCipher(operation, key.get(), cipher.Ref()), sOk);
    return cipher;
  }

  TemporaryFolder folder;
  TestServices host;
  // Members are initialized in the order of their declaration, so host has to stand above this
  // one: the initializer already uses its locator.
  ObjectPtr<CryptoProvider> provider = [this] {
    ObjectPtr<CryptoProvider> made;
    EXPECT_EQ(Object<CryptoProvider>::CreateInstance(host.locator.get(), made), sOk);
    return made;
  }();
  // Declared last and therefore released first, while the provider and the host still exist.
  ObjectPtr<ICryptoKey> key;
};

// Every file below holds the same key pair or its public half, so what any of them encrypts can be
// decrypted with private.pem.
TEST_F(RsaTest, ReadsWhatOpensslWritesAndUnderstandsIt) {
  // The traditional form is PKCS #1, while the pkcs8 commands below wrap the same key in PKCS #8.
  // The importer has to tell the two apart by content, since both are passed with the same format
  // value.
  Openssl("genrsa -traditional -out private.pem 2048");
  Openssl("rsa -in private.pem -traditional -outform DER -out private.der");
  Openssl("pkcs8 -topk8 -nocrypt -in private.pem -out private8.pem");
  Openssl("pkcs8 -topk8 -nocrypt -in private.pem -outform DER -out private8.der");
  Openssl("rsa -in private.pem -outform MSBLOB -out private.blob");
  Openssl("rsa -in private.pem -pubout -out public.pem");
  Openssl("rsa -in private.pem -pubout -outform DER -out public.der");
  Openssl("rsa -in private.pem -pubout -outform MSBLOB -out public.blob");
  const std::string message = "a message for one block";
  folder.Write("message", message);
  // For RSA keys pkeyutl pads by PKCS #1 v1.5 unless told otherwise, which matches the padding
  // that MakeCipher asks for.
  Openssl("pkeyutl -encrypt -pubin -inkey public.pem -in message -out encrypted");

  const struct {
    const char* file;
    std::uint32_t format;
    std::uint32_t kind;
  } kKeys[] = {
      {"private.pem", kKeyPem, kPrivateKey},
      {"private8.pem", kKeyPem, kPrivateKey},
      {"private.der", kKeyDer, kPrivateKey},
      {"private8.der", kKeyDer, kPrivateKey},
      {"private.blob", kKeyPrivateBlob, kPrivateKey},
      {"public.pem", kKeyPem, kPublicKey},
      {"public.der", kKeyDer, kPublicKey},
      {"public.blob", kKeyPublicBlob, kPublicKey},
  };
  for (const auto& test : kKeys) {
    SCOPED_TRACE(test.file);
    ASSERT_EQ(Import(test.file, test.format, test.kind), sOk);
    std::uint32_t algorithm = 0, kind = 0, bits = 0, max_input = 0;
    key->GetAlgorithm(&algorithm);
    key->GetKind(&kind);
    key->GetKeySizeBits(&bits);
    EXPECT_EQ(algorithm, 77u);
    EXPECT_EQ(kind, test.kind);
    EXPECT_EQ(bits, 2048u);

    const ObjectPtr<ICipher> encrypt = MakeCipher(kEncrypt);
    encrypt->GetMaxInputSize(&max_input);
    // The modulus takes 2048 / 8 = 256 bytes and the padding needs at least 11 of them, which
    // leaves 245.
    EXPECT_EQ(max_input, 245u);
    bytes_t encrypted;
    ASSERT_EQ(encrypt->Final(BytesOfText(message), false, &encrypted), sOk);
    // The padding contains random bytes, so two encryptions of one message differ. The result
    // can't be compared with the file made by openssl and is decrypted instead.
    folder.Write("ours", Text(encrypted));
    Openssl("pkeyutl -decrypt -inkey private.pem -in ours -out decrypted");
    EXPECT_EQ(folder.Read("decrypted"), message);

    const ObjectPtr<ICipher> decrypt = MakeCipher(kDecrypt);
    bytes_t decrypted;
    const std::string from_openssl = folder.Read("encrypted");
    // A public key lacks the private exponent, so decryption has to fail with a negative code and
    // leave no output.
    if (test.kind == kPrivateKey) {
      ASSERT_EQ(decrypt->Final(BytesOfText(from_openssl), false, &decrypted), sOk);
      EXPECT_EQ(Text(decrypted), message);
    } else {
      EXPECT_LT(decrypt->Final(BytesOfText(from_openssl), false, &decrypted), 0);
      EXPECT_TRUE(decrypted.empty());
      EXPECT_TRUE(host.tracer->Contains("tesk_crypt\tUnable to encrypt, system result code: "));
    }
  }
}

TEST_F(RsaTest, BlockHasALimitAndItsOutputAPlace) {
  // A size that is no multiple of 8 bits still fills whole bytes.
  for (const int bits : {1024, 1023}) {
    SCOPED_TRACE(bits);
    Openssl("genrsa -out private.pem " + std::to_string(bits));
    ASSERT_EQ(Import("private.pem", kKeyPem, kPrivateKey), sOk);
    const ObjectPtr<ICipher> encrypt = MakeCipher(kEncrypt);
    const ObjectPtr<ICipher> decrypt = MakeCipher(kDecrypt);

    // The old content shows what the second argument does. With true the output is appended to and
    // survives a refusal, with false it is emptied even when the call fails.
    bytes_t output{'o', 'l', 'd'};
    EXPECT_EQ(encrypt->Update(BytesOfText("a"), true, &output), eNotSupported);
    // One byte more than the 117 that fit.
    EXPECT_EQ(encrypt->Final(BytesOfText(std::string(118, 'x')), true, &output), eMoreThan);
    EXPECT_EQ(Text(output), "old");
    EXPECT_EQ(encrypt->Update(BytesOfText("a"), false, &output), eNotSupported);
    EXPECT_TRUE(output.empty());

    // An empty message is valid and still gives a full block; 117 is the longest that fits.
    for (const std::size_t size : {0, 1, 117}) {
      const std::string message(size, 'm');
      ASSERT_EQ(encrypt->Final(BytesOfText(message), false, &output), sOk);
      EXPECT_EQ(output.size(), 128u);
      // Input and output may be the same vector.
      ASSERT_EQ(decrypt->Final(output, true, &output), sOk);
      // Appending leaves the 128 bytes of ciphertext in front, so the message begins at index 128.
      // For the empty message the string is just 128 long and substr gives an empty text.
      EXPECT_EQ(Text(output).substr(128), message);
    }
    // Read as a number, 128 bytes of 0xFF are larger than any modulus of 1024 bits, so this can't
    // be a ciphertext for the key.
    EXPECT_LT(decrypt->Final(BytesOfText(std::string(128, '\xFF')), false, &output), 0);
    EXPECT_TRUE(output.empty());
  }
}

TEST_F(RsaTest, RefusesWhatIsNoKeyOfTheKind) {
  Openssl("genrsa -traditional -out private.pem 1024");
  Openssl("rsa -in private.pem -pubout -out public.pem");
  Openssl("rsa -in private.pem -pubout -outform MSBLOB -out public.blob");
  // Both locked files are encrypted with a passphrase. The import call has no parameter for one,
  // so it has to refuse them.
  Openssl("rsa -in private.pem -aes128 -traditional -passout pass:abc -out locked.pem");
  Openssl("pkcs8 -topk8 -in private.pem -passout pass:abc -out locked8.pem");
  // Well-formed keys of another algorithm: they pass as PEM but are no RSA keys.
  Openssl("ecparam -name prime256v1 -genkey -noout -out ec.pem");
  Openssl("ec -in ec.pem -pubout -out ec_public.pem");
  const std::string blob = folder.Read("public.blob");
  // The last byte is cut off, so the header is complete but the key data is one byte short.
  folder.Write("short.blob", std::string_view(blob).substr(0, blob.size() - 1));
  folder.Write("text.pem", "no key at all");
  folder.Write("empty", "");

  // The first four rows are wrong in their arguments: a blob format that contradicts the kind,
  // then an unknown format, then an unknown kind. The others have valid arguments and fail on the
  // content of the file, which has to leave a trace.
  const struct {
    const char* file;
    std::uint32_t format;
    std::uint32_t kind;
    result_t result;
    const char* trace;
  } kCases[] = {
      {"public.blob", kKeyPrivateBlob, kPublicKey, eInvalidArgument, ""},
      {"public.blob", kKeyPublicBlob, kPrivateKey, eInvalidArgument, ""},
      {"public.pem", 5, kPublicKey, eInvalidArgument, ""},
      {"public.pem", kKeyPem, 1, eNotSupported, ""},
      {"ec_public.pem", kKeyPem, kPublicKey, eNotSupported, "Unable to create key, "},
      {"text.pem", kKeyPem, kPublicKey, Win32ErrorToResult(13),
       "Unable to convert pem key (length), system result code: 13"},
      {"ec.pem", kKeyPem, kPrivateKey, ePlatform, "Unable to convert der private key (length), "},
      {"public.pem", kKeyPem, kPrivateKey, ePlatform, "Unable to convert der private key (length)"},
      {"private.pem", kKeyPem, kPublicKey, ePlatform, "Unable to convert der public key (length)"},
      {"locked.pem", kKeyPem, kPrivateKey, ePlatform, "Unable to convert der private key (length)"},
      {"locked8.pem", kKeyPem, kPrivateKey, ePlatform,
       "Unable to convert der private key (length)"},
      {"short.blob", kKeyPublicBlob, kPublicKey, ePlatform, "Unable to create key, "},
      {"empty", kKeyDer, kPublicKey, ePlatform, "Unable to convert der public key (length), "},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(std::string(test.file) + " as " + std::to_string(test.format));
    // Without this a trace of the former case could satisfy the check of this one.
    host.tracer->Clear();
    EXPECT_EQ(Import(test.file, test.format, test.kind), test.result);
    EXPECT_FALSE(key);
    // An empty expected trace means that the tracer is not looked at.
    EXPECT_TRUE(*test.trace == 0 ||
                host.tracer->Contains(std::string("tesk_crypt\t") + test.trace));
  }
}

// The factory accepts each combination, and the refusal comes from CreateCipher. A valid key is
// loaded first, so a missing key can't be the cause.
TEST_F(RsaTest, OnlyOneCipherIsImplemented) {
  Openssl("genrsa -out private.pem 1024");
  ASSERT_EQ(Import("private.pem", kKeyPem, kPrivateKey), sOk);
  const std::int32_t kOthers[][3] = {{1, 0, 1}, {1, 1, 3}, {2, 0, 3}};
  for (const auto& [algorithm, mode, padding] : kOthers) {
    ObjectPtr<ICipherFactory> factory;
    ObjectPtr<ICipher> cipher;
    ASSERT_EQ(provider->CreateCipherFactory(algorithm, mode, padding, factory.Ref()), sOk);
    EXPECT_EQ(factory->CreateCipher(kEncrypt, key.get(), cipher.Ref()), eNotImplemented);
  }
}

}  // namespace
}  // namespace oxu
