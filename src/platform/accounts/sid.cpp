#include "platform/accounts/sid.h"

#include <openssl/hmac.h>

#include <string_view>

#include <oxu/runtime/value/byte_order.h>

#include "platform/files/whole_file.h"

namespace oxu::platform {
namespace {

constexpr std::uint8_t kRevision = 1;
constexpr std::size_t kHeaderSize = 8;
constexpr std::size_t kMostParts = 15;

}  // namespace

std::optional<Sid> Sid::FromBytes(std::span<const std::uint8_t> bytes) {
  if (bytes.size() < kHeaderSize || bytes[0] != kRevision || bytes[1] > kMostParts ||
      bytes.size() != kHeaderSize + 4 * bytes[1]) {
    return std::nullopt;
  }
  Sid sid;
  sid.authority = FromBigEndian<std::uint64_t>(bytes.first(kHeaderSize).subspan(2));
  for (std::size_t at = kHeaderSize; at < bytes.size(); at += 4) {
    sid.parts.push_back(LittleEndianAt<std::uint32_t>(bytes, at));
  }
  return sid;
}

std::vector<std::uint8_t> Sid::ToBytes() const {
  std::vector<std::uint8_t> bytes;
  const auto put = [&](std::uint64_t byte) { bytes.push_back(static_cast<std::uint8_t>(byte)); };
  put(kRevision);
  put(parts.size());
  for (int shift = 40; shift >= 0; shift -= 8) put(authority >> shift);
  for (const std::uint32_t part : parts) {
    for (int shift = 0; shift < 32; shift += 8) put(part >> shift);
  }
  return bytes;
}

std::string Sid::ToText() const {
  std::string text = "S-1-" + std::to_string(authority);
  for (const std::uint32_t part : parts) text += '-' + std::to_string(part);
  return text;
}

Error GetMachineSid(Sid* sid) {
  constexpr int kIdLength = 32;
  std::string id;
  Error error = ReadWholeFile(u"/etc/machine-id", &id);
  if (error || id.size() < kIdLength) error = ReadWholeFile(u"/var/lib/dbus/machine-id", &id);
  if (error) return error;
  if (id.size() < kIdLength) return kInvalidData;

  constexpr unsigned char kPurpose[] = "oxu machine security identifier";
  std::uint8_t digest[EVP_MAX_MD_SIZE];
  if (!HMAC(EVP_sha256(), id.data(), kIdLength, kPurpose, sizeof kPurpose - 1, digest, nullptr)) {
    return kGeneralFailure;
  }
  *sid = {kNtAuthority,
          {kDomainPart, LittleEndianAt<std::uint32_t>(digest, 0),
           LittleEndianAt<std::uint32_t>(digest, 4), LittleEndianAt<std::uint32_t>(digest, 8)}};
  return kNoError;
}

}  // namespace oxu::platform
