#include "mime_parser/streams/content.h"

#include <algorithm>
#include <memory>

#include "oxu/runtime/trace/boundary.h"

namespace mime {
namespace {

void CopyToIo(const Slice& bytes, IRandomAccessIO& io, std::uint64_t position) {
  IoWriter writer(io, position);
  bytes.copyTo(writer);
}

}  // namespace

Slice Slice::Whole(ObjectPtr<IRandomAccessIO> io) {
  const std::uint64_t size = SizeOf(*io);
  return {std::move(io), 0, size};
}

Slice Slice::between(std::uint64_t begin, std::uint64_t end) const {
  if (begin > end || end > size) oxu::ThrowCheckResultFailed(oxu::eOutOfRange);
  return {io, offset + begin, end - begin};
}

void Slice::copyTo(Encoding::ByteSink& sink) const {
  const std::size_t room = std::min<std::uint64_t>(size, kBlockSize);
  const auto buffer = std::make_unique_for_overwrite<char[]>(room);
  for (std::uint64_t done = 0; done < size;) {
    const std::string_view block =
        ReadFromIo(*io, offset + done, {buffer.get(), std::min<std::uint64_t>(room, size - done)});
    if (block.empty()) oxu::ThrowCheckResultFailed(oxu::eOutOfRange);
    sink.write(block);
    done += block.size();
  }
}

std::string Slice::toString() const {
  std::string text;
  Encoding::StringSink sink(text);
  copyTo(sink);
  return text;
}

result_t Content::ReadAt(std::uint64_t position, oxu::ByteRange* range) const {
  if (copy_) return copy_->ReadAt(position, range);
  const std::uint64_t left = shared_.size - std::min(position, shared_.size);
  range->end = range->begin + std::min<std::uint64_t>(range->end - range->begin, left);
  return range->begin == range->end ? oxu::sOk
                                    : shared_.io->ReadAt(shared_.offset + position, range);
}

result_t Content::WriteAt(std::uint64_t position, oxu::ByteRange* range) {
  const result_t result = makeCopy(shared_.size);
  return oxu::Failed(result) ? result : copy_->WriteAt(position, range);
}

result_t Content::GetSize(std::uint64_t* size) const {
  if (copy_) return copy_->GetSize(size);
  *size = shared_.size;
  return oxu::sOk;
}

result_t Content::SetSize(std::uint64_t size) {
  const result_t result = makeCopy(std::min(size, shared_.size));
  return oxu::Failed(result) ? result : copy_->SetSize(size);
}

void Content::reset(Slice bytes) noexcept {
  shared_ = std::move(bytes);
  copy_.reset();
}

result_t Content::makeCopy(std::uint64_t keep) {
  if (copy_) return oxu::sOk;
  return oxu::Guarded([&] {
    ObjectPtr<IRandomAccessIO> copy = CreateTemporary(*temporaries_);
    CopyToIo(shared_.between(0, keep), *copy, 0);
    copy_ = std::move(copy);
  });
}

void ReplaceContent(IRandomAccessIO& target, const Slice& bytes,
                    oxu::ITemporaryIoFactory& temporaries) {
  const Slice old = Slice::Whole(ObjectPtr<IRandomAccessIO>(&target));
  const std::uint64_t common = std::min(old.size, bytes.size);
  const Slice saved{CreateTemporary(temporaries), 0, common};
  CopyToIo(old.between(0, common), *saved.io, 0);

  bool overwriting = false;
  try {
    // What needs new space goes first: a full disk shows before any old byte is touched.
    CopyToIo(bytes.between(common, bytes.size), target, common);
    overwriting = true;
    CopyToIo(bytes.between(0, common), target, 0);
    CheckResult(target.SetSize(bytes.size));
  } catch (const std::exception&) {
    target.SetSize(old.size);
    if (overwriting) CopyToIo(saved, target, 0);
    throw;
  }
}

}  // namespace mime
