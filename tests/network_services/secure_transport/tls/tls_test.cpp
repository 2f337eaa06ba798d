/*
 * Drives client and server TLS sessions, with certificates or preshared keys, by carrying the
 * bytes one side puts out to the other. One fixture keeps both sides in memory; a second puts the
 * openssl command behind a socket, so that a mistake common to our two sides would show. Settings
 * refer to identities and a key callback that the fixture owns and that outlive the sessions of a
 * test. The settings hasher is checked by computing its HMAC again with the key that a recording
 * cryptor catches.
 */
#include <arpa/inet.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstdio>
#include <deque>

#include <openssl/evp.h>
#include <openssl/x509.h>

#include "../session_fixture.h"
#include "support/ca/test_ca.h"
#include "support/servers/server_process.h"

namespace oxu::remoting {
namespace {

using iana_cipher_suite::cipher_suite;

// A certificate, its chain and its key as settings refer to them.
struct Identity {
  // Collects the certificate and its issuers, stopping below a self-signed one. The push comes
  // before the check, so a root still gets a chain of itself. For server_ the chain is the leaf
  // and the intermediate, whose issuer is the root.
  explicit Identity(const TestCertificate& own) : certificate(own) {
    for (const TestCertificate* link = &own;; link = &link->issuer()) {
      chain.push_back(ders.emplace_back(link->Der()));
      if (link->issuer().is_self_signed()) break;
    }
    key.resize(i2d_PrivateKey(own.key(), nullptr));
    // i2d_PrivateKey advances the pointer it writes through, so it gets a copy of key.data(); the
    // call above only measured the length.
    std::uint8_t* out = key.data();
    i2d_PrivateKey(own.key(), &out);
  }

  TestCertificate certificate;
  // Owns the bytes that chain points into, so a copied Identity would still refer to the one it
  // was copied from.
  std::deque<std::vector<std::uint8_t>> ders;
  std::vector<byte_range_t> chain;
  std::vector<std::uint8_t> key;
};

// Answers by identity: dev1 gets the key, keyless gets success with the output left untouched,
// raise throws, and other names get eNotFound. The endpoint and the suite are stored first, so
// they can be read whatever the answer was.
class KeyKeeper : public Implements<IPresharedKeyCallback> {
 public:
  result_t RequestPresharedKey(RecordRef client, cipher_suite used, byte_range_t identity,
                               bytes_t* encrypted) override {
    asked_by = client.get_if<TcpClientInfo>()->remoteEndpoint;
    suite = used;
    const std::string name(identity.begin(), identity.end());
    if (name == "raise") throw std::runtime_error("The keeper's own failure");
    if (name == "dev1") *encrypted = key;
    return name == "dev1" || name == "keyless" ? sOk : eNotFound;
  }

  bytes_t key;
  ip_endpoint_t asked_by;
  cipher_suite suite;
};

// root_ must stay declared before server_, which is issued from it during member initialisation.
// server_ has an intermediate above it, so a client that trusts root_ alone depends on the chain
// the server sends.
class TlsSession : public SessionTest {
 protected:
  TlsSession() { keeper_->key = Secret("0123456789abcdef"); }

  TlsServerSettings Serving() {
    return {.certificateChain = server_.chain, .privateKey = server_.key};
  }
  TlsClientSettings Trusting() { return {.rootCertificates = root_.chain}; }
  TlsPskServerSettings Keeping() { return {.callback = keeper_.get()}; }
  // The default key equals the keeper's, so a test can change one argument and have one thing
  // differ.
  TlsPskClientSettings Knowing(std::string identity = "dev1", std::string key = "0123456789abcdef",
                               cipher_suite suite = {}) {
    return {suite, Secret(identity), Secret(key)};
  }

