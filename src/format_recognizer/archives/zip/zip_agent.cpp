// ZIP archives and the formats that are made of them, by the names of their entries and by the
// content of a few.
//
// The first entries are walked as they come, which needs only the beginning of the data and decides
// most files. Then comes the central directory; when that doesn't decide either, the first walk is
// taken up again.

#include <optional>

#include <oxu/runtime/text/string_view.h>

#include "format_recognizer/archives/archive_agents.h"
#include "format_recognizer/archives/zip/content_types.h"
#include "format_recognizer/archives/zip/zip_archive.h"

namespace format_recognizer {
namespace {

// The first walk stops at the entry that reaches this offset.
constexpr std::uint64_t kStreamingLimit = 16384;
// A sound archive has one entry of each telling name; a hostile one, thousands that unpack well.
constexpr std::size_t kMostExtractions = 16;

constexpr std::string_view kManifest = "META-INF/MANIFEST.MF";
constexpr std::string_view kContentTypes = "[Content_Types].xml";

constexpr struct {
  std::string_view type;
  Format format;
} kOpenDocumentTypes[] = {
    {"application/vnd.oasis.opendocument.text", OfficeOdt},
    {"application/vnd.oasis.opendocument.spreadsheet", OfficeOds},
    {"application/vnd.oasis.opendocument.presentation", OfficeOdp},
    {"application/vnd.sun.xml.writer", OfficeSxw},
};

// The formats that content types tell.
constexpr Format kPackageFormats[] = {
    OfficeOpenxml, OfficeMSOfficeMacro, OfficeXps,    MSOfficeDocx, MSOfficeDotx,
    MSOfficeDocm,  MSOfficeDotm,        MSOfficeXlsx, MSOfficeXlsm, MSOfficeXltx,
    MSOfficeXltm,  MSOfficeXlsb,        MSOfficeXlam, MSOfficePptx, MSOfficePotx,
    MSOfficePptm,  MSOfficePotm,        MSOfficePpsx, MSOfficePpsm, ExecutableAppx};

bool IsNamed(const ZipEntry& entry, std::string_view name) {
  return oxu::text::EqualsIgnoreCaseAscii(entry.name, name);
}

bool HasEnding(const ZipEntry& entry, std::string_view ending) {
  const std::string_view name = entry.name;
  return name.size() >= ending.size() &&
         oxu::text::EqualsIgnoreCaseAscii(name.substr(name.size() - ending.size()), ending);
}

// Whether a telling entry is likely to follow, however far away.
bool IsPromising(const ZipEntry& entry) {
  return entry.has_java_mark || IsNamed(entry, "META-INF/") || IsNamed(entry, "AppxMetadata/") ||
         HasEnding(entry, ".rels") || HasEnding(entry, ".class");
}

class ZipClassifier {
 public:
  ZipClassifier(ZipArchive& archive, const Request& request)
      : archive_(archive), request_(request), confidence_(archive.HasPrefix() ? 80 : 100) {}

  Answer Classify() {
    auto memory = request_.Recall<Memory>();
    archive_.Resume(memory.archive);
    walk_ = memory.streamed;
    const Decision streamed = memory.has_streamed ? std::nullopt : Stream();
    memory.has_streamed = !streamed;
    memory.streamed = walk_;
    memory.archive = archive_.progress();
    request_.Remember(memory);
    if (streamed) return Succeeded(streamed->code()) ? Answer(*streamed).Settle() : *streamed;

    if (request_.partial) {
      if (archive_.size() < kStreamingLimit) return eBufferTooSmall;
      if (!request_.Wants(ExecutableAppx)) return Plain(sOk);
    }
    if (HasEnded(memory)) {
      if (Decision decision = WalkDirectory()) return *decision;
    }
    const bool is_clean = walk_ == memory.streamed;
    if (is_clean && memory.found) return *memory.found;
    if (is_clean && memory.rest) walk_ = *memory.rest;
    bool cut = false;
    const Decision found = WalkRest(cut);
    if (is_clean) {
      memory.rest = walk_;
      if (found && Succeeded(found->code())) memory.found = found;
    }
    memory.archive = archive_.progress();
    request_.Remember(memory);
    return found ? *found : Conclude(cut);
  }

