// Finds the addresses of a host, and the proxy that a request to it would go through.
//
//   resolve [HOST]
#include <cstdio>

#include <oxu/dns_client/resolver.h>
#include <oxu/host/explain.h>
#include <oxu/host/host.h>
#include <oxu/network_services/proxy/proxy_settings_provider.h>

using namespace oxu;

int main(int argc, char** argv) try {
  // An address stands for itself, so without an argument nothing is sent anywhere.
  const string_t name = argc > 1 ? argv[1] : "192.0.2.1";
  const host::Host host;

  vector_t<string_t> addresses;
  const result_t resolved = host.Get<dns_client::IHostResolver2>()->ResolveHost(name, &addresses);
  if (Failed(resolved)) std::printf("%s: %s\n", name.c_str(), host::Explain(resolved).c_str());
  for (const string_t& address : addresses) {
    std::printf("%s has the address %s\n", name.c_str(), address.c_str());
  }

  using namespace network_services;
  ProxyList proxies;
  const wstring_t url = text::ToWideLossy(string_t("https://").append(name));
  const result_t found = host.Get<IProxySettingsProvider>()->ResolveProxy(
      url, kResolveProxyMode, kResolveProxyTimeoutMs, &proxies);
  if (Failed(found)) std::printf("proxy: %s\n", host::Explain(found).c_str());
  if (Succeeded(found) && proxies.empty()) std::printf("It is reached directly\n");
  for (const ProxySettings& proxy : proxies) {
    std::printf("It is reached through %s:%u\n", text::ToUtf8(proxy.proxyHost).c_str(),
                unsigned{proxy.proxyPort});
  }
  return Failed(resolved) || Failed(found);
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", host::Explain(error).c_str());
  return 1;
}
