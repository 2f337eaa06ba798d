// .NET assemblies that hold nothing but resources, as those of translations do.
#pragma once

#include "format_recognizer/agent/agent.h"
#include "format_recognizer/programs/pe_image.h"

namespace format_recognizer {

struct RuntimeHeader {
  explicit RuntimeHeader(Bytes header)
      : metadata(PeDirectory::At(header, 8)),
        flags(header.Le32(16)),
        entry_point(header.Le32(20)),
        resources(PeDirectory::At(header, 24)),
        native_header(PeDirectory::At(header, 64)) {}

  bool IsIlOnly() const { return flags & 0x1; }
  bool IsIlLibrary() const { return flags & 0x4; }

  PeDirectory metadata;
  std::uint32_t flags;
  std::uint32_t entry_point;
  PeDirectory resources;
  PeDirectory native_header;
};

// sOk when the assembly has no methods, and no machine code but the stub that starts the runtime;
// eNotMatched, or the failure of a read.
result_t TestResourceAssembly(DataWindow& window, const PeImage& image,
                              const RuntimeHeader& runtime);

}  // namespace format_recognizer