 private:
  // The answer, be it a failure; without one the walk goes on.
  using Decision = std::optional<Answer>;

  // Where a walk of local headers stands, and what it has met.
  struct Walk {
    std::uint64_t offset = 0;
    bool keep_going = false;
    bool plain = true;
    bool has_manifest = false;
    std::vector<std::uint64_t> extracted;

    bool operator==(const Walk&) const = default;
  };
  // Between the portions of a session.
  struct Memory {
    Walk streamed;
    bool has_streamed = false;
    bool has_ended = false;  // as far as a directory tells
    std::optional<Walk> rest;
    Decision found;  // by the rest, which doesn't test an entry twice
    ZipArchive::Progress archive;
  };

  // Where the size isn't known, only a directory tells that the data has ended. The first is
  // believed, and no other: data may be made up to have one at the end of each portion.
  bool HasEnded(Memory& memory) {
    constexpr std::uint64_t kLongestComment = 256;  // to be looked for with each portion
    if (!request_.partial) return true;
    ZipDirectory directory;
    if (memory.has_ended || Failed(archive_.FindDirectory(directory, kLongestComment))) {
      return false;
    }
    memory.has_ended = true;
    request_.Remember(memory);
    return true;
  }

  Decision Stream() {
    for (;;) {
      ZipEntry entry;
      const result_t read = ReadMeasured(walk_.offset, entry);
      if (Failed(read)) return read;
      if (read == oxu::sFalse) return Plain(sOk);
      if (Decision decision = TestStreamed(entry)) return decision;
      walk_.keep_going = walk_.keep_going || IsPromising(entry);
      if (!walk_.keep_going && entry.end >= kStreamingLimit) return std::nullopt;
      walk_.offset = entry.end;
    }
  }

  Decision WalkDirectory() {
    ZipDirectory directory;
    if (Failed(archive_.FindDirectory(directory))) return std::nullopt;
    ZipEntry entry;
    result_t read;
    while ((read = archive_.ReadNextEntry(directory, entry)) == sOk) {
      if (Decision decision = TestListed(entry)) return decision;
    }
    return Succeeded(read) && walk_.has_manifest ? IfWanted(ArchiveJar) : std::nullopt;
  }

  // Leaves in `cut` whether there are entries yet to come, which may tell more.
  Decision WalkRest(bool& cut) {
    ZipEntry entry;
    result_t read;
    for (; (read = ReadMeasured(walk_.offset, entry)) == sOk; walk_.offset = entry.end) {
      if (Decision decision = TestListed(entry)) return decision;
    }
    cut = read == eBufferTooSmall;
    return std::nullopt;
  }

  Answer Conclude(bool cut) const {
    const result_t code = cut ? sPartialOk : sOk;
    if (walk_.has_manifest && request_.Wants(ArchiveJar)) return {ArchiveJar, confidence_, code};
    const Answer plain = Plain(code);
    return cut && Failed(plain.code()) ? eBufferTooSmall : plain;
  }

  Decision TestStreamed(const ZipEntry& entry) {
    if (IsNamed(entry, "classes.dex")) return Special(IfWanted(ExecutableApk));
    if (IsNamed(entry, kManifest)) return Special(TestManifest(entry));
    if (IsNamed(entry, "mimetype") && entry.offset == 0) return Special(TestMimeType(entry));
    if (IsNamed(entry, kContentTypes)) return Special(TestContentTypes(entry));
    return std::nullopt;
  }

  Decision TestListed(const ZipEntry& entry) {
    if (IsNamed(entry, "AndroidManifest.xml")) return Special(IfWanted(ExecutableApk));
    if (IsNamed(entry, "AppxManifest.xml") || IsNamed(entry, "AppxBlockMap.xml") ||
        IsNamed(entry, "AppxSignature.p7x")) {
      return Special(IfWanted(ExecutableAppx));
    }
    if (IsNamed(entry, kManifest)) {
      walk_.has_manifest = true;
      return Special(std::nullopt);
    }
    if (IsNamed(entry, kContentTypes)) return Special(TestContentTypes(entry));
    return std::nullopt;
  }

