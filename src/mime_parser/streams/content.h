// The bytes of a part.
//
// All parts of a mail lie in one temporary IO, so that ten thousand of them cost one file and one
// share of the memory cache. A part moves to an IO of its own when it is first changed.
#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "mime_parser/streams/stream_buffer.h"

namespace mime {

// A stretch of an IO.
struct Slice {
  static Slice Whole(ObjectPtr<IRandomAccessIO> io);

  // These raise eOutOfRange where the bytes are not there.
  Slice between(std::uint64_t begin, std::uint64_t end) const;
  void copyTo(Encoding::ByteSink& sink) const;
  std::string toString() const;

  ObjectPtr<IRandomAccessIO> io;
  std::uint64_t offset = 0;
  std::uint64_t size = 0;
};

// Never changes the slice that it starts from. The operations are those of IRandomAccessIO.
class Content {
 public:
  Content(Slice bytes, ObjectPtr<oxu::ITemporaryIoFactory> temporaries)
      : shared_(std::move(bytes)), temporaries_(std::move(temporaries)) {}

  result_t ReadAt(std::uint64_t position, oxu::ByteRange* range) const;
  result_t WriteAt(std::uint64_t position, oxu::ByteRange* range);
  result_t Flush() { return copy_ ? copy_->Flush() : oxu::sOk; }
  result_t GetSize(std::uint64_t* size) const;
  result_t SetSize(std::uint64_t size);

  // As they are now; good until the next change.
  Slice bytes() const { return copy_ ? Slice::Whole(copy_) : shared_; }
  bool isChanged() const { return copy_ != nullptr; }
  // Starts anew, unchanged.
  void reset(Slice bytes) noexcept;

 private:
  result_t makeCopy(std::uint64_t keep);

  Slice shared_;
  ObjectPtr<IRandomAccessIO> copy_;
  ObjectPtr<oxu::ITemporaryIoFactory> temporaries_;
};

// Makes `target` hold `bytes`. When it raises, the target is as it was, unless that refuses even to
// take back its own bytes.
void ReplaceContent(IRandomAccessIO& target, const Slice& bytes,
                    oxu::ITemporaryIoFactory& temporaries);

}  // namespace mime
