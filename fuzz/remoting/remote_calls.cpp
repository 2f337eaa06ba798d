// Requests for every stub and replies for every proxy: the target of the stub is a proxy of the
// same interface, so a request that is understood goes on, and is answered with the rest of the
// input.
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "support/remoting/scripted_channel.h"

using namespace oxu;
using namespace oxu::remoting;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const auto channel = MakeObject<ScriptedChannel>();
  static const auto interfaces = channel->Interfaces();
  if (size < 4) return 0;
  const iid_t id = interfaces[data[0] % interfaces.size()];
  const std::uint32_t index = data[1] & 0xF;
  const std::uint32_t method =
      (index < 13 ? index : kQueryInterfaceMethod + index - 13) | (data[1] & 0x80) << 8;
  channel->context.connection_flags = data[2] & 0xF;

  // The beginning that all arguments share is given, unless the input asks for none.
  Message request;
  if (index < 13 && !(data[2] & 0x10)) request = {1, 0, 0, 0, 0};
  channel->reply = request;
  const std::uint8_t* const middle = data + 4 + std::min<std::size_t>(data[3], size - 4);
  request.append(data + 4, middle);
  channel->reply.append(middle, data + size);

  const std::int64_t blocks = channel->services.allocator->balance();
  try {
    const auto proxy = channel->MakeProxy(id);
    Message answer;
    channel->Invoke(*channel->MakeStub(id, proxy.get()), method, request, &answer);
    if (ObjectPtr<IObject> copy; id == IMarshalByValue::Id) QueryInterface(proxy.get(), copy);
  } catch (const CheckResultFailedException&) {  // of a method that answers nothing
  }
  if (channel->services.allocator->balance() != blocks) std::abort();
  channel->services.tracer->Clear();
  channel->requests.clear();
  channel->released.clear();
  return 0;
}
