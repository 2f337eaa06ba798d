/*
 * Keeps the contents of IOs in strings, and registers the makers through which the root creates
 * them. An archive reads its parent IO once, when it is started, and splits the text into a map
 * from names to contents. Its enumerators work on that same map by reference, so a deletion
 * through one shows in the others. A file opened from either is a new FakeIo with a copy of the
 * content, and belongs to the object that opened it.
 */
#include "support/varnel/fake_io.h"

#include <algorithm>
#include <cstring>
#include <sstream>

namespace oxu::varnel {
namespace {

using ArchiveFiles = std::map<std::u16string, std::string>;

class FakeString : public FakeObject<cString> {
 public:
  tERROR ImportFromBuff(const void* units, std::uint32_t size, std::uint32_t,
                        std::uint32_t) override {
    // The size counts bytes: 6 of them make 3 units.
    text.assign(static_cast<const char16_t*>(units), size / sizeof(char16_t));
    return errOK;
  }

  std::u16string text;
};

// Asks its source at every read.
class FakeIoOverSource : public FakeIo {
 public:
  explicit FakeIoOverSource(bool stream) : stream_(stream) {}

  tERROR SeekRead(std::uint32_t* count, std::uint64_t offset, void* buffer,
                  std::uint32_t size) override {
    // The source is held as a bare pointer in a property, so it must be set before the first read
    // and stay alive until the last.
    void* const source = propGetPtr(0x30C02222);
    if (stream_) {
      static_cast<IIO*>(source)->Seek(kSeekBegin, static_cast<std::int64_t>(offset), nullptr);
      return static_cast<IIO*>(source)->Read(buffer, size, count);
    }
    ByteRange range{static_cast<std::uint8_t*>(buffer), static_cast<std::uint8_t*>(buffer) + size};
    // ReadAt reports how much it read through the range's end, from which the count is derived.
    const result_t result = static_cast<IRandomAccessIO*>(source)->ReadAt(offset, &range);
    *count = static_cast<std::uint32_t>(range.end - range.begin);
    return result;
  }

 private:
  const bool stream_;
};

tERROR OpenArchivedFile(FakeNode& parent, const ArchiveFiles& files, const std::u16string& name,
                        std::uint32_t access_mode, std::uint32_t open_mode, cIO** out) {
  const auto file = files.find(name);
  if (file == files.end()) return errOBJECT_NOT_FOUND;
  FakeIo* const io = parent.AddChild(std::make_unique<FakeIo>());
  // This is a copy, so writes to the opened IO do not reach the archive.
  io->data = file->second;
  io->propSetDWord(pgOBJECT_ACCESS_MODE, access_mode);
  io->propSetDWord(pgOBJECT_OPEN_MODE, open_mode);
  *out = io;
  return io->sysCreateObjectDone();
}

class FakeEnumerator : public FakeObject<cObjPtr> {
 public:
  FakeEnumerator(ArchiveFiles& files, std::u16string current)
      : files_(files), current_(std::move(current)) {}

  tERROR IOCreate(cIO** io, cString*, std::uint32_t access_mode, std::uint32_t open_mode) override {
    return OpenArchivedFile(*this, files_, current_, access_mode, open_mode, io);
  }
  tERROR Reset(std::uint32_t) override {
    current_.clear();
    return errOK;
  }
  tERROR Next() override {
    if (!started) return errNOT_INITIALIZED;
    // Looks for the first name after the current one instead of keeping an iterator, so the walk
    // goes on after Delete has erased the current entry. With files a and c, it gets from a
    // deleted b to c.
    const auto next = files_.upper_bound(current_);
    if (next == files_.end()) return errEND_OF_THE_LIST;
    current_ = next->first;
    const std::uint64_t size = next->second.size();
    propSet(0x20500045, &size, sizeof size);
    return propSetStr(pgOBJECT_FULL_NAME, current_.data(),
                      static_cast<std::uint32_t>(current_.size() * 2), cCP_UNICODE);
  }
  tERROR Delete() override { return files_.erase(current_) ? errOK : errOBJECT_NOT_FOUND; }
  // The copy has the same position but is not started, so its Next fails until Start is called. It
  // is a child of this enumerator and is closed with it.
  tERROR Clone(cObjPtr** copy) override {
    *copy = AddChild(std::make_unique<FakeEnumerator>(files_, current_));
    return errOK;
  }
  tERROR Start() override { return sysCreateObjectDone(); }

