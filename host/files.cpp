#include <oxu/host/files.h>

#include <fcntl.h>
#include <linux/limits.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <cinttypes>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <system_error>

#include <oxu/host/explain.h>
#include <oxu/runtime/exception.h>
#include <oxu/runtime/file_io.h>

namespace oxu::host {
namespace {

void CheckWriting(const std::filesystem::path& path, result_t result) {
  if (Succeeded(result)) return;
  throw std::runtime_error("can't write " + path.string() + ": " +
                           std::string(ResultCodeToText(result)));
}

std::vector<std::uint8_t> ReadWhole(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  file.peek();  // a folder opens, too
  if (!file) throw std::runtime_error("can't read " + path.string());
  return {std::istreambuf_iterator<char>(file), {}};
}

std::filesystem::path NameBeside(const std::filesystem::path& path) {
  std::uint64_t unique;
  if (getrandom(&unique, sizeof unique, 0) != sizeof unique) {
    throw std::system_error(errno, std::generic_category(), "getrandom");
  }
  char ending[32];
  std::snprintf(ending, sizeof ending, ".%016" PRIx64 ".part", unique);
  constexpr std::size_t kLongest = 255 - sizeof ending;
  return path.parent_path() / (path.filename().native().substr(0, kLongest) + ending);
}

// Another user's file may have been put there for the sake of its rights, or may be at any moment.
void TakeRightsOf(const std::filesystem::path& former, IIO* file) {
  constexpr char kAccessList[] = "system.posix_acl_access";
  struct stat status;
  std::string list(XATTR_SIZE_MAX, '\0');
  // So it needs no right to read, and disturbs nobody who has a lease on the file.
  const int opened = open(former.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC);
  const bool is_own =
      fstat(opened, &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == geteuid();
  const std::string same = "/proc/self/fd/" + std::to_string(opened);
  const ssize_t size = getxattr(same.c_str(), kAccessList, list.data(), list.size());
  close(opened);
  if (!is_own) return;

  variant_t handle;
  ThrowIfFailed(
      QueryInterfaceOrThrow<IIOProperties>(file)->GetProperty(kIoPropertyOsHandle, &handle));
  const int descriptor = static_cast<int>(*handle.get_if<std::int64_t>());

  // To change a group is a privileged call, which a service's unit may forbid: none is made in
  // vain.
  struct stat made {};
  fstat(descriptor, &made);
  const bool may_change =
      geteuid() == 0 || status.st_gid == getegid() || group_member(status.st_gid);
  const bool same_group =
      made.st_gid == status.st_gid ||
      (may_change && fchown(descriptor, static_cast<uid_t>(-1), status.st_gid) == 0);

  if (same_group && size > 0 &&
      fsetxattr(descriptor, kAccessList, list.data(), static_cast<std::size_t>(size), 0) == 0) {
    return;
  }
  fremovexattr(descriptor, kAccessList);  // it may have inherited one
  // What the former group was allowed is not for another one. With a list, the mode tells less.
  fchmod(descriptor, status.st_mode & (same_group && size <= 0 ? 0777 : 0707));
}

}  // namespace

ObjectPtr<IIO> OpenToRead(const Host& host, const std::filesystem::path& path) {
  // Who reads and shares everything waits for nobody's lock.
  constexpr std::uint32_t kShareAll = kFileShareRead | kFileShareWrite | kFileShareDelete;
  ObjectPtr<IIO> file;
  const result_t result = host.Make<IFileIoFactory>(CLSID_FileIoFactory)
                              ->CreateFileA(WidePath(path).c_str(), kFileRead, kShareAll,
                                            kFileOpenExisting, 0, file.Ref());
  ThrowIfFailedOn(path.native(), result);
  return file;
}

NewFile::NewFile(const Host& host, const std::filesystem::path& path)
    : path_(path), part_(NameBeside(path)) {
  // The rename would put it in the place of a device, too.
  if (const auto former = status(path); exists(former) && !is_regular_file(former)) {
    throw std::runtime_error(path.string() + " is not a file");
  }
  CheckWriting(path, host.Make<IFileIoFactory>(CLSID_FileIoFactory)
                         ->CreateFileA(WidePath(part_).c_str(), kFileWrite, 0, kFileCreateNew,
                                       kFileNormal, io_.Ref()));
  TakeRightsOf(path, io_.get());
}

NewFile::~NewFile() {
  std::error_code ignored;
  if (io_) std::filesystem::remove(part_, ignored);
}

std::uintmax_t NewFile::Keep() {
  CheckWriting(path_, io_->Flush());
  const std::uintmax_t size = file_size(part_);
  std::filesystem::rename(part_, path_);
  io_.reset();
  return size;
}

CaFile::CaFile(const std::filesystem::path& path) : pem_(ReadWhole(path)) {
  const std::string_view text(reinterpret_cast<const char*>(pem_.data()), pem_.size());
  if (text.find("CERTIFICATE-----") == text.npos) {
    throw std::runtime_error("no certificates in " + path.string());
  }
}

}  // namespace oxu::host
