#include "network_services/dns_resolver/system_query.h"

#include <oxu/runtime/text/text_convert.h>

#include "network_services/idna/host_name.h"
#include "platform/resolver/name_service.h"

namespace network_services::dns_resolver {

using namespace oxu;

namespace {

result_t ToResult(platform::Error error) {
  return error == platform::kNameNoData ? eNotFound : Win32ErrorToResult(error);
}

bool HasEnough(const std::vector<std::string>& found, const DnsCacheRequest& request) {
  return request.maxResults != 0 && found.size() >= request.maxResults;
}

}  // namespace

result_t SystemQuery<Forward>::Prepare(wstring_view_t name) {
  std::u16string ascii(name);
  if (!IsAscii(name)) {
    if (const result_t result = HostToAscii(name, &ascii); Failed(result)) return result;
  }
  // The system would look up what stands before a NUL.
  if (name.contains(u'\0')) return eUnspecified;
  ascii_name_.assign(ascii.begin(), ascii.end());
  return sOk;
}

result_t SystemQuery<Forward>::Run(const DnsCacheRequest& request,
                                   Forward::Results* addresses) const {
  std::vector<std::string> found;
  const platform::Error error = platform::LookUpAddresses(ascii_name_, IpFamily::kIpv4, &found);
  const bool v6_failed =
      !HasEnough(found, request) && platform::LookUpAddresses(ascii_name_, IpFamily::kIpv6, &found);
  if (error && v6_failed) return ToResult(error);
  if (HasEnough(found, request)) found.resize(request.maxResults);
  for (const std::string& address : found) addresses->emplace_back(address);
  return sOk;
}

result_t SystemQuery<Reverse>::Prepare(string_view_t address) {
  text_ = std::string_view(address);
  return address.contains('\0') ? eUnspecified : ParseIpAddress(address, address_);
}

result_t SystemQuery<Reverse>::Run(const DnsCacheRequest& request, Reverse::Results* names) const {
  std::vector<std::string> found;
  if (const platform::Error error = platform::LookUpNames(address_, &found)) return ToResult(error);
  if (HasEnough(found, request)) found.resize(request.maxResults);
  for (const std::string& narrow : found) {
    wstring_t name = text::ToWideLossy(narrow);
    if (request.decodePunycode && StartsWithAcePrefix(name)) {
      std::u16string unicode;
      if (const result_t result = HostToUnicode(name, &unicode); Failed(result)) return result;
      name = unicode;
    }
    names->push_back(std::move(name));
  }
  return sOk;
}

}  // namespace network_services::dns_resolver
