/*
 * Makes streams over temporary files, with a memory cache in front of the file when one can be
 * had. The constructor looks up the cache manager and settles the folder once. Both forms of
 * CreateTemporaryIo then go through Create, which makes the file stream first and asks CreateCache
 * for a cache backed by it. Trouble with the manager, the folder or the cache doesn't reach the
 * caller as a failure: he gets an uncached stream, or one in another folder.
 */
#include "filesystem_services/io_factories/temporary_io_factory.h"

#include <new>
#include <optional>

#include <oxu/filesystem_services/temporary_io.h>
#include <oxu/memory/memory_cache.h>
#include <oxu/runtime/host_services.h>

#include "filesystem_services/io_factories/cached_temporary_io.h"
#include "filesystem_services/io_factories/temporary_file_io.h"
#include "oxu/runtime/file/temp_path.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace oxu {
namespace {

class TemporaryIoFactory : public ObjectBase,
                           public Implements<ITemporaryIoFactory, IPriorityTemporaryIoFactory> {
 public:
  explicit TemporaryIoFactory(IServiceLocator* locator) : ObjectBase(locator) {
    // A failure leaves the pointer null, which CreateCache takes to mean that streams go uncached.
    if (const result_t result = GetInterface(locator, cache_manager_); Failed(result)) {
      Trace(tracer(), kTraceError) << "TemporaryIoFactory\tCannot get cache manager: " << result
                                   << " - temporary files will not be cached";
    }
    ChooseFolder();
  }

  result_t CreateTemporaryIo(IIO** out) override { return Create(std::nullopt, out); }
  result_t CreateTemporaryIo(std::uint8_t priority, IIO** out) override {
    return Create(priority, out);
  }

 private:
  void ChooseFolder();
  result_t Create(std::optional<std::uint8_t> priority, IIO** out) const;
  // Null when there is none to be had.
  ObjectPtr<IRandomAccessIO> CreateCache(std::optional<std::uint8_t> priority,
                                         IRandomAccessIO* backing) const;

  ObjectPtr<IMemoryCacheManager> cache_manager_;
  wstring_t folder_;  // empty: the system's, as it is when a file is made
};

void TemporaryIoFactory::ChooseFolder() {
  ObjectPtr<IEnvironment> environment;
  if (const result_t result = GetInterface(GetServiceLocator(), environment); Failed(result)) {
    Trace(tracer(), kTraceError) << "TemporaryIoFactory\tCannot get oxu::IEnvironment: " << result
                                 << " - can't generate names for temp files";
  } else {
    const result_t expanded = environment->Expand(u"%TempIODirectory%", &folder_);
    // A percent sign left in the result counts as a failure even when the call has succeeded, as
    // when "%TempIODirectory%" comes back unchanged.
    if (Succeeded(expanded) && folder_.find(u'%') == folder_.npos) return;
    // Drops what the expansion has left, so that unexpanded text can't pass for a folder if
    // GetTempPath fails too.
    folder_.clear();
    Trace(tracer(), kTraceError)
        << "TemporaryIoFactory\tCannot ExpandEnvironmentVar %TempIODirectory%: " << expanded
        << " - will use the common temporary directory of the operating system";
  }
  // Reached without an environment as well as after a failed expansion.
  if (const result_t result = filesystem::GetTempPath(folder_); Failed(result)) {
    Trace(tracer(), kTraceError) << "TemporaryIoFactory\tCannot oxu::filesystem::GetTempPath: "
                                 << result;
  }
}

result_t TemporaryIoFactory::Create(std::optional<std::uint8_t> priority, IIO** out) const {
  try {
    ObjectPtr<TemporaryFileIo> file = Object<TemporaryFileIo>::New(folder_);
    ObjectPtr<IRandomAccessIO> cache = CreateCache(priority, file.get());
    // With a cache, both references move into one CachedTemporaryIo; without, the file stream
    // itself is handed out. Either way `relinquish` passes the one reference on to the caller.
    if (cache) {
      *out = Object<CachedTemporaryIo>::New(std::move(file), std::move(cache)).relinquish();
    } else {
      *out = file.relinquish();
    }
    return sOk;
  } catch (const std::bad_alloc&) {
    return eUnexpected;
  }
}

ObjectPtr<IRandomAccessIO> TemporaryIoFactory::CreateCache(std::optional<std::uint8_t> priority,
                                                           IRandomAccessIO* backing) const {
  ObjectPtr<IRandomAccessIO> cache;
  if (!cache_manager_) return cache;
  CacheSourceSettings settings{
      .sector_size = kTemporaryIoSector,
      .private_sectors = 2,
      .flags = CacheSourceSettings::kNoFlushOnClose | CacheSourceSettings::kWholeSectors,
  };
  // The priority is a wish. If the manager lacks the interface for it, the call fails or it yields
  // no cache, control falls through to the ordinary CreateCache below with the same settings.
  if (priority) {
    settings.priority = *priority;
    ObjectPtr<IPriorityMemoryCacheManager> manager;
    if (const result_t asked = oxu::QueryInterface(cache_manager_.get(), manager); Failed(asked)) {
      Trace(tracer(), kTraceError)
          << "TemporaryIoFactory\tFailed query_interface_cast IPriorityMemoryCacheManager: "
          << asked;
    } else if (const result_t created =
                   manager->CreateCacheWithPriority(&settings, backing, cache.Ref());
               Failed(created)) {
      Trace(tracer(), kTraceError)
          << "TemporaryIoFactory\tFailed CreateCacheWithPriority: " << created;
    } else if (cache) {
      return cache;
    }
  }
  // Create takes a pointer that isn't null for a working cache, so nothing may stay in it after a
  // failure.
  if (Failed(cache_manager_->CreateCache(&settings, backing, cache.Ref()))) cache.reset();
  return cache;
}

}  // namespace

IObject* CreateTemporaryIoFactory(const ConstructionContext& context) {
  // The class implements two interfaces, and the cast names the one through which the object is
  // seen as an IObject.
  return static_cast<ITemporaryIoFactory*>(
      Object<TemporaryIoFactory>::New(context.locator).relinquish());
}

}  // namespace oxu
