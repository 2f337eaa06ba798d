/*
 * Decides whether a .NET assembly holds resources but no methods. TestResourceAssembly first
 * compares headers that are already in memory, then checks the import and the entry stub if there
 * is an entry point, and last walks the metadata. One ImageReader goes through these steps,
 * reading from the window and keeping the first failure as the result, so the steps need no error
 * handling of their own. Addresses are mapped through the image's sections, which must be filled
 * beforehand.
 */
#include "format_recognizer/programs/resource_assembly.h"

#include <string>

#include <oxu/runtime/text/string_view.h>

namespace format_recognizer {
namespace {

// After the first failure every read gives nothing, so that a test reads from top to bottom.
class ImageReader {
 public:
  ImageReader(DataWindow& window, const PeImage& image) : window_(window), image_(image) {}

  Bytes AtOffset(std::uint64_t offset, std::uint64_t count) {
    Bytes bytes;
    if (Succeeded(result_)) result_ = window_.Read(offset, count, bytes);
    return Succeeded(result_) ? bytes : Bytes();
  }
  std::uint64_t OffsetOf(std::uint64_t address) {
    const auto offset = image_.OffsetOf(address);
    Require(offset.has_value());
    // When there is no offset, the zero does no harm: the failure is stored by now, and AtOffset
    // gives nothing.
    return offset.value_or(0);
  }
  Bytes AtAddress(std::uint64_t address, std::uint64_t count) {
    return AtOffset(OffsetOf(address), count);
  }

  void Require(bool condition) {
    // An earlier failure stays, so that a failed read isn't turned into eNotMatched.
    if (Succeeded(result_) && !condition) result_ = eNotMatched;
  }
  result_t result() const { return result_; }

