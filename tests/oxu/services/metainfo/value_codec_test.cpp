/*
 * Checks the codecs that turn network addresses, endpoints and networks into text for a storage
 * node and into bytes for a binary stream. The main test takes each value from text to bytes, back
 * into a second value and from there to text again, and both ends have to match the table. The
 * others feed in malformed texts and bytes and look at the exact error and, for bytes, at how much
 * input was used. Values are handled as raw memory through their descriptors, so the same loop
 * serves all the types.
 */
#include <oxu/serialization/value_codec.h>

#include <string>

#include <gtest/gtest.h>
#include <oxu/runtime/implements.h>
#include <oxu/runtime/text/hex_text.h>
#include <oxu/serialization/address_records.h>

namespace oxu {
namespace {

// A storage node with room for one value.
class OneValue : public Implements<IStorage> {
 public:
  result_t AddNode(const char*, IStorage**) override { return eNotImplemented; }
  result_t RemoveNode(const char*) override { return eNotImplemented; }
  result_t GetNode(std::uint32_t, IStorage**) override { return eNotImplemented; }
  result_t GetNode(const char*, IStorage**) override { return eNotImplemented; }
  result_t GetName(char*, std::uint32_t*) override { return eNotImplemented; }
  result_t GetNodesCount(std::uint32_t*) override { return eNotImplemented; }
  result_t GetNodeName(std::uint32_t, char*, std::uint32_t*) override { return eNotImplemented; }
  result_t GetValuesCount(std::uint32_t*) override { return eNotImplemented; }
  result_t GetValueName(std::uint32_t, char*, std::uint32_t*) override { return eNotImplemented; }
  result_t SetValue(const char* name, const types::variant_t* value,
                    IValueTransformator*) override {
    // Keeps a copy of both, so the node stays usable after the caller's name and value are gone. A
    // second call replaces the first value.
    name_ = name;
    value_ = *value;
    return sOk;
  }
  result_t GetValue(std::uint32_t, types::variant_t*, IValueTransformator*) override {
    return eNotImplemented;
  }
  result_t GetValue(const char* name, types::variant_t* value, IValueTransformator*) override {
    // A node that was never filled has an empty name, so asking it for a value gives
    // eFileNotFound. One test below relies on this.
    if (name != name_) return eFileNotFound;
    *value = value_;
    return sOk;
  }
  result_t Flush() override { return eNotImplemented; }

