/*
 * Tests the JSON reader and writer together: Read parses a text through a memory stream, and Write
 * turns the value back into text. Comparing the two shows what is kept, what is normalized and
 * what is refused. Other tests cover how far the reader runs ahead in its stream, the line named
 * in errors, the layout options, and lists that are changed after reading.
 */
#include <string>

#include <gtest/gtest.h>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/io/buffer_io.h"
#include "oxu/serialization/json/json_reader.h"
#include "oxu/serialization/json/json_writer.h"

namespace {

using namespace oxu;

// With both at -1 nothing is put between the tokens, so a compact input can be compared with its
// own output.
constexpr JsonWriteOptions kCompact{.layout = -1, .indent = -1};

// The buffer and the stream end with this call, so the value returned must not depend on them.
JsonValue Read(const std::string& text) {
  vector_t<std::uint8_t> bytes(text.begin(), text.end());
  const auto stream = MakeObject<BufferIO>();
  stream->Init(bytes);
  return ReadJson(*stream);
}

std::string Write(const JsonValue& value, const JsonWriteOptions& options = kCompact) {
  const string_t text = WriteJson(value, options);
  return {text.data(), text.size()};
}

TEST(JsonTest, ReadsAndWrites) {
  // The rows show lenient reading: a trailing comma is dropped, repeated names both stay, bare
  // words such as 01 or abc are kept as written, and reading stops after the first value, so "7 8"
  // gives 7. Surrogate pairs become one UTF-8 character, while lone halves are encoded singly in
  // three bytes.
  const std::string long_text(2000, 'x');
  const struct {
    std::string text;
    std::string written;  // empty when it is the same
  } kCases[] = {
      {R"({"a":[1,-2.5e3,true,false,null,"",{}],"a":{"b":[]}})", ""},
      {" { \"a\" : 1 , }\r\n", R"({"a":1})"},
      {"[1,2,]", "[1,2]"},
      {"[01, abc, 1e999]", "[01,abc,1e999]"},
      {"7 8", "7"},
      {R"("\"\\\/\b\f\n\r\t\u001F")", ""},
      {R"("\u00e9\u0041/")",
       "\"\xC3\xA9"
       R"(A\/")"},
      {R"("\ud83d\ude00\ud83d-\ude00\u0000")",
       "\"\xF0\x9F\x98\x80\xED\xA0\xBD-\xED\xB8\x80\\u0000\""},
      {"\"" + long_text + R"(\n)" + long_text + "\"", ""},
      {"[" + long_text + ",\"" + long_text + "\"]", ""},
      {R"(a\"b\\"c")", R"(a\"b\\)"},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(Write(Read(test.text)), test.written.empty() ? test.text : test.written);
  }
}

// Callers may read on where a short document ends.
TEST(JsonTest, ReadsFarAheadInLongTextsOnly) {
  // Long enough that the end of the stream never cuts a read short, so the position shows the
  // reader's block sizes.
  const std::string rest(50'000, '-');
  const struct {
    // The position tells how much was fetched, not where the document ends. Two characters cost
    // 512 bytes; 5000 exceed the first 4096, so one block of 16384 is added, and 30,000 need two.
    std::size_t length, position;
  } kCases[] = {{2, 512}, {4000, 4096}, {5000, 4096 + 16384}, {30'000, 4096 + 2 * 16384}};
  for (const auto& test : kCases) {
    const std::string document = "\"" + std::string(test.length - 2, 'x') + "\"";
    const std::string text = document + rest;
    vector_t<std::uint8_t> bytes(text.begin(), text.end());
    const auto stream = MakeObject<BufferIO>();
    stream->Init(bytes);
    EXPECT_EQ(Write(ReadJson(*stream)), document);
    std::uint64_t position = 0;
    EXPECT_EQ(stream->GetPosition(&position), sOk);
    EXPECT_EQ(position, test.position);
  }
}

TEST(JsonTest, RefusesWhatIsNoJson) {
  const auto nested = [](int depth, const char* inner = "") {
    return std::string(depth, '[') + inner + std::string(depth, ']');
  };
  // 1500 levels are the deepest accepted. A number inside them counts as one more level and is
  // refused below.
  EXPECT_EQ(Write(Read(nested(1500))), nested(1500));
  // Input that ends where a value or a closing bracket is due gives eInvalidState. A million open
  // brackets give eMediaError instead, so the depth limit acts before the end is reached. The
  // arrow that the writer can produce is not read back.
  const struct {
    std::string text;
    result_t result;
  } kCases[] = {
      {"", eInvalidState},
      {"{\"a\":1", eInvalidState},
      {"[1", eInvalidState},
      {"[,1]", eMediaError},
      {"[1 2]", eMediaError},
      {"{a:1}", eMediaError},
      {"{\"a\":1]", eMediaError},
      {"{\"a\"=>1}", eUnexpected},
      {"{\"a\"", eUnexpected},
      {"\"open", eMediaError},
      {"\"open\\\"", eMediaError},
      {"\"\t\"", eMediaError},
      {"a\x01", eMediaError},
      {R"("\a")", eMediaError},
      {R"("\u12")", eUnexpected},
      {R"("\u12G4")", eUnexpected},
      {R"("\u+123")", eUnexpected},
      {nested(1501), eMediaError},
      {nested(1500, "1"), eMediaError},
      {std::string(1'000'000, '['), eMediaError},
  };
  for (const auto& test : kCases) {
    try {
      Read(test.text);
      ADD_FAILURE() << test.text;
    } catch (const ResultCodeException& error) {
      EXPECT_EQ(error.GetResultCode(), test.result) << test.text.substr(0, 50);
    }
  }
}

TEST(JsonTest, TellsTheLineOfAnError) {
  try {
    Read("{\r\n  \"a\": [1,\n  2],\n  b: 3\n}");
    ADD_FAILURE();
  } catch (const ResultCodeException& error) {
    EXPECT_TRUE(error.GetDescription().starts_with(u"Line 4: "));
  }
}

TEST(JsonTest, LaysOutText) {
  const JsonValue value = Read(R"({"a":{"x":1},"b":[1,2]})");
  // By default an object opens on the line of its name, while an array starts on a line of its
  // own, leaving a space after the colon.
  EXPECT_EQ(Write(value, {}),
            "{\n"
            "  \"a\": {\n"
            "        \"x\": 1\n"
            "      },\n"
            "  \"b\": \n"
            "      [\n"
            "        1,\n"
            "        2\n"
            "      ]\n"
            "}");
  const JsonValue flat = Read(R"({"a":1,"b":2})");
  EXPECT_EQ(Write(flat, kCompact), R"({"a":1,"b":2})");
  EXPECT_EQ(Write(flat, {.layout = -1, .indent = 0}), R"({ "a": 1, "b": 2 })");
  EXPECT_EQ(Write(flat, {.layout = -1, .indent = -1, .arrow_separator = 1}), R"({"a"=>1,"b"=>2})");
}

TEST(JsonTest, ListsGrowAndShrink) {
  std::string text = "[";
  for (int i = 0; i < 5000; ++i) text += std::to_string(i) + ",";
  JsonValue array = Read(text + "]");
  JsonValue object = Read(R"({"a long name that takes memory":1,"b":[2]})");
  for (int i = 0; i < 100; ++i) {
    array.Append(JsonValue(JsonText{"another long text that takes memory", true}));
    object.Append("c" + std::to_string(i), JsonValue(JsonValue::kObject));
  }
  // 5000 numbers were read and 100 texts appended; the comma before the closing bracket added no
  // element.
  EXPECT_EQ(array.count(), 5100u);
  EXPECT_EQ(array[4999].text(), "4999");
  while (array.count() > 1) array.Remove(1);
  EXPECT_EQ(Write(array), "[0]");
  object.Remove(0);
  // Removing the first member moves the others down by one: `b` goes to 0, c0 to 1 and c99 to 100.
  EXPECT_EQ(object.name(0), "b");
  EXPECT_EQ(object.name(100), "c99");
}

}  // namespace
