#include "legacy/proxies/io/io_factories.h"

#include "legacy/proxies/core/modes.h"
#include "legacy/proxies/core/properties.h"
#include "legacy/proxies/core/root.h"

namespace oxu::oxu_proxy {
namespace {

using namespace vl_oxu;

constexpr char kCreateFileTag[] = "oxu_proxy::NfioFileFactory::CreateFileA";

constexpr varnel::tPROPID pgTEMPORARY_IO_PRIORITY = 0x30202002;

// No buffering and random access; the older framework knows no other flag.
constexpr std::uint32_t OpenModeOfFlags(std::uint32_t flags) {
  return (flags & 0x10000 ? 0x2000 : 0) | (flags & 0x20000 ? 0x4000 : 0);
}

}  // namespace

result_t NfioFileFactory::CreateFileA(const char16_t* path, std::uint32_t access,
                                      std::uint32_t share, std::uint32_t disposition,
                                      std::uint32_t flags, IIO** out) {
  if (!path) {
    Trace(tracer(), kTraceError) << kCreateFileTag << " filename = <NULL>";
    return eInvalidArgument;
  }
  Trace(tracer(), kTraceInfo) << kCreateFileTag << " fileName = '" << path
                              << "', accessMask = " << access << ", shareMode = " << share
                              << ", creationDisposition = " << disposition
                              << ", flagsAndAttributes = " << flags;
  if (*path == 0 || !out) return eInvalidArgument;
  if (!CachedRoot()) return eNotInitialized;
  return Guarded(tracer(), kCreateFileTag, [&] {
    return Open(path, ToVarnelAccess(access),
                ToVarnelOpenMode(share, disposition) | OpenModeOfFlags(flags), out);
  });
}

result_t NfioFileFactory::Open(const char16_t* path, std::uint32_t access_mode,
                               std::uint32_t open_mode, IIO** out) {
  VarnelObjectHolder<varnel::cIO> io;
  result_t result = sOk;
  const auto fails = [&](const char* step, result_t outcome) {
    result = outcome;
    if (Succeeded(result)) return false;
    Trace(tracer(), kTraceError) << kCreateFileTag << " " << step << " failed, res = " << result;
    return true;
  };
  const auto set = [&](varnel::tPROPID id, std::uint32_t value) {
    return VarnelErrorToOxuResult(io->propSetDWord(id, value));
  };
  if (fails("g_root->sysCreateObject",
            CreateChild(CachedRoot(), varnel::IID_IO, varnel::PID_NATIVE_FIO, &io)) ||
      fails("cio->set_pgOBJECT_FULL_NAME",
            WriteText(*io.get(), varnel::pgOBJECT_FULL_NAME, path)) ||
      fails("cio->set_pgOBJECT_ACCESS_MODE", set(varnel::pgOBJECT_ACCESS_MODE, access_mode)) ||
      fails("cio->set_pgOBJECT_OPEN_MODE", set(varnel::pgOBJECT_OPEN_MODE, open_mode)) ||
      fails("cio->sysCreateObjectDone", Start(*io.get())) ||
      fails("proxy::CreateOxuProxy", proxy::CreateOxuProxy(GetServiceLocator(), io, out))) {
    return result;
  }
  Trace(tracer(), kTraceInfo) << kCreateFileTag << " succeeded";
  return sOk;
}

result_t VarnelTemporaryIoFactory::Create(std::optional<std::uint8_t> priority, IIO** out) {
  if (!out) return eInvalidArgument;
  return Guarded(tracer(), nullptr, [&] {
    VarnelObjectHolder<varnel::cIO> io;
    result_t result = CreateChild(CachedRoot(), varnel::IID_IO, varnel::PID_TEMPORARY_IO, &io);
    if (Succeeded(result) && priority) {
      result = VarnelErrorToOxuResult(io->propSetByte(pgTEMPORARY_IO_PRIORITY, *priority));
    }
    if (Succeeded(result)) result = Start(*io.get());
    return Failed(result) ? result : proxy::CreateOxuProxy(GetServiceLocator(), io, out);
  });
}

}  // namespace oxu::oxu_proxy
