#include "network_services/auth/http_auth_provider.h"

#include "network_services/auth/authenticator.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_services {
namespace {

using Text = oxu::range_t<const char*>;

class HttpAuthenticator : public oxu::Implements<IHttpAuthenticator> {
 public:
  HttpAuthenticator(oxu::IServiceLocator* locator, oxu::TracerRef tracer, const PlaintextAuth& auth,
                    bool negotiate, Text service_class, Text host)
      : tracer_(tracer.get()),
        exchange_(tracer, auth, negotiate, ImpersonationHelper(locator, tracer, 0)),
        initial_token_(exchange_.FirstStep(service_class, host)) {}

  oxu::result_t GetInitialToken(oxu::string_t* token) override {
    return oxu::Guarded(tracer_, "GetInitialToken", [&] { *token = initial_token_; });
  }

  oxu::result_t ProcessChallenge(Text challenge, oxu::string_t* response) override {
    return oxu::Guarded(tracer_, "ProcessChallenge",
                        [&] { *response = exchange_.SecondStep(challenge); });
  }

 private:
  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  TwoStepAuthenticatorHelper exchange_;
  const std::string initial_token_;
};

class HttpAuthProvider : public oxu::Implements<IHttpAuthProvider> {
 public:
  explicit HttpAuthProvider(const oxu::ConstructionContext& context)
      : tracer_(MakePrefixTracer("http_auth", GetTracer(context))), locator_(context.locator) {}

  oxu::result_t CreateAuthenticator(oxu::range_t<const char16_t*> user,
                                    oxu::byte_range_t encrypted_password, bool negotiate,
                                    Text service_class, Text host,
                                    IHttpAuthenticator** authenticator) override {
    return oxu::Guarded(tracer_, "CreateAuthenticator", [&] {
      const auto cryptor = oxu::GetInterfaceOrThrow<oxu::IMemoryCryptor>(locator_.get());
      const PlaintextAuth auth{oxu::wstring_t(user),
                               cryptor->DecryptWideString(encrypted_password)};
      *authenticator = oxu::Object<HttpAuthenticator>::New(locator_.get(), tracer_, auth, negotiate,
                                                           service_class, host)
                           .relinquish();
    });
  }

 private:
  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const oxu::ObjectPtr<oxu::IServiceLocator> locator_;
};

}  // namespace

oxu::IObject* CreateHttpAuthProvider(const oxu::ConstructionContext& context) {
  return oxu::Object<HttpAuthProvider>::New(context).relinquish();
}

}  // namespace network_services
