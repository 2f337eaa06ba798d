// Finds the attachments of a TNEF stream. Their data stays where it is.
#pragma once

#include <vector>

#include "mime_parser/streams/content.h"
#include "mime_parser/tnef/attachment.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace mime {

// Checksums are ignored. A faulty MAPI block is traced, and what was read before the fault is kept.
// Raises CheckResultFailedException: eInvalidSize or eInvalidSignature for the header,
// eInvalidArgument for an attribute of no attachment, or what the IO or a title failed with.
std::vector<Attachment> ReadTnef(const Slice& stream, oxu::TracerRef tracer);

}  // namespace mime