 private:
  DataWindow& window_;
  const PeImage& image_;
  result_t result_ = sOk;
};

// The name is given with its zero, so that a longer one in the file doesn't pass.
void RequireName(ImageReader& reader, std::uint64_t address, std::string_view terminated) {
  const Bytes name = reader.AtAddress(address, terminated.size());
  reader.Require(oxu::text::EqualsIgnoreCaseAscii(name.text(), terminated));
}

// The address of the hint and name in a table that must import a single function, by name.
std::uint32_t ReadSingleImport(ImageReader& reader, const PeImage& image, std::uint32_t table) {
  // Two entries, of 8 or 4 bytes each: the function, and the zeros that end the table.
  const Bytes entries = reader.AtAddress(table, image.is_64_bit ? 16 : 8);
  const bool by_ordinal = !image.is_64_bit && (entries.Le32(0) & 0x80000000);
  // For 64 bits this also covers the upper half of the first entry, so an ordinal, marked in bit
  // 63, fails here.
  reader.Require(!by_ordinal && entries.From(4).IsAllZeros());
  return entries.Le32(0);
}

void RequireJumpThrough(ImageReader& reader, const PeImage& image, std::uint64_t target) {
  constexpr std::uint16_t kX86 = 0x14C;
  constexpr std::uint16_t kX64 = 0x8664;
  reader.Require(image.machine == kX86 || image.machine == kX64);
  // Six bytes are an opcode of two and an address of four; twelve are a mov of ten and a jmp of
  // two.
  const Bytes code = reader.AtAddress(image.entry_point, image.machine == kX86 ? 6 : 12);
  if (image.machine == kX86 || code[0] == 0xFF) {
    // jmp [target]
    reader.Require(code.Matches(0, "\xFF\x25") &&
                   code.Le32(2) == static_cast<std::uint32_t>(target));
  } else if (code[0] == 0x48) {
    // mov rax, [target]; jmp rax
    reader.Require(code[1] == 0xA1 && code.Le64(2) == target && code.Matches(10, "\xFF\xE0"));
  }
}

void RequireEntryStub(ImageReader& reader, const PeImage& image) {
  constexpr std::uint32_t kDescriptorSize = 20;
  reader.Require(image.imports.size >= 2 * kDescriptorSize);
  const Bytes descriptors = reader.AtAddress(image.imports.address, 2 * kDescriptorSize);
  const std::uint32_t lookup_table = descriptors.Le32(0);
  const std::uint32_t module_name = descriptors.Le32(12);
  const std::uint32_t address_table = descriptors.Le32(16);
  // A second descriptor of zeros ends the list, so only one module is imported.
  reader.Require(descriptors.From(kDescriptorSize).IsAllZeros() && module_name != 0 &&
                 address_table != 0);

  RequireName(reader, module_name, "mscoree.dll\0"sv);
  const std::uint32_t function = ReadSingleImport(reader, image, address_table);
  if (lookup_table != 0) reader.Require(ReadSingleImport(reader, image, lookup_table) == function);
  // The name follows a hint of two bytes.
  RequireName(reader, std::uint64_t{function} + 2, "_cordllmain\0"sv);
  // The address table is given relative to the base, while the stub is compared with a full
  // address.
  RequireJumpThrough(reader, image, image.base + address_table);
}

// Reads the padded name at `offset` and moves behind it.
std::string ReadStreamName(ImageReader& reader, std::uint64_t& offset) {
  constexpr std::size_t kLongestName = 32;
  std::string name;
  while (Succeeded(reader.result())) {
    // Names are padded to a multiple of four: "#~" takes one piece, "#Strings" with its zero takes
    // three.
    const Bytes piece = reader.AtOffset(offset, 4);
    offset += 4;
    name += piece.First(piece.Find("\0"sv)).text();
    if (piece.Contains("\0"sv)) break;
    reader.Require(name.size() <= kLongestName);
  }
  return name;
}

void RequireNoMethods(ImageReader& reader, const RuntimeHeader& runtime) {
  constexpr auto table = [](int number) { return std::uint64_t{1} << number; };
  constexpr std::uint64_t kManifestResources = table(40);
  constexpr std::uint64_t kMethodTables = table(5) | table(6) | table(24) | table(25) | table(43);

  const std::uint64_t metadata = reader.OffsetOf(runtime.metadata.address);
  const Bytes root = reader.AtOffset(metadata, 16);
  const std::uint32_t version_length = root.Le32(12);
  reader.Require(root.Matches(0, "BSJB") && version_length <= 256);

  constexpr std::uint16_t kMostStreams = 100;  // there are five or six
  // The version begins at 16 and is followed by two bytes of flags and two of the stream count.
  // With a length of 12 the count is at 30 and the first stream header at 32.
  std::uint64_t offset = metadata + 20 + version_length;
  for (int streams = std::min(reader.AtOffset(offset - 2, 2).Le16(0), kMostStreams); streams > 0;
       --streams) {
    const std::uint64_t stream = metadata + reader.AtOffset(offset, 8).Le32(0);
    offset += 8;
    const std::string name = ReadStreamName(reader, offset);
    if (name == "#~" || name == "#-") {
      // Behind the first eight bytes of the tables stream stands a mask with one bit for each
      // table that is present.
      const std::uint64_t tables = reader.AtOffset(stream + 8, 8).Le64(0);
      return reader.Require((tables & kManifestResources) && !(tables & kMethodTables));
    }
  }
  // No stream of tables was found, or an earlier step failed, whose result then stays.
  reader.Require(false);
}

}  // namespace

result_t TestResourceAssembly(DataWindow& window, const PeImage& image,
                              const RuntimeHeader& runtime) {
  ImageReader reader(window, image);
  reader.Require(image.exports.IsEmpty() && image.tls.IsEmpty() && runtime.metadata.IsPresent() &&
                 runtime.entry_point == 0 && runtime.native_header.IsEmpty() &&
                 runtime.resources.IsPresent() &&
                 std::ranges::count_if(image.sections, &PeSection::is_code) <= 1);
  if (image.entry_point == 0) {
    reader.Require(image.imports.IsEmpty());
  } else {
    reader.Require(std::ranges::any_of(image.sections, [&image](const PeSection& section) {
      return section.is_code && section.Holds(image.entry_point);
    }));
    RequireEntryStub(reader, image);
  }
  RequireNoMethods(reader, runtime);
  return reader.result();
}

}  // namespace format_recognizer
