#include "platform/accounts/sid.h"

#include <openssl/hmac.h>

#include <string_view>

#include <oxu/runtime/value/little_endian.h>

#include "platform/files/whole_file.h"

namespace oxu::platform {
namespace {

constexpr std::uint8_t kRevision = 1;
constexpr std::size_t kHeaderSize = 8;
constexpr std::size_t kMostParts = 15;

std::uint32_t PartAt(std::span<const std::uint8_t> bytes, std::size_t at) {
  return LittleEndianAt<std::uint32_t>(bytes, at);
}

}  // namespace

std::optional<Sid> Sid::FromBytes(std::span<const std::uint8_t> bytes) {
  if (bytes.size() < kHeaderSize || bytes[0] != kRevision || bytes[1] > kMostParts ||
      bytes.size() != kHeaderSize + 4 * bytes[1]) {
    return std::nullopt;
  }
  Sid sid;
  for (std::size_t at = 2; at < kHeaderSize; ++at) sid.authority = sid.authority << 8 | bytes[at];
  for (std::size_t at = kHeaderSize; at < bytes.size(); at += 4) {
    sid.parts.push_back(PartAt(bytes, at));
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
  *sid = {kNtAuthority, {kDomainPart, PartAt(digest, 0), PartAt(digest, 4), PartAt(digest, 8)}};
  return kNoError;
}

}  // namespace oxu::platform
