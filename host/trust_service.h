// The kit's judge of servers' certificates: it trusts what the system's CAs vouch for.
#pragma once

#include <filesystem>

#include <oxu/network_services/tls/trust_service.h>

namespace oxu::host {

// With a PEM file, the CAs of that file instead. They are read when the first chain is judged.
//
// The certificates of a chain that is sound for a TLS server are signed and trusted. Those of one
// that leads to a known CA but has a fault are only signed; of any other it has no opinion. Mode
// and purpose make no difference, and time is the system's.
ObjectPtr<::crypto::zev::IZevService> MakeTrustService(std::filesystem::path ca_file = {});

}  // namespace oxu::host
