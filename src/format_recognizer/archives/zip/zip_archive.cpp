/*
 * Reads the records of a ZIP archive through a window that Open moves to the first local header.
 * An entry is taken in steps: ReadEntry fills it from the local header, Measure corrects its sizes
 * and sets its end, and Extract relies on those sizes. FindDirectory and ReadNextEntry reach the
 * same local headers by way of the central directory. The descriptor search and a half-done
 * unpacking are kept in progress_, so that a later call with more data can go on from there.
 */
#include "format_recognizer/archives/zip/zip_archive.h"

#include "format_recognizer/archives/inflater.h"

namespace format_recognizer {
namespace {

// Sends the reader to a 64-bit value elsewhere: for an entry's sizes in an extra field, for the
// directory's offset in the zip64 end record.
constexpr std::uint32_t kSeeZip64 = 0xFFFFFFFF;
constexpr std::uint16_t kZip64Version = 45;
constexpr std::uint16_t kSizesFollowData = 1 << 3;
constexpr std::uint16_t kDeflated = 8;
// Signature, checksum and two 8-byte sizes: 4 + 4 + 8 + 8. With 4-byte sizes it is the 16 of
// kDataDescriptor.
constexpr std::uint64_t kLongDescriptorSize = 24;
constexpr std::uint64_t kUnlimited = UINT64_MAX;

}  // namespace

// An unfinished unpacking of one deflated entry. The inflater writes straight into `content`,
// which must therefore be declared before it and not be reallocated while it runs.
struct ZipArchive::Unpacking {
  Unpacking(const ZipEntry& entry, std::uint64_t size)
      : entry_offset(entry.offset), content(size), inflater(Inflater::kRaw, content) {}

