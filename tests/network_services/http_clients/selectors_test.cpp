// The selectors in the module, with both real stacks behind them.
#include <oxu/network_services/revocation/revocation.h>

#include "client_fixture.h"

namespace network_services::http_client {
namespace {

// Follows three selectors to the stack they choose. The two HTTP clients are told apart by the
// User-Agent that reaches the server, the revocation checker by its line in the trace.
TEST_P(EitherStack, IsWhatTheSelectorsHandOutWhenTheFlagsSaySo) {
  namespace revocation = certificate_revocation_checker;
  // The libcurl stack is what the selectors choose without flags. The flags are set before any
  // factory is asked for.
  if (!OnLibcurl()) {
    host_->flags().Set("HttpClient.PplIsSupportedByProductFilter", "true");
    host_->flags().Set("HttpClient.UsePplInProduction", "1");
    host_->flags().Set("HttpClient.DeprecatedFactoriesUsePplInProduction", "1");
  }
  ScriptedServer server(AnswerWith(200));
  Client client;
  ASSERT_EQ(host_->Get<IHttpClientFactory3>()->CreateHttpClientEx(Config(), client.Ref()), sOk);
  EXPECT_THAT(Send(client, server.Url()), HasStatus(200));

  ObjectPtr<IHttpClient> older;
  ASSERT_EQ(host_->Make<IDeprecatedHttpClientFactory>(CLSID_HttpFactorySelectorForDeprecatedFactory)
                ->CreateHttpClient(older.Ref()),
            sOk);
  EXPECT_EQ(older->SendRequest(text::ToWide(server.Url()), {}, RequestType::kGet, nullptr, nullptr,
                               nullptr),
            sOk);
  // One request comes from each client, the newer and the deprecated one, and both must carry the
  // header, since it is read without a check.
  for (const auto& request : server.Requests(2)) {
    EXPECT_EQ(request.Header("User-Agent")->starts_with("QvHttpClientPpl/"), !OnLibcurl());
  }

  // Creating the object is enough, because the choice is traced without any revocation check being
  // asked for.
  host_->Make<revocation::ICertificatesRevocationChecker2>(
      revocation::CLSID_CertRevokeFacadeSelector);
  EXPECT_TRUE(
      tracer_->Contains(OnLibcurl() ? "Use curl implementation" : "Use ppl implementation"));
}

TEST_F(ClientTest, FactoriesNullThePointerForAnInterfaceThatTheyLack) {
  for (const FactoryClass factory :
       {CLSID_HttpFactorySelector, CLSID_HttpFactorySelectorForDeprecatedFactory,
        CLSID_AdvancedHttpClientFactoryForUpdaterOld, CLSID_AdvancedHttpClientFactoryOld,
        CLSID_HttpClientFactoryImpl, CLSID_HttpClientFactoryPplImpl}) {
    const auto object = host_->Make<IObject>(factory);
    // Starts as a non-null pointer, so the null below can only have been written by QueryInterface
    // itself.
    void* out = this;
    EXPECT_TRUE(Failed(object->QueryInterface(IHttpClient::Id, &out)));
    EXPECT_EQ(out, nullptr);
  }
}

}  // namespace
}  // namespace network_services::http_client