  const Identity root_{TestCertificate::Root()};
  const Identity server_{root_.certificate.IssueCa("Intermediate").Issue()};
  const Identity stranger_{TestCertificate::Root("Stranger")};
  const ObjectPtr<KeyKeeper> keeper_ = MakeObject<KeyKeeper>();
};

TEST_F(TlsSession, CarriesDataThroughSmallBuffersAndCloses) {
  const Session client = Client(Trusting());
  const Session server = Server(Serving());
  // The server has nothing to say before the client's hello arrives.
  EXPECT_EQ(server->DoHandshake(), sMoreDataNeeded);
  EXPECT_EQ(Output(server), "");
  ASSERT_EQ(Handshake(client, server), kEstablished);
  EXPECT_EQ(Open(client).end, sOk);
  ExpectTraffic(client, server);

  const std::string wire = Sealed(client, "last words");
  // A TLS record starts with a five-byte header, so nine bytes end four bytes into the body and
  // nothing can be decrypted yet.
  EXPECT_EQ(Open(server, wire.substr(0, 9)).end, sMoreDataNeeded);
  // The first Shutdown sends the close alert and waits for the server's. Once that has been put in
  // below, the second call returns sOk.
  EXPECT_EQ(client->Shutdown(), sMoreDataNeeded);
  // The rest of the record, the close alert and stray bytes come in one input. The text must still
  // be delivered, and what follows the alert must not turn the close into a failure.
  const Opened last = Open(server, wire.substr(9) + Output(client) + "trailing bytes");
  EXPECT_EQ(last.text, "last words");
  EXPECT_EQ(last.end, eSessionClosed);
  EXPECT_EQ(server->Shutdown(), sOk);
  Put(client, Output(server));
  EXPECT_EQ(client->Shutdown(), sOk);
}

TEST_F(TlsSession, ADamagedRecordEndsTheInput) {
  const Session client = Client(Trusting());
  const Session server = Server(Serving());
  ASSERT_EQ(Handshake(client, server), kEstablished);
  std::string wire = Sealed(client, "good");
  wire += Sealed(client, "damaged");
  // One flipped bit breaks the authentication of the second record; the first is intact and must
  // still be delivered.
  wire.back() ^= 1;
  const Opened opened = Open(server, wire + Pattern(100));
  EXPECT_EQ(opened.text, "good");
  EXPECT_EQ(opened.end, eTlsFailure);
  // The failure lasts: a call without new input reports it again.
  EXPECT_EQ(Open(server).end, eTlsFailure);
}

TEST_F(TlsSession, NoDataFlowsWithAnUnverifiedServer) {
  // The first client trusts the wrong root. The second trusts the right one but allows a depth of
  // 0, too little for the intermediate above server_.
  for (const TlsClientSettings& settings :
       {TlsClientSettings{.rootCertificates = stranger_.chain},
        TlsClientSettings{.rootCertificates = root_.chain, .maxChainDepth = 0}}) {
    const Session client = Client(settings);
    const Session server = Server(Serving());
    // Nobody calls the client's DoHandshake.
    EXPECT_EQ(Encrypt(client, "secret"), sMoreDataNeeded);
    // Encrypt has started the handshake by itself, so this output is the client's hello and not
    // the secret.
    EXPECT_EQ(Open(server, Output(client)).end, sMoreDataNeeded);
    Put(client, Output(server));
    // The server's certificates are in by now. Encrypt must report the refusal instead of sealing
    // the text, and the server finds none in what the client puts out.
    EXPECT_EQ(Encrypt(client, "secret"), ePeerNotVerified);
    EXPECT_EQ(Open(server, Output(client)).text, "");
    const Opened opened = Open(client, Sealed(server, "lies"));
    EXPECT_EQ(opened.text, "");
    EXPECT_EQ(opened.end, ePeerNotVerified);
    EXPECT_EQ(client->DoHandshake(), ePeerNotVerified);
  }
}

TEST_F(TlsSession, AServerMayAskForACertificate) {
  TlsServerSettings strict = Serving();
  strict.verifyPeer = true;
  strict.rootCertificates = root_.chain;
  // Only the server's result is compared: in TLS 1.3 a client can finish its side before the
  // server has judged its certificate.
  EXPECT_EQ(Handshake(Client(Trusting()), Server(strict)).second, eTlsFailure);
  for (const auto& [identity, result] : {std::pair{&server_, sOk}, {&stranger_, eTlsFailure}}) {
    TlsClientSettings settings = Trusting();
    settings.certificateChain = identity->chain;
    settings.privateKey = identity->key;
    EXPECT_EQ(Handshake(Client(settings), Server(strict)).second, result);
  }
}

TEST_F(TlsSession, CipherPoliciesChooseTheSuite) {
  // NULL-SHA exchanges its keys with RSA, so the certificate needs an RSA key.
  const Identity rsa(root_.certificate.Issue({.rsa_bits = 2048}));
  const auto server = [&](std::uint64_t policy) {
    return Server(
        TlsServerSettings{.certificateChain = rsa.chain, .privateKey = rsa.key, .ciphers = policy});
  };
  const auto client = [&](std::uint64_t policy) {
    return Client(TlsClientSettings{.rootCertificates = root_.chain, .ciphers = policy});
  };
  const Session plain = client(kIntegrityOnly);
  ASSERT_EQ(Handshake(plain, server(kIntegrityOnly)), kEstablished);
  EXPECT_TRUE(Traced("handshake finished with cipher NULL-SHA, security level 0"));
  // NULL-SHA authenticates records without encrypting them, so the text is found as it was
  // written.
  EXPECT_NE(Sealed(plain, "readable").find("readable"), std::string::npos);
  EXPECT_EQ(Handshake(client(kStrongCiphers), server(kStrongCiphers)), kEstablished);
  EXPECT_TRUE(Traced("with cipher TLS_AES_128_GCM_SHA256"));
  EXPECT_EQ(Handshake(client(kIntegrityOnly), server(kStrongCiphers)).second, eTlsFailure);
}

TEST_F(TlsSession, AKeyMayBeInPkcs8) {
  PKCS8_PRIV_KEY_INFO* const info = EVP_PKEY2PKCS8(server_.certificate.key());
  std::vector<std::uint8_t> key(i2d_PKCS8_PRIV_KEY_INFO(info, nullptr));
  std::uint8_t* out = key.data();
  i2d_PKCS8_PRIV_KEY_INFO(info, &out);
  PKCS8_PRIV_KEY_INFO_free(info);
  // Builds the settings anew at each call, so the second call sees the key with a byte added after
  // its end.
  const auto serving = [&] {
    return Server(TlsServerSettings{.certificateChain = server_.chain, .privateKey = key});
  };
  EXPECT_EQ(Handshake(Client(Trusting()), serving()), kEstablished);
  key.push_back(0);
  EXPECT_THROW(serving(), exception);
}

TEST_F(TlsSession, UnusableSettingsAreRefused) {
  std::vector<std::uint8_t> long_key = server_.key;
  long_key.push_back(0);
  std::vector<std::uint8_t> long_der = server_.ders[0];
  long_der.push_back(0);
  // Points into long_der, so the extra byte had to go in first: a later push could move the
  // storage.
  const std::vector<byte_range_t> long_chain{long_der};
  const certificate_list_t chain = server_.chain;
  // In order: no certificate, no key, a byte after the key, the key of another certificate, a byte
  // after the certificate, a client check without roots, and a cipher policy value that is not
  // accepted.
  const TlsServerSettings servers[] = {
      {.privateKey = server_.key},
      {.certificateChain = chain},
      {.certificateChain = chain, .privateKey = long_key},
      {.certificateChain = chain, .privateKey = stranger_.key},
      {.certificateChain = long_chain, .privateKey = server_.key},
      {.certificateChain = chain, .privateKey = server_.key, .verifyPeer = true},
      {.certificateChain = chain, .privateKey = server_.key, .ciphers = 3}};
  ObjectPtr<IServerSecureLogic> logic;
  for (const TlsServerSettings& settings : servers) {
    EXPECT_EQ(factory_->CreateServerLogic(settings, logic.Ref()), eExceptionWithoutResult);
  }
  EXPECT_EQ(factory_->CreateServerLogic(Trusting(), logic.Ref()), eExceptionWithoutResult);
  EXPECT_EQ(factory_->CreateServerLogic(Serving(), nullptr), eExceptionWithoutResult);
  EXPECT_THROW(Client(Serving()), exception);
  EXPECT_THROW(Client(RecordRef()), exception);
  EXPECT_THROW(Client(TlsClientSettings{}), exception);
  EXPECT_THROW(Server(TlsPskServerSettings{}), exception);
  EXPECT_TRUE(Traced("missed TLS PSK callback"));
  // 0xC0, 0x30 is a TLS 1.2 suite that authenticates with a certificate, so the list holds nothing
  // a preshared key could use.
  EXPECT_THROW(Server(TlsPskServerSettings{{cipher_suite{0xC0, 0x30}}, keeper_.get()}), exception);
  EXPECT_THROW(Client(Knowing("dev1", "key", {0x13, 0x0F})), exception);
  EXPECT_TRUE(Traced("Secure session: missed 0x13, 0xf cipher suite"));
}

TEST_F(TlsSession, AKeyIsAskedForWithTheClientAndTheSuite) {
  const Session client = Client(Knowing());
  // 0x13, 0x01 is TLS_AES_128_GCM_SHA256, 0, 1 is the unavailable entry, and the empty one stands
  // for TLS_AES_256_GCM_SHA384. The latter leads the allowed list although it was given last, and
  // it is the suite the keeper sees.
  const Session server = Server(TlsPskServerSettings{{{0x13, 0x01}, {0, 1}, {}}, keeper_.get()});
  EXPECT_TRUE(Traced("1 out of 3 cipher suites are not available"));
  EXPECT_TRUE(Traced("allowed cipher suites TLS_AES_256_GCM_SHA384:TLS_AES_128_GCM_SHA256"));
  const TcpClientInfo info{ParseIpEndpointOrThrow("127.0.0.1:99"), {}};
  // Set before the handshake, during which the keeper reads it. The refused call that follows must
  // leave this endpoint in place.
  EXPECT_EQ(server->SetClientInfo(info), sOk);
  EXPECT_EQ(server->SetClientInfo(Trusting()), eInvalidArgument);
  ASSERT_EQ(Handshake(client, server), kEstablished);
  EXPECT_TRUE(keeper_->asked_by == info.remoteEndpoint);
  EXPECT_TRUE(keeper_->suite == (cipher_suite{0x13, 0x02}));
  ExpectTraffic(client, server);
}

TEST_F(TlsSession, OnlyTheRightKeyConnects) {
  // dev1 gets a key other than the client's, unknown gets none, keyless gets an empty one, and
  // raise throws out of the callback. Both sides see the same failure each time; the trace tells
  // the reasons apart.
  for (const char* identity : {"dev1", "unknown", "keyless", "raise"}) {
    EXPECT_EQ(Handshake(Client(Knowing(identity, "wrong")), Server(Keeping())),
              Outcome(eTlsFailure, eTlsFailure));
  }
  EXPECT_TRUE(Traced("!key.empty()"));
  EXPECT_TRUE(Traced("The keeper's own failure"));
  // An empty key fails on the client alone, before any server is involved.
  EXPECT_EQ(Client(Knowing("keyless", ""))->DoHandshake(), eTlsFailure);
  EXPECT_EQ(Handshake(Client(Knowing()), Server(Serving())).second, eTlsFailure);
  EXPECT_TRUE(Traced("TLS PSK callback is not set"));
}

// A session on a socket whose other end is the openssl command.
class TlsSessionWithOpenSsl : public TlsSession {
 protected:
  // The default key's sixteen characters in hex, as openssl's -psk option takes them.
  static constexpr char kKey[] = "30313233343536373839616263646566";

