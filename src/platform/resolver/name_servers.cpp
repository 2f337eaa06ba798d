#include "platform/resolver/name_servers.h"

#include <arpa/inet.h>

#include <sstream>
#include <string>
#include <utility>

#include "platform/files/whole_file.h"

namespace oxu::platform {

Error ReadNameServers(std::u16string_view path, std::vector<std::uint32_t>* addresses) {
  *addresses = {htonl(INADDR_LOOPBACK)};
  std::string content;
  if (const Error error = ReadWholeFile(path, &content); error != kNoError) return error;

  bool named = false;
  std::istringstream lines(content);
  for (std::string line; std::getline(lines, line);) {
    std::string keyword, value;
    std::istringstream(line.substr(0, line.find_first_of("#;"))) >> keyword >> value;
    if (keyword != "nameserver" || value.empty()) continue;
    if (!std::exchange(named, true)) addresses->clear();
    in_addr address;
    if (inet_pton(AF_INET, value.c_str(), &address) == 1) addresses->push_back(address.s_addr);
  }
  return kNoError;
}

}  // namespace oxu::platform
