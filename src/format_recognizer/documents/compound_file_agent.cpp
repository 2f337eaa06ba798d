// Documents and installers in compound files, by the first telling name in their directory.

#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/string_view.h>

#include "format_recognizer/documents/compound_file.h"
#include "format_recognizer/documents/document_agents.h"

namespace format_recognizer {
namespace {

// Who has fed this much without reaching the directory gets a guess.
constexpr std::uint64_t kGuessingSize = 1024 * 1024;
constexpr int kInstallerNames = 3;
// Each embedded object has a class stream; a hostile directory has nothing else.
constexpr int kMostClassStreams = 100;

constexpr struct {
  std::u16string_view name;
  Format format;
} kUpperCaseNames[] = {
    {u"BOOK", MSOfficeXls},        {u"WORKBOOK", MSOfficeXls},
    {u"ESCHER", MSOfficePub},      {u"POWERPOINT DOCUMENT", MSOfficePpt},
    {u"VISIODOCUMENT", OfficeVsd}, {u"\1OLE10NATIVE", MSOfficeScrap},
};

// Only the entry's name is converted, so `upper_case` has to be in capitals already.
bool IsNamed(const CompoundEntry& entry, std::u16string_view upper_case) {
  return std::ranges::equal(entry.name, upper_case, {}, oxu::text::ToUpperAscii);
}

// Installers pack two characters into each unit.
bool HasInstallerName(const CompoundEntry& entry) {
  // True of an empty name too, which is why WalkDirectory skips those first.
  return std::ranges::all_of(entry.name,
                             [](char16_t unit) { return unit >= 0x3800 && unit <= 0x4840; });
}

std::optional<Format> FindByName(const CompoundEntry& entry) {
  for (const auto& [name, format] : kUpperCaseNames) {
    if (IsNamed(entry, name)) return format;
  }
  if (entry.name.starts_with(u"__substg")) return OfficeMsg;
  if (entry.name == u"EncryptedPackage") return OfficeOpenxml;
  return std::nullopt;
}

// Bit 0 of byte 10 in the stream's first sector marks a template. A failed read leaves `format`
// alone, so that the caller can try again.
result_t ClassifyWordStream(CompoundFile& file, const CompoundEntry& entry,
                            std::optional<Format>& format) {
  Bytes sector;
  if (entry.is_stream && !file.IsInMiniStream(entry)) {
    if (const result_t read = file.ReadFirstSector(entry, sector); Failed(read)) return read;
  }
  const bool is_template = sector[10] & 0x01;
  format = is_template ? MSOfficeDot : MSOfficeDoc;
  return sOk;
}

// What is known of one directory so far. Classify keeps it in the request, so a later call with
// more data goes on instead of starting again.
struct DirectoryWalk {
  explicit DirectoryWalk(DataWindow window) : file(std::move(window)) {}