  Decision TestManifest(const ZipEntry& entry) {
    if (!request_.WantsAny({ArchiveJar, ExecutableApk})) return std::nullopt;
    return TestContent(entry, 512 * 1024, [this](Bytes text) {
      const bool android = text.Contains("AndroidManifest.xml") || text.Contains("classes.dex");
      return IfWanted(android ? ExecutableApk : ArchiveJar);
    });
  }

  Decision TestMimeType(const ZipEntry& entry) {
    if (!request_.WantsAny({OfficeOdt, OfficeOds, OfficeOdp, OfficeSxw}) || !entry.IsStored() ||
        entry.extra_size != 0) {
      return std::nullopt;
    }
    return TestContent(entry, 1000, [this](Bytes text) -> Decision {
      for (const auto& [type, format] : kOpenDocumentTypes) {
        if (text.text() == type) return IfWanted(format);
      }
      return std::nullopt;
    });
  }

  Decision TestContentTypes(const ZipEntry& entry) {
    const auto wanted = [this](Format format) { return request_.Wants(format); };
    if (std::ranges::none_of(kPackageFormats, wanted)) return std::nullopt;
    return TestContent(entry, 32 * 1024, [this](Bytes text) {
      Answer answer = ClassifyContentTypes(text, request_, confidence_);
      return Succeeded(answer.code()) ? Decision(std::move(answer)) : std::nullopt;
    });
  }

  template <class Test>
  Decision TestContent(ZipEntry entry, std::uint64_t most, Test test) {
    if (walk_.extracted.size() == kMostExtractions ||
        std::ranges::count(walk_.extracted, entry.offset)) {
      return std::nullopt;
    }
    walk_.extracted.push_back(entry.offset);

    std::vector<std::uint8_t> content;
    result_t result = archive_.Measure(entry);  // the directory's entries are not yet
    if (Succeeded(result)) result = archive_.Extract(entry, most, content);
    if (result == eBufferTooSmall) walk_.extracted.pop_back();  // to be tried again
    if (Failed(result)) return result;
    return test(Bytes(content.data(), content.size()));
  }

  result_t ReadMeasured(std::uint64_t offset, ZipEntry& entry) {
    const result_t read = archive_.ReadEntry(offset, entry);
    return read == sOk ? archive_.Measure(entry) : read;
  }

  Decision IfWanted(Format format) const {
    return request_.Wants(format) ? Decision(Answer(format, confidence_)) : std::nullopt;
  }

  // An archive with a telling name is no plain one, whatever comes of the test.
  Decision Special(Decision decision) {
    walk_.plain = false;
    return decision;
  }

  Answer Plain(result_t code) const {
    return walk_.plain ? request_.IfWanted(ArchiveZip, confidence_, code) : eNotMatched;
  }

  ZipArchive& archive_;
  const Request& request_;
  const std::uint32_t confidence_;
  Walk walk_;
};

Answer Classify(ZipArchive archive, const Request& request) {
  if (const result_t opened = archive.Open(); Failed(opened)) return opened;
  return ZipClassifier(archive, request).Classify();
}

Answer Recognize(Bytes data, const Request& request) {
  return Classify({{data, request.ShortInput()}, data.size()}, request);
}

Answer RecognizeIO(oxu::IIO& io, const Request& request) {
  std::uint64_t size = 0;
  if (Failed(io.GetSize(&size))) return eNotMatched;
  DataWindow window(io, ZipArchive::kLargestRead);
  window.ReadAhead();
  return Classify({std::move(window), size}, request);
}

constexpr auto kCapabilities = Capabilities(kPackageFormats, {.min = 4}) +
                               Capabilities({ArchiveZip, ArchiveJar, ExecutableApk, OfficeOdt,
                                             OfficeOds, OfficeOdp, OfficeSxw},
                                            {.min = 4});

}  // namespace

constinit const Agent ZipAgent{kCapabilities, Recognize, RecognizeIO};

}  // namespace format_recognizer
