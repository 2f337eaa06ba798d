#include "format_recognizer/programs/program_agents.h"

#include <gtest/gtest.h>

#include "agent_cases.h"

namespace format_recognizer {
namespace {

constexpr Format kResourceAssembly = ExecutableWin32peNetResourceWithPossibleTrivialCode;

// Offsets in the images below, whose one section has its file offsets as addresses.
constexpr std::size_t kCharacteristics = 0x96;
constexpr std::size_t kEntryPoint = 0xA8;
constexpr std::size_t kSubsystem = 0xDC;
constexpr std::size_t kSectionFlags = 0x19C;
constexpr std::size_t kRuntimeFlags = 0x210;
constexpr std::size_t kTables = 0x348;

constexpr std::size_t Directory(int index) { return 0xF8 + 8 * index; }

std::vector<Verdict> Certain(std::initializer_list<Format> formats) {
  std::vector<Verdict> verdicts;
  for (const Format format : formats) verdicts.push_back({format, 100});
  return verdicts;
}

// clang-format off
const std::string kDos = Patched(Zeros(0x600), {{0, "MZ"}, {60, "\x80"}});
const std::string kProgram = Patched(kDos, {
    {0x80, "PE\0\0\x4C\1\1"s}, {0x94, Le(224, 2)}, {kCharacteristics, "\2"}, {0x98, Le(0x10B, 2)},
    {kEntryPoint, Le(0x500, 4)}, {0xB4, Le(0x400000, 4)}, {kSubsystem, "\3"}, {0xF4, "\x10"},
    {0x180, Le(0x400, 4) + Le(0x200, 4) + Le(0x400, 4) + Le(0x200, 4)}, {kSectionFlags, "\x20"}});
const std::string kLibrary = Patched(kProgram, {{kCharacteristics, Le(0x2002, 2)}});

TEST(ExecutableAgent, TellsNativeKinds) {
  const std::string resources = Patched(kLibrary, {
      {kEntryPoint, Zeros(4)}, {kSectionFlags, "\x40"}, {Directory(2), Le(0x200, 4) + "\1"}});
  const std::string font = Patched(kDos, {{0x80, "NE"}, {0x80 + 54, "\2"}});
  ExpectAnswers(ExecutableAgent, {
      {"console", kProgram, kWhole, sOk, Certain({ExecutableWin32pe, ExecutableWin32peExe, ExecutableWin32peExeUi})},
      {"driver", Patched(kProgram, {{kSubsystem, "\1"}}), kWhole, sOk, Certain({ExecutableWin32pe, ExecutableWin32peSys, ExecutableWin32peExe})},
      {"library", kLibrary, kWhole, sOk, Certain({ExecutableWin32pe, ExecutableWin32peDll})},
      {"never DOS", kLibrary, kWhole, eNotMatched, {}, {ExecutableDos}},
      {"resources", resources, kWhole, sOk, Certain({ExecutableWin32pe, ExecutableWin32peResource, ExecutableWin32peDll})},
      {"resources and code", Patched(resources, {{kSectionFlags, "\x20"}}), kWhole, eNotMatched, {}, {ExecutableWin32peResource}},
      {"sections to come", resources.substr(0, 0x190), kPartial, sPartialOk, Certain({ExecutableWin32peDll})},
      {"odd header offset", Patched(kProgram, {{60, "\x42"}}), kWhole, sOk, Certain({ExecutableDos})},
      {"font", font, kWhole, sOk, Certain({ExecutableDos, ExecutableDosNeResource})},
      {"module with segments", Patched(font, {{0x80 + 28, "\1"}}), kWhole, sOk, Certain({ExecutableDos})},
      {"text", Patched(font, {{2, std::string(58, 'x')}}), kWhole, eNotMatched},
      {"guess", "MZ", kPartial, sPartialOk, {{ExecutableWin32pe, 75}}},
      {"no guess", "MZ", kPartial | kExact, eBufferTooSmall},
      {"cut", "MZ", kWhole, eNotMatched}});
}

TEST(ExecutableAgent, TellsManagedKinds) {
  const std::string assembly = Patched(kLibrary, {
      {Directory(14), Le(0x200, 4) + Le(72, 4)}, {0x208, Le(0x300, 4) + "\x60"}, {kRuntimeFlags, "\1"},
      {0x218, Le(0x380, 4) + "\1"},
      {0x300, "BSJB"}, {0x30C, "\4"}, {0x316, "\2"}, {0x320, "#Strings"}, {0x32C, "\x40"}, {0x334, "#~"},
      {kTables, Le(1ull << 40, 8)},
      {Directory(1), Le(0x400, 4) + Le(40, 4)}, {0x400, Le(0x430, 4)}, {0x40C, Le(0x450, 4) + Le(0x440, 4)},
      {0x430, Le(0x460, 4)}, {0x440, Le(0x460, 4)}, {0x450, "mscoree.dll"}, {0x462, "_CorDllMain"},
      {0x500, "\xFF\x25" + Le(0x400440, 4)}});
  const auto plain = Certain({ExecutableWin32pe, ExecutableWin32peIlOnly, ExecutableWin32peNet, ExecutableWin32peDll});
  auto of_resources = plain;
  of_resources.insert(of_resources.begin() + 1, {kResourceAssembly, 100});
  ExpectAnswers(ExecutableAgent, {
      {"stub", assembly, kWhole, sOk, of_resources},
      {"64-bit stub", Patched(assembly, {{0x84, Le(0x8664, 2)}, {0x500, "\x48\xA1" + Le(0x400440, 8) + "\xFF\xE0"}}), kWhole, sOk, of_resources},
      {"no code", Patched(assembly, {{kEntryPoint, Zeros(4)}, {Directory(1), Zeros(8)}}), kWhole, sOk, of_resources},
      {"methods", Patched(assembly, {{kTables, "\x40"}}), kWhole, sOk, plain},
      {"other jump", Patched(assembly, {{0x502, "\1"}}), kWhole, sOk, plain},
      {"other module", Patched(assembly, {{0x450, "x"}}), kWhole, sOk, plain},
      {"second import", Patched(assembly, {{0x444, "\1"}}), kWhole, sOk, plain},
      {"unmapped name", Patched(assembly, {{0x40F, "\1"}}), kWhole, sOk, plain},
      {"stub to come", assembly.substr(0, 0x500), kPartial, sPartialOk, plain},
      {"IL library", Patched(assembly, {{kRuntimeFlags, "\4"}}), kWhole, sOk, Certain({ExecutableWin32peIlLibrary}), {ExecutableWin32peIlOnly, ExecutableWin32peIlLibrary}},
      {"directory not counted", Patched(assembly, {{0xF4, "\x0E"}}), kWhole, sOk, Certain({ExecutableWin32pe, ExecutableWin32peDll})}});
}

TEST(JavaMachOAgent, Answers) {
  ExpectAnswers(JavaMachOAgent, {
      {"class", Be(0xCAFEBABE00000015, 8), kWhole, sOk, Certain({ExecutableJava})},
      {"architectures", Be(0xCAFEBABE00000014, 8), kWhole, sOk, Certain({ExecutableMachO})},
      {"short", Be(0xCAFEBABE, 4), kPartial, eBufferTooSmall}});
}

TEST(PifAgent, Answers) {
  ExpectAnswers(PifAgent, {
      {"marked", Zeros(369) + "MICROSOFT PIFEX", kWhole, sOk, Certain({ExecutablePif})},
      {"unmarked", Zeros(384), kPartial, eNotMatched}});
}
// clang-format on

}  // namespace
}  // namespace format_recognizer