  // Owns the socket and carries bytes between it and the session. Copying is deleted because two
  // destructors would close one descriptor; ConnectToServer can still return a Link, since it is
  // built in place.
  class Link {
   public:
    Link(int socket, Session session) : socket_(socket), session_(std::move(session)) {
      // After 20 silent seconds recv fails and Receive returns false, which ends the loops below
      // instead of hanging the test.
      const timeval patience{20, 0};
      setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    }
    Link(const Link&) = delete;
    ~Link() { close(socket_); }

    // Flushes before it looks at the result: the peer needs our bytes to answer, and a failed
    // handshake may leave an alert to send. If the socket ends first, the result stays
    // sMoreDataNeeded.
    result_t Shake() {
      for (;;) {
        const result_t result = session_->DoHandshake();
        Flush();
        if (result != sMoreDataNeeded || !Receive()) return result;
      }
    }
    void Send(std::string text) {
      EXPECT_EQ(Encrypt(session_, std::move(text)), sOk);
      Flush();
    }
    // Opens before it receives, because the bytes last read by Shake may already hold data. It
    // stops at size bytes, at a failure such as eSessionClosed, or when the socket gives nothing,
    // and may return more than size.
    Opened Read(std::size_t size) {
      Opened all{};
      do {
        const Opened more = Open(session_);
        all.text += more.text;
        all.end = more.end;
      } while (all.text.size() < size && Succeeded(all.end) && Receive());
      return all;
    }
    void Close() {
      session_->Shutdown();
      Flush();
    }

