/*
 * Compares the queries that are written with fixed bytes, and parses fixed answers into addresses,
 * a time to live or a refusal. One sound answer is the base of most tests, which change one byte
 * of it or cut it short to see what is refused. The offsets they use follow from its layout, so
 * they have to be counted anew when its bytes change. No socket takes part.
 */
#include "dns_client/messages/dns_message.h"

#include <string>

#include <gmock/gmock.h>

namespace dns_client {
namespace {

using namespace oxu;
using namespace std::string_literals;
using testing::ElementsAre;

std::vector<std::uint8_t> Bytes(std::string_view text) { return {text.begin(), text.end()}; }

// As dnspython writes it, with compressed names: www.example.test is a CNAME (60 s) of
// host.example.test, which has an A (300 s), a TXT (5 s) and an AAAA record (200 s).
const std::string kAnswer =
    "\x12\x34\x81\x00\x00\x01\x00\x04\x00\x00\x00\x00\x03\x77\x77\x77\x07\x65\x78\x61\x6d\x70"
    "\x6c\x65\x04\x74\x65\x73\x74\x00\x00\x01\x00\x01\xc0\x0c\x00\x05\x00\x01\x00\x00\x00\x3c"
    "\x00\x07\x04\x68\x6f\x73\x74\xc0\x10\xc0\x2e\x00\x01\x00\x01\x00\x00\x01\x2c\x00\x04\xc0"
    "\x00\x02\x07\xc0\x2e\x00\x10\x00\x01\x00\x00\x00\x05\x00\x03\x02\x68\x69\xc0\x2e\x00\x1c"
    "\x00\x01\x00\x00\x00\xc8\x00\x10\x20\x01\x0d\xb8\x00\x00\x00\x00\x00\x00\x00\x00\x00\x01"
    "\x00\x02"s;

// Gives a copy of kAnswer with the byte at this offset, counted from 0, replaced; the length stays
// the same.
std::string Changed(std::size_t at, char byte) {
  return std::string(kAnswer).replace(at, 1, 1, byte);
}

TEST(WriteDnsQuery, AsksOneQuestionWithRecursion) {
  DnsQuery query;
  // The dot at the end adds nothing to the message, and the case of the name is kept. The id
  // 0x3412 is written low byte first, as 12 34.
  for (const char* host : {"www.Example.test", "www.Example.test."}) {
    ASSERT_TRUE(WriteDnsQuery(query, QueryType::kIpv6, 0x3412, host));
    EXPECT_THAT(query.message(),
                testing::ElementsAreArray(Bytes("\x12\x34\1\0\0\1\0\0\0\0\0\0"
                                                "\3www\7Example\4test\0\0\x1c\0\1"s)));
  }
}

TEST(WriteDnsQuery, TakesOnlyNames) {
  const std::string label(63, 'a');
  // Three labels of 63, three dots and a last label of 61 make 253 characters, the longest name
  // that fits. A final dot isn't counted, but one more letter is too many.
  const std::string longest = label + "." + label + "." + label + "." + std::string(61, 'b');
  const std::pair<std::string, bool> cases[] = {
      {label, true},          {longest, true}, {longest + ".", true}, {label + "a", false},
      {longest + "b", false}, {"", false},     {".", false},          {"a..b", false},
      {".a", false},          {"a..", false},
  };
  for (const auto& [host, fits] : cases) {
    DnsQuery query;
    EXPECT_EQ(WriteDnsQuery(query, QueryType::kIpv4, 1, host), fits) << host;
  }
}

TEST(ParseDnsAnswer, GivesTheAddressesAndTheirSmallestTtl) {
  const std::optional<DnsAnswer> answer = ParseDnsAnswer(Bytes(kAnswer));
  ASSERT_TRUE(answer);
  EXPECT_THAT(ToString(answer->addresses), ElementsAre("192.0.2.7", "2001:db8::1:2"));
  // Only the address records count: the smaller of 300 and 200 is taken, while the 60 of the CNAME
  // and the 5 of the TXT record are left out.
  EXPECT_EQ(answer->ttl, 200u);
  EXPECT_FALSE(answer->no_such_name);
}

TEST(ParseDnsAnswer, TakesAnUnknownNameForAnAnswerWithoutAddresses) {
  // The low four bits of the fourth byte are the response code, here 3, which means that the name
  // doesn't exist. That is a valid answer, unlike the codes 2, 4 and 5 below.
  const std::optional<DnsAnswer> answer = ParseDnsAnswer(Bytes("id\x81\x83\0\0\0\0\0\0\0\0"s));
  ASSERT_TRUE(answer);
  EXPECT_TRUE(answer->addresses.empty());
  EXPECT_EQ(answer->ttl, kEndlessTtl);
  EXPECT_TRUE(answer->no_such_name);
}

TEST(ParseDnsAnswer, RefusesWhatIsNoSoundAnswer) {
  // The AAAA record takes the last 28 bytes: 2 for the name pointer, 2 for the type, 2 for the
  // class, 4 for the TTL, 2 for the length and 16 for the address. So offset 3 is the low byte of
  // its type, and offset 5 that of its class.
  const std::size_t last_record = kAnswer.size() - 28;
  const std::pair<const char*, std::string> cases[] = {
      {"a query", Changed(2, 0x01)},
      {"server failure", Changed(3, 2)},
      {"not implemented", Changed(3, 4)},
      {"refused", Changed(3, 5)},
      {"truncated to nothing", "id\x83\x80\0\0\0\0\0\0\0\0"s},
      {"more records than there are", Changed(6, 1)},
      {"an A record of 16 bytes", Changed(last_record + 3, 1)},
      {"another class", Changed(last_record + 5, 3)},
  };
  for (const auto& [what, message] : cases) EXPECT_FALSE(ParseDnsAnswer(Bytes(message))) << what;

  // Every shorter piece has to be refused, even one that ends between two records, because the
  // header still promises four of them.
  for (std::size_t size = 0; size < kAnswer.size(); ++size) {
    EXPECT_FALSE(ParseDnsAnswer(Bytes(kAnswer.substr(0, size)))) << size;
  }
}

TEST(PeekDnsQueryId, KnowsAnyAnswer) {
  EXPECT_EQ(PeekDnsQueryId(Bytes(kAnswer)), 0x3412);
  // A failed answer still has to be matched to its query, so the id is read whatever the response
  // code is. A query has none to give, and 11 bytes are one too few for a header.
  EXPECT_EQ(PeekDnsQueryId(Bytes(Changed(3, 2))), 0x3412);
  EXPECT_FALSE(PeekDnsQueryId(Bytes(Changed(2, 0x01))));
  EXPECT_THROW(PeekDnsQueryId(Bytes(kAnswer.substr(0, 11))), BufferOverflow);
}

}  // namespace
}  // namespace dns_client
