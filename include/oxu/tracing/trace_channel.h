// Where trace lines go: channels, which can be chained, and the trace files.
//
// The module's tracer (CLSID_Tracer) hands each finished line to its sink, the first channel:
//
//   tracer -> formatting channel (time, thread, level) -> splitter -> console
//                                                                  -> trace file
//
// Lines come from many threads at once, so Write must be ready for that. A channel must not trace
// through the tracer that it belongs to.
#pragma once

#include <cstdint>
#include <string_view>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/tracer.h>

namespace oxu {

// None of these needs a service.
inline constexpr FactoryClass CLSID_Tracer{0x16FAFD30};
inline constexpr FactoryClass CLSID_ConsoleChannel{0x45D26B24};
inline constexpr FactoryClass CLSID_DebugOutputChannel{0x9E242D65};
inline constexpr FactoryClass CLSID_MemoryRingChannel{0xD175B2A3};
inline constexpr FactoryClass CLSID_FormattingChannel{0x3D3C6B28};
inline constexpr FactoryClass CLSID_SplitterChannel{0x9EC3658A};
inline constexpr FactoryClass CLSID_MappedFileChannelFactory{0x50BCFEFB};
inline constexpr FactoryClass CLSID_QueuedFileChannelFactory{0xB493890B};
inline constexpr FactoryClass CLSID_RotatingFileChannelFactory{0xC916B7E2};

struct TraceText {
  const char* begin = nullptr;
  const char* end = nullptr;

