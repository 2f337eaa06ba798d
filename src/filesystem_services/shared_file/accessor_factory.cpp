/*
 * Makes accessors for shared files, all of which hold the factory's one MonitorHolder. The
 * destructor stops it, and accessors that live longer then get no monitor, though they can still
 * read and write.
 */
#include "filesystem_services/shared_file/accessor_factory.h"

#include "filesystem_services/shared_file/shared_file_accessor.h"
#include "filesystem_services/shared_file/shared_file_path.h"
#include "filesystem_services/shared_file/shared_file_trace.h"
#include "oxu/runtime/file/attributes.h"

namespace oxu {

SharedFileAccessorFactory::SharedFileAccessorFactory(IServiceLocator* locator)
    : ObjectBase(locator), monitor_(std::make_shared<MonitorHolder>()) {}

SharedFileAccessorFactory::~SharedFileAccessorFactory() { monitor_->Stop(); }

result_t SharedFileAccessorFactory::CreateAccessor(const wstring_t& path,
                                                   const std::uint32_t* broken_lock_threshold,
                                                   ISharedFileAccessor** out) {
  if (!broken_lock_threshold) return eInvalidArgument;
  return Guarded(tracer(), kSharedFileTag, [&] {
    // Only the directory has to be there. The file may be missing, since the first write makes it.
    if (filesystem::IsDirectory(DirectoryOf(path)) != sOk) return ePathNotFound;
    *out = Object<SharedFileAccessor>::Type::New(allocator(), GetServiceLocator(), path,
                                                 *broken_lock_threshold, monitor_);
    return sOk;
  });
}

}  // namespace oxu
