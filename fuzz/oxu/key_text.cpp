#include "platform/key_tree/key_text.h"

#include <cstddef>
#include <cstdint>

#include "platform/key_tree/key_node.h"

using namespace oxu::platform;

// What has been read is written and read again as the same.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  KeyRoots roots;
  if (ReadKeyText({reinterpret_cast<const char*>(data), size}, &roots) != kNoError) return 0;
  const std::string text = WriteKeyText(roots);
  KeyRoots again;
  if (ReadKeyText(text, &again) != kNoError || WriteKeyText(again) != text) __builtin_trap();
  return 0;
}