 private:
  ArchiveFiles& files_;
  std::u16string current_;
};

class FakeArchive : public FakeObject<cOS> {
 public:
  // Takes at most the first 4096 bytes. An empty source, or a parent that is no FakeIo, gives an
  // empty archive.
  tERROR sysCreateObjectDone() override {
    std::string text(4096, '\0');
    std::uint32_t count = 0;
    if (auto* source = dynamic_cast<FakeIo*>(parent()))
      source->SeekRead(&count, 0, text.data(), 4096);
    std::istringstream lines(text.substr(0, count));
    for (std::string line; std::getline(lines, line);) {
      // The first mark divides the line: "a=b=c" is the file a with the content "b=c". Of two
      // lines with one name the later wins.
      const std::size_t mark = line.find('=');
      if (mark == line.npos) return errNOT_INITIALIZED;
      files_[{line.begin(), line.begin() + mark}] = line.substr(mark + 1);
    }
    return FakeObject::sysCreateObjectDone();
  }
  tERROR PtrCreate(cObjPtr** enumerator, cString*) override {
    *enumerator = AddChild(std::make_unique<FakeEnumerator>(files_, u""));
    return (*enumerator)->Start();
  }
  tERROR IOCreate(cIO** io, cString* name, std::uint32_t access_mode,
                  std::uint32_t open_mode) override {
    return OpenArchivedFile(*this, files_, name ? static_cast<FakeString*>(name)->text : u"",
                            access_mode, open_mode, io);
  }

 private:
  ArchiveFiles files_;
};

}  // namespace

tERROR FakeIo::sysCreateObjectDone() {
  // The hook runs first, and a negative answer from it leaves the object not started.
  const tERROR error = on_start ? on_start(*this) : errOK;
  return error < 0 ? error : FakeObject::sysCreateObjectDone();
}

tERROR FakeIo::propSet(tPROPID id, const void* value, std::uint32_t size) {
  // The typed setters end up here too, so a refusal holds for them as well. A refused value is not
  // stored.
  return refusals.contains(id) ? refusals[id] : FakeObject::propSet(id, value, size);
}

tERROR FakeIo::SeekRead(std::uint32_t* count, std::uint64_t offset, void* buffer,
                        std::uint32_t size) {
  // At or past the end the count is left as it was. Otherwise a read may be short: 10 bytes from
  // offset 3 of "hello" give 2.
  if (offset >= data.size()) return errEOF;
  *count = static_cast<std::uint32_t>(data.copy(static_cast<char*>(buffer), size, offset));
  return errOK;
}

// Cuts the write at the capacity and still answers errOK, so the count alone tells of it. With a
// capacity of 10, 5 bytes at offset 8 store 2. The inner minimum keeps the unsigned subtraction
// from wrapping when the offset is beyond the capacity.
tERROR FakeIo::SeekWrite(std::uint32_t* count, std::uint64_t offset, const void* bytes,
                         std::uint32_t size) {
  *count = static_cast<std::uint32_t>(
      std::min<std::uint64_t>(size, capacity - std::min<std::uint64_t>(offset, capacity)));
  // Without this return, an offset beyond the capacity would make the resize below grow the data
  // past it.
  if (*count == 0) return errOK;
  // Writing inside the data does not shorten it, and a gap before the offset is filled with zeros.
  data.resize(std::max<std::size_t>(data.size(), offset + *count));
  std::memcpy(data.data() + offset, bytes, *count);
  return errOK;
}

tERROR FakeIo::GetSize(std::uint64_t* size, std::uint32_t) {
  *size = data.size();
  return errOK;
}

tERROR FakeIo::SetSize(std::uint64_t size) {
  data.resize(std::min<std::uint64_t>(size, capacity));
  return errOK;
}

tERROR FakeIo::sysPrepareObjectSystem(tIID, tPID, std::uint32_t parameter) {
  preparation = parameter;
  return errOK;
}

std::u16string FakeIo::full_name() const {
  const std::string& bytes = properties.at(pgOBJECT_FULL_NAME);
  std::u16string name(bytes.size() / 2, u'\0');
  std::memcpy(name.data(), bytes.data(), name.size() * 2);
  // The stored text includes its terminator, and going through c_str() drops it. The property must
  // have been set, or at() above throws.
  return name.c_str();
}

void AddIoPlugins(FakeRoot& root, std::function<void(FakeIo&)> prepare) {
  root.AddPlugin(IID_STRING, PID_STRING, [] { return std::make_unique<FakeString>(); });
  root.AddPlugin(IID_OS, PID_FAKE_ARCHIVE, [] { return std::make_unique<FakeArchive>(); });
  for (const tPID pid : {PID_IO_OVER_STREAM, PID_IO_OVER_RANDOM_ACCESS}) {
    root.AddPlugin(IID_IO, pid,
                   [pid] { return std::make_unique<FakeIoOverSource>(pid == PID_IO_OVER_STREAM); });
  }
  for (const tPID pid : {PID_NATIVE_FIO, PID_DISK_IO, PID_TEMPORARY_IO}) {
    root.AddPlugin(IID_IO, pid, [prepare] {
      auto io = std::make_unique<FakeIo>();
      // Runs before the new IO has a parent or is started, so an on_start set here takes effect.
      prepare(*io);
      return io;
    });
  }
}

}  // namespace oxu::varnel
