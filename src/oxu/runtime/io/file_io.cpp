#include "oxu/runtime/io/file_io.h"

#include <mutex>
#include <optional>
#include <shared_mutex>
#include <utility>

#include <oxu/runtime/file_io.h>

#include "oxu/runtime/file/file.h"
#include "oxu/runtime/io/file_properties.h"
#include "oxu/runtime/object/object.h"

namespace oxu {
namespace {

class FileIo : public Implements<IIO, IDeletableIO, IAccessModeIO, IRandomAccessIO,
                                 IDeleteOnRelease, IIOProperties> {
 public:
  // `file` is open, with the access and share modes of `access`.
  FileIo(filesystem::File file, wstring_view_t path, std::uint32_t access)
      : file_(std::move(file)),
        properties_(static_cast<IIO*>(this), path),
        access_(access & kAccessBits),
        share_(access & ~kAccessBits) {}

  ~FileIo() {
    // Once it has been deleted, the path may be another's file.
    if (delete_on_release_ && !deletion_) FileIo::Delete();
  }

  result_t QueryInterface(iid_t id, void** out) override {
    if (id != IFileProperties::Id) return Implements::QueryInterface(id, out);
    AddRef();
    *out = static_cast<IFileProperties*>(&properties_);
    return sOk;
  }

  // IIO
  result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) override {
    const std::shared_lock lock(mutex_);
    return file_.Read(buffer, size, read);
  }
  result_t Write(const void* data, std::uint32_t size, std::uint32_t* written) override {
    const std::shared_lock lock(mutex_);
    return file_.Write(data, size, written);
  }
  result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) override {
    const std::shared_lock lock(mutex_);
    return file_.Seek(origin, offset, position);
  }
  result_t GetPosition(std::uint64_t* position) override {
    const std::shared_lock lock(mutex_);
    return file_.Seek(kSeekCurrent, 0, position);
  }

  // IIO and IRandomAccessIO
  result_t GetSize(std::uint64_t* size) override {
    const std::shared_lock lock(mutex_);
    return file_.GetSize(size);
  }
  result_t SetSize(std::uint64_t size) override {
    const std::shared_lock lock(mutex_);
    return file_.SetSize(size);
  }
  result_t Flush() override {
    const std::shared_lock lock(mutex_);
    return file_.Flush();
  }

  // IRandomAccessIO
  result_t ReadAt(std::uint64_t position, ByteRange* range) override {
    if (range->begin == range->end) return sOk;
    const std::shared_lock lock(mutex_);
    if (file_.IsOpen()) return file_.ReadAt(position, range);
    range->end = range->begin;
    return eUnspecified;
  }
  result_t WriteAt(std::uint64_t position, ByteRange* range) override {
    if (range->begin == range->end) return sOk;
    const std::shared_lock lock(mutex_);
    if (!deletion_) return file_.WriteAt(position, range);
    range->end = range->begin;
    return eOutOfSpace;
  }

  // IDeletableIO
  result_t Delete() override {
    std::unique_lock lock(mutex_);
    if (deletion_ == sOk) return eFileNotFound;
    file_.Close();
    const result_t result = filesystem::DeleteFile(properties_.path());
    deletion_ = result;
    const auto listeners = std::exchange(listeners_, {});
    lock.unlock();  // a listener may call back
    for (const auto& listener : listeners) listener->OnDeleted(result);
    return result;
  }

  // IDeleteOnRelease
  result_t DeleteOnRelease(DeletionListener* listener) override {
    std::unique_lock lock(mutex_);
    delete_on_release_ = true;
    if (!listener) return sOk;
    if (const std::optional<result_t> deletion = deletion_) {
      lock.unlock();
      listener->OnDeleted(*deletion);
      return sOk;
    }
    return Guarded([&] { listeners_.push_back(ObjectPtr(listener)); });
  }

  // IAccessModeIO
  result_t GetAccessMode(std::uint32_t* access) override {
    const std::shared_lock lock(mutex_);
    *access = access_;
    return sOk;
  }
  // The position starts anew. After a failure the file is closed until another call opens it.
  result_t SetAccessMode(std::uint32_t access) override {
    const std::lock_guard lock(mutex_);
    if (deletion_) return eFileNotFound;
    if (access == access_ && file_.IsOpen()) return sOk;
    access_ = access;
    file_.Close();  // else it could refuse the new one
    return file_.Open(properties_.path(), share_ | access_, platform::kOpenExisting);
  }
  result_t Reserved(std::uint32_t*) override { return eNotImplemented; }

  // IIOProperties
  result_t GetProperty(std::uint32_t id, variant_t* value) override {
    if (!value) return eInvalidArgument;
    if (id != kIoPropertyOsHandle) return eNotSupported;
    const std::shared_lock lock(mutex_);
    *value = std::int64_t{file_.system().descriptor()};
    return sOk;
  }
  result_t SetProperty(std::uint32_t, const variant_t*) override { return eNotSupported; }
  result_t EnumProperties(IPropertyEnumerator**) override { return eNotSupported; }
  result_t GetPropertyCount(std::uint32_t*) override { return eNotSupported; }

 private:
  static constexpr std::uint32_t kAccessBits = 0xFFFF;

  // A peer can make several calls at once. The file must not be closed under one of them, which
  // would go on with whatever is given the descriptor's number next.
  std::shared_mutex mutex_;
  filesystem::File file_;
  FileProperties properties_;
  std::uint32_t access_;
  const std::uint32_t share_;
  std::optional<result_t> deletion_;  // its result, once there was one
  bool delete_on_release_ = false;
  vector_t<ObjectPtr<DeletionListener>> listeners_;
};

}  // namespace

result_t OpenFileAsIo(wstring_view_t path, std::uint32_t access, std::uint32_t disposition,
                      ObjectPtr<IIO>& out, std::uint32_t options) {
  return Guarded([&] {
    filesystem::File file;
    const result_t result = file.Open(path, access, disposition, options);
    if (Succeeded(result)) out = Object<FileIo>::New(std::move(file), path, access);
    return result;
  });
}

}  // namespace oxu