  CompoundFile file;
  bool is_open = false;
  result_t end = eBufferTooSmall;  // as long as it is that, more data may lead on
  std::optional<Format> format;
  int installer_names = 0;
  int class_streams = 0;
  std::vector<CompoundEntry> unread_class_streams;  // more data may bring them
};

// The text has 40 characters, so 72 bytes are read: the length at 28 must be 41, and the text
// follows at 32. A stream whose beginning can't be had is put on the list for WalkOn to try again.
bool NamesMacroSlide(DirectoryWalk& walk, const CompoundEntry& class_stream) {
  constexpr std::string_view kSlide = "Microsoft PowerPoint Macro-Enabled Slide";
  constexpr std::uint32_t kTextOffset = 32;  // behind its length, which counts a terminator
  if (!class_stream.is_stream || !walk.file.IsInMiniStream(class_stream)) return false;
  const auto content = walk.file.ReadSmallStream(class_stream, kTextOffset + kSlide.size());
  if (!content) walk.unread_class_streams.push_back(class_stream);
  return content && Bytes(*content).Le32(kTextOffset - 4) == kSlide.size() + 1 &&
         oxu::text::EqualsIgnoreCaseAscii(Bytes(*content).From(kTextOffset).text(), kSlide);
}

// A walk that fails may still have found too few names of an installer.
result_t WalkDirectory(DirectoryWalk& walk) {
  CompoundFile& file = walk.file;
  CompoundEntry entry;
  result_t read = walk.is_open ? sOk : file.Open();
  walk.is_open = Succeeded(read);
  while (Succeeded(read) && Succeeded(read = file.ReadNextEntry(entry))) {
    if (entry.name.empty()) continue;
    if (HasInstallerName(entry)) {
      walk.format = ExecutableMsi;
      // One or two such names set the format but let the walk go on, and a more telling name may
      // still replace it.
      if (++walk.installer_names == kInstallerNames) return sOk;
    } else if (IsNamed(entry, u"WORDDOCUMENT")) {
      read = ClassifyWordStream(file, entry, walk.format);
      // ReadNextEntry has already counted this entry; put back, it comes up again when there is
      // more data.
      if (Failed(read)) file.PutBackEntry();
      return read;
    } else if (const auto named = FindByName(entry)) {
      walk.format = named;
      return sOk;
    } else if (entry.name == u"\1CompObj" && ++walk.class_streams <= kMostClassStreams &&
               NamesMacroSlide(walk, entry)) {
      walk.format = MSOfficeSldm;
      return sOk;
    }
  }
  return read;
}

// In a session, goes on where the data ended before.
void WalkOn(DirectoryWalk& walk) {
  // NamesMacroSlide adds to the list what is still unread, so the old list is taken out before it
  // is gone through.
  const auto unread = std::exchange(walk.unread_class_streams, {});
  const auto names_slide = [&walk](const CompoundEntry& each) {
    return NamesMacroSlide(walk, each);
  };
  // A slide found late replaces the format even of a walk that had already ended.
  if (std::ranges::any_of(unread, names_slide)) {
    walk.format = MSOfficeSldm;
    walk.end = sOk;
  } else if (walk.end == eBufferTooSmall) {
    walk.end = WalkDirectory(walk);
  }
}

// Takes up the walk of the earlier call, if there is one, and gives it the new window before
// anything is read. Without a format, the answer is a call for more data if the walk was cut off,
// and no match otherwise.
Answer Classify(DataWindow window, const Request& request) {
  auto walk = request.Recall<std::shared_ptr<DirectoryWalk>>();
  if (walk) {
    walk->file.Extend(std::move(window));
  } else {
    walk = std::make_shared<DirectoryWalk>(std::move(window));
  }
  WalkOn(*walk);
  request.Remember(walk);
  const std::optional<Format> format = walk->format;
  const bool cut = walk->end == eBufferTooSmall;
  if (!format) return cut ? request.ShortInput() : eNotMatched;

  Answer answer;
  // The walk stops at three installer names, so one that is cut off has found fewer, and gets 90.
  // If the directory ended first, even one name is enough for 100.
  if (request.Wants(*format)) answer.PutInFront(*format, format == ExecutableMsi && cut ? 90 : 100);
  constexpr Format kOffice[] = {MSOfficeDoc, MSOfficeDot, MSOfficeXls, MSOfficePpt, MSOfficePub};
  if (std::ranges::count(kOffice, *format) && request.Wants(OfficeMSOffice)) {
    answer.PutInFront(OfficeMSOffice, 100);
  }
  // More data could still change the answer while the walk is cut off or a class stream is unread.
  if (!cut && walk->unread_class_streams.empty()) answer.Settle();
  return answer;
}

// The signature is checked as soon as 8 bytes are there, so other data is turned down without
// waiting for the 512 of the header.
Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < CompoundFile::kSignatureSize) return eBufferTooSmall;
  if (!CompoundFile::HasSignature(data)) return eNotMatched;
  if (data.size() < CompoundFile::kHeaderSize) return eBufferTooSmall;

  Answer answer = Classify({data, eBufferTooSmall}, request);
  // Only a call for more data is replaced by the guess, and only from 1 MiB on; the office format,
  // at 45, goes ahead of the installer, at 40.
  if (answer.code() != eBufferTooSmall || data.size() < kGuessingSize) return answer;
  Answer guess;
  if (request.Wants(ExecutableMsi)) guess.PutInFront(ExecutableMsi, 40);
  if (request.Wants(OfficeMSOffice)) guess.PutInFront(OfficeMSOffice, 45);
  return guess;
}

Answer RecognizeIO(oxu::IIO& io, const Request& request) {
  std::uint64_t start = 0;
  if (Failed(io.GetPosition(&start))) return eNotMatched;
  DataWindow window(io, CompoundFile::kLargestSector, eBufferTooSmall);
  window.SetBase(start);
  Bytes header;
  // An io that is too short for the header is no match, unlike a buffer, to which more may be
  // added.
  if (Failed(window.Read(0, CompoundFile::kHeaderSize, header)) ||
      !CompoundFile::HasSignature(header)) {
    return eNotMatched;
  }
  return Classify(std::move(window), request);
}

constexpr auto kCapabilities =
    Capabilities({OfficeMSOffice, MSOfficeDoc, MSOfficeDot, MSOfficeXls, MSOfficePpt, MSOfficePub,
                  OfficeMsg, OfficeVsd, ExecutableMsi, MSOfficeScrap, MSOfficeSldm},
                 {.min = CompoundFile::kSignatureSize}) +
    Capabilities({OfficeOpenxml}, {.subformat = 1, .min = CompoundFile::kSignatureSize});

}  // namespace

constinit const Agent CompoundFileAgent{kCapabilities, Recognize, RecognizeIO};

}  // namespace format_recognizer
