/*
 * Checks both ends of a numbered byte stream inside a rope: OutputStream, which writes it into a
 * packet, and StreamReader, which walks it from leaf to leaf. What was written is read back
 * through the rope of the packet, after Finish. Texts are lent, not copied, so they must outlive
 * the ropes and streams that refer to them.
 */
#include <string>
#include <string_view>

#include <gtest/gtest.h>

#include "oxu/remoting/streams/output_stream.h"
#include "oxu/remoting/streams/stream_reader.h"

namespace oxu::remoting {
namespace {

byte_range_t Text(std::string_view text) {
  const auto* const first = reinterpret_cast<const std::uint8_t*>(text.data());
  return {first, first + text.size()};
}

std::string Content(const Rope& rope, std::uint32_t stream = 1) {
  vector_t<std::uint8_t> bytes;
  EXPECT_EQ(ReadStreamToVector(rope, stream, bytes), sOk);
  return {bytes.begin(), bytes.end()};
}

TEST(StreamReader, ReadsOneStreamLessWhatIsSkipped) {
  const Rope inner[] = {Rope::Leaf(Text("abc"), 1), Rope::Leaf(Text("other"), 2), Rope()};
  // The marker makes stream 1 skip its next five bytes, "abc" of the inner rope and "de" behind
  // it, which leaves "01fg". "other" belongs to stream 2 and does not count.
  const Rope nodes[] = {Rope::Leaf(Text("01"), 1),
                        Rope::Leaf(Text("#####"), stream_ids::SkipMarker | 1),
                        Rope::Composite(inner), Rope::Leaf(Text("defg"), 1)};
  EXPECT_EQ(Content(Rope::Composite(nodes), 1), "01fg");
  EXPECT_EQ(Content(Rope::Composite(nodes), 2), "other");
  EXPECT_EQ(Content(Rope::Composite(nodes), 3), "");
}

TEST(StreamReader, SeeksAndDropsAcrossSegments) {
  const Rope nodes[] = {Rope::Leaf(Text("abc"), 1), Rope::Leaf(Text("de"), 1),
                        Rope::Leaf(Text("fgh"), 1)};
  StreamReader reader;
  ASSERT_EQ(reader.Assign(Rope::Composite(nodes), 1), sOk);
  byte_range_t piece;
  ASSERT_EQ(reader.Seek(kSeekBegin, 3), sOk);
  // A chunk ends with its segment, however much is asked for, and the position stays put: the
  // reference taken below starts at the same 'd'.
  reader.GetChunk(10, &piece);
  EXPECT_EQ(piece, Text("de"));
  EXPECT_EQ(reader.ReadReference(1, &piece), eInvalidState);
  reader.set_may_reference(true);
  EXPECT_EQ(reader.ReadReference(1, &piece), sOk);
  EXPECT_EQ(piece, Text("d"));

  EXPECT_EQ(reader.Seek(kSeekEnd, 1), eInvalidSize);
  // The position is 4, so five back would lie before the start.
  EXPECT_EQ(reader.Seek(kSeekCurrent, -5), eInvalidSize);
  EXPECT_EQ(reader.Seek(static_cast<SeekOrigin>(3), 0), eInvalidArgument);
  EXPECT_EQ(reader.DropTail(5), eInvalidArgument);
  std::uint32_t word = 0;
  // The last four bytes come from two segments. That leaves four, all of them passed already, so
  // there is no second trailer to take.
  ASSERT_EQ(reader.TakeTrailer(&word), sOk);
  EXPECT_EQ(BytesOf(word), Text("efgh"));
  EXPECT_EQ(reader.size(), 4u);
  reader.GetChunk(10, &piece);
  EXPECT_TRUE(piece.empty());
  EXPECT_EQ(reader.TakeTrailer(&word), eInvalidSize);
}

TEST(OutputStream, OverwritesWithoutTouchingWhatItRefersTo) {
  const std::string referred = "3456";
  Packet packet;
  OutputStream stream(packet, 1, true);
  ASSERT_EQ(stream.Write(Text("012")), sOk);
  ASSERT_EQ(stream.WriteReference(Text(referred)), sOk);
  EXPECT_EQ(packet.nodes().back().begin, referred.data());
  ASSERT_EQ(stream.Write(Text("789")), sOk);

  ASSERT_EQ(stream.Seek(kSeekBegin, 2), sOk);
  vector_t<std::uint8_t> tail{'!'};
  EXPECT_EQ(stream.WriteReference(Text(referred)), eNotSupported);
  EXPECT_EQ(stream.WriteVector(&tail), eNotSupported);
  // Covers positions 2 to 7 of ten, with all of "3456" among them, whose own memory must stay as
  // it is. XY then replaces the last byte and adds one.
  ASSERT_EQ(stream.Write(Text("abcdef")), sOk);
  EXPECT_EQ(stream.size(), 10u);
  ASSERT_EQ(stream.Seek(kSeekEnd, -1), sOk);
  ASSERT_EQ(stream.Write(Text("XY")), sOk);
  ASSERT_EQ(stream.WriteVector(&tail), sOk);
  ASSERT_EQ(stream.Finish(), sOk);
  EXPECT_EQ(Content(packet.rope()), "01abcdef8XY!");
  EXPECT_EQ(referred, "3456");
}

TEST(OutputStream, CopiesWhatMayNotLast) {
  std::string passing = "abc";
  Packet packet;
  OutputStream stream(packet, 1, false);
  ASSERT_EQ(stream.WriteReference(Text(passing)), sOk);
  ASSERT_EQ(stream.Finish(), sOk);
  // The stream was made with `false`, so it must hold a copy that this change does not reach.
  passing[0] = '?';
  EXPECT_EQ(Content(packet.rope()), "abc");
}

}  // namespace
}  // namespace oxu::remoting
