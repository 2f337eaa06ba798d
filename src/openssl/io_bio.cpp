/*
 * Puts a BIO on top of an IIO: IoBioMethod registers the callbacks below with OpenSSL, and
 * MakeIoBio stores the stream in the BIO, where the callbacks find it again. The BIO holds one
 * reference to the stream, taken in MakeIoBio and given back in Destroy when OpenSSL frees the
 * BIO.
 */
#include "openssl/io_bio.h"

#include <oxu/runtime/exception.h>

#include "oxu/runtime/trace/boundary.h"

namespace oxu::openssl {
namespace {

constexpr int kFailed = -1;

IIO* StreamOf(BIO* bio) {
  return BIO_get_init(bio) ? static_cast<IIO*>(BIO_get_data(bio)) : nullptr;
}

int Destroy(BIO* bio) {
  if (!bio) return 0;
  if (auto* const stream = static_cast<IIO*>(BIO_get_data(bio))) stream->Release();
  return 1;
}

template <auto kOperation, class Buffer>
int Transfer(BIO* bio, Buffer* buffer, int size) {
  // A missing stream, a null buffer or a size of 0 or less moves nothing and answers 0; a failing
  // stream answers -1, and a short transfer just its count.
  IIO* const stream = StreamOf(bio);
  if (!stream || !buffer || size <= 0) return 0;
  std::uint32_t count = 0;
  const result_t result = Guarded([&] { return (stream->*kOperation)(buffer, size, &count); });
  return Failed(result) ? kFailed : static_cast<int>(count);
}

long Control(BIO* bio, int command, long, void*) {
  IIO* const stream = StreamOf(bio);
  if (!stream) return 0;
  switch (command) {
    case BIO_CTRL_RESET:
      return Failed(Guarded([&] { return stream->Seek(kSeekBegin, 0, nullptr); })) ? kFailed : 1;
    case BIO_CTRL_EOF: {
      std::uint64_t size = 0;
      std::uint64_t position = 0;
      const result_t result = Guarded([&] {
        const result_t sized = stream->GetSize(&size);
        return Failed(sized) ? sized : stream->GetPosition(&position);
      });
      // At byte 10 of 10 this is 1, at byte 4 it is 0.
      return Failed(result) ? kFailed : position == size;
    }
  }
  return 0;
}

// OpenSSL never takes an index back, and has room for only 128 in the type.
int MethodType() {
  static const int index = BIO_get_new_index();
  return index | BIO_TYPE_SOURCE_SINK;
}

}  // namespace

// module_ is declared before method_, so the library is loaded when BIO_meth_new runs and stays
// until the method is freed.
IoBioMethod::IoBioMethod() : method_(BIO_meth_new(MethodType(), "BIO from oxu::IIO")) {
  BIO_METHOD* const method = method_.get();
  const bool made = method && BIO_meth_set_destroy(method, Destroy) &&
                    BIO_meth_set_read(method, Transfer<&IIO::Read, char>) &&
                    BIO_meth_set_write(method, Transfer<&IIO::Write, const char>) &&
                    BIO_meth_set_ctrl(method, Control);
  if (!made) ThrowCheckFailed();
}

BioPtr MakeIoBio(const IoBioMethod& method, IIO* stream) {
  BioPtr bio(BIO_new(method.get()));
  if (!bio) return nullptr;
  BIO_set_data(bio.get(), stream);
  BIO_set_init(bio.get(), 1);
  if (stream) stream->AddRef();
  return bio;
}

}  // namespace oxu::openssl
