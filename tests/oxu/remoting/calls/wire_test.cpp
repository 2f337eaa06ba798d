// What every method puts on the wire. A request written from the table below goes to a stub whose
// target is a proxy, and must come out as it went in; so must the reply, the other way.
#include <map>
#include <sstream>
#include <string>

#include <gtest/gtest.h>
#include <oxu/legacy/data_source.h>
#include <oxu/remoting/message_sender.h>

#include "messages.h"
#include "oxu/runtime/process/live_objects.h"
#include "remote_interfaces/module_metainfo_provider.h"

namespace oxu::remoting {
namespace {

// Methods end with ";", and what is behind ">" comes back.
struct Shape {
  // Rows stand in the order in which the channel lists its interfaces, since the test compares the
  // two lists.
  iid_t id;
  // nullptr only lists the interface and leaves its methods unchecked; "" states that it has none.
  const char* methods;
};

// clang-format off
constexpr Shape kShapes[] = {
    {0x84B5BC07, nullptr},
    {0x00000000, ""},
    {0x1DAA4E9A, "id @34FB3221; id; > ids; id > @34FB3221; id u32 =D6426858; id u32; id u32 serid > =D6426858; id > *141C3D6C; ; ; ;"},
    {0xEF80CE2C, "; u32; ;"},
    {0xBB80B917, ";"},
    {0xC37CF79A, "> u32; > @BCCF76D2; > =B2A50D78; > @9215F5EC;"},
    {0x9215F5EC, "; > @C37CF79A; > @C37CF79A;"},
    {0xBA90AFAD, "> @F3C0101D; > @AC667D1A; wide > @BCCF76D2; wide > @9890BE5D;"},
    {0xBCCF76D2, "> wides; > =E29CD1EB; > @9890BE5D;"},
    {0xF3C0101D, "; > @BCCF76D2; > @BCCF76D2;"},
    {0x9890BE5D, "> u32; > wide; > =A263242D; > bool; > @9215F5EC;"},
    {0xAC667D1A, "; > @9890BE5D; > @9890BE5D;"},
    {0xB9A5309B, "> u32; u32; > u32;"},
    {0xDA9951FC, "u64 room > bytes; u64 bytes; ; > u64; u64;"},
    {0x79E672F8, "> wide; > u32; > u64; > u64; > u64; > u64; u32; u64; u64; u64;"},
    {0xBBDF74F6, ";"},
    {0x3A4E9AE4, "u32 bool > variant; u32 variant; > @D7D72096; bool > u32;"},
    {0xD7D72096, "; bool bool > u32 variant; u32;"},
    {0xFE614BF3, ";"},
    {0x3D9008F7, nullptr},

    {0x5A999A9E, "u32 =88D54D9D;"},
    {0x275CAE35, "; u32; ; ;"},
    {0x52BC8B9A, "=58E5A230 u32 u32 @5A999A9E > @275CAE35; *88D54D9D > *88D54D9D; *58E5A230 u32 @5A999A9E > @275CAE35; ; ;"},
    {0xBDDD88D8, "=88D54D9D;"},
    {0x504B5B31, "=88D54D9D;"},
    {0x3FA10BD0, "@BDDD88D8; @BDDD88D8; @BDDD88D8;"},
    {0x6AC06529, "@504B5B31; @504B5B31; @504B5B31;"},
    {0x690A7E3C, "=94E384B9;"},
    {0xE1621A6D, "@690A7E3C; @690A7E3C; @690A7E3C;"},
    {0x47CD6F2B, "u32 =94E384B9;"},
    {0x7339EF0F, "; u32; ; ;"},
    {0x94E384B9, "=58E5A230 u32 u32 @47CD6F2B > @7339EF0F; *94E384B9 > *94E384B9; *58E5A230 u32 @47CD6F2B > @7339EF0F; ; ;"},
    {0x8A291E40, "=47FB419D > =47FB419D;"},
    {0xF96DECB7, "=B1550054 u16; =B1550054 u16s; u32; ;"},
    {0xDA7C4623, "; u32; ;"},
    {0x97F41D62, "*B1550054 u16s @F96DECB7 *4F381723 > @DA7C4623; *B1550054 *FC28CFF7 @F96DECB7 *4F381723 > @DA7C4623;"},
    {0x5488D38A, "*01234567 wide wide *11234567;"},
    {0xDEA3DAAD, "=A38E5722;"},
    {0xAC638BDD, "=C22DB0CD;"},
    {0xF36907D8, "> =183B3B15;"},
    {0x922E8DEC, "u32 > =183B3B15;"},
    {0x1564F779, "@AC638BDD; @AC638BDD;"},
    {0x23A10E5A, "wide > u32; id > u32;"},
    {0x4081CB4F, "u32 =5EE7E474 > =5EE7E474;"},
    {0xF9C64829, "=5EE7E474; u32;"},
    {0xAA5E7C67, ";"},
    {0xC5BF34AF, "u32 =5EE7E474 @F9C64829 > @AA5E7C67;"},
    {0x70D72B1C, "u32 *5EE7E474;"},
    {0x7EEC5F72, "wide u32 u32 > *5EE7E474; wide u32 @70D72B1C > @EF80CE2C; =5EE7E474 @F9C64829 > @EF80CE2C; wide =5EE7E474 u32; wide =5EE7E474;"},
    {0x8A7079F3, ";"},
    {0x7604C479, "bytes u16 u32 bytes; bytes u16 > bytes;"},
    {0x685437F9, "=BD7D86F6;"},
    {0x36EE6FAD, "u32 > *BD7D86F6;"},
    {0xF23B23BA, "> *BD7D86F6;"},
    {0x34C630BF, "@685437F9; @685437F9;"},
    {0x425C9033, "> *2B4D7A01; id > *4B43B16E; id > *BE0F8638;"},
    {0xDD4C14C3, "=9AFE36F1 u32 *E05B823D > *E05B823D; =E05B823D > =E05B823D;"},
    {0xD188D8ED, "wide;"},
    {0xB7CF83D9, "bytes > bytes =022C83F4; bytes bytes u64 u64 bytes u32; bytes; bytes > wide =022C83F4; bytes; bytes u64 u64 bytes u32 @D188D8ED;"
                 "bytes u64 bool u32; > wide; bytes u64; bytes =938E4F37; bytes bytes u64; bytes bytes =938E4F37;"},
    {0x4E9DCAEA, ";"},
    {0xAB2FC8B9, "bool; > bool; > u64; ; ;"},

    {0xE001284A, "name u32 u32 u32 > @DA9951FC; u32 *B67E5683 > @DA9951FC; name > @ACA5A566;"},
    {0xACA5A566, "; ; u32 u32 u32 > @DA9951FC; > @ACA5A566;"},
    {0xD410E281, "@DA9951FC u32 *B67E5683 > @E001284A; u32 *B67E5683 > @E001284A;"},
    {0x6AF78004, "u32 bool > u64;"},
};
// clang-format on

// A default record, with its size in front.
Message SampleRecord(ScriptedChannel& channel, serid_t serid) {
  const StructureDescriptor* descriptor = nullptr;
  channel.metainfo->GetMetaInfo(serid, &descriptor);
  // These three records are found through their own descriptors, which replace whatever the
  // metainfo gave for the same serid.
  for (const DescriptorCell other :
       {DescriptorOf<messaging::Recipient>, DescriptorOf<messaging::Attachment>,
        DescriptorOf<PropertyEntry>}) {
    if (other->serid == serid) descriptor = other;
  }
  IAllocator* const memory = channel.services.allocator.get();
  anyptr_t record;
  // Cloning nullptr gives the default record. It comes from the channel's allocator, whose balance
  // is compared at the end of the wire test, so `record` has to give it back.
  record.Attach(descriptor->operations->Clone(nullptr, memory), descriptor, memory);
  Message bytes = QueryInterfaceOrThrow<IBinarySerializerHelper>(channel.serializer.get())
                      ->SerializeToVector(record, eBinaryNoHeader);
  // The serialized record opens with its serid. SampleValues writes that itself, and only for "=",
  // so as many bytes as the varint takes are cut off.
  bytes.erase(bytes.begin(), bytes.begin() + Varint(serid).size());
  // The size does not count its own four bytes: a record without content is four zeros.
  return Join({Fixed(static_cast<std::uint32_t>(bytes.size())), bytes});
}

// "@" an object, "=" a record, "*" a list of one record or an optional that has it.
Message SampleValues(ScriptedChannel& channel, const std::string& kinds) {
  // Sixteen bytes behind their count, no two alike, so that a swapped or lost byte shows.
  const Message id = Join({{16}, Fixed(0x0123456789ABCDEFull), Fixed(0xFEDCBA9876543210ull)});
  const Message wide = Join({{2, 'a'}, Varint(0x20AC)});
  // Strings and lists begin with a count. Varints put the highest group of seven bits first:
  // 0x20AC becomes C1 2C, so `wide` is 02 61 C1 2C for two characters. `u16` and the units of
  // `u16s` and `name` take two bytes, the lower first; `name` counts its closing zero, hence 2 for
  // one character. `room` is sent where `bytes` are to come back.
  const std::map<std::string, Message> plain = {
      {"bool", {1}},
      {"u16", {0xCD, 0xAB}},
      {"u16s", {2, 0xCD, 0xAB, 0x81, 0x80}},
      {"u32", Varint(0x89ABCDEF)},
      {"u64", Varint(0x0123456789ABCDEF)},
      {"room", {16}},
      {"serid", Varint(0xD6426858)},
      {"bytes", {3, 0xE2, 0x82, 0xAC}},
      {"wide", wide},
      {"wides", Join({{1}, wide})},
      {"name", {2, 0xAC, 0x20, 0, 0}},
      {"id", id},
      {"ids", Join({{1}, id})},
      {"variant", Join({{15}, wide})},
  };
  Message bytes;
  std::istringstream words(kinds);
  for (std::string kind; words >> kind;) {
    if (plain.contains(kind)) {
      bytes = Join({bytes, plain.at(kind)});
      continue;
    }
    // Behind the sign stands a number in hexadecimal, an interface id or a serid.
    const auto number = static_cast<std::uint32_t>(std::stoul(kind.substr(1), nullptr, 16));
    if (kind[0] == '@') {
      bytes = Join({bytes, Varint(ScriptedChannel::HandleFor(number))});
    } else {
      // Both signs begin with a 1. "=" then writes the serid, while "*" goes straight on to the
      // size of the record.
      bytes = Join(
          {bytes, {1}, kind[0] == '=' ? Varint(number) : Message(), SampleRecord(channel, number)});
    }
  }
  return bytes;
}

// Offers only the operations over buffers.
struct BufferSerializer : Implements<IBinarySerializer> {
  // IBinarySerializer is the one interface offered. The helper that SampleRecord queries for
  // cannot be had from this object, so samples are always made with the channel's own serializer.
  explicit BufferSerializer(ObjectPtr<IBinarySerializer> real) : real(std::move(real)) {}
  result_t SerializeToBuffer(const AnyRecordPointer&, IAllocator*, std::uint8_t**, std::uint32_t*,
                             std::uint32_t) override {
    return eNotImplemented;
  }
  // Passed on, like DeserializeFromBuffer. A proxy or stub that relied on the other two would get
  // eNotImplemented, and the round trip would fail.
  result_t SerializeObjectToBuffer(const void* object, const StructureDescriptor* descriptor,
                                   IAllocator* memory, std::uint8_t** data,
                                   std::uint32_t* size) override {
    return real->SerializeObjectToBuffer(object, descriptor, memory, data, size);
  }
  result_t DeserializeFromBuffer(byte_range_t bytes, anyptr_t* value, std::uint32_t* consumed,
                                 std::uint32_t flags) override {
    return real->DeserializeFromBuffer(bytes, value, consumed, flags);
  }
  result_t DeserializeObjectFromBuffer(const std::uint8_t*, std::uint32_t, void**,
                                       const StructureDescriptor*) override {
    return eNotImplemented;
  }
  const ObjectPtr<IBinarySerializer> real;
};

// Sends one method through stub and proxy and back, then checks that damaged requests stop at the
// stub. A failed ASSERT leaves only this function, so the test goes on with the next method.
void CheckMethod(ScriptedChannel& channel, IStub& stub, std::uint32_t index,
                 const std::string& shape) {
  // Without ">" the whole shape is the request and the reply holds no values. "wide > u32" splits
  // into "wide " and " u32". The second min below keeps substr from starting beyond the end, where
  // it would throw.
  const std::size_t arrow = std::min(shape.find('>'), shape.size());
  const Message request = Arguments({SampleValues(channel, shape.substr(0, arrow))});
  const Message reply =
      Arguments({{0}, SampleValues(channel, shape.substr(std::min(arrow + 1, shape.size())))});
  channel.reply = reply;
  // Requests of earlier methods must go, or the count below would include them.
  channel.requests.clear();
  Message answer;
  ASSERT_EQ(channel.Invoke(stub, index, request, &answer), sOk);
  ASSERT_EQ(channel.requests.size(), 1u);
  EXPECT_EQ(channel.requests[0].method, index);
  // The proxy wrote these bytes from what the stub had read, so a value lost, changed or put in
  // another place by either would show.
  EXPECT_EQ(channel.requests[0].bytes, request);
  EXPECT_EQ(answer, reply);

  // Neither a byte less, wherever it is cut, nor one more.
  for (std::size_t size = 0; size < request.size(); ++size) {
    // Applies to each shorter length, zero included: the arguments cannot be read to their end.
    EXPECT_EQ(channel.Invoke(stub, index, byte_range_t(request).first(size), &answer), eSendFailed)
        << size;
  }
  // With a byte too many the arguments can be read but do not use up the request, which is a
  // different error.
  EXPECT_EQ(channel.Invoke(stub, index, Join({request, {0}}), &answer), eUnreadableMessage);
  // Still the one from the good call: no damaged request got as far as the target.
  EXPECT_EQ(channel.requests.size(), 1u);
}

// The parameter says whether the connection's serializer offers buffers only. Both ways must give
// the same bytes.
class Wire : public testing::TestWithParam<bool> {};

TEST_P(Wire, EveryMethodHasItsForm) {
  // A proxy does not send methods without a result unless kProxiesMayRaise is set, so the flags
  // keep the check open to such methods.
  const auto channel = MakeObject<ScriptedChannel>(kStubsPassExceptions | kProxiesMayRaise);
  const auto buffers = MakeObject<BufferSerializer>(channel->serializer);
  if (GetParam()) channel->context.binary_serializer = buffers.get();
  // Taken once the channel and the serializer exist, so that a difference at the end comes from
  // the calls. The stubs and proxies live inside the loop and are gone by then.
  const std::int64_t blocks = channel->services.allocator->balance();
  const std::int32_t objects = ModuleObjectCounter;

  std::vector<iid_t> ids;
  for (const auto& [id, methods] : kShapes) {
    ids.push_back(id);
    // The id has been noted already, because an interface without checked methods still belongs in
    // the list.
    if (!methods) continue;
    const auto stub = channel->MakeStub(id, channel->MakeProxy(id).get());
    ASSERT_TRUE(stub) << std::hex << id;
    std::istringstream shapes(methods);
    std::uint32_t index = 0;
    // A blank between two ";" is a method without arguments, and nothing follows the last ";": ";
    // u32; ;" gives three methods, 0 to 2.
    for (std::string shape; std::getline(shapes, shape, ';'); ++index) {
      SCOPED_TRACE(testing::Message() << std::hex << id << ", method " << index << ": " << shape);
      CheckMethod(*channel, *stub, index, shape);
    }
    Message answer;
    // `index` is now the number of methods in the row, so a further method that the row leaves out
    // would be noticed.
    EXPECT_EQ(channel->Invoke(*stub, index, Arguments({}), &answer), eMethodNotFound);
  }
  // Both the set and the order must agree, so an interface cannot be added without a row in the
  // table.
  EXPECT_EQ(channel->Interfaces(), ids);
  EXPECT_EQ(channel->services.allocator->balance(), blocks);
  EXPECT_EQ(ModuleObjectCounter, objects);
}

INSTANTIATE_TEST_SUITE_P(ThroughStreamsAndBuffers, Wire, testing::Bool());

TEST(ModuleMetaInfo, ListsTheRecordsOfTheComponents) {
  vector_t<serid_t> serids;
  ASSERT_EQ(MakeObject<ModuleMetaInfoProvider>(nullptr)->GetSerIds(&serids), sOk);
  // Order counts here as well: a record that is added, removed or moved among the components has
  // to be changed in this list too.
  EXPECT_EQ(serids,
            (vector_t<serid_t>{
                0xB6F1D1CC, 0x706AFA77, 0x69D34A4D, 0x9D18AB5F, 0x5B2321A3, 0x88D54D9D, 0x94E384B9,
                0x7BA567BB, 0x47FB419D, 0xFC28CFF7, 0x4F381723, 0xB876C23A, 0xA0B9BC03, 0xC99F9D0D,
                0x6DC81F0A, 0x21CCFB32, 0xDEB7D7A0, 0xCC414ABC, 0x6821BAE3, 0x5D597F27, 0xA4021DFC,
                0xFF6FF06F, 0x85DD291F, 0x34F5ABCC, 0x6179BF3E, 0xE644926F, 0x7ED0B3D0, 0x0849E04E,
                0x35965149, 0x851DAC0B, 0xC22DB0CD, 0x183B3B15, 0xAC3837DB, 0x5EE7E474, 0x9B81245B,
                0xCC5C2E0E, 0xA96013D7, 0x2B4D7A01, 0x4B43B16E, 0xBE0F8638, 0xBD7D86F6, 0x9AFE36F1,
                0xE20966F4, 0xE05B823D, 0x022C83F4, 0x938E4F37, 0xA38E5722, 0x79461FFC}));
}

}  // namespace
}  // namespace oxu::remoting