  const std::uint64_t entry_offset;
  std::vector<std::uint8_t> content;
  Inflater inflater;
  std::uint64_t done = 0;  // of the packed data
};

std::uint64_t ZipEntry::data_offset() const {
  return offset + ZipArchive::kLocalHeader.size + name_size + extra_size;
}

result_t ZipArchive::Open() {
  std::uint64_t base = 0;
  // The reach includes the header's own 30 bytes, so a prefix can have at most 8192 - 30 = 8162.
  if (const result_t found = Find(kLocalHeader, kLongestPrefix, base); Failed(found)) return found;
  window_.SetBase(base);
  // Copied anew because the copy made by the constructor still has the old base.
  listing_ = window_;
  size_ -= base;
  has_prefix_ = base != 0;
  return sOk;
}

result_t ZipArchive::Read(const Record& record, std::uint64_t offset, Bytes& bytes) {
  if (const result_t read = window_.Read(offset, record.size, bytes); Failed(read)) return read;
  return bytes.Matches(0, record.signature) ? sOk : eNotMatched;
}

result_t ZipArchive::Find(const Record& record, std::uint64_t reach, std::uint64_t& offset) {
  // An offset beyond the end leaves nothing to search instead of wrapping around.
  const std::uint64_t available = size_ - std::min(offset, size_);
  for (std::uint64_t left = std::min(reach, available); left >= record.size;) {
    Bytes chunk;
    const std::uint64_t count = std::min<std::uint64_t>(left, kLargestRead);
    if (const result_t read = window_.Read(offset, count, chunk); Failed(read)) return read;
    const std::uint64_t found = chunk.Find(record.signature);
    if (chunk.Has(found, record.size)) {
      offset += found;
      return sOk;
    }
    // Chunks overlap by one byte less than the record, so that one lying across a boundary is
    // still met whole. For a 16-byte record, 4096 - 16 + 1 = 4081 bytes are done with and the last
    // 15 are read again.
    const std::uint64_t searched = count - record.size + 1;
    // The caller's offset moves even if the search fails later; FindDescriptor counts on this to
    // resume.
    offset += searched;
    left -= searched;
  }
  // Where the data ends within reach, the record may still lie beyond it, so the window decides
  // what that means.
  return available < reach ? window_.beyond_end() : eNotMatched;
}

result_t ZipArchive::ReadEntry(std::uint64_t offset, ZipEntry& entry) {
  Bytes header;
  result_t read = window_.Read(offset, kLocalHeader.size, header);
  if (Failed(read)) return read;
  if (!header.Matches(0, kLocalHeader.signature)) return oxu::sFalse;
  entry.offset = offset;
  entry.version = header.Le16(4);
  entry.flags = header.Le16(6);
  entry.method = header.Le16(8);
  entry.packed_size = header.Le32(18);
  entry.size = header.Le32(22);
  entry.name_size = header.Le16(26);
  entry.extra_size = header.Le16(28);

  Bytes name;
  const std::uint64_t size = std::min<std::uint64_t>(entry.name_size, ZipEntry::kLongestName);
  // Of a 40-byte name, the first 8 bytes are skipped and the last 32 read.
  read = window_.Read(offset + kLocalHeader.size + entry.name_size - size, size, name);
  entry.name = name.text();
  return read;
}

result_t ZipArchive::Measure(ZipEntry& entry) {
  if (const result_t read = ReadExtraFields(entry); Failed(read)) return read;
  std::uint64_t descriptor_size = 0;
  // Sizes from a descriptor overrule those of the header and the extra fields.
  if (entry.flags & kSizesFollowData) {
    if (const result_t read = ReadDescriptor(entry, descriptor_size); Failed(read)) return read;
  }
  // An end that wrapped around would lead a walk in circles.
  const bool wraps =
      __builtin_add_overflow(entry.data_offset() + descriptor_size, entry.packed_size, &entry.end);
  return wraps ? eNotMatched : sOk;
}

result_t ZipArchive::ReadExtraFields(ZipEntry& entry) {
  constexpr std::uint16_t kZip64Sizes = 1;
  constexpr std::uint16_t kJavaMark = 0xCAFE;
  const std::uint64_t offset = entry.data_offset() - entry.extra_size;
  std::vector<std::uint8_t> extra;
  while (extra.size() < entry.extra_size) {
    Bytes piece;
    const auto count = std::min<std::uint64_t>(entry.extra_size - extra.size(), kLargestRead);
    const result_t read = window_.Read(offset + extra.size(), count, piece);
    if (Failed(read)) return read;
    extra.insert(extra.end(), piece.begin(), piece.end());
  }

  bool needs_sizes =
      entry.version >= kZip64Version && (entry.packed_size == kSeeZip64 || entry.size == kSeeZip64);
  entry.has_java_mark = false;
  for (Bytes field(extra.data(), extra.size()); field.size() >= 4;
       field = field.From(4 + field.Le16(2))) {
    const Bytes value = field.Part(4, field.Le16(2));
    if (field.Le16(0) == kJavaMark && field.Le16(2) == 0) entry.has_java_mark = true;
    // Both sizes are replaced together, and only by the first field that holds the two.
    if (field.Le16(0) == kZip64Sizes && needs_sizes && value.size() >= 16) {
      entry.size = value.Le64(0);
      entry.packed_size = value.Le64(8);
      needs_sizes = false;
    }
  }
  return sOk;
}

// A false size can lead a walk to many entries before one descriptor, far away from them all.
result_t ZipArchive::FindDescriptor(std::uint64_t& offset) {
  Search& search = progress_.search;
  // No descriptor lies between `from` and `reached`, so every offset in that range shares one
  // result. If a search from 100 found one at 5000, offset 3000 gets 5000 without reading, while
  // 50 or 6000 starts a new search.
  if (offset < search.from || offset > search.reached) search = {offset, offset};
  if (!search.found) {
    if (const result_t found = Find(kDataDescriptor, kUnlimited, search.reached); Failed(found)) {
      return found;
    }
    search.found = true;
  }
  offset = search.reached;
  return sOk;
}

// Nothing but the place of the next header tells how wide a descriptor's sizes are.
result_t ZipArchive::ReadDescriptor(ZipEntry& entry, std::uint64_t& descriptor_size) {
  std::uint64_t offset = entry.data_offset();
  result_t found = FindDescriptor(offset);
  if (Failed(found)) return found;

  for (const Record& header : {kLocalHeader, kDirectoryHeader}) {
    std::uint64_t next = offset;
    // Lets the next header begin at most 24 bytes after the descriptor's start; for a local one
    // the reach is 24 + 30 = 54.
    found = Find(header, kLongDescriptorSize + header.size, next);
    descriptor_size = next - offset;
    if (Succeeded(found)) break;
  }
  if (Failed(found)) return found;
  const bool is_long = descriptor_size == kLongDescriptorSize;
  // A header 16 bytes on means 4-byte sizes, one 24 bytes on 8-byte sizes; no other distance fits
  // a descriptor.
  if (!is_long && descriptor_size != kDataDescriptor.size) return eNotMatched;

  Bytes descriptor;
  if (const result_t read = window_.Read(offset, descriptor_size, descriptor); Failed(read)) {
    return read;
  }
  entry.packed_size = is_long ? descriptor.Le64(8) : descriptor.Le32(8);
  entry.size = is_long ? descriptor.Le64(16) : descriptor.Le32(12);
  return sOk;
}

result_t ZipArchive::Extract(const ZipEntry& entry, std::uint64_t most,
                             std::vector<std::uint8_t>& content) {
  const std::uint64_t wanted = std::min(entry.size, most);
  Bytes piece;
  const auto read_piece = [&](std::uint64_t done) {
    const auto count = std::min<std::uint64_t>(entry.packed_size - done, kLargestRead);
    return window_.Read(entry.data_offset() + done, count, piece);
  };

  content.clear();
  if (entry.IsStored()) {
    // Stored data is copied whole or not at all, so it has to fit the limit.
    if (entry.packed_size > wanted) return eNotMatched;
    while (content.size() < entry.packed_size) {
      if (const result_t read = read_piece(content.size()); Failed(read)) return read;
      content.insert(content.end(), piece.begin(), piece.end());
    }
    return sOk;
  }
  if (entry.method != kDeflated) return eNotMatched;

  // Work begun on another entry is dropped; on the same entry it is continued.
  if (!progress_.unpacking || progress_.unpacking->entry_offset != entry.offset) {
    progress_.unpacking = std::make_shared<Unpacking>(entry, wanted);
  }
  Unpacking& unpacking = *progress_.unpacking;
  // With nothing wanted the buffer is full from the start, and no data is read.
  for (Inflater& inflater = unpacking.inflater; !inflater.IsFull();
       unpacking.done += piece.size()) {
    if (unpacking.done == entry.packed_size) return eNotMatched;
    // A failed read leaves the unpacking in place, with `done` at the first byte not yet fed, so
    // the next call repeats only this read.
    if (const result_t read = read_piece(unpacking.done); Failed(read)) return read;
    const Inflater::Status status = inflater.Feed(piece);
    if (status == Inflater::kFailed) return eNotMatched;
    if (status == Inflater::kEnded) break;
  }
  // The stream ended short of the size that the entry claims.
  if (!unpacking.inflater.IsFull()) return eNotMatched;
  content = std::move(unpacking.content);
  // The buffer has been moved out, so this unpacking can't be continued.
  progress_.unpacking.reset();
  return sOk;
}

result_t ZipArchive::FindDirectory(ZipDirectory& directory, std::uint64_t longest_comment) {
  const std::uint64_t reach = kDirectoryEnd.size + longest_comment;
  // Starts early enough for an end record with the longest comment, or at the beginning of shorter
  // data. After a false hit the search goes on one byte further.
  for (std::uint64_t offset = size_ - std::min(size_, reach);; ++offset) {
    Bytes end;
    result_t result = Find(kDirectoryEnd, kUnlimited, offset);
    if (Succeeded(result)) result = Read(kDirectoryEnd, offset, end);
    if (Failed(result)) return result;

    if (end.Le32(16) == kSeeZip64) return ReadZip64Directory(offset, directory);
    const std::uint16_t entries = end.Le16(10);
    // Tells a real end record from a chance signature: the directory must have more than 46 bytes
    // per entry, over 92 for two, and the comment must reach exactly to the end of the data.
    if (entries * kDirectoryHeader.size < end.Le32(12) &&
        offset + kDirectoryEnd.size + end.Le16(20) == size_) {
      directory = {end.Le32(16), entries};
      // The counts for this disk and for all disks differ in an archive split over several.
      return end.Le16(8) == entries ? sOk : eNotMatched;
    }
  }
}

result_t ZipArchive::ReadZip64Directory(std::uint64_t directory_end, ZipDirectory& directory) {
  // Keeps the two subtractions below from wrapping around.
  if (directory_end < kZip64Locator.size + kZip64DirectoryEnd.size) return eNotMatched;
  const std::uint64_t locator_offset = directory_end - kZip64Locator.size;
  Bytes locator;
  if (const result_t read = Read(kZip64Locator, locator_offset, locator); Failed(read)) return read;
  const std::uint64_t offset = locator.Le64(8);
  if (offset > locator_offset - kZip64DirectoryEnd.size) return eNotMatched;

  Bytes end;
  if (const result_t read = Read(kZip64DirectoryEnd, offset, end); Failed(read)) return read;
  directory = {end.Le64(48), end.Le64(32)};
  return end.Le64(24) == directory.entries_left ? sOk : eNotMatched;
}

result_t ZipArchive::ReadNextEntry(ZipDirectory& directory, ZipEntry& entry) {
  if (directory.entries_left == 0) return oxu::sFalse;
  Bytes header;
  if (const result_t read = listing_.Read(directory.offset, kDirectoryHeader.size, header);
      Failed(read)) {
    return read;
  }
  if (!header.Matches(0, kDirectoryHeader.signature)) return eNotMatched;
  --directory.entries_left;
  // The name, extra field and comment follow the fixed part: with a 9-byte name alone, the next
  // record is 46 + 9 = 55 bytes on.
  directory.offset += kDirectoryHeader.size + header.Le16(28) + header.Le16(30) + header.Le16(32);
  const result_t read = ReadEntry(header.Le32(42), entry);
  // To the caller sFalse means the end of the directory, so an entry that points to no local
  // header has to be an error.
  return read == oxu::sFalse ? eNotMatched : read;
}

}  // namespace format_recognizer
