/*
 * Runs the readers of version information and icons over arbitrary bytes. Each input is tried raw
 * and again behind ready-made PE headers, which lets it reach the resource parsers without having
 * to form valid headers first. Most answers are ignored, since the calls only have to return; icon
 * data larger than its file is the one result that aborts.
 */
#include <cstdlib>

#include "filesystem_services/file_information/executable_format.h"
#include "filesystem_services/file_information/icon_list.h"
#include "filesystem_services/file_information/version_info.h"
#include "filesystem_services/file_information/version_resource.h"
#include "oxu/runtime/io/memory_io.h"
#include "support/test_services.h"

using namespace oxu;

namespace {

IServiceLocator* Locator() {
  // Made once and shared by all runs, while the tracer is cleared at each call so that its lines
  // do not pile up.
  static const TestServices services;
  services.tracer->Clear();
  return services.locator.get();
}

void AskForEverything(std::vector<std::uint8_t> block) {
  const auto version = MakeObject<VersionInfo>(Locator(), std::move(block));
  FixedVersion fixed;
  VersionStrings strings;
  vector_t<std::uint32_t> locales;
  version->GetFixedVersion(&fixed);
  vector_t<wstring_t> names;
  version->GetLocales(&locales);
  version->GetLocaleNames(&names);
  // A block that lists no locale is still asked for strings, under a fixed one.
  version->GetStrings(locales.empty() ? 0x040904B0 : locales[0], &strings);
}

void AskForIcons(IIO* io, std::size_t file_size) {
  ImageReader reader(io);
  const ExecutableFormat format = RecognizeExecutable(reader);
  if (format.kind != ExecutableFormat::kPe) return;
  const auto icons = MakeObject<IconList>(Locator(), PeResources(reader, format.header));
  for (std::uint32_t index = 0; index < 4; ++index) {
    vector_t<IconEntry> group;
    vector_t<std::uint8_t> image;
    icons->GetGroup(index, &group);
    // Without a group to take an id from, the index itself is tried as one.
    icons->GetIconData(group.empty() ? index : group[0].id, &image);
    // An icon is stored inside the file, so it cannot be larger than that.
    if (image.size() > file_size) std::abort();
  }
}

// The headers of a PE file whose resources are all that follows, at the address 0x100.
std::vector<std::uint8_t> WithHeaders(std::span<const std::uint8_t> resources) {
  std::vector<std::uint8_t> file(0x200);
  const std::pair<std::size_t, std::uint16_t> words[] = {
      {0, 0x5A4D},  {60, 64},      {64, 0x4550},  {70, 1},      {84, 224},   {88, 0x10B},
      {200, 0x100}, {204, 0xFFFF}, {320, 0xFFFF}, {324, 0x100}, {332, 0x200}};
  // Each pair is an offset and a word, stored low byte first: {70, 1} sets file[70] to 1 and
  // file[71] to 0. Bytes that no pair names stay zero.
  for (const auto& [at, word] : words) file[at] = word & 0xFF, file[at + 1] = word >> 8;
  file.insert(file.end(), resources.begin(), resources.end());
  return file;
}

}  // namespace

// The input as a file, as the resources of one, and as a version block.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::vector<std::uint8_t> input(data, data + size);
  for (const std::vector<std::uint8_t>& file : {input, WithHeaders(input)}) {
    const auto io = MakeObject<MemoryIO>(std::span(file));
    AnswerImageErrors([&] { AskForEverything(ReadVersionResource(ImageReader(io.get()), 0x409)); });
    AnswerImageErrors([&] { AskForIcons(io.get(), file.size()); });
  }
  // Goes straight to the block parser, with no need to be found among the resources of a file.
  AskForEverything(input);
  return 0;
}
