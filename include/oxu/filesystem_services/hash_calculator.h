// Digests of streams: always of all their bytes, wherever they stand. One calculator serves any
// number of threads; nobody else may use the stream meanwhile.
#pragma once

#include <array>
#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/io.h>

namespace oxu {

inline constexpr FactoryClass CLSID_HashCalculator{0xBC40D42B};

using Sha256Digest = std::array<std::uint8_t, 32>;
using Md5Digest = std::array<std::uint8_t, 16>;

struct IHashCalculator : Interface<0xB3842A60> {
  virtual result_t CalculateSha256(IIO* input, Sha256Digest* sha256) = 0;
};

struct IHashCalculator2 : Interface<0x9B12CC37> {
  // Both in one pass; a null one is skipped. eNotSupported for a digest that the system's policy
  // forbids.
  virtual result_t Calculate(IIO* input, Sha256Digest* sha256, Md5Digest* md5) = 0;
};

}  // namespace oxu
