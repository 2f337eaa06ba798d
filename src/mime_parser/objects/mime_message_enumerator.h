// How callers walk over the parts of a container.
#pragma once

#include "mime_parser/objects/tree_context.h"

namespace mime {

// Every element has IRandomAccessIO and IIOProperties.
ObjectPtr<IMimePartEnumerator> CreateMimeMessageEnumerator(ObjectPtr<oxu::ITracer> tracer,
                                                           MimeObjects elements);

}  // namespace mime
