#include "system_services/drives/system/device_chain.h"

#include <algorithm>
#include <cstdio>

#include <oxu/runtime/value/crc32.h>

namespace oxu::drives {
namespace {

std::string DoubleBackslashes(std::string_view id) {
  std::string doubled;
  for (const char ch : id) doubled.append(ch == '\\' ? 2 : 1, ch);
  return doubled;
}

std::string Obfuscate(std::string_view id) {
  const std::size_t bus_end = id.find("\\\\");
  if (bus_end == id.npos) return std::string(id);
  std::string hidden(id.substr(0, bus_end + 2));
  for (id.remove_prefix(hidden.size());; hidden += '&') {
    const std::size_t piece_end = id.find('&');
    char checksum[10];
    std::snprintf(checksum, sizeof checksum, "#%08x", Crc32Of(id.substr(0, piece_end)));
    hidden += checksum;
    if (piece_end == id.npos) return hidden;
    id.remove_prefix(piece_end + 1);
  }
}

}  // namespace

string_t BuildDeviceChainText(std::span<const std::string> hardware_ids, ChainForm form) {
  if (hardware_ids.empty()) return {};
  const std::string id = DoubleBackslashes(hardware_ids.front());
  string_t text = "{\"id\":\"";
  text += form == ChainForm::kPlain ? id : Obfuscate(id);
  text += '"';
  if (hardware_ids.size() > 1) {
    text += ",\"parent\":[" + BuildDeviceChainText(hardware_ids.subspan(1), form) + "]";
  }
  return text + "}";
}

bool HasIntelRstVmdController(std::string_view chain) {
  constexpr std::string_view kIntel = "\\VEN_8086&DEV_";
  constexpr std::string_view kControllers[] = {
      "02D3", "02D7", "06D2", "06D3", "06D6", "06D7", "06DE", "09AB", "2822", "282A",
      "34D3", "34D7", "38D7", "3DD7", "43D2", "43D6", "43DE", "467F", "7D0B", "9A0B",
      "9D03", "9D07", "9DD3", "9DD7", "A106", "A107", "A282", "A286", "A28E", "A352",
      "A353", "A356", "A357", "A35E", "A382", "A386", "A77F", "AD0B"};
  const std::size_t at = chain.find(kIntel);
  return at != chain.npos &&
         std::ranges::count(kControllers, chain.substr(at + kIntel.size(), 4)) != 0;
}

}  // namespace oxu::drives
