#include <gtest/gtest.h>
#include <oxu/runtime/value/byte_order.h>
#include <oxu/runtime/value/crc32.h>

#include "filesystem_services/packed_io/packed_io_factory.h"
#include "filesystem_services/packed_io/squeeze_decoder.h"
#include "oxu/runtime/io/memory_io.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"

namespace oxu {
namespace {

using namespace std::string_literals;

std::string Frame(const std::string& stream, std::size_t size) {
  return "SQZE" + oxu::ToLittleEndian(1) + oxu::ToLittleEndian(0) + oxu::ToLittleEndian(size) +
         oxu::ToLittleEndian(stream.size()) + oxu::ToLittleEndian(Crc32Of(stream)) + stream;
}

// As literals only.
std::string Squeeze(const std::string& record, char key = 0x5A) {
  std::string stream(2, 0);
  std::size_t word = 0, bits = 0;
  const auto flag = [&](int bit) {
    stream[word + bits / 8] |= static_cast<char>(bit << bits % 8);
    if (++bits < 16) return;
    word = stream.size(), bits = 0;
    stream.append(2, 0);
  };
  for (const char byte : record) flag(1), stream += static_cast<char>(byte ^ key);
  flag(0), flag(1);
  return Frame(stream.append(3, 0), record.size());
}

std::string Record(const std::string& payload) {
  return "FILE" + oxu::ToLittleEndian(payload.size()) + oxu::ToLittleEndian(5) + "extra" + payload;
}

std::string Contents(const ObjectPtr<IIO>& io) {
  char bytes[256];
  std::uint32_t read = 0;
  EXPECT_EQ(io->Read(bytes, sizeof bytes, &read), sOk);
  return {bytes, read};
}

TEST(SqueezeDecoder, DecodesEveryKindOfToken) {
  const struct {
    std::string stream;
    std::size_t room;
    std::optional<std::string> expected;
  } cases[] = {
      {"\x17\0abc\0\0\0ignored"s, 3, "abc"},
      {"\x17\0abc\0\0\0"s, 2, {}},
      {"\x59\0a\xFF\0\0\0"s, 6, "aaaaaa"},
      {"\x59\0a\xFF\0\0\0"s, 5, {}},
      {"\x2B\0ab\xFE\xFB\0\0\0"s, 7, "abababa"},
      {"\x15\0a\xFF\xF8\x0B\0\0\0"s, 13, std::string(13, 'a')},
      {"\x16\0\0\0\1z\0\0\0"s, 1, "z"},
      {"\xFF\xFF"
       "ABCDEFGHIJKLMNO\2\0P\0\0\0"s,
       16, "ABCDEFGHIJKLMNOP"},
      {"\xFF\xBF"
       "ABCDEFGHIJKLMN\0\0\0"s,
       16,
       {}},                  // no word after the sixteenth bit
      {"\0\0\xFF"s, 2, ""},  // from before the beginning
      {"\1"s, 1, {}},
      {"\x17\0abc\0\0"s, 3, {}},
  };
  for (const auto& c : cases) {
    const std::vector<std::uint8_t> input(c.stream.begin(), c.stream.end());
    std::vector<std::uint8_t> output(c.room);
    std::uint32_t size;
    std::optional<std::string> decoded;
    if (SqueezeDecode(input, output, &size) == sOk) decoded.emplace(&output[0], &output[0] + size);
    EXPECT_EQ(decoded, c.expected) << &c - cases;
  }
}

class PackedIoTest : public testing::Test {
 protected:
  PackedIoTest() { Object<PackedIoFactory>::CreateInstance(services_.locator.get(), packed_); }
  result_t Unpack(std::string file) {
    return packed_->Unpack(MakeObject<MemoryIO>(std::move(file)).get(), io_.Ref());
  }
  result_t UnpackIo(std::string file) {
    return packed_->UnpackIo(MakeObject<MemoryIO>(std::move(file)).get(), io_.Ref());
  }

