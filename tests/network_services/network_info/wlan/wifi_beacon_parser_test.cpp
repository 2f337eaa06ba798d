/*
 * Builds beacon elements byte by byte and checks what ParseBeaconFrame() reads from them into a
 * WlanAccessPoint. Small helpers assemble the elements, and Parse() wraps them between an SSID and
 * a closing element, which the parser needs to succeed. Tables then cover widths and speeds, and
 * how broken input is answered. Other tests look at single fields, at elements that are too short,
 * and at values that the caller had already filled in.
 */
#include "network_services/wlan/wifi_beacon_parser.h"

#include <gmock/gmock.h>

#include "support/collecting_tracer.h"

namespace network_services {
namespace {

using namespace oxu;
using Bytes = std::vector<std::uint8_t>;
using enum WlanChannelWidth;

Bytes operator+(Bytes a, const Bytes& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

// The length is a single byte, so a body may have at most 255 bytes.
Bytes Element(std::uint8_t id, const Bytes& body) {
  return Bytes{id, static_cast<std::uint8_t>(body.size())} + body;
}

Bytes Ht(std::uint8_t info, const Bytes& masks) { return Element(45, Bytes{info, 0, 0} + masks); }

// The width in use goes into element 192. Element 191 holds the supported widths in its first byte
// and the stream map at offset 8, after seven zeros.
Bytes Vht(std::uint8_t width, std::uint8_t widths, std::uint8_t map) {
  return Element(192, {width}) + Element(191, {widths, 0, 0, 0, 0, 0, 0, 0, map, 0xFF});
}

// Bytes(19) with round brackets is nineteen zeros, not one byte of value 19. They place the map at
// offset 20, behind the extension id 35.
Bytes He(std::uint8_t map) { return Element(255, Bytes{35} + Bytes(19) + Bytes{map, 0xFF}); }

const Bytes kSsid = Element(0, {'t'});
// In steps of 0.5 Mbit/s the slowest rate is 0x82, 1 Mbit/s, and the fastest 0x6C, 54 Mbit/s. 0xFF
// is a rate that the parser doesn't support and must skip.
const Bytes kRates = Element(1, {0x8B, 0x82, 0xFF, 0x16}) + Element(50, {0x6C, 0x0C});
// Keeps the element under test from ending the buffer: the parser doesn't read a value in the very
// last byte, and an SSID alone gives eNumericOverflow.
const Bytes kLast = Element(221, {0});

WlanAccessPoint Parse(const Bytes& elements) {
  WlanAccessPoint point;
  EXPECT_EQ(ParseBeaconFrame(nullptr, kSsid + elements + kLast, false, point), sOk);
  return point;
}

TEST(WiFiBeaconParserTest, TheNewestStandardGivesWidthAndSpeed) {
  const Bytes two = {0xFF, 0xFF, 0, 0};
  // The expected values show the rules. In Ht() the last mask that isn't zero gives the streams,
  // and its number of set bits the step: 0x7E has six, hence 57.8, times 4 streams. In a map, two
  // bits describe a stream: 0xEA holds 2 three times and then 3, which means no stream, hence 3 *
  // 180. Next to Ht() with two streams, only 2 * 433.3 is left. A map of 0xF5, with fields of 1,
  // leaves the older standard's speed.
  const struct {
    Bytes elements;
    WlanChannelWidth width;
    double speed;
    int streams;
  } cases[] = {
      {{}, k20MHz, 54, 0},
      {Ht(0x42, two), k40MHz, 300, 2},
      {Ht(0x22, two), k40MHz, 270, 2},
      {Ht(0x20, {0xFF, 0, 0, 0x7E}), k20MHz, 4 * 57.8, 4},
      {Ht(0, {0x02, 0, 0, 0}), k20MHz, 6.5, 1},
      {Ht(0, {0x07, 0, 0, 0}), k20MHz, 19.5, 1},
      {Ht(0x02, {0, 0, 0, 0}), k40MHz, 54, 0},
      {Vht(0, 0, 0xEA), k40MHz, 3 * 180, 0},
      {Ht(0x42, two) + Vht(1, 0, 0xEA), k80MHz, 2 * 433.3, 2},
      {Vht(1, 4, 0xFE), k160MHz, 780, 0},
      {Vht(1, 8, 0xFE), k80Plus80MHz, 780, 0},
      {Ht(0x42, two) + Vht(1, 0x0C, 0xFE), k40MHz, 300, 2},
      {Ht(0x42, two) + Vht(1, 0, 0xF5), k80MHz, 300, 2},
      {Element(255, {36}) + Vht(1, 0, 0xFE) + He(0xFA), k20MHz, 2 * 143.4, 0},
      {Vht(1, 0, 0xFE) + He(0xF5), k80MHz, 390, 0},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    const WlanAccessPoint point = Parse(kRates + test.elements);
    EXPECT_EQ(point.bandwidth, test.width);
    EXPECT_DOUBLE_EQ(point.linkMaxSpeed, test.speed);
    // 0 stands for a stream count that wasn't set: rows without Ht() leave it out, even where the
    // speed was worked out from several streams.
    EXPECT_EQ(point.spatialStreams.value_or(0), test.streams);
    EXPECT_EQ(point.linkMinSpeed, 1.0);
  }
}

TEST(WiFiBeaconParserTest, ReadsChannelsRoamingAndFlags) {
  const WlanAccessPoint point =
      Parse(Element(54, {0, 0, 1}) + Element(70, {2}) + Element(127, {0, 0, 8}) + Element(3, {6}) +
            Element(61, {5, 0, 0, 0, 1, 0x40}));
  EXPECT_EQ(point.ssid, "t");
  EXPECT_EQ(point.currentChannel.value(), 6);
  EXPECT_EQ(point.primaryChannel.value(), 5);
  using enum WlanRoamingStandard;
  // The list has a fixed order that isn't that of the elements: 54 comes first in the input, but
  // its kFastTransition last here.
  EXPECT_EQ(point.roamingStandards, (vector_t{kBssTransition, kNeighborReport, kFastTransition}));
  EXPECT_TRUE(point.htOperationFlag4 && point.htOperationFlag5);
}

TEST(WiFiBeaconParserTest, AShortElementDoesNotBorrowFromTheNext) {
  // The third byte of element 127 would hold the roaming flag, 8. Its body has one byte, so
  // reading on would pass 221 and land on the next element's length, which is 8 on purpose. The
  // empty element 3 would likewise take 221 for its channel.
  const WlanAccessPoint point = Parse(Element(127, {1}) + Element(221, Bytes(8)) + Element(3, {}));
  EXPECT_TRUE(point.roamingStandards.empty());
  EXPECT_FALSE(point.currentChannel);
}

TEST(WiFiBeaconParserTest, KeepsWhatIsKnownAndTracesUnknownRates) {
  WlanAccessPoint point;
  point.ssid = "known";
  point.linkMinSpeed = 6;
  point.linkMaxSpeed = 60;
  point.currentChannel = 3;
  const auto tracer = MakeObject<CollectingTracer>();
  // The input has no SSID, which is fine only because the point already has one. The speeds of 1
  // and 54 in kRates don't replace 6 and 60 either, but the old channel 3 is cleared.
  EXPECT_EQ(ParseBeaconFrame(tracer, kRates + Element(3, {6}), false, point), sOk);
  EXPECT_EQ(point.ssid, "known");
  EXPECT_EQ(point.linkMinSpeed, 6);
  EXPECT_EQ(point.linkMaxSpeed, 60);
  EXPECT_FALSE(point.currentChannel) << "it is the last byte";
  EXPECT_TRUE(tracer->Contains("IdToRate\tNot supported rate id: 255"));
}

TEST(WiFiBeaconParserTest, FindsTheElementsOrSaysWhyNot) {
  const auto header = [](std::uint8_t type, std::uint8_t flags, std::size_t size) {
    // The size must be at least 2, or the subtraction wraps around. The filler is 221, so a parser
    // that starts too early finds no SSID there.
    return Bytes{type, flags} + Bytes(size - 2, 0xDD);
  };
  // A flags byte of 0x80 makes the header of type 0x80 four bytes longer, 40 instead of 36, but
  // not that of 0x64. An element whose length runs past the end stops the search, so the SSID
  // behind {221, 200} isn't found.
  const struct {
    Bytes input;
    bool is_frame;
    result_t result;
  } cases[] = {
      {{0}, false, eInvalidArgument},
      {kRates, false, eNotFound},
      {kSsid, false, eNumericOverflow},
      {{0, 200, 1, 2}, false, eNumericOverflow},
      {Bytes{221, 200} + kSsid + kLast, false, eNotFound},
      {header(0x80, 0, 36) + kSsid + kLast, true, sOk},
      {header(0x80, 0x80, 40) + kSsid + kLast, true, sOk},
      {header(0x64, 0x80, 36) + kSsid + kLast, true, sOk},
      {header(0x81, 0, 36) + kSsid + kLast, true, eNotSupported},
      {header(0x80, 0, 36), true, eInvalidArgument},
  };
  for (const auto& test : cases) {
    WlanAccessPoint point;
    EXPECT_EQ(ParseBeaconFrame(nullptr, test.input, test.is_frame, point), test.result)
        << &test - cases;
    // On failure the caller's point must keep its empty SSID.
    EXPECT_EQ(point.ssid, test.result == sOk ? "t" : "");
  }
}

}  // namespace
}  // namespace network_services
