#include "platform/resolver/name_service.h"

#include <arpa/inet.h>
#include <netdb.h>

#include <algorithm>
#include <memory>

#include "platform/errors/native_error.h"
#include "platform/resolver/hosts_file.h"

namespace oxu::platform {
namespace {

std::string TextOf(const sockaddr& address) {
  char text[INET6_ADDRSTRLEN];
  if (address.sa_family == AF_INET) {
    return inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in&>(address).sin_addr, text,
                     sizeof text);
  }
  const auto& v6 = reinterpret_cast<const sockaddr_in6&>(address);
  std::string result = inet_ntop(AF_INET6, &v6.sin6_addr, text, sizeof text);
  if (v6.sin6_scope_id != 0) result.append("%").append(std::to_string(v6.sin6_scope_id));
  return result;
}

Error TranslateLookupStatus(int status) {
  switch (status) {
    case EAI_NONAME:
    case EAI_NODATA:
    case EAI_ADDRFAMILY:
      return kNameNoData;
    case EAI_AGAIN:
      return kNameTryAgain;
    case EAI_MEMORY:
      return kNotEnoughMemory;
    default:
      return status == EAI_SYSTEM && errno != 0 ? TranslateErrno(errno) : kNameNoRecovery;
  }
}

}  // namespace

Error LookUpAddresses(const std::string& name, IpFamily family,
                      std::vector<std::string>* addresses) {
  addrinfo hints{};
  hints.ai_family = family == IpFamily::kIpv4 ? AF_INET : AF_INET6;
  hints.ai_socktype = SOCK_STREAM;  // or each address comes once for every type
  addrinfo* first = nullptr;
  const std::string asked(NameToAskSystemFor(name));
  const char* const node = asked.empty() ? nullptr : asked.c_str();
  if (const int status = getaddrinfo(node, "0", &hints, &first)) {
    return TranslateLookupStatus(status);
  }
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(first, &freeaddrinfo);
  for (const addrinfo* entry = first; entry; entry = entry->ai_next) {
    // The hosts file gives 127.0.0.1 for its "::1" line as well.
    std::string text = TextOf(*entry->ai_addr);
    if (std::ranges::count(*addresses, text) == 0) addresses->push_back(std::move(text));
  }
  return kNoError;
}

Error LookUpNames(const ip_t& address, std::vector<std::string>* names) {
  const bool is_v4 = address.family() == IpFamily::kIpv4;
  const std::uint32_t v4 = htonl(address.v4().value);
  const ipv6_t v6 = SwapByteOrder(address.v6());

  std::vector<char> buffer(1024);
  hostent entry;
  hostent* found = nullptr;
  int status = 0;
  while (gethostbyaddr_r(is_v4 ? static_cast<const void*>(&v4) : &v6, is_v4 ? sizeof v4 : sizeof v6,
                         is_v4 ? AF_INET : AF_INET6, &entry, buffer.data(), buffer.size(), &found,
                         &status) == ERANGE) {
    buffer.resize(buffer.size() * 2);
  }
  if (!found) {
    if (status == HOST_NOT_FOUND || status == NO_DATA) return kNameNoData;
    return status == TRY_AGAIN ? kNameTryAgain : kNameNoRecovery;
  }
  names->emplace_back(found->h_name);
  for (char** alias = found->h_aliases; *alias; ++alias) names->emplace_back(*alias);
  return kNoError;
}

}  // namespace oxu::platform
