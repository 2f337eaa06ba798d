// Files that begin with "MZ": DOS programs, 16-bit modules, and the many kinds of portable
// executables, of which one file is usually several.

#include <memory>
#include <vector>

#include "format_recognizer/programs/pe_image.h"
#include "format_recognizer/programs/program_agents.h"
#include "format_recognizer/programs/resource_assembly.h"

namespace format_recognizer {
namespace {

// Sorts files that begin with "MZ" by the header to which the offset at byte 60 leads. Classify
// hands a portable executable to PeClassifier, lets ClassifyNe judge a 16-bit module, and
// otherwise has only ExecutableDos to offer. PeClassifier reads the optional header, then as many
// section headers as the wanted formats call for, then the runtime header of a managed file, and
// adds a verdict for each wanted kind that applies. Recognize and RecognizeIO share all of this
// over different DataWindows.
constexpr std::string_view kSignature = "MZ";
constexpr Format kResourceAssembly = ExecutableWin32peNetResourceWithPossibleTrivialCode;

class PeClassifier {
 public:
  PeClassifier(DataWindow& window, const Request& request, Bytes file_header)
      : window_(window), request_(request), image_(file_header) {}

  // A session has the sections read once, however many there are.
  Answer Classify(std::uint64_t optional_header) {
    using Sections = std::shared_ptr<std::vector<PeSection>>;
    if (const auto read = request_.Recall<Sections>()) image_.sections = std::move(*read);
    Answer answer = ClassifyHeaders(optional_header);
    // Puts the sections back after a failure too, so that those read before it need not be read
    // again. They were moved out above, so nothing may use `image_.sections` after this.
    request_.Remember(std::make_shared<std::vector<PeSection>>(std::move(image_.sections)));
    return answer;
  }

 private:
  Answer ClassifyHeaders(std::uint64_t optional_header) {
    // The longer read can fail where the shorter one would do, so the directories are read only if
    // a wanted format depends on them.
    const bool needs_directories =
        WantsManagedKinds() || request_.WantsAny({ExecutableWin32peResource, ExecutableWin32peNet});
    Bytes header;
    result_t read = window_.Read(
        optional_header,
        needs_directories ? PeImage::kLargestOptionalHeader : PeImage::kSizeToSubsystem, header);
    if (Failed(read)) return read;
    image_.ReadOptionalHeader(header);

    // What is added later goes in front, so the order of these calls matters. If all are wanted, a
    // managed library ends up as ExecutableWin32pe, ExecutableWin32peNet, ExecutableWin32peDll.
    Add(ExecutableWin32peDll, image_.IsLibrary());
    Add(ExecutableWin32peExeUi, !image_.IsLibrary() && image_.HasUserInterface());
    Add(ExecutableWin32peExe, !image_.IsLibrary());
    Add(ExecutableWin32peSys, image_.IsNative());
    Add(ExecutableWin32peNet, image_.IsManaged());

    read = ReadSections(optional_header + image_.optional_header_size);
    if (Failed(read)) {
      // Verdicts from the headers hold without the sections, so they are kept and marked as
      // partial when data run out. With no verdict yet, or after another failure, the failure is
      // the answer.
      if (read != eBufferTooSmall || answer_.verdicts().empty()) return read;
      answer_.MarkPartial();
      return answer_;
    }
    if (const auto offset = FindRuntimeHeader()) AddManagedKinds(*offset);
    // MayBeResourcesAlone keeps ReadSections going while it holds. If it is still true here, all
    // the sections have been read and none of them is code.
    Add(ExecutableWin32peResource, MayBeResourcesAlone() && image_.code_size == 0 &&
                                       image_.resources.IsPresent() &&
                                       image_.import_addresses.IsEmpty());
    Add(ExecutableWin32pe, true);
    return answer_;
  }

  bool WantsManagedKinds() const {
    return request_.WantsAny(
        {ExecutableWin32peIlOnly, ExecutableWin32peIlLibrary, kResourceAssembly});
  }
  bool MayBeManagedKind() const { return image_.IsManaged() && WantsManagedKinds(); }
  bool MayBeResourcesAlone() const {
    return request_.Wants(ExecutableWin32peResource) && !image_.HasCode() && code_sections_ == 0;
  }

  std::optional<std::uint64_t> FindRuntimeHeader() const {
    return MayBeManagedKind() ? image_.OffsetOf(image_.runtime.address) : std::nullopt;
  }

  // As many as can make a difference.
  result_t ReadSections(std::uint64_t offset) {
    bool has_runtime_header = false;
    // Asked again before each section. A managed file needs the section that holds its runtime
    // header; for kResourceAssembly the reading also goes on until a second code section turns up
    // or the sections end.
    const auto needs_more = [&] {
      if (MayBeResourcesAlone()) return true;
      return MayBeManagedKind() &&
             (!has_runtime_header || (request_.Wants(kResourceAssembly) && code_sections_ <= 1));
    };
    const auto note = [&](const PeSection& section) {
      code_sections_ += section.is_code;
      has_runtime_header |= section.Holds(image_.runtime.address);
    };
    // The counts start afresh with each classifier, so sections kept from an earlier call are
    // noted again. The offset then skips their headers: with three of them, reading starts at the
    // fourth.
    std::ranges::for_each(image_.sections, note);
    offset += image_.sections.size() * PeSection::kHeaderSize;
    for (; image_.sections.size() < image_.section_count && needs_more();
         offset += PeSection::kHeaderSize) {
      Bytes header;
      if (const result_t read = window_.Read(offset, PeSection::kHeaderSize, header);
          Failed(read)) {
        return read;
      }
      note(image_.sections.emplace_back(header));
    }
    return sOk;
  }

