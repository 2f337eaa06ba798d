// The engine with the module's own agents, on what the usual tools write.
#include <cstdlib>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include <oxu/runtime/text/text_convert.h>

#include <gtest/gtest.h>

#include "oxu/runtime/io/memory_io.h"
#include "support/recognizer/recognizer_services.h"
#include "support/temporary_folder.h"

namespace format_recognizer {
namespace {

using namespace oxu;

std::string NameOf(const RecognitionInfo& info) { return text::ToUtf8(info.name).c_str(); }

std::string RecognizeAtOnce(IIORecognizer& recognizer, const std::string& data) {
  RecognitionInfo info;
  EXPECT_TRUE(
      Succeeded(recognizer.Recognize(MakeObject<MemoryIO>(data).get(), {}, &info, nullptr)));
  return NameOf(info);
}

std::string RecognizeInPortions(IIORecognizer& recognizer, const std::string& data) {
  ObjectPtr<IStreamRecognitionSession> session;
  QueryInterfaceOrThrow<IStreamRecognizer>(&recognizer)
      ->CreateSession({{HintDataSize, std::uint64_t{data.size()}}}, session.Ref());
  RecognitionInfo info;
  for (Bytes rest(data); !rest.empty(); rest = rest.From(512)) {
    const byte_range_t portion(rest.begin(), rest.First(512).end());
    const result_t result = session->ProcessPortion(&portion, &info);
    if (result == sOk || result == sFalse) return NameOf(info);
  }
  return "no final answer";
}

TEST(RealFiles, AllFormatsTakeTheseAgents) {
  const RecognizerServices services;
  const auto recognizer = services.MakeRecognizer(false);
  EXPECT_TRUE(services.tracer->Contains(
      "(21 agent(s)): [ 0, 2, 5, 6, 7, 8, 9, 10, 12, 13, 14, 16, 17, 19, 21, 24, 25, 26, 27, 28, "
      "15 ]"));
  const auto exact = services.MakeRecognizer(true);
  EXPECT_TRUE(services.tracer->Contains("(28 agent(s)): [ 0, 2, 3, "));
  EXPECT_TRUE(services.tracer->Contains(" 21, 25, 26, 27, 28, 1, 15, 22, 23 ]"));
  EXPECT_FALSE(services.tracer->Contains("is unknown for categorizer"));

  const std::string data(100'000, 'x');
  RecognizeAtOnce(*recognizer, data);
  RecognizeAtOnce(*exact, data);
  EXPECT_TRUE(services.tracer->Contains("(8192 bytes read)"));
  EXPECT_TRUE(services.tracer->Contains("(65540 bytes read)"));
}

TEST(RealFiles, AreRecognizedInBothModesAndInPortions) {
  const std::pair<const char*, const char*> cases[] = {
      {"tar c noise", "ArchiveTar"},
      {"gzip -c noise", "ArchiveGzip"},
      {"python3 -m zipfile -c zip noise && cat zip", "ArchiveZip"},
      {"echo application/vnd.openxmlformats-officedocument.spreadsheetml >'[Content_Types].xml' &&"
       "python3 -m zipfile -c zip noise '[Content_Types].xml' && cat zip",
       "OfficeOpenxml"},
      {"openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=a"
       " -keyout key -out certificate 2>/dev/null && openssl cms -sign -nodetach -binary -stream"
       " -econtent_type 1.3.6.1.4.1.311.10.1 -outform DER -signer certificate -inkey key -in noise",
       "CryptoCat"},
      {"cat /bin/sh", "ExecutableElf"},
      {"cat /usr/bin/ldd", "ExecutableScripts"},
      {"cat noise", ""},
  };
  const TemporaryFolder folder;
  std::string noise;
  for (std::minstd_rand random; noise.size() < 50'000;) noise += static_cast<char>(random() >> 8);
  folder.Write("noise", noise);

  const RecognizerServices services(kTraceWarning);
  const ObjectPtr<IIORecognizer> recognizers[] = {services.MakeRecognizer(false),
                                                  services.MakeRecognizer(true)};
  for (const auto& [command, format] : cases) {
    const std::string line = "cd " + folder.path().string() + " && (" + command + ") >out";
    ASSERT_EQ(std::system(line.c_str()), 0) << command;
    const std::string data = folder.Read("out");
    for (const auto& recognizer : recognizers) {
      EXPECT_EQ(RecognizeAtOnce(*recognizer, data), format) << command;
      EXPECT_EQ(RecognizeInPortions(*recognizer, data), format) << command;
    }
  }
}

TEST(RealFiles, ThreadsShareARecognizer) {
  const RecognizerServices services(kTraceWarning);
  const auto recognizer = services.MakeRecognizer(true);
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&] {
      for (int round = 0; round < 50; ++round) {
        EXPECT_EQ(RecognizeAtOnce(*recognizer, "<?xml version='1.0'?>\n<a/>\n"), "GeneralXml");
        EXPECT_EQ(RecognizeInPortions(*recognizer, "var a = {b: 1}; f(a);\n"), "ExecutableJs");
      }
    });
  }
}

}  // namespace
}  // namespace format_recognizer
