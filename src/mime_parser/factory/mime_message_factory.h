// The component's entry, as <oxu/mime_parser/mime_message.h> declares it.
#pragma once

#include <oxu/runtime/services.h>

namespace mime {

// A new factory with one reference, which is the caller's. Raises GetInterfaceException when a
// service is missing.
oxu::IObject* CreateMimeMessageFactory(const oxu::ConstructionContext& context);

}  // namespace mime