  TraceText() = default;
  TraceText(std::string_view text) : begin(text.data()), end(text.data() + text.size()) {}
  operator std::string_view() const { return {begin, static_cast<std::size_t>(end - begin)}; }
};

// One line on its way through the channels. All texts belong to the writer.
struct TraceChannelRecord {
  TraceText line;
  TraceText prefix;  // empty until a formatting channel writes it
  TraceText message;
  TraceText component;
  std::uint64_t thread_id = 0;
  std::uint64_t extra = 0;
  std::uint64_t time = 0;  // ticks of 100 nanoseconds since 1601-01-01 UTC
  std::uint32_t level = 0;
  std::uint32_t process_id = 0;
};

struct ITraceChannel : Interface<0x029286C5> {
  // sFalse when the record's level is above the channel's limit.
  virtual result_t Write(const TraceChannelRecord* record) = 0;
};

// Levels above the limit are not written. New channels write all up to kTraceAny.
struct ITraceChannelLevel : Interface<0x76ECFC46> {
  virtual result_t SetLevel(std::uint32_t level) = 0;
  virtual std::uint32_t GetLevel() = 0;
};

// Returns when the lines written so far have reached the device. Offered by channels to files.
struct ITraceChannelFlush : Interface<0x3A7FDEA9> {
  virtual result_t Flush() = 0;
};

// Offered by the module's tracer.
struct ITraceSinkHolder : Interface<0xFA0CE748> {
  // Null for none. The former sink is no longer in use when this returns.
  virtual result_t SetSink(ITraceChannel* sink) = 0;
  virtual result_t GetSink(ITraceChannel** sink) = 0;
  virtual result_t SetLevel(std::uint32_t level) = 0;
  virtual result_t GetLevel(std::uint32_t* level) = 0;
};

// CLSID_FormattingChannel. Puts a prefix in front of each line and passes it on. In the format
// stand for
//
//   %Y %m %d   year, month, day        %H %M %S %i   hour, minute, second, millisecond (UTC)
//   %X         12:03:04.005            %p            the name of the level: INF
//   %I %P      thread and process id   %N            the computer's name
//   %C %D      the record's component and extra value
//
// and escapes as in C: \t. The first format is "%X\t%I\t%p\t".
struct IFormattingChannel : Interface<0x46295B21> {
  virtual result_t GetFormat(string_t* format) = 0;
  virtual result_t SetFormat(const char* format) = 0;
  virtual result_t GetNext(ITraceChannel** next) = 0;
  virtual result_t SetNext(ITraceChannel* next) = 0;
};

// CLSID_SplitterChannel. Passes each line to all its channels, in the order in which they were
// added. One that was added twice gets it twice, and is removed as often.
struct ITraceSplitter : Interface<0x70C7905A> {
  virtual result_t AddChannel(ITraceChannel* channel) = 0;
  virtual result_t RemoveChannel(ITraceChannel* channel) = 0;  // eNotFound when it isn't there
};

// The factories of file channels have ids of this module's own choice.
inline constexpr iid_t kFileChannelFactoryId = 0x5D1E0A27;
inline constexpr iid_t kFileChannelCreatorId = 0x8C4B71F3;
inline constexpr iid_t kRotatingFileChannelFactoryId = 0x2F96D5A8;
inline constexpr iid_t kRotatingFileChannelFactory2Id = 0xE03A6C14;

// Channels to single files: CLSID_MappedFileChannelFactory writes them as memory, so that each line
// is in the file at once, and CLSID_QueuedFileChannelFactory through a queue and a thread of its
// own.
//
// Until it is closed, a file that is written as memory, as those of a series are, ends in zeros:
// grep takes it for binary, and reads it with -a.
//
// An existing file is continued. Another channel that writes to it, here or in another process, is
// an eSharingViolation. The header text, which may be null, stands at the beginning. A `shared`
// file lies in a folder that others can write to: no link that they planted is followed, and no
// file of theirs continued, renamed or deleted.
struct IFileChannelFactory : Interface<kFileChannelFactoryId> {
  virtual result_t Create(const char16_t* path, const char* header, bool shared,
                          ITraceChannel** out) = 0;
};

struct IFileChannelCreator : Interface<kFileChannelCreatorId> {
  virtual result_t Create(const char16_t* path, ITraceChannel** out) = 0;
  virtual result_t Create(const char16_t* path, const char* header, ITraceChannel** out) = 0;
  virtual result_t Create(const char16_t* path, const char* header, bool shared,
                          ITraceChannel** out) = 0;
};

enum TraceFilePeriod : std::uint32_t {
  kTraceFileForever = 0,
  kTraceFileMonthly = 1,
  kTraceFileWeekly = 2,
  kTraceFileDaily = 3,
  kTraceFileHourly = 4,
};

enum TraceFileNaming : std::uint32_t {
  kTraceFileTimestamped = 0,  // base2024-03-09T140507.log
  kTraceFileFixed = 1,        // base.log, and base_0001.log and so on for the older ones
};

// A series of trace files in one folder. Limits of 0 are none.
struct RotatingFileChannelSettings {
  std::int32_t level = 1000;  // for the host's own use: the channel begins with kTraceAny
  wstring_t base_name;
  wstring_t folder;                          // made when it is missing
  std::uint32_t period = kTraceFileForever;  // TraceFilePeriod: when a new file is begun
  std::uint64_t maximum_file_size = 0;
  std::uint32_t maximum_files = 0;       // older ones are deleted
  std::uint64_t maximum_total_size = 0;  // of all files
  bool continue_newest = false;          // begin with the newest file that is there
  bool process_id_in_name = false;       // of timestamped files
  string_t header;
  std::uint32_t naming = kTraceFileTimestamped;  // TraceFileNaming
  // Who may use new files, as an SDDL text; empty: the owner. It may name users and groups of this
  // system (S-1-22-1-N, S-1-22-2-N). No file is made when the text can't be kept as a whole.
  string_t security;
  std::uint32_t compression = 0;  // 1 asks the file system to compress the files
  bool shared = false;  // as for IFileChannelFactory; only IRotatingFileChannelFactory2 looks
};

// What is not here is as in new RotatingFileChannelSettings.
struct SimpleRotatingFileChannelSettings {
  wstring_t base_name;
  wstring_t folder;
  std::uint32_t period = kTraceFileForever;
  std::uint64_t maximum_file_size = 0;
  std::uint32_t maximum_files = 0;
  std::uint64_t maximum_total_size = 0;
  bool continue_newest = false;
  bool process_id_in_name = false;
};

// CLSID_RotatingFileChannelFactory answers both factories.
struct IRotatingFileChannelFactory : Interface<kRotatingFileChannelFactoryId> {
  virtual result_t Create(const RotatingFileChannelSettings* settings, ITraceChannel** out) = 0;
};

struct IRotatingFileChannelFactory2 : Interface<kRotatingFileChannelFactory2Id> {
  virtual result_t Create(const RotatingFileChannelSettings* settings, ITraceChannel** out) = 0;
  // `header` may be null; `reserved` is not looked at.
  virtual result_t CreateSimple(const SimpleRotatingFileChannelSettings* settings, bool shared,
                                const char* header, std::uint32_t reserved,
                                ITraceChannel** out) = 0;
};

// Offered by the channels that these make. A failed attempt to begin a file is repeated after a
// second at the earliest: until then lines are answered with eNotReady.
struct IRotatingFileChannel : Interface<0x6C0F9B1D> {
  virtual result_t SetLevel(std::uint32_t level) = 0;
  virtual std::uint32_t GetLevel() = 0;
  virtual result_t Reserved() = 0;
  virtual result_t SetHeaderText(const char* text) = 0;  // for files begun later; null for none
};

}  // namespace oxu
