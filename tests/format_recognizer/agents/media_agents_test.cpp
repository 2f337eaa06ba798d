#include "format_recognizer/media/media_agents.h"

#include <gtest/gtest.h>

#include "agent_cases.h"

namespace format_recognizer {
namespace {

// clang-format off
TEST(FlvAgent, Answers) {
  ExpectAnswers(FlvAgent, {
      {"video", "FLV\1\5\0\0\0\x09"s, kWhole, sOk, {{VideoFlv, 100}}},
      {"only sound", "FLV\1\4\0\0\0\x09"s, kWhole, eNotMatched}});
}

TEST(AviAgent, Answers) {
  const std::string avi = "RIFF....AVI LIST....hdrlavih....";
  ExpectAnswers(AviAgent, {
      {"whole", avi, kWhole, sOk, {{VideoAvi, 100}}},
      {"other list", Patched(avi, {{20, "movi"}}), kWhole, eNotMatched},
      {"guess", avi.substr(0, 20), kPartial, sPartialOk, {{VideoAvi, 75}}},
      {"no guess", avi.substr(0, 20), kPartial | kExact, eBufferTooSmall},
      {"cut", avi.substr(0, 20), kWhole, eNotMatched}});
}

TEST(JpegAgent, Answers) {
  const std::string jpeg = "\xFF\xD8\xFF\xE0\0\x08......\xFF\xDB"s;
  ExpectAnswers(JpegAgent, {
      {"two markers", jpeg, kWhole, sOk, {{ImageJpeg, 100}}},
      {"one marker", Patched(jpeg, {{12, "x"}}), kWhole, eNotMatched},
      {"guess", jpeg.substr(0, 13), kPartial, sPartialOk, {{ImageJpeg, 75}}}});
}

TEST(MpegPsAgent, Answers) {
  const std::string pack = "\0\0\1\xBA"s + std::string(30, 'x');
  const std::string system = Patched(pack, {{14, "\0\0\1\xBB"s}});
  ExpectAnswers(MpegPsAgent, {
      {"system header", system, kWhole, sOk, {{VideoVob, 100}}},
      {"none", pack, kPartial, sOk, {{VideoVob, 80}}},
      {"cut in it", system.substr(0, 16), kPartial, sPartialOk, {{VideoVob, 80}}},
      {"across blocks", Zeros(505) + system, kWhole, sOk, {{VideoVob, 100}}},
      {"far in", Zeros(700000) + system, kWhole, sOk, {{VideoVob, 100}}},
      {"one zero", system.substr(1), kWhole, eNotMatched},
      {"only zeros", Zeros(5000), kWhole, eNotMatched},
      {"zeros so far", Zeros(5000), kPartial, eBufferTooSmall}});
}

std::string Box(const std::string& type, const std::string& payload = "") {
  return Be(8 + payload.size(), 4) + type + payload;
}

TEST(Mp4Agent, Answers) {
  const std::string movie = Box("moov", Box("cmov"));
  ExpectAnswers(Mp4Agent, {
      {"brand", Box("ftyp", "isom...."), kWhole, sOk, {{VideoDivx, 100}}},
      {"last brand", Box("free") + Box("ftyp", "3gs7...."), kWhole, sOk, {{Video3gpp, 100}}},
      {"long box", Be(1, 4) + "ftyp" + Be(24, 8) + "qt  ....", kWhole, sOk, {{VideoMov, 100}}},
      {"unknown brand", Box("ftyp", "abcd....") + movie, kWhole, eNotMatched},
      {"movie", Box("mdat") + movie, kWhole, sOk, {{VideoMov, 100}}},
      {"handler", Box("moov", "..Apple Video Media Handler"), kWhole, sOk, {{VideoMov, 100}}},
      {"wide", Box("wide"), kWhole, sOk, {{VideoMov, 100}}},
      {"open data", Be(9999, 4) + "mdat", kWhole, sPartialOk, {{VideoMov, 33}}},
      {"movie to come", Box("mdat", "...."), kPartial, eBufferTooSmall},
      {"size 0", Zeros(4) + "wide", kPartial, eNotMatched}});
}

TEST(MatroskaAgent, Answers) {
  const auto element = [](const std::string& id, const std::string& content = "") {
    return id + Be(0x4000 + content.size(), 2) + content;
  };
  const auto file = [&](const std::string& type, const std::string& tracks) {
    const std::string segment_of_unknown_size = "\x18\x53\x80\x67\x01" + Le(UINT64_MAX, 7);
    return element("\x1A\x45\xDF\xA3", element("\x42\x86", "\1") + element("\x42\x82", type)) +
           segment_of_unknown_size + element("\xEC", "..") + element("\x16\x54\xAE\x6B", tracks);
  };
  const std::string audio = element("\xAE", element("\xE1"));
  const std::string video = element("\xAE", element("\xE0"));
  const std::string cut = file("webm", audio).substr(0, 40);
  ExpectAnswers(MatroskaAgent, {
      {"both", file("matroska", audio + video), kWhole, sOk, {{VideoMkv, 100}}},
      {"sound", file("webm", audio), kWhole, sOk, {{AudioWebM, 100}}},
      {"sound not wanted", file("webm", audio), kWhole, eNotMatched, {}, {VideoWebM, AudioMka}},
      {"other type", file("webm2", audio), kPartial, eNotMatched},
      {"broken track", file("webm", element("\xAE", "\xE1\x85")), kPartial, eNotMatched},
      {"guess", cut, kPartial, sPartialOk, {{VideoWebM, 66}}},
      {"guess of sound", cut, kPartial, sPartialOk, {{AudioWebM, 66}}, {AudioWebM}},
      {"no guess", cut, kPartial | kExact, eBufferTooSmall}});
}

std::string Guid(std::uint32_t a, std::uint16_t b, std::uint16_t c, std::uint64_t d) {
  return Le(a, 4) + Le(b, 2) + Le(c, 2) + Be(d, 8);
}

TEST(AsfAgent, Answers) {
  const auto object = [](const std::string& guid, const std::string& data) {
    return guid + Le(24 + data.size(), 8) + data;
  };
  const auto header = [&](const std::string& objects) {
    return object(Guid(0x75B22630, 0x668E, 0x11CF, 0xA6D900AA0062CE6C), Zeros(6) + objects);
  };
  const auto stream = [&](std::uint32_t type) {
    return object(Guid(0xB7DC0791, 0xA9B7, 0x11CF, 0x8EE600C00C205365),
                  Guid(type, 0x5B4D, 0x11CF, 0xA8FD00805F5C442B) + Zeros(38));
  };
  const std::string audio = stream(0xF8699E40), video = stream(0xBC19EFC0);
  const std::string extension_guid = Guid(0x5FBF03B5, 0xA92E, 0x11CF, 0x8EE300C00C205365);
  const auto extension = [&](const std::string& objects) {
    return object(extension_guid, Zeros(18) + Le(objects.size(), 4) + objects);
  };
  const std::string codecs = object(Guid(0x86D15240, 0x311D, 0x11D0, 0xA3A400A0C90348F6),
      Zeros(16) + Le(2, 4) + "\2\0\1\x80n.\0\0\1\0i"s + "\1\0"s + Zeros(6));
  const std::string embedded = object(Guid(0x14E6A5CB, 0xC672, 0x4332, 0x8399A96952065B5A),
      Zeros(56) + "\1\0\1\0"s + "..\2\0ab"s + Zeros(18) + "\1\0\0\0x"s + video);
  const std::string cut = header(audio + video).substr(0, 120);
  const auto endless = [&](std::uint64_t size) {
    return header(Repeated(extension_guid + Le(size, 8) + Zeros(18) + Le(UINT32_MAX, 4), 22000));
  };
  ExpectAnswers(AsfAgent, {
      {"sound", header(audio), kWhole, sOk, {{AudioWma, 100}}},
      {"both", header(extension(audio) + video + audio), kWhole, sOk, {{VideoAsf, 100}}},
      {"codecs", header(codecs), kWhole, sOk, {{VideoAsf, 100}}},
      {"embedded stream", header(audio + extension(embedded)), kWhole, sOk, {{VideoAsf, 100}}},
      {"sound so far", cut, kPartial, sPartialOk, {{AudioWma, 70}}},
      {"shorter than its header", cut, kStreamOnly, eNotMatched},
      {"nothing so far", cut.substr(0, 50), kPartial, eBufferTooSmall},
      {"nested without end", endless(UINT32_MAX), kWhole, eNotMatched},
      {"each holds all the others", endless(46), kWhole, eNotMatched}});
}

TEST(RealMediaAgent, Answers) {
  const auto chunk = [](const std::string& id, const std::string& data) {
    return id + Be(10 + data.size(), 4) + Zeros(2) + data;
  };
  const auto stream = [&](const std::string& type) {
    return chunk("MDPR", Zeros(30) + "\1n" + Le(type.size(), 1) + type);
  };
  const std::string first = chunk(".RMF", Zeros(8)) + chunk("PROP", Zeros(36) + "\0\2\0\0"s) + stream("audio/x");
  ExpectAnswers(RealMediaAgent, {
      {"video", first + stream("video/x"), kWhole, sOk, {{VideoRm, 100}}},
      {"sound", first + stream("logical-x") + stream("video/x"), kWhole, sOk, {{AudioRa, 100}}},
      {"stream to come", first, kPartial, eBufferTooSmall},
      {"size 0", Patched(first, {{4, Zeros(4)}}), kPartial, eNotMatched}});
}

TEST(MpegAudioAgent, Answers) {
  const std::string mp3 = Repeated("\xFF\xFB\x90" + Zeros(414), 2);
  const std::string tag = "ID3\4\0\0\0\0\x20\0"s + Zeros(4096);
  const std::vector<Verdict> is_mp3{{AudioMp3, 100}};
  ExpectAnswers(MpegAudioAgent, {
      {"two frames", mp3, kWhole, sOk, is_mp3},
      {"MPEG 2, padded", Repeated("\xFF\xF3\x82" + Zeros(206), 2), kWhole, sOk, is_mp3},
      {"tags and zeros", "TAG" + Zeros(125) + tag + Zeros(700) + mp3, kWhole, sOk, is_mp3},
      {"one frame", Patched(mp3, {{417, "x"}}), kWhole, eNotMatched},
      {"second to come", mp3.substr(0, 400), kPartial, eBufferTooSmall},
      {"only a tag", tag + "some garbage", kWhole, sOk, {{AudioMp3, 50}}},
      {"no AAC", tag + "some garbage", kWhole, eNotMatched, {}, {AudioAac}},
      {"AAC", Repeated("\xFF\xF1\x50\x80\x0C\x9F" + Zeros(94), 2), kWhole, sOk, {{AudioAac, 100}}}});
}

TEST(MetafileAgent, Answers) {
  const std::string emf = Patched(Zeros(88), {{0, "\1"}, {4, "\x58"}, {40, " EMF"}, {48, "\x68"}, {52, "\3"}}) +
                          Repeated(Le(2, 4) + Le(8, 4), 2);
  const std::string wmf = "\1\0\x09\0\0\3"s + Le(15, 4) + Le(0, 2) + Le(3, 4) + Le(0, 2) + Repeated(Le(3, 6), 2);
  const std::vector<Verdict> found{{ImageEmf, 100}};
  ExpectAnswers(MetafileAgent, {
      {"enhanced", emf, kWhole, sOk, found},
      {"too many records", Patched(emf, {{52, Le(1 << 29, 4)}}), kWhole, eNotMatched},
      {"one record", emf.substr(0, 96), kPartial, eBufferTooSmall},
      {"plain", wmf, kWhole, sOk, found},
      {"placeable", Le(0x9AC6CDD7, 4) + Zeros(18) + wmf, kWhole, sOk, found},
      {"other version", Patched(wmf, {{5, "\2"}}), kPartial, eNotMatched},
      {"record below its header", Patched(wmf, {{18, "\2"}}), kPartial, eNotMatched}});
}

TEST(RtmpAgent, Answers) {
  const auto message = [](char type, const std::string& content) {
    return "\3" + Zeros(3) + Be(content.size(), 3) + type + Zeros(4) + content;
  };
  const auto text = [](const std::string& value) { return "\2" + Be(value.size(), 2) + value; };
  const std::string name = text("onStatus") + Zeros(9) + "\5";
  const std::string code = text("NetStream.Play.Start");
  const std::string status = message(20, name + "\3\0\4code"s + code + "\0\0\x09"s);
  ExpectAnswers(RtmpAgent, {
      {"status", message(1, "size") + message(20, name) + status, kWhole, sOk, {{VideoRtmp, 100}}},
      {"wrong length", message(1, "sizes") + status, kPartial, eNotMatched},
      {"code in an array", message(20, name + "\x0A\0\0\0\1"s + code), kWhole, eNotMatched},
      {"status to come", status.substr(0, 40), kPartial, eBufferTooSmall},
      {"nested without end", message(20, Repeated("\x0A\0\0\0\1"s, 200000)), kPartial, eNotMatched}});
}
// clang-format on

}  // namespace
}  // namespace format_recognizer
