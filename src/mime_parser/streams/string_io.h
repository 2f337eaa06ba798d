// Positioned storage in memory, for one thread at a time.
#pragma once

#include <algorithm>
#include <string>
#include <utility>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/io.h>

#include "oxu/runtime/trace/boundary.h"

namespace mime {

// A read or write beyond the end is allowed: the read comes back empty, the write fills the gap
// with zeros.
class StringIo : public oxu::Implements<oxu::IRandomAccessIO> {
 public:
  explicit StringIo(std::string text = {}) : text_(std::move(text)) {}

  const std::string& text() const { return text_; }

  oxu::result_t ReadAt(std::uint64_t position, oxu::ByteRange* range) override {
    // copy() throws for a start beyond the end, hence the min(); it stops at the end and returns
    // the count copied.
    range->end =
        range->begin + text_.copy(reinterpret_cast<char*>(range->begin), range->end - range->begin,
                                  std::min<std::uint64_t>(position, text_.size()));
    return oxu::sOk;
  }
  oxu::result_t WriteAt(std::uint64_t position, oxu::ByteRange* range) override {
    return oxu::Guarded([&] {
      const std::size_t count = range->end - range->begin;
      if (position > text_.size()) text_.resize(position);
      // replace() swaps only as many bytes as exist and adds the others: three bytes written at 3
      // of a text of 4 leave 6.
      text_.replace(position, count, reinterpret_cast<const char*>(range->begin), count);
    });
  }
  oxu::result_t Flush() override { return oxu::sOk; }
  oxu::result_t GetSize(std::uint64_t* size) override {
    *size = text_.size();
    return oxu::sOk;
  }
  oxu::result_t SetSize(std::uint64_t size) override {
    return oxu::Guarded([&] { text_.resize(size); });
  }

 private:
  std::string text_;
};

}  // namespace mime
