/*
 * Packs a text in memory with zlib, as a raw deflate stream or in zlib's or gzip's wrapper.
 */
#pragma once

#include <string>
#include <string_view>

#include <zlib.h>

namespace oxu {

// As zlib's window bits tell it.
enum class Wrapper { kNone = -15, kZlib = 15, kGzip = 31 };

// For tests that link zlib.
inline std::string Compress(std::string_view text, Wrapper wrapper = Wrapper::kGzip) {
  z_stream stream{};
  deflateInit2(&stream, 6, Z_DEFLATED, static_cast<int>(wrapper), 8, Z_DEFAULT_STRATEGY);
  // Room for the worst case, so that a single deflate call can finish the stream. The string is
  // cut to the real size afterwards.
  std::string packed(deflateBound(&stream, text.size()), 0);
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(text.data()));
  stream.avail_in = text.size();
  stream.next_out = reinterpret_cast<Bytef*>(packed.data());
  stream.avail_out = packed.size();
  deflate(&stream, Z_FINISH);
  packed.resize(stream.total_out);
  deflateEnd(&stream);
  return packed;
}

}  // namespace oxu
