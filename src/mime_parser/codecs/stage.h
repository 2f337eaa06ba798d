// What the codecs have in common.
#pragma once

#include <cstdint>
#include <string>

#include "mime_parser/codecs/encoding.h"

namespace Encoding {

// Gathers what one block of input yields, and writes it to the target in one call.
class Stage : public ByteSink {
 public:
  explicit Stage(ByteSink& target, mime::EncodingInfo* info = nullptr, std::uint32_t flags = 0)
      : target_(target), info_(info ? *info : ownInfo_), flags_(flags) {}

 protected:
  void drain() {
    if (!out_.empty()) target_.write(out_);
    out_.clear();
  }

  // For the hot loops: room for `count` bytes in the empty output, and draining those up to `end`.
  char* room(std::size_t count) {
    out_.resize(count);
    return out_.data();
  }
  void drain(const char* end) {
    out_.resize(end - out_.data());
    drain();
  }

  mime::EncodingInfo ownInfo_;  // when none was given
  ByteSink& target_;
  mime::EncodingInfo& info_;
  const std::uint32_t flags_;
  std::string out_;
};

}  // namespace Encoding
