// HTTP/2 of the module's own stack, as real servers see it.
#include "client_fixture.h"

namespace network_services::http_client {
namespace {

class OwnStackHttp2 : public ClientTest {
 protected:
  OwnStackHttp2() : ClientTest(kOwnStack) {}

  void GetFiftyAtOnce(const std::string& url) {
    HttpClientConfig config = Config();
    config.httpProtocolVersion = kHttp2;
    const Client client = MakeClient(config);
    std::vector<Pending> requests;
    for (int i = 0; i < 50; ++i) requests.push_back(Start(client, url));
    for (const Pending& request : requests) {
      const Answer answer = request.Get();
      EXPECT_THAT(answer, HasStatus(200));
      EXPECT_TRUE(answer.body == content_);
    }
  }

  const std::string content_ = RandomBytes(40'000);
};

TEST_F(OwnStackHttp2, SharesOneConnectionAndResetsNoStream) {
  const TemporaryFolder folder;
  folder.Write("file", content_);
  const auto files = root_.Issue().WriteFiles(folder.path(), "server");
  const ReservedPort port;
  const ServerProcess server({"nghttpd", "-v", "-a", "127.0.0.1", "-d", folder.path(), port.text(),
                              files.key, files.chain},
                             port);
  GetFiftyAtOnce("https://127.0.0.1:" + port.text() + "/file");

  ASSERT_TRUE(Eventually([&] { return server.output().find("] closed") != std::string::npos; }));
  const std::string log = server.output();
  EXPECT_NE(log.find("SETTINGS_INITIAL_WINDOW_SIZE(0x04):33554432"), log.npos);
  EXPECT_EQ(log.find("[id=2]"), log.npos);
  EXPECT_EQ(log.find("RST_STREAM"), log.npos);
}

TEST_F(OwnStackHttp2, LosesNoRequestToAServerThatEndsItsSessionsEarly) {
  const Nginx server(NginxWith(root_.Issue(), "keepalive_requests 7;"));
  server.Serve("file", content_);
  GetFiftyAtOnce(server.HttpsUrl("/file"));
  EXPECT_EQ(server.Requests(50).size(), 50u);
}

}  // namespace
}  // namespace network_services::http_client