  TestServices services_;
  ObjectPtr<PackedIoFactory> packed_;
  ObjectPtr<IIO> io_;
};

TEST_F(PackedIoTest, HandsOutThePayloadWhateverItWasScrambledWith) {
  for (const char key : {'\0', '\xA5'}) {
    ASSERT_EQ(Unpack(Squeeze(Record("payload"), key) + "trailer"), sOk);
    EXPECT_EQ(Contents(io_), "payload");
  }
  std::uint32_t written;
  EXPECT_EQ(io_->Write("x", 1, &written), eNotSupported);
  EXPECT_EQ(io_->Seek(kSeekCurrent, -8, nullptr), eInvalidArgument);
  EXPECT_EQ(io_->Seek(kSeekEnd, -4, nullptr), sOk);
  EXPECT_EQ(Contents(io_), "load");
  EXPECT_EQ(io_->Seek(kSeekBegin, -1, nullptr), sOk);
  EXPECT_EQ(Contents(io_), "");
}

TEST_F(PackedIoTest, SaysWhatIsWrong) {
  const std::string good = Squeeze(Record("payload"));
  const auto changed = [&](std::size_t at) { return std::string(good).replace(at, 1, "\x7F"); };
  const std::pair<std::string, const char*> cases[] = {
      {good.substr(0, 23), "Size of a file is less"},
      {changed(0), "Squeezed file's signature"},
      {changed(4), "File has been squeezed by not supported"},
      {good.substr(0, good.size() - 1), "File size is less than dwCompressedSize"},
      {changed(14), "Squeeze maximum compression"},
      {changed(30), "CRC check failed"},
      {changed(12), "Cannot decode"},
      {Frame("", 0), "Cannot decode"},
      {Squeeze("FILE1234567"), "File size is less than file header"},
      {Squeeze("FILM" + oxu::ToLittleEndian(0) + oxu::ToLittleEndian(0)), "File is broken"},
      {Squeeze("FILE" + oxu::ToLittleEndian(0x1000) + oxu::ToLittleEndian(0xFFFFF000)),
       "Packed IO with more than one"},
  };
  for (const auto& [file, line] : cases) {
    services_.tracer->Clear();
    EXPECT_EQ(Unpack(file), eUnspecified);
    EXPECT_TRUE(services_.tracer->Contains("pkdio\t"s + line)) << line;
  }
}

TEST_F(PackedIoTest, GivesBackWhatItCantUnpack) {
  for (const std::string input : {"plain text", "SQZE damaged"}) {
    ASSERT_EQ(UnpackIo(input), sFalse);
    EXPECT_EQ(Contents(io_), input);
    EXPECT_EQ(services_.tracer->Contains("Input IO is corrupted"), input[0] == 'S');
  }
  EXPECT_EQ(UnpackIo(""), eUnspecified);
  EXPECT_EQ(UnpackIo(Squeeze(Record(""))), eUnspecified);
  EXPECT_EQ(Unpack(Squeeze(Record(""))), sOk);
}

TEST_F(PackedIoTest, OpensPackedAndPlainFiles) {
  const TemporaryFolder folder;
  const auto packed = folder.Write("packed", Squeeze(Record(std::string(40'000, 'p'))));
  const auto plain = folder.Write("plain", "text");
  ASSERT_EQ(packed_->OpenFile(packed.c_str(), 1, 4, io_.Ref()), sOk);
  EXPECT_EQ(Contents(io_), std::string(256, 'p'));
  EXPECT_EQ(packed_->OpenPackedFile(packed.c_str(), 3, 4, io_.Ref()), eUnexpected);
  EXPECT_EQ(packed_->OpenPackedFile(plain.c_str(), 1, 4, io_.Ref()), eUnspecified);
  ASSERT_EQ(packed_->OpenFile(plain.c_str(), 1, 4, io_.Ref()), sOk);
  EXPECT_EQ(Contents(io_), "text");
  EXPECT_EQ(packed_->OpenFile(folder.Name("none").c_str(), 1, 4, io_.Ref()), eFileNotFound);
}

}  // namespace
}  // namespace oxu