   private:
    void Flush() {
      const std::string bytes = Output(session_);
      // Without MSG_NOSIGNAL, writing to a peer that has gone would raise SIGPIPE and end the test
      // program.
      send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    }
    bool Receive() {
      char bytes[65536];
      const ssize_t count = recv(socket_, bytes, sizeof bytes, 0);
      if (count > 0) Put(session_, std::string(bytes, count));
      return count > 0;
    }

    const int socket_;
    const Session session_;
  };

  Link ConnectToServer(const std::string& options, Session session) {
    port_.emplace();
    // exec puts openssl in the shell's place, so the process started here is the server itself. It
    // runs in the folder, where the options find their files and from which -WWW serves.
    server_process_.emplace(
        std::vector<std::string>{
            "sh", "-c",
            "cd '" + folder_.path().string() +
                "' && exec openssl s_server -accept 127.0.0.1:" + port_->text() + " " + options},
        *port_);
    const sockaddr_in address{AF_INET, htons(port_->number()), {htonl(INADDR_LOOPBACK)}, {}};
    const int connection = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    EXPECT_EQ(connect(connection, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    return {connection, std::move(session)};
  }

  // The result of our handshake, and what a client that says "hello" has printed.
  std::pair<result_t, std::string> ServeClient(const std::string& options, Session session) {
    sockaddr_un address{AF_UNIX, {}};
    (folder_.path() / "socket").string().copy(address.sun_path, sizeof address.sun_path - 1);
    // bind fails on an existing path, and an earlier call in the same test leaves its socket file
    // behind.
    unlink(address.sun_path);
    const int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const timeval patience{20, 0};
    setsockopt(listener, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    EXPECT_EQ(bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    listen(listener, 1);
    // -quiet also keeps s_client running after its input ends; otherwise it could leave once
    // printf is done, before the answer comes.
    const std::string command = "cd '" + folder_.path().string() +
                                "' && printf hello | openssl s_client -unix socket -quiet " +
                                options + " >printed 2>&1";
    FILE* const client = popen(command.c_str(), "r");
    result_t result;
    // Stays open while the client lives: a reset would overtake the alert that tells it why.
    const int peer = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
    {
      // The Link closes just this duplicate; peer keeps the connection open.
      Link link(dup(peer), std::move(session));
      result = link.Shake();
      if (result == sOk) {
        const std::string said = link.Read(5).text;
        link.Send({said.rbegin(), said.rend()});
        link.Close();
      }
    }
    // Tells the client that nothing more will come, so that it exits and pclose, which waits for
    // it, returns. The printed file is complete only then.
    shutdown(peer, SHUT_WR);
    pclose(client);
    close(peer);
    close(listener);
    return {result, folder_.Read("printed")};
  }

  // Declared first and so destroyed last: the server process ends before its port and folder go.
  TemporaryFolder folder_;
  std::optional<ReservedPort> port_;
  std::optional<ServerProcess> server_process_;
};

TEST_F(TlsSessionWithOpenSsl, ClientFetchesALargeFile) {
  root_.certificate.Issue().WriteFiles(folder_.path(), "server");
  const std::string content = Pattern(5 << 20);
  folder_.Write("big.bin", content);
  Link link = ConnectToServer("-cert server.pem -key server.key -WWW", Client(Trusting()));
  ASSERT_EQ(link.Shake(), sOk);
  link.Send("GET /big.bin HTTP/1.0\r\n\r\n");
  const Opened response = link.Read(std::string::npos);
  EXPECT_TRUE(response.text.ends_with(content));
  // The session must end with the server's close alert, so a connection cut short would not pass
  // for a complete response.
  EXPECT_EQ(response.end, eSessionClosed);
}

TEST_F(TlsSessionWithOpenSsl, KeyClientSurvivesARequestForASecondHello) {
  // The server takes only P-384, so it has to ask a client that offered a share for another group
  // for a second hello. -rev sends each line back reversed.
  Link link = ConnectToServer(
      std::string("-tls1_3 -nocert -psk_identity dev1 -ciphersuites TLS_AES_128_GCM_SHA256 "
                  "-groups P-384 -rev -psk ") +
          kKey,
      Client(Knowing("dev1", "0123456789abcdef", {0x13, 0x01})));
  ASSERT_EQ(link.Shake(), sOk);
  link.Send("hello\n");
  EXPECT_EQ(link.Read(6).text, "olleh\n");
}

TEST_F(TlsSessionWithOpenSsl, KeyClientRefusesAServerThatShowsACertificateInstead) {
  stranger_.certificate.Issue().WriteFiles(folder_.path(), "server");
  EXPECT_EQ(ConnectToServer("-cert server.pem -key server.key -rev", Client(Knowing())).Shake(),
            ePeerNotVerified);
}

TEST_F(TlsSessionWithOpenSsl, ServersAnswerTheCommand) {
  folder_.Write("ca.pem", root_.certificate.Pem());
  root_.certificate.Issue().WriteFiles(folder_.path(), "client");
  TlsServerSettings strict = Serving();
  strict.verifyPeer = true;
  strict.rootCertificates = root_.chain;
  const std::string trust = "-CAfile ca.pem -verify_return_error";
  const std::string psk = "-tls1_3 -ciphersuites TLS_AES_128_GCM_SHA256 -psk_identity dev1 -psk ";
  // Each session serves one case. printed is looked for as a part of the output, which also holds
  // messages of s_client. The strict server refuses a client without a certificate and accepts one
  // that has it.
  const struct {
    std::string options;
    Session server;
    result_t result;
    const char* printed;
  } cases[] = {{trust, Server(Serving()), sOk, "olleh"},
               {trust + " -tls1_2", Server(Serving()), sOk, "olleh"},
               {trust, Server(strict), eTlsFailure, "certificate required"},
               {trust + " -cert client.pem -key client.key", Server(strict), sOk, "olleh"},
               {psk + kKey, Server(Keeping()), sOk, "olleh"},
               {psk + "0011", Server(Keeping()), eTlsFailure, "alert"}};
  for (const auto& one : cases) {
    const auto [result, printed] = ServeClient(one.options, one.server);
    EXPECT_EQ(result, one.result) << one.options;
    EXPECT_NE(printed.find(one.printed), printed.npos) << one.options << printed;
  }
}

// Keeps the hasher's key where the test can see it.
class RecordingCryptor : public MemoryCryptor {
 public:
  RecordingCryptor() : MemoryCryptor(nullptr) {}
  // Keeps the latest plaintext only, so with several hashers the key is that of the last one made.
  bytes_t EncryptBytes(byte_range_t plain) override {
    key.assign(plain.begin(), plain.end());
    return MemoryCryptor::EncryptBytes(plain);
  }

  std::string key;
};

using SettingsHasher = SessionTest;

TEST_F(SettingsHasher, IsTheHmacOfTheFieldsUnderItsOwnKey) {
  using namespace std::string_literals;
  const auto recorder = MakeObject<RecordingCryptor>();
  // Must be set before the hashers are made. hasher comes after other, so the recorder holds the
  // key of hasher.
  services_.locator->Set<IMemoryCryptor>(recorder);
  ObjectPtr<ISecureSettingsHasher> other, hasher;
  ASSERT_EQ(factory_->CreateSettingsHasher(other.Ref()), sOk);
  ASSERT_EQ(factory_->CreateSettingsHasher(hasher.Ref()), sOk);
  ASSERT_EQ(recorder->key.size(), 32u);
  const auto hmac = [&](std::string fields) {
    settings_digest_t digest{};
    EVP_Q_mac(nullptr, "HMAC", nullptr, "SHA256", nullptr, recorder->key.data(), 32,
              RangeOf(fields).data(), fields.size(), digest.data(), digest.size(), nullptr);
    return digest;
  };

  const TlsSecurity tls{-2, 1, {bytes_t{'A'}, bytes_t{'B'}}, {bytes_t{'C'}}, {'K'}};
  // -2 becomes four little-endian bytes, 1 becomes eight, and the certificates and the key follow
  // without lengths, 16 bytes in all. The s suffix keeps the zeros in the literal.
  EXPECT_EQ(hasher->Hash(tls), hmac("\xFE\xFF\xFF\xFF\1\0\0\0\0\0\0\0ABCK"s));
  EXPECT_NE(hasher->Hash(tls), other->Hash(tls));
  // The two suite bytes come swapped, 01 13, followed by the identity and the key as plain text.
  EXPECT_EQ(hasher->Hash(TlsPskSecurity{{{0x13, 0x01}, Secret("id"), Secret("key")}}),
            hmac("\1\x13idkey"));
  EXPECT_EQ(hasher->Hash(SspiSecurity{{sspi_package::NTLM, u"t", User(u"u", u"p")}}),
            hmac("\2t\0u\0p\0"s));
  EXPECT_EQ(hasher->Hash(TcpClientInfo{}), hmac(""));
  // An empty record gives a zero digest, unlike TcpClientInfo, which gives the HMAC of no bytes.
  EXPECT_EQ(hasher->Hash({}), settings_digest_t{});
  EXPECT_THROW(hasher->Hash(TlsPskSecurity{{{}, {1, 2, 3}, {}}}), exception);

  services_.locator->Set(ObjectPtr<IMemoryCryptor>());
  EXPECT_EQ(factory_->CreateSettingsHasher(other.Ref()), eNoInterface);
}

}  // namespace
}  // namespace oxu::remoting
