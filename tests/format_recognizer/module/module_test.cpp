#include <oxu/format_recognizer/recognizer.h>
#include <oxu/host/host.h>

#include <gtest/gtest.h>

namespace format_recognizer {
namespace {

TEST(FormatRecognizerModule, RecognizesWithTheServicesOfTheKit) {
  const oxu::host::Host host;
  const auto engine = host.Make<IFormatRecognizer>(CLSID_FormatRecognizer);
  const RecognizerParams params{.formats = {ImageGif, ImagePng}};
  oxu::ObjectPtr<IStreamRecognizer> recognizer;
  ASSERT_EQ(engine->CreateStreamRecognizer(&params, recognizer.Ref()), oxu::sOk);
  oxu::ObjectPtr<IStreamRecognitionSession> session;
  ASSERT_EQ(recognizer->CreateSession({}, session.Ref()), oxu::sOk);

  const std::uint8_t data[16] = "GIF89a";
  const oxu::byte_range_t portion(std::begin(data), std::end(data));
  RecognitionInfo info;
  EXPECT_EQ(session->ProcessPortion(&portion, &info), oxu::sOk);
  EXPECT_EQ(info.id, ImageGif);
  EXPECT_TRUE(info.name == u"ImageGif");
}

}  // namespace
}  // namespace format_recognizer
