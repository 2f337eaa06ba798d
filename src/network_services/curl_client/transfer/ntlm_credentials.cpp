#include "network_services/curl_client/transfer/ntlm_credentials.h"

#include <curl/curl.h>

#include <algorithm>

#include "platform/files/file.h"

namespace network_services::http_client {

std::optional<PlainCredentials> ToNtlmCredentials(const PlainCredentials& credentials) {
  const auto is_ascii = [](unsigned char letter) { return letter < 0x80; };
  if (!std::ranges::all_of(credentials.userName, is_ascii)) return std::nullopt;
  PlainCredentials converted{credentials.type, credentials.userName, {}};
  const oxu::secure_string_t& utf8 = credentials.password;
  for (std::size_t at = 0; at < utf8.size(); ++at) {
    const auto first = static_cast<unsigned char>(utf8[at]);
    if (is_ascii(first)) {
      converted.password.push_back(utf8[at]);
    } else if ((first == 0xC2 || first == 0xC3) && at + 1 < utf8.size()) {
      converted.password.push_back(static_cast<char>((first & 0x03) << 6 | (utf8[++at] & 0x3F)));
    } else {
      return std::nullopt;
    }
  }
  return converted;
}

bool CanAskWinbind(const ImpersonationHelper& current_user) {
  constexpr char16_t kProgram[] = u"/usr/bin/ntlm_auth";  // which libcurl runs for that
  oxu::platform::FileInformation program;
  return current_user.IsProcessItself() &&
         curl_version_info(CURLVERSION_NOW)->features & CURL_VERSION_NTLM_WB &&
         !oxu::platform::GetFileInformation(kProgram, &program);
}

}  // namespace network_services::http_client
