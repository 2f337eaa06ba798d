#include <oxu/host/files.h>

#include <fstream>
#include <iterator>
#include <stdexcept>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/file_io.h>
#include <oxu/runtime/text/text_convert.h>

namespace oxu::host {
namespace {

void CheckWriting(const std::filesystem::path& path, result_t result) {
  if (Succeeded(result)) return;
  throw std::runtime_error("can't write " + path.string() + ": " +
                           std::string(ResultCodeToText(result)));
}

std::vector<std::uint8_t> ReadWhole(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) throw std::runtime_error("can't read " + path.string());
  return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

ObjectPtr<IIO> OpenToRead(const Host& host, const std::filesystem::path& path) {
  ObjectPtr<IIO> file;
  const result_t result =
      host.Make<IFileIoFactory>(CLSID_FileIoFactory)
          ->CreateFileA(text::ToWideLossy(path.c_str()).c_str(), kFileRead,
                        kFileShareRead | kFileShareWrite, kFileOpenExisting, 0, file.Ref());
  if (Failed(result)) throw ResultCodeException(("can't read " + path.string()).c_str(), result);
  return file;
}

NewFile::NewFile(const Host& host, const std::filesystem::path& path)
    : path_(path), part_(path.string() + ".part") {
  // The rename would put it in the place of a device, too.
  if (exists(path) && !is_regular_file(path)) {
    throw std::runtime_error(path.string() + " is not a file");
  }
  CheckWriting(path, host.Make<IFileIoFactory>(CLSID_FileIoFactory)
                         ->CreateFileA(part_.u16string().c_str(), kFileWrite, 0, kFileCreateAlways,
                                       kFileNormal, io_.Ref()));
}

NewFile::~NewFile() {
  std::error_code ignored;
  if (io_) std::filesystem::remove(part_, ignored);
}

std::uintmax_t NewFile::Keep() {
  CheckWriting(path_, io_->Flush());
  std::filesystem::rename(part_, path_);
  io_.reset();
  return file_size(path_);
}

CaFile::CaFile(const std::filesystem::path& path) : pem_(ReadWhole(path)) {}

}  // namespace oxu::host
