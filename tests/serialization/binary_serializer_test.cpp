#include "oxu/binary_serializer/binary_serializer.h"

#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include <gtest/gtest.h>
#include <oxu/record.h>

#include "host/service_locator.h"
#include "sample_record.h"

namespace oxu {
namespace {

using Bytes = std::vector<std::uint8_t>;

class BinarySerializerTest : public testing::Test {
 protected:
  BinarySerializerTest() {
    services_.locator->Set<IMetaInfoProvider>(MakeObject<sample::Types>());
    serializer_ = Object<BinarySerializer>::New(services_.locator.get());
  }

  template <class T>
  Bytes Store(const T& record, std::uint32_t flags = 0) {
    const auto bytes = serializer_->SerializeToVector(anyptr_view_t(const_cast<T&>(record)), flags);
    return Bytes(bytes.begin(), bytes.end());
  }

  // Restores into the record and answers how many bytes it took.
  template <class T>
  result_t Restore(const Bytes& bytes, T& record, std::uint32_t flags = 0,
                   std::size_t* consumed = nullptr, IErrorDescription** errors = nullptr) {
    anyptr_t value;
    value.Attach(&record, DescriptorOf<T>, nullptr);
    BinaryOptions options{.flags = flags};
    byte_range_t range(bytes);
    const result_t result = serializer_->DeserializeFromRange(&value, &options, &range, errors);
    if (consumed) *consumed = range.size();
    return result;
  }

  host::Services services_;
  ObjectPtr<BinarySerializer> serializer_;
};

TEST_F(BinarySerializerTest, WritesTheBytesThatPackWrites) {
  std::FILE* const pipe = popen("perl '" SAMPLE_RECORD_SCRIPT "'", "r");
  ASSERT_NE(pipe, nullptr);
  Bytes expected(10000);
  expected.resize(std::fread(expected.data(), 1, expected.size(), pipe));
  ASSERT_EQ(pclose(pipe), 0);
  EXPECT_EQ(Store(sample::MakeFull()), expected);
}

TEST_F(BinarySerializerTest, RestoresWhatItStored) {
  const struct {
    std::uint32_t flags;
    bool reads_to_end;
  } kForms[] = {{0, true},
                {eBinaryNoHeader, true},
                {eBinaryNoRecordSizes, false},
                {eBinaryAbsoluteRecordEnds, false},
                {eBinaryStrictRestore, true},
                {eBinaryStreamFormat | eBinaryNoHeader, true}};
  for (const auto& form : kForms) {
    sample::Record restored;  // is restored over and over
    for (const sample::Case& state : sample::kCases) {
      SCOPED_TRACE(testing::Message() << state.name << ", flags " << form.flags);
      const sample::Record record = state.make();
      Bytes bytes = Store(record, form.flags);
      const std::size_t size = bytes.size();
      bytes.insert(bytes.end(), 3, 0xEE);
      std::size_t consumed = 0;
      ASSERT_EQ(Restore(bytes, restored, form.flags, &consumed), sOk);
      sample::ExpectSame(restored, record);
      EXPECT_EQ(consumed, form.reads_to_end ? bytes.size() : size);
    }
  }
}

}  // namespace
}  // namespace oxu
