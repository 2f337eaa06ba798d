/*
 * Records the return addresses of the calling thread and finds the loaded module that an address
 * lies in. CaptureCallStack only writes numbers into the caller's room. FindModule has
 * dl_iterate_phdr call VisitModule for the modules in turn, which fills a Search of fixed size,
 * and makes strings of it after the walk.
 */
#include "platform/process/call_stack.h"

#include <elf.h>
#include <execinfo.h>
#include <limits.h>
#include <link.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <string_view>

#include <oxu/runtime/text/ascii.h>

namespace oxu::platform {
namespace {

// What is found out while the loader's list is locked, where nothing may be raised.
struct Search {
  // The question; the other fields are the answer.
  std::uint64_t address = 0;
  std::uint64_t base = 0;
  std::uint64_t size = 0;
  char path[PATH_MAX] = "";
  std::uint8_t id[64] = {};
  std::size_t id_size = 0;
};

void FindBuildId(const dl_phdr_info& module, const ElfW(Phdr) & segment, Search& search) {
  const auto* const begin =
      reinterpret_cast<const std::uint8_t*>(module.dlpi_addr + segment.p_vaddr);
  // Names and contents are padded to 4 bytes, or to 8 in a segment aligned so: with 4, a size of 5
  // takes up 8.
  const std::size_t alignment = segment.p_align == 8 ? 8 : 4;
  const auto aligned = [&](std::size_t size) { return (size + alignment - 1) & ~(alignment - 1); };
  std::size_t at = 0;
  ElfW(Nhdr) note;
  // The difference can't wrap, as `next` is checked against the segment's size before `at` takes
  // it.
  while (segment.p_memsz - at >= sizeof note) {
    std::memcpy(&note, begin + at, sizeof note);
    const std::size_t name = at + sizeof note;
    const std::size_t content = name + aligned(note.n_namesz);
    const std::size_t next = content + aligned(note.n_descsz);
    if (next > segment.p_memsz) return;
    // The length of 4 includes the name's closing zero.
    if (note.n_type == NT_GNU_BUILD_ID && note.n_namesz == 4 &&
        std::memcmp(begin + name, "GNU", 4) == 0) {
      search.id_size = std::min<std::size_t>(note.n_descsz, sizeof search.id);
      std::memcpy(search.id, begin + content, search.id_size);
      return;
    }
    at = next;
  }
}

int VisitModule(dl_phdr_info* module, std::size_t, void* argument) {
  Search& search = *static_cast<Search*>(argument);
  std::uint64_t end = 0;
  bool holds = false;
  for (int i = 0; i < module->dlpi_phnum; ++i) {
    const ElfW(Phdr)& segment = module->dlpi_phdr[i];
    if (segment.p_type != PT_LOAD) continue;
    const std::uint64_t start = module->dlpi_addr + segment.p_vaddr;
    holds = holds || (search.address >= start && search.address - start < segment.p_memsz);
    // Counted from the load address, gaps included: segments at 0 and 0x3000, the latter 0x800
    // long, give 0x3800.
    end = std::max<std::uint64_t>(end, segment.p_vaddr + segment.p_memsz);
  }
  if (!holds) return 0;

  search.base = module->dlpi_addr;
  search.size = end;
  std::strncpy(search.path, module->dlpi_name, sizeof search.path - 1);
  for (int i = 0; i < module->dlpi_phnum && search.id_size == 0; ++i) {
    if (module->dlpi_phdr[i].p_type == PT_NOTE) {
      FindBuildId(*module, module->dlpi_phdr[i], search);
    }
  }
  // Ends the walk and becomes the result of dl_iterate_phdr, where 0 means that no module held the
  // address.
  return 1;
}

}  // namespace

// Must keep a frame of its own, or its return address would be that of a function further out.
[[gnu::noinline]] std::size_t CaptureCallStack(std::span<std::uint64_t> frames,
                                               std::size_t skip) noexcept {
  constexpr std::size_t kDeepest = 128;
  constexpr std::size_t kOwn = 2;  // this function, and one that a sanitizer puts before backtrace
  void* addresses[kDeepest];
  const std::size_t wanted = std::min(frames.size() + skip + kOwn, kDeepest);
  void** const end = addresses + backtrace(addresses, static_cast<int>(wanted));
  // Searching copes with a varying number of frames in front. If the address isn't there, `found`
  // is 0 and so is the count.
  void** const caller = std::find(addresses, end, __builtin_return_address(0));
  const auto found = static_cast<std::size_t>(end - caller);
  // The inner minimum keeps the difference from wrapping: 3 found and 5 to skip give 0. With 10
  // found, 2 to skip and room for 5, it is 5.
  const std::size_t count = std::min(found - std::min(found, skip), frames.size());
  for (std::size_t i = 0; i < count; ++i) {
    frames[i] = reinterpret_cast<std::uint64_t>(caller[skip + i]);
  }
  return count;
}

bool FindModule(std::uint64_t address, ModuleRecord* module) {
  Search search{address};
  if (dl_iterate_phdr(VisitModule, &search) == 0) return false;
  if (search.path[0] == '\0') {  // the program itself
    const ssize_t length = readlink("/proc/self/exe", search.path, sizeof search.path - 1);
    // readlink writes no closing zero, and its -1 on failure becomes an empty path.
    search.path[std::max<ssize_t>(length, 0)] = '\0';
  }
  const std::string_view path = search.path;
  // Without a slash, npos + 1 wraps to 0 and the whole path is the name.
  module->name = path.substr(path.rfind('/') + 1);
  module->base = search.base;
  module->size = search.size;
  module->id.clear();
  for (std::size_t i = 0; i < search.id_size; ++i) {
    module->id += text::kUpperHexDigits[search.id[i] >> 4];
    module->id += text::kUpperHexDigits[search.id[i] & 0xF];
  }
  return true;
}

}  // namespace oxu::platform
