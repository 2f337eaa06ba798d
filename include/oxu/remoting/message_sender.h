// Sending mail through another process. This module has only the proxy and the stub.
#pragma once

#include <cstdint>

#include <oxu/runtime/object.h>
#include <oxu/runtime/value/record.h>

namespace oxu::messaging {

struct Recipient {
  std::uint8_t type = 0;
  wstring_t address;
  wstring_t displayName;
};
OXU_RECORD(Recipient, 0x01234567, type, address, displayName);

struct Attachment {
  wstring_t filePath;
  wstring_t displayName;
};
OXU_RECORD(Attachment, 0x11234567, filePath, displayName);

struct IMessageSender : Interface<0x5488D38A> {
  virtual result_t Send(const vector_t<Recipient>& recipients, const wstring_t& subject,
                        const wstring_t& text, const vector_t<Attachment>& attachments) = 0;
};

}  // namespace oxu::messaging
