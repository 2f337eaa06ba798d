/*
 * One loop turns notices of deleted lock files into calls to subscribers. Subscribe and
 * Unsibscribe keep a map from folder to lock file name to subscriptions, with one watch entry per
 * folder, and Listen waits for the watcher or for Stop. The map and its watches are changed under
 * section_, while subscribers are called from copies after it is released. Run holds running_ for
 * as long as the loop lasts, which is how Stop can wait for its end.
 */
#include "filesystem_services/shared_file/shared_files_monitor.h"

#include <ios>
#include <utility>

#include "filesystem_services/shared_file/shared_file_path.h"
#include "filesystem_services/shared_file/shared_file_trace.h"
#include "oxu/runtime/sync/guards.h"

namespace oxu {
namespace {

struct Place {
  wstring_t directory;
  wstring_t lock_name;
};

// Gives the two map keys of an accessor: "C:\d\a.txt" becomes "C:\d" and "a.txt.new". A bare file
// name has no directory part and is filed under ".".
Place PlaceOf(ISharedFileAccessor* accessor) {
  wstring_t path;
  ThrowIfFailed(accessor->GetPath(&path));
  const wstring_view_t directory = DirectoryOf(path);
  return {wstring_t(directory.empty() ? u"." : directory),
          wstring_t(FileNameOf(path)) + kLockSuffix};
}

}  // namespace

SharedFilesMonitor::SharedFilesMonitor(IServiceLocator* locator) : ObjectBase(locator) {
  ThrowIfFailed(Win32ErrorToResult(watcher_.Open()));
}

result_t SharedFilesMonitor::Subscribe(ISharedFileAccessor* accessor,
                                       ISharedFileSubscriber* subscriber) {
  if (!subscriber) return eInvalidArgument;
  return Guarded(tracer(), kSharedFileTag, [&] {
    // The accessor is asked for its path before the lock is taken, so its code does not run under
    // section_.
    const Place place = PlaceOf(accessor);
    const CriticalSectionGuard guard(section_);
    // Stop sets the flag before it takes this lock to empty the map. A subscription therefore
    // either gets in early enough to be swept out with the others or is refused here.
    if (stopping_) return eUnspecified;
    SharedFileTrace(tracer(), kTraceDebug)
        << "temporary_trace: DirectoryPath = \"" << place.directory << '"';

    const auto [known, is_new] = directories_.try_emplace(place.directory);
    Directory& directory = known->second;
    if (is_new) {
      SharedFileTrace(tracer(), kTraceDebug) << "temporary_trace: Inserting new directory info...";
      // A folder that can't be watched must leave no entry, or the next Subscribe would find it
      // known and report success without a watch.
      if (watcher_.Add(place.directory, &directory.watches)) {
        watcher_.Remove(directory.watches);
        directories_.erase(known);
        ThrowCheckFailed();
      }
      TraceWatched(place.directory);
    }
    // Subscribing the same pair again keeps the first entry and still answers sOk, so a single
    // Unsibscribe ends it. The stored pointers hold the objects whose addresses form the key.
    directory.files[place.lock_name].try_emplace(
        {accessor, subscriber}, Subscription{ObjectPtr(accessor), ObjectPtr(subscriber)});
    return sOk;
  });
}

result_t SharedFilesMonitor::Unsibscribe(ISharedFileAccessor* accessor,
                                         ISharedFileSubscriber* subscriber) {
  return Guarded(
      tracer(), kSharedFileTag, [&] {
        const Place place = PlaceOf(accessor);
        Subscriptions::node_type ended;  // the subscriber may die with it: not under the lock
        // Declared after `ended`, so it is destroyed first and the lock is free when the
        // subscription goes.
        const CriticalSectionGuard guard(section_);

        const auto directory = directories_.find(place.directory);
        if (directory == directories_.end()) {
          Trace(tracer(), kTraceInfo)
              << "SharedFilesMonitor - no files is monitored in this directory:" << place.directory;
          return eNotFound;
        }
        auto& files = directory->second.files;
        const auto file = files.find(place.lock_name);
        if (file != files.end()) ended = file->second.extract({accessor, subscriber});
        if (!ended) {
          Trace(tracer(), kTraceInfo)
              << "SharedFilesMonitor::Unsibscribe - no such (accessor, subscriber) pair subscribed";
          return eNotFound;
        }

        // Emptied levels are removed at once: the last subscription takes its file with it, and
        // the last file takes the folder and its watches.
        if (file->second.empty()) files.erase(file);
        if (files.empty()) watcher_.Remove(directories_.extract(directory).mapped().watches);
        return sOk;
      });
}

result_t SharedFilesMonitor::Run(void*) {
  const std::lock_guard running(running_);
  return Guarded(tracer(), kSharedFileTag, [&] { Listen(); });
}

void SharedFilesMonitor::Stop() {
  // The flag must be set before the event, or the loop could use up the wake-up, still read false
  // and wait again.
  stopping_ = true;
  wake_.Set();
  // Blocks until a running loop has returned. A Run that starts later finds the flag set and
  // leaves without waiting.
  running_.lock();
  running_.unlock();

  // Outlives the guard below, so the subscriptions are released after the lock is.
  std::map<wstring_t, Directory> ended;
  const CriticalSectionGuard guard(section_);
  ended.swap(directories_);
  for (const auto& [path, directory] : ended) watcher_.Remove(directory.watches);
}

void SharedFilesMonitor::Listen() {
  // Nothing tells when a folder that has gone is there again.
  constexpr std::uint32_t kRenewalPeriod = 1000;

  platform::Descriptor notices(watcher_.descriptor());
  platform::Waitable* const sources[] = {&wake_, &notices};
  bool is_moved = false;
  while (!stopping_) {
    // The flag is used up here, so a suspected move causes one full check of the folders. While
    // some folder remains unwatched the wait is cut to 1000 ms and a timeout leads back here to
    // try again; otherwise it has no limit.
    const bool all_watched = RenewWatches(std::exchange(is_moved, false));
    std::size_t source;
    const platform::Error error = platform::WaitForAny(
        sources, &source, all_watched ? platform::kForever : kRenewalPeriod);
    if (error == platform::kTimeout) continue;
    SharedFileTrace(tracer(), kTraceDebug) << "temporary_trace: monitor waked up";
    if (error) {
      SharedFileTrace(tracer(), kTraceError)
          << "monitor wait failed; error: 0x" << std::hex << std::uint32_t{error};
      // Waiting on the event instead of sleeping lets Stop cut the pause short.
      wake_.Wait(kRenewalPeriod);  // for want of descriptors, which passes
    } else if (sources[source] == &wake_) {
      continue;
    }

    SharedFileTrace(tracer(), kTraceDebug)
        << "temporary_trace: begin filesystem changes dispatching";
    Guarded(tracer(), kSharedFileTag, [&] {
      for (const Notice& notice : watcher_.Take()) {
        // Set before the dispatch and kept across the whole batch: one notice of another kind
        // among many removals is enough to have all folders checked in the next round.
        is_moved |= notice.kind != Notice::kRemoved;  // which may have been lost
        Dispatch(notice);
      }
    });
    SharedFileTrace(tracer(), kTraceDebug) << "temporary_trace: end filesystem changes dispatching";
    SharedFileTrace(tracer(), kTraceDebug) << "temporary_trace: object was changed";
  }
  SharedFileTrace(tracer(), kTraceDebug) << "temporary_trace: monitor listening loop complete. "
                                            "Canceling read for all observed directories...";
  SharedFileTrace(tracer(), kTraceDebug) << "temporary_trace: monitor run finished";
}

bool SharedFilesMonitor::RenewWatches(bool is_moved) {
  bool all_watched = true;
  std::vector<Notice> renewed;
  {
    const CriticalSectionGuard guard(section_);
    for (auto& [path, directory] : directories_) {
      const int former = directory.watch();
      if (former != kNoWatch && !is_moved) continue;
      if (watcher_.Add(path, &directory.watches)) {
        SharedFileTrace(tracer(), kTraceError) << "monitor can't start read notification";
        all_watched = false;
      } else if (directory.watch() != former) {
        TraceWatched(path);
        // A changed number means the path was unwatched or now leads elsewhere. If it goes from 5
        // to 7, an overflow notice for 7 makes TakeIn choose every subscription of this folder.
        renewed.push_back({Notice::kOverflow, directory.watch(), {}});
      }
    }
  }
  // Sent only after the block above has released section_, since TakeIn takes it again and
  // subscribers must run without it.
  for (const Notice& notice : renewed) Dispatch(notice);
  return all_watched;
}

void SharedFilesMonitor::Dispatch(const Notice& notice) {
  // Works on copies, so a subscriber may subscribe or unsubscribe during its call without
  // disturbing this loop. It also means that one already chosen can still be called after its
  // Unsibscribe has returned. A failed call is traced and the others still get theirs.
  for (const Subscription& subscription : TakeIn(notice)) {
    const result_t result = Guarded(tracer(), kSharedFileTag, [&] {
      return subscription.subscriber->OnSharedFileChanged(subscription.accessor.get());
    });
    if (Failed(result)) {
      SharedFileTrace(tracer(), kTraceError)
          << "Notification failed with error: " << ResultCodeWithText{result};
    }
  }
}

std::vector<SharedFilesMonitor::Subscription> SharedFilesMonitor::TakeIn(const Notice& notice) {
  std::vector<Subscription> concerned;
  const auto add = [&](const Subscriptions& subscriptions) {
    for (const auto& [key, subscription] : subscriptions) concerned.push_back(subscription);
  };
  const CriticalSectionGuard guard(section_);
  for (auto& [path, directory] : directories_) {
    // A notice with kNoWatch belongs to no single folder and matches all of them. Otherwise only
    // the last watch in a folder's list counts.
    if (notice.watch != kNoWatch && notice.watch != directory.watch()) continue;
    if (notice.kind == Notice::kOverflow) {  // any file may have changed
      for (const auto& [name, subscriptions] : directory.files) add(subscriptions);
    } else if (const auto file = directory.files.find(wstring_t(notice.name));
               file != directory.files.end()) {
      add(file->second);
    }
  }
  return concerned;
}

void SharedFilesMonitor::TraceWatched(const wstring_t& directory) const {
  SharedFileTrace(tracer(), kTraceDebug)
      << "temporary_trace: Adding directory to waitHandles: \"" << directory << '"';
}

}  // namespace oxu