 private:
  std::string name_;
  types::variant_t value_;
};

// Fits only descriptors like those of the addresses, where the first field stands for the whole
// value and has an extended codec. The cast is not checked, so another descriptor must not be
// passed.
const IExtendedFieldCodec& CodecOf(DescriptorCell type) {
  return static_cast<const IExtendedFieldCodec&>(*type->fields[0].codec);
}

// The 16 bytes of ::1 with the lowest first, hence 01 at the front. It has to stay above kForms,
// which is built from it when the program starts.
const std::string kLoopback = "01000000000000000000000000000000";

struct Form {
  DescriptorCell type;
  const char* text;
  std::string bytes;
};
const Form kForms[] = {
    {DescriptorOf<ipv4_t>, "10.0.0.1", "0100000a"},
    {DescriptorOf<ipv6_t>, "::1", kLoopback},
    {DescriptorOf<ip_t>, "", "00"},
    {DescriptorOf<ip_t>, "10.0.0.1", "040100000a"},
    {DescriptorOf<ip_t>, "::1", "06" + kLoopback},
    {DescriptorOf<ipv4_endpoint_t>, "10.0.0.1:443", "0100000abb01"},
    {DescriptorOf<ipv6_endpoint_t>, "[::1%2]:443", kLoopback + "bb0102000000"},
    {DescriptorOf<ip_endpoint_t>, "", "00"},
    {DescriptorOf<ip_endpoint_t>, "10.0.0.1", "040100000a0000"},
    {DescriptorOf<ip_endpoint_t>, "[::1]:80", "06" + kLoopback + "500000000000"},
    {DescriptorOf<ipv4_network_t>, "192.168.0.0/24", "0000a8c018"},
    {DescriptorOf<ipv6_network_t>, "::1%3/128", kLoopback + "8003000000"},
    {DescriptorOf<ip_network_t>, "", "00"},
    {DescriptorOf<ip_network_t>, "192.168.0.0/24", "040000a8c018"},
    {DescriptorOf<ip_network_t>, "::1/64", "06" + kLoopback + "4000000000"},
};

TEST(ValueCodec, ConvertsBetweenTextValueAndBytes) {
  for (const Form& form : kForms) {
    SCOPED_TRACE(std::string(form.type->name) + " " + form.text);
    const IExtendedFieldCodec& codec = CodecOf(form.type);
    const auto node = MakeObject<OneValue>();
    const types::variant_t given{string_t(form.text)};
    node->SetValue("value", &given, nullptr);

    // The type is known only through its descriptor here, so the value is built in raw memory.
    // Each type in the table has to fit into 32 bytes and an alignment of 8.
    alignas(8) char value[32];
    form.type->operations->Construct(value, nullptr);
    EXPECT_EQ(codec.RestoreValue(value, node.get()), sOk);
    vector_t<std::uint8_t> bytes;
    EXPECT_EQ(codec.StoreBinary(value, &bytes), sOk);
    EXPECT_EQ(text::BytesToHex(bytes.data(), bytes.size()), form.bytes);

    alignas(8) char restored[32];
    form.type->operations->Construct(restored, nullptr);
    bytes.push_back(0xFF);  // of whatever comes next
    byte_range_t input(bytes);
    EXPECT_EQ(codec.RestoreBinary(nullptr, restored, &input), sOk);
    // Just the extra byte is left: the codec takes exactly its own bytes and moves the range past
    // them.
    EXPECT_EQ(input.size(), 1u);

    const auto copy = MakeObject<OneValue>();
    EXPECT_EQ(codec.StoreValue(restored, copy.get()), sOk);
    types::variant_t stored;
    EXPECT_EQ(copy->GetValue("value", &stored, nullptr), sOk);
    // Has to stop the test, because the next line dereferences the pointer.
    ASSERT_NE(stored.get_if<string_t>(), nullptr);
    EXPECT_EQ(*stored.get_if<string_t>(), form.text);
  }
}

TEST(ValueCodec, RefusesTextsOfOtherForms) {
  // In turn: a prefix above 32, no prefix at all, a stray character after the prefix, a prefix
  // above 128, an address with three parts, and an IPv6 text for an IPv4 type.
  struct {
    DescriptorCell type;
    const char* text;
  } const kCases[] = {
      {DescriptorOf<ipv4_network_t>, "192.168.0.0/33"},
      {DescriptorOf<ipv4_network_t>, "10.0.0.0"},
      {DescriptorOf<ip_network_t>, "10.0.0.0/8x"},
      {DescriptorOf<ipv6_network_t>, "::/129"},
      {DescriptorOf<ip_t>, "10.0.0"},
      {DescriptorOf<ipv4_t>, "::1"},
  };
  for (const auto& bad : kCases) {
    const auto node = MakeObject<OneValue>();
    const types::variant_t text{string_t(bad.text)};
    node->SetValue("value", &text, nullptr);
    alignas(8) char value[32];
    bad.type->operations->Construct(value, nullptr);
    EXPECT_EQ(CodecOf(bad.type).RestoreValue(value, node.get()), eUnspecified) << bad.text;
  }
  // A missing value is told apart from a malformed one: the empty node's own error comes through
  // instead of eUnspecified.
  ip_t address;
  EXPECT_EQ(CodecOf(DescriptorOf<ip_t>).RestoreValue(&address, MakeObject<OneValue>().get()),
            eFileNotFound);
}

TEST(ValueCodec, RefusesBytesOfOtherForms) {
  struct {
    DescriptorCell type;
    vector_t<std::uint8_t> bytes;
    result_t result;
    // What a failed call leaves unread, since it may already have moved the range. {6, 0} loses
    // its family byte and then lacks an address, so 1 is left. {1, 2, 3} is too short from the
    // start and stays whole. The network with prefix 33 is read completely before the prefix is
    // refused, so 0 are left.
    std::size_t left;
  } const kCases[] = {
      {DescriptorOf<ip_endpoint_t>, {6, 0}, eInvalidSize, 1},
      {DescriptorOf<ip_t>, {}, eInvalidSize, 0},
      {DescriptorOf<ip_t>, {5, 1, 2, 3, 4}, eNotSupported, 4},
      {DescriptorOf<ipv4_t>, {1, 2, 3}, eInvalidSize, 3},
      {DescriptorOf<ipv4_network_t>, {0, 0, 168, 192, 33}, eInvalidSymbol, 0},
  };
  for (const auto& bad : kCases) {
    alignas(8) char value[32];
    bad.type->operations->Construct(value, nullptr);
    byte_range_t input(bad.bytes);
    EXPECT_EQ(CodecOf(bad.type).RestoreBinary(nullptr, value, &input), bad.result)
        << bad.type->name;
    EXPECT_EQ(input.size(), bad.left) << bad.type->name;
  }
}

}  // namespace
}  // namespace oxu
