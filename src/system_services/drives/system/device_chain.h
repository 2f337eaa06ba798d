// The texts that tell through which devices a disk is attached.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include <oxu/runtime/text/basic_string.h>

namespace oxu::drives {

// In the obfuscated form each piece of an id, between its "&", is replaced by its checksum; only
// the name of the bus stays.
enum class ChainForm { kPlain, kObfuscated };

// `hardware_ids` begins with the disk's own.
string_t BuildDeviceChainText(std::span<const std::string> hardware_ids, ChainForm form);

// Of a plain text. Only its nearest device of Intel's counts.
bool HasIntelRstVmdController(std::string_view chain);

}  // namespace oxu::drives
