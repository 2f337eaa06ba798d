#include "oxu/runtime/trace/trace_stream.h"

#include <gmock/gmock.h>

#include <functional>
#include <ios>
#include <limits>
#include <string>
#include <vector>

#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/datetime.h>
#include <oxu/runtime/value/guid.h>
#include <oxu/runtime/value/ip_address.h>

#include "support/collecting_tracer.h"

namespace oxu {
namespace {

using ::testing::ElementsAre;

struct WrittenCase {
  const char* text;
  std::function<void(TraceStream&)> write;
};

TEST(TraceStream, WritesEachKindOfValue) {
  const char* const no_text = nullptr;
  const char16_t* const no_wide_text = nullptr;
  types::vector_t<string_t> names;
  names.push_back("one");
  names.push_back("two");

  const std::vector<WrittenCase> cases = {
      {"text", [](auto& s) { s << "text"; }},
      {"(null)(null)", [&](auto& s) { s << no_text << no_wide_text; }},
      {"a b c d", [](auto& s) { s << std::string("a ") << string_t("b ") << u"c " << 'd'; }},
      {"\xF0\x9F\x98\x80 \xED\xA0\xBD", [](auto& s) { s << u"\U0001F600 \xD83D"; }},
      {"-5 255 1 18446744073709551615",
       [](auto& s) { s << -5 << " " << std::uint8_t{255} << " " << true << " " << ~0ull; }},
      {"-9223372036854775808", [](auto& s) { s << std::numeric_limits<std::int64_t>::min(); }},
      {"fffffffb 0xfffffffb", [](auto& s) { s << std::hex << -5 << " " << std::showbase << -5; }},
      {"fb fffb fffffffffffffffb",
       [](auto& s) {
         s << std::hex << std::int8_t{-5} << " " << std::int16_t{-5} << " " << std::int64_t{-5};
       }},
      {"017 0", [](auto& s) { s << std::oct << std::showbase << 15 << std::dec << " " << 0; }},
      {"0x0000ff|255",
       [](auto& s) {
         s.width(8).fill('0') << std::hex << std::showbase << std::internal << 255;
         s << "|" << std::dec << 255;  // the width was for one write
       }},
      {"ab..|..ab|..ab",
       [](auto& s) {
         s.fill('.').width(4) << std::left << "ab";
         s << "|";
         s.width(4) << std::right << u"ab";
         s << "|";
         s.width(4) << "ab";
       }},
      {"1.500000 1.50e+00   1.5",
       [](auto& s) {
         s << 1.5 << " " << std::scientific;
         s.precision(2) << 1.5 << std::fixed;
         s.width(6).fill('0').precision(1) << 1.5;
       }},
      {"0x7b", [](auto& s) { s << reinterpret_cast<int*>(0x7b); }},
      {"0000beef 07", [](auto& s) { s << Hex(0xBEEF) << " " << Dec(7, 2); }},
      {"0x80000046 (Invalid argument) 0x00000001",
       [](auto& s) {
         s << ResultCodeWithText{eInvalidArgument} << " " << ResultCodeWithText{sFalse, nullptr};
       }},
      {"client:12(Open(path)),(OXU_SUCCEEDED(_result)) failed: ",
       [](auto& s) {
         s << CheckFailureLocation{"client", 12, "Open(path)", "OXU_SUCCEEDED(_result)"};
       }},
      {"one, two", [&](auto& s) { s << names; }},
      {"{00010203-0405-0607-0809-0A0B0C0D0EFF}",
       [](auto& s) {
         s << guid_t{{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 255}};
       }},
      {"1601-01-01T00:00:00.000Z", [](auto& s) { s << datetime_t{0}; }},
      {"1.2.3.4", [](auto& s) { s << ip_t(ipv4_t{0x01020304}); }},
  };
  for (const WrittenCase& expected : cases) {
    const auto tracer = MakeObject<CollectingTracer>();
    Trace line(tracer.get(), kTraceInfo);
    expected.write(*line.stream());
    line.stream()->Commit();
    EXPECT_EQ(tracer->lines().at(0).text, expected.text);
  }
}

TEST(TraceStream, WritesTheLargestDoubleWhole) {
  const auto tracer = MakeObject<CollectingTracer>();
  Trace(tracer.get(), kTraceInfo) << std::numeric_limits<double>::lowest();
  const std::string text = tracer->lines().at(0).text;
  EXPECT_EQ(text.size(), 1 + 309 + 1 + 6);
  EXPECT_EQ(std::stod(text), std::numeric_limits<double>::lowest());
}

// Remembers how many bytes it was asked for, and grants as many as it has.
class MeteredTracer : public Implements<ITracer> {
 public:
  result_t GetBuffer(std::uint32_t level, TraceBuffer* line, std::uint32_t size) override {
    asked.emplace_back(level, size);
    if (size > limit) {
      if (drops_line) line->buffer = nullptr;
      return eOutOfMemory;
    }
    line->buffer = room.data();
    return sOk;
  }
  result_t Commit(char* buffer, std::uint32_t length) override {
    committed.emplace_back(buffer, length);
    return sOk;
  }

  std::uint32_t limit = 8192;
  bool drops_line = false;
  std::string room = std::string(8192, '\0');
  std::vector<std::pair<std::uint32_t, std::uint32_t>> asked;
  std::vector<std::string> committed;
};

TEST(TraceStream, GrowsToTwiceTheSizeOrToWhatIsNeeded) {
  for (const auto& [length, grown] : {std::pair{600u, 1024u}, {1500u, 1500u}}) {
    const auto tracer = MakeObject<MeteredTracer>();
    const std::string text(length, 'x');
    Trace(tracer.get(), kTraceInfo) << text;
    EXPECT_THAT(tracer->asked, ElementsAre(std::pair(700u, 512u), std::pair(1000u, grown)));
    EXPECT_THAT(tracer->committed, ElementsAre(text));
  }
}

TEST(TraceStream, LosesWhatItHadWhenItCannotGrow) {
  const auto tracer = MakeObject<MeteredTracer>();
  tracer->limit = 600;
  Trace(tracer.get(), kTraceInfo) << "before" << std::string(601, 'x') << "after";
  EXPECT_THAT(tracer->committed, ElementsAre("after"));

  tracer->drops_line = true;
  tracer->asked.clear();
  Trace(tracer.get(), kTraceInfo) << "before" << std::string(601, 'x') << "after";
  EXPECT_EQ(tracer->committed.size(), 1u);
  EXPECT_EQ(tracer->asked.size(), 2u) << "a lost line must not come back as a new one";
}

struct Watched {
  bool* formatted;
};

TraceStream& operator<<(TraceStream& stream, const Watched& value) {
  *value.formatted = true;
  return stream;
}

TEST(Trace, FormatsNothingThatNobodyWants) {
  const auto tracer = MakeObject<MeteredTracer>();
  tracer->limit = 0;
  bool formatted = false;
  Trace(tracer.get(), kTraceInfo) << "text " << 1 << Watched{&formatted};
  Trace(nullptr, kTraceInfo) << Watched{&formatted};
  EXPECT_FALSE(formatted);
  EXPECT_EQ(tracer->asked.size(), 1u);
  EXPECT_TRUE(tracer->committed.empty());

  tracer->limit = 512;
  Trace(tracer.get(), kTraceInfo) << std::hex << 255 << Watched{&formatted} << guid_t();
  EXPECT_TRUE(formatted);
  EXPECT_THAT(tracer->committed, ElementsAre("ff{00000000-0000-0000-0000-000000000000}"));
}

}  // namespace
}  // namespace oxu