  void AddManagedKinds(std::uint64_t offset) {
    Bytes header;
    result_t result = window_.Read(offset, PeImage::kRuntimeHeaderSize, header);
    if (Succeeded(result)) {
      const RuntimeHeader runtime(header);
      Add(ExecutableWin32peIlOnly, runtime.IsIlOnly());
      Add(ExecutableWin32peIlLibrary, runtime.IsIlLibrary());
      if (request_.Wants(kResourceAssembly)) {
        result = TestResourceAssembly(window_, image_, runtime);
        Add(kResourceAssembly, Succeeded(result));
      }
    }
    // Looks at the read and at the test for a resource assembly alike. Another failure only leaves
    // the kinds out and does not touch the verdicts already there.
    if (result == eBufferTooSmall) answer_.MarkPartial();
  }

  void Add(Format format, bool applies) {
    if (applies && request_.Wants(format)) answer_.PutInFront(format, 100);
  }

  DataWindow& window_;
  const Request& request_;
  PeImage image_;
  // Among the sections noted so far, not in the whole file, as ReadSections may stop early.
  int code_sections_ = 0;
  Answer answer_;
};

// A 16-bit module without segments, such as a font.
Answer ClassifyNe(DataWindow& window, std::uint64_t offset) {
  constexpr std::uint8_t kWindowedSystem = 2;
  Answer answer;
  Bytes header;
  // Answers without a verdict instead of failing, so that Classify can still add ExecutableDos.
  if (const result_t read = window.Read(offset, 55, header); Failed(read)) {
    if (read == eBufferTooSmall) answer.MarkPartial();
    return answer;
  }
  // From the automatic data segment to the count of segments.
  const bool has_no_segments = header.Part(14, 16).IsAllZeros();
  const std::uint16_t entry_table = header.Le16(4);
  const std::uint16_t imported_names = header.Le16(42);
  // The table is absent, empty or a single byte long. With an entry table at 0x80, the offsets 0,
  // 0x80 and 0x7F pass. The sum is an int, so 0xFFFF + 1 does not wrap around to 0.
  const bool imports_nothing =
      imported_names == 0 || imported_names == entry_table || imported_names + 1 == entry_table;
  if (has_no_segments && imports_nothing && header[54] == kWindowedSystem) {
    answer.PutInFront(ExecutableDosNeResource, 100);
  }
  return answer;
}

Answer Classify(DataWindow window, const Request& request) {
  Bytes header = window.ReadSome(0, 64);
  if (!header.Matches(0, kSignature)) return eNotMatched;
  if (header.size() < 64) {
    // Without all 64 bytes there is no offset to follow. A guess is made only where the window
    // answers eBufferTooSmall beyond its end; otherwise that answer is returned.
    const bool may_guess =
        window.beyond_end() == eBufferTooSmall && request.Wants(ExecutableWin32pe);
    return may_guess ? request.Guess(ExecutableWin32pe, 75) : window.beyond_end();
  }
  // Text may begin with "MZ" as well, but has no zero byte here. This and the offset must be taken
  // now, because `header` is overwritten below.
  const bool is_text = !header.First(60).Contains("\0"sv);
  const std::uint16_t next_header = header.Le16(60);

  Answer answer;
  // An offset of 0x80 is followed; 0x82 is not, and leaves only the DOS program.
  if (next_header % 4 == 0) {
    const result_t read = window.Read(next_header, PeImage::kFileHeaderSize, header);
    if (Failed(read)) return read;
    if (PeImage::IsFileHeader(header)) {
      return PeClassifier(window, request, header).Classify(next_header + PeImage::kFileHeaderSize);
    }
    if (request.Wants(ExecutableDosNeResource) && header.Matches(0, "NE")) {
      answer = ClassifyNe(window, next_header);
    }
  }
  if (request.Wants(ExecutableDos)) {
    if (is_text) return eNotMatched;
    answer.PutInFront(ExecutableDos, 100);
  }
  return answer;
}

Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < kSignature.size()) return request.ShortInput();
  return Classify({data, request.ShortInput()}, request);
}

Answer RecognizeIO(oxu::IIO& io, const Request& request) {
  return Classify({io, PeImage::kLargestOptionalHeader}, request);
}

// The second group sets no `max`: its kinds hang on sections and a runtime header, whose places
// the file itself chooses.
constexpr auto kCapabilities =
    Capabilities(
        {ExecutableDos, ExecutableWin32pe, ExecutableWin32peExe, ExecutableWin32peExeUi,
         ExecutableWin32peDll, ExecutableWin32peSys, ExecutableWin32peNet, ExecutableDosNeResource},
        {.min = 2, .max = 4096}) +
    Capabilities({ExecutableWin32peIlOnly, ExecutableWin32peIlLibrary, ExecutableWin32peResource,
                  kResourceAssembly},
                 {.min = 2});

}  // namespace

constinit const Agent ExecutableAgent{kCapabilities, Recognize, RecognizeIO};

}  // namespace format_recognizer
