#include <gtest/gtest.h>

#include <oxu/host/host.h>
#include <oxu/network_services/secure_transport/secure_logic.h>

namespace oxu::remoting {
namespace {

TEST(SecureTransportModule, MakesASessionThatSaysHello) {
  const host::Host host;
  const bytes_t secret = host.Get<IMemoryCryptor>()->EncryptString("secret");
  ObjectPtr<ISecureSession> session;
  ASSERT_EQ(host.Make<ISecureLogicFactory>(CLSID_SecureLogicFactory)
                ->CreateClientSession(TlsPskClientSettings{{}, secret, secret}, session.Ref()),
            sOk);
  EXPECT_EQ(session->DoHandshake(), sMoreDataNeeded);
  bytes_t hello(4096);
  range_t<> range = hello;
  session->GetNetworkData(&range);
  EXPECT_FALSE(range.empty());
}

}  // namespace
}  // namespace oxu::remoting
