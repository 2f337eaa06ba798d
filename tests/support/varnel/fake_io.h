// Plug-ins for the stand-in of the older framework: strings, IOs in memory, and an archive.
#pragma once

#include <map>
#include <string>

#include <oxu/runtime/io.h>

#include "support/varnel/fake_varnel.h"

namespace oxu::varnel {

inline constexpr tERROR errNOT_INITIALIZED = static_cast<tERROR>(0x800000C2);
inline constexpr tERROR errOBJECT_NOT_FOUND = static_cast<tERROR>(0x800000C5);

class FakeIo : public FakeObject<cIO> {
 public:
  tERROR sysCreateObjectDone() override;
  tERROR propSet(tPROPID id, const void* value, std::uint32_t size) override;

  tERROR SeekRead(std::uint32_t* count, std::uint64_t offset, void* buffer,
                  std::uint32_t size) override;
  tERROR SeekWrite(std::uint32_t* count, std::uint64_t offset, const void* bytes,
                   std::uint32_t size) override;
  tERROR GetSize(std::uint64_t* size, std::uint32_t kind) override;
  tERROR SetSize(std::uint64_t size) override;
  tERROR Flush() override { return errOK; }
  tERROR sysPrepareObjectSystem(tIID, tPID, std::uint32_t parameter) override;

  std::u16string full_name() const;

  std::string data;
  std::size_t capacity = 1 << 20;  // writes are cut there
  std::uint32_t preparation = 0;
  std::map<tPROPID, tERROR> refusals;  // what setting these properties answers
  std::function<tERROR(FakeIo&)> on_start;
};

// An object system whose files are the lines "name=content" of the IO that it was made on.
inline constexpr tPID PID_FAKE_ARCHIVE = 0xA7C;

// Strings, the archive, IOs over those of the module, and FakeIo for files, disks and temporary
// storage. `prepare` sees each new FakeIo.
void AddIoPlugins(
    FakeRoot& root, std::function<void(FakeIo&)> prepare = [](FakeIo&) {});

}  // namespace oxu::varnel
