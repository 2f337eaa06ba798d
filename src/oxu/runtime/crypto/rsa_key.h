// RSA keys and what can be done with them, on OpenSSL.
#pragma once

#include <cstdint>

#include <oxu/runtime/crypto.h>
#include <oxu/runtime/result.h>

#include "oxu/runtime/crypto/openssl_handle.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace oxu {

// Reads a key in a KeyFormat. Failures are traced.
result_t ImportRsaKey(TracerRef tracer, byte_range_t data, std::uint32_t format, KeyKind kind,
                      KeyHandle* key);

// Encrypts or decrypts one block with PKCS#1 padding. Failures are traced. Why a block doesn't
// decrypt is never told: whoever sent it could learn from it.
result_t ProcessRsaBlock(TracerRef tracer, EVP_PKEY* key, CipherOperation operation,
                         byte_range_t input, secure_bytes_t* output);

}  // namespace oxu
