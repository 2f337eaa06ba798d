// A factory of secure sessions, and what their owner does with them.
#pragma once

#include <string>
#include <thread>

#include <gtest/gtest.h>

#include "network_services/secure_transport/secure_logic_factory.h"
#include "oxu/runtime/crypto/memory_cryptor.h"
#include "support/test_services.h"

namespace oxu::remoting {

using Session = ObjectPtr<ISecureSession>;

inline range_t<> RangeOf(std::string& text) {
  auto* const first = reinterpret_cast<std::uint8_t*>(text.data());
  return {first, first + text.size()};
}

inline void Put(const Session& session, std::string bytes) {
  ThrowIfFailed(session->PutNetworkData(RangeOf(bytes)));
}

inline std::string Output(const Session& session) {
  std::string all;
  std::string piece(3000, '\0');
  for (range_t<> range = RangeOf(piece); !range.empty();) {
    range = RangeOf(piece);
    ThrowIfFailed(session->GetNetworkData(&range));
    all.append(piece, 0, range.size());
  }
  return all;
}

inline result_t Encrypt(const Session& session, std::string text) {
  return session->Encrypt(RangeOf(text));
}

// What goes on the wire for a text.
inline std::string Sealed(const Session& session, std::string text) {
  EXPECT_EQ(Encrypt(session, std::move(text)), sOk);
  return Output(session);
}

struct Opened {
  std::string text;
  result_t end;  // what the call answered that gave nothing more
};

inline Opened Open(const Session& session, std::string wire = "") {
  Put(session, std::move(wire));
  Opened opened{};
  std::string piece(1000, '\0');
  for (range_t<> range = RangeOf(piece); !range.empty();) {
    range = RangeOf(piece);
    opened.end = session->Decrypt(&range);
    opened.text.append(piece, 0, range.size());
  }
  return opened;
}

// The last results of the client and of the server.
using Outcome = std::pair<result_t, result_t>;
inline constexpr Outcome kEstablished{sOk, sOk};

inline Outcome Handshake(const Session& client, const Session& server) {
  Outcome outcome{sMoreDataNeeded, server->DoHandshake()};
  for (int round = 0; round < 6; ++round) {
    if (outcome.first == sMoreDataNeeded) outcome.first = client->DoHandshake();
    Put(server, Output(client));
    if (outcome.second == sMoreDataNeeded) outcome.second = server->DoHandshake();
    Put(client, Output(server));
  }
  return outcome;
}

inline std::string Pattern(std::size_t size) {
  std::string text(size, '\0');
  for (std::size_t at = 0; at < size; ++at) text[at] = static_cast<char>(at * 7 + at / 251);
  return text;
}

// Both ways at once, so that each session has a reader and a writer.
inline void ExpectTraffic(const Session& client, const Session& server) {
  const std::string text = Pattern(1 << 20);
  const std::jthread up([&] { EXPECT_TRUE(Open(server, Sealed(client, text)).text == text); });
  EXPECT_TRUE(Open(client, Sealed(server, text)).text == text);
}

class SessionTest : public testing::Test {
 protected:
  SessionTest() {
    services_.locator->Set(cryptor_);
    ThrowIfFailed(Object<secure_transport::SecureLogicFactory>::CreateInstance(
        services_.locator.get(), factory_));
  }

  Session Client(RecordRef settings) {
    Session session;
    ThrowIfFailed(factory_->CreateClientSession(settings, session.Ref()));
    return session;
  }
  Session Server(RecordRef settings) {
    ObjectPtr<IServerSecureLogic> logic;
    Session session;
    ThrowIfFailed(factory_->CreateServerLogic(settings, logic.Ref()));
    ThrowIfFailed(logic->CreateSession(session.Ref()));
    return session;
  }

  bytes_t Secret(std::string text) { return cryptor_->EncryptBytes(RangeOf(text)); }
  Credentials User(const char16_t* name, const char16_t* password) {
    return {cryptor_->EncryptWideString(name), cryptor_->EncryptWideString(password)};
  }
  bool Traced(std::string_view text) const { return services_.tracer->Contains(text); }

  TestServices services_;
  const ObjectPtr<IMemoryCryptor> cryptor_ = MakeObject<MemoryCryptor>(nullptr);
  ObjectPtr<secure_transport::SecureLogicFactory> factory_;
};

}  // namespace oxu::remoting
