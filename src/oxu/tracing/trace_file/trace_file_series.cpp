/*
 * Keeps a list of the series' files, newest first, in step with their folder. The constructor
 * opens the folder and lists it; Begin then puts a new file at the front, or Continue reopens the
 * one that is there. TakeOutdated cuts the tail off the list and returns it with its own hold on
 * the folder, so that the slow deletion can run apart from the series. Nothing here locks: the
 * caller must let one thread at a time use the series.
 */
#include "oxu/tracing/trace_file/trace_file_series.h"

#include <algorithm>
#include <utility>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/file/directory.h"
#include "oxu/runtime/file/path.h"
#include "oxu/runtime/file/scoped_revert_to_self.h"
#include "oxu/tracing/trace_file/open_trace_file.h"
#include "oxu/tracing/trace_file/restore_text.h"
#include "oxu/tracing/trace_file/trace_file_text.h"
#include "platform/files/access_text.h"
#include "platform/files/directory.h"
#include "platform/files/file_compression.h"
#include "platform/process/identity.h"

namespace oxu {
namespace {

// Files grow ahead of their text in whole blocks, whose number is anything on a full disk.
constexpr std::uint64_t kSeriesBlock = 512;

struct Place {
  wstring_t folder;
  wstring_t base;
};

// The base may have folders of its own.
Place PlaceOf(const RotatingFileChannelSettings& settings) {
  // Folder "logs" and base "app/trace" are joined and cut again before the last name: the folder
  // becomes logs/app/ and the base trace.
  wstring_t path = settings.folder;
  if (!path.empty()) filesystem::EnsureTrailingSeparator(path);
  path += settings.base_name;
  const char16_t* const name = filesystem::FindFileName(path.begin(), path.end());
  Place place{{path.begin(), name}, {name, path.end()}};
  if (place.folder.empty()) place.folder = u"./";
  return place;
}

}  // namespace

TraceFileSeries::TraceFileSeries(const RotatingFileChannelSettings& settings, bool shared)
    : path_(PlaceOf(settings).folder),
      names_(PlaceOf(settings).base, settings.naming == kTraceFileFixed,
             settings.process_id_in_name),
      maximum_files_(settings.maximum_files),
      maximum_total_size_(settings.maximum_total_size),
      security_(settings.security),
      compressed_(settings.compression == 1),
      shared_(shared) {
  const security::ScopedRevertToSelf as_process;
  // List reads through folder_, so the folder has to be open first.
  ThrowIfFailed(OpenFolder());
  List();
}

// Makes it when it is missing. A shared one is opened once: nobody who exchanges it for another, or
// for a link, holds up the log.
result_t TraceFileSeries::OpenFolder() {
  if (shared_ && folder_) return sOk;
  const auto links = shared_ ? platform::Folder::Links::kRefuse : platform::Folder::Links::kFollow;
  const auto folder = std::make_shared<platform::Folder>();
  platform::Error error = folder->Open(path_, links);
  if (error == platform::kPathNotFound) {
    if (const result_t made = filesystem::CreateDirectories(path_); Failed(made)) return made;
    error = folder->Open(path_, links);
  }
  // On failure folder_ stays what it was.
  if (!error) folder_ = folder;
  return Win32ErrorToResult(error);
}

void TraceFileSeries::List() {
  files_.clear();
  platform::DirectoryReader entries;
  platform::Error error = entries.Open(*folder_);
  bool more = true;
  for (std::u16string entry; !error;) {
    // The loop ends at an error or after the last entry. Only an error of the reader itself is
    // kept for the throw below; a file whose information can't be read is merely skipped.
    error = entries.Next(&entry, &more);
    if (error || !more) break;
    const wstring_t name(entry);
    platform::FileInformation data;
    if (!names_.Include(name) || entries.GetInformation(&data)) continue;
    // Files of other users don't count towards the limits and so aren't deleted for them either.
    if (shared_ && !data.is_own) continue;
    // A size of 1024 is looked into, one of 1000 isn't. RestoreText gets the address of the size,
    // so the entry below is made after it.
    if (data.size != 0 && data.size % kSeriesBlock == 0) {
      // Either someone is writing to it, who keeps us out, or was killed.
      filesystem::File file;
      if (Succeeded(OpenTraceFile(*folder_, name, shared_, platform::kShareDelete,
                                  platform::kOpenExisting, &file))) {
        (void)RestoreText(file, &data.size);
      }
    }
    files_.push_back({name, data.size, {data.last_write_time}});
  }
  ThrowIfFailed(Win32ErrorToResult(error));

  // Descending names put the latest time first and, within one stem, the highest index. A name
  // without index comes after those with one, because '.' sorts before '_'.
  std::sort(files_.begin(), files_.end(),
            [](const Entry& a, const Entry& b) { return a.name > b.name; });
  if (!names_.fixed() || files_.empty()) return;
  // With 9999, 9998, 0002 and 0001, where the last two were written later, the order becomes 0002,
  // 0001, 9999, 9998. The time is copied because the partition moves the entries.
  if (files_.front().name.ends_with(u"_9999.log")) {
    // Then the numbers begin anew: files with smaller ones may be newer.
    const datetime_t written = files_.front().written;
    std::stable_partition(files_.begin(), files_.end(),
                          [&](const Entry& file) { return file.written > written; });
  }
  // With a fixed name the file without number is the one last begun, though sorting has put it at
  // the end.
  const wstring_t unnumbered = TraceFileNames::Complete(names_.MakeStem({}, 0), 0);
  std::stable_partition(files_.begin(), files_.end(),
                        [&](const Entry& file) { return file.name == unnumbered; });
}

result_t TraceFileSeries::Begin(datetime_t wall_time, MappedText& text) {
  const security::ScopedRevertToSelf as_process;
  const wstring_t stem = names_.MakeStem(wall_time, platform::CurrentProcessId());
  constexpr int kAttempts = 10;
  for (int attempt = 1;; ++attempt) {
    // Done for each attempt, so a folder that was removed meanwhile is made again.
    if (const result_t result = OpenFolder(); Failed(result)) return result;
    // Where somebody keeps taking the newest file's name, it gets a number.
    const bool numbered = shared_ && attempt > kAttempts / 2;
    const result_t result = TryBegin(stem, numbered, text);
    // Another user's file may have come to stand there just now.
    const bool taken = result == eSharingViolation || result == eAlreadyExists ||
                       (result == eAccessDenied && shared_);
    const bool gone = result == eFileNotFound || result == ePathNotFound;
    // A taken name is tried again after a new listing, which lets NextIndex go past the other's
    // file. A missing path is tried again only when shared; otherwise the folder has just been
    // opened anew, and the error is final.
    if ((!taken && !(gone && shared_)) || attempt == kAttempts) return result;
    if (gone) {
      // Without this, OpenFolder would keep the lost folder of a shared series. The entries
      // belonged to it and go too.
      folder_ = nullptr;
      files_.clear();
    } else {
      List();  // there are files of another process
    }
  }
}

// The access text is read first, so that a bad one fails before a file is renamed or created.
result_t TraceFileSeries::TryBegin(const wstring_t& stem, bool numbered, MappedText& text) {
  platform::AccessList access;
  if (!security_.empty()) {
    const platform::Error error = platform::ReadAccessText(security_, &access);
    if (error) return Win32ErrorToResult(error);
  }

  wstring_t name = FindFreeName(stem, numbered ? 1 : 0);
  // With base.log and base_0002.log, `name` is base_0003.log: base.log is renamed to that, and the
  // new file becomes base.log. When another user holds base.log, the new file keeps the number
  // instead.
  if (names_.fixed()) {
    const wstring_t unnumbered = TraceFileNames::Complete(stem, 0);
    const bool is_newest = !files_.empty() && files_.front().name == unnumbered;
    if (is_newest) {
      if (const result_t result = NumberNewest(name); Failed(result)) return result;
    }
    if (is_newest || (!numbered && !IsTaken(unnumbered))) name = unnumbered;
  }

  // Makes room now, so that the insertion at the end needs no memory once the file is open.
  files_.reserve(files_.size() + 1);
  filesystem::File file;
  result_t result =
      OpenTraceFile(*folder_, name, shared_, platform::kShareDelete, platform::kOpenAlways, &file);
  if (Failed(result)) return result;
  std::uint64_t size = 0;
  result = file.GetSize(&size);
  // kOpenAlways also opens a file that exists. Only an empty one counts as new: it gets the access
  // list and is deleted on failure, while one with text is kept.
  const bool is_new = size == 0;
  if (Succeeded(result) && is_new && !security_.empty()) {
    result = Win32ErrorToResult(platform::WriteAccessList(file.system(), access));
  }
  platform::RequestCompression(file.system(), compressed_);
  if (Succeeded(result)) result = text.Open(std::move(file));
  if (Failed(result)) {
    if (is_new) (void)folder_->DeleteFile(name);
    return result;
  }
  files_.insert(files_.begin(), {std::move(name), size, {}});
  return sOk;
}

wstring_t TraceFileSeries::FindFreeName(const wstring_t& stem, int lowest_index) const {
  int index = std::max(NextIndex(stem), lowest_index);
  wstring_t name = TraceFileNames::Complete(stem, index);
  // Goes on only in a shared series, as IsTaken is false otherwise. At the highest index the name
  // is returned even if taken, and the attempt to use it decides.
  while (IsTaken(name) && index < TraceFileNames::kHighestIndex) {
    name = TraceFileNames::Complete(stem, ++index);
  }
  return name;
}

int TraceFileSeries::NextIndex(const wstring_t& stem) const {
  // With a fixed name the newest file has no number, and the next one the latest.
  const std::size_t count =
      names_.fixed() ? std::min<std::size_t>(files_.size(), 2) : files_.size();
  // Without a file of this stem the result is 0, the name without index. With a fixed name only
  // two entries count, because after the numbers began anew older files have higher ones:
  // base.log, 0002, 9999 gives 3.
  int highest = -1;
  for (std::size_t i = 0; i < count; ++i) {
    highest = std::max(highest, TraceFileNames::IndexOf(files_[i].name, stem).value_or(-1));
  }
  if (highest < TraceFileNames::kHighestIndex) return highest + 1;
  // A fixed name starts again at 1, since 0 is the file being written.
  return names_.fixed() ? 1 : 0;
}

result_t TraceFileSeries::NumberNewest(const wstring_t& name) {
  // Stays valid when `oldest` is erased below, because that entry stands behind the front.
  const wstring_t& from = files_.front().name;
  const auto rename = [&] {
    // If another user's file has this name now, ours is gone: the same case as a missing file.
    if (IsTaken(from)) return platform::Error(platform::kFileNotFound);
    return folder_->RenameFile(from, name, platform::Existing::kKeep);
  };
  platform::Error error = rename();
  const auto oldest = std::find_if(files_.begin(), files_.end(),
                                   [&](const Entry& file) { return file.name == name; });
  // Only a file of the list makes way. For an unlisted one, or one that Delete leaves because it
  // is being written to, the error goes back to Begin, which lists the folder again.
  if (error == platform::kAlreadyExists && oldest != files_.end()) {
    // The numbers have begun anew.
    Outdated{folder_, {name}, shared_}.Delete();
    files_.erase(oldest);
    error = rename();
  }
  if (error == platform::kFileNotFound || error == platform::kPathNotFound) {
    // Someone has taken it away, and may have put another one there since.
    files_.erase(files_.begin());
    return sOk;
  }
  if (!error) files_.front().name = name;
  return Win32ErrorToResult(error);
}

bool TraceFileSeries::IsTaken(const wstring_t& name) const {
  platform::FileInformation information;
  // A file that is missing or can't be queried counts as free.
  return shared_ && !folder_->GetInformation(name, &information) && !information.is_own;
}

result_t TraceFileSeries::Continue(MappedText& text, datetime_t* begun) {
  if (files_.empty()) return eNotFound;
  const security::ScopedRevertToSelf as_process;
  const wstring_t& name = files_.front().name;
  filesystem::File file;
  // kOpenExisting makes a file that was deleted since the listing an error, instead of beginning
  // an empty one in its place.
  const result_t result = OpenTraceFile(*folder_, name, shared_, platform::kShareDelete,
                                        platform::kOpenExisting, &file);
  if (Failed(result)) return result;
  // The creation time serves only names without a time of their own. It is converted because the
  // times in names are those on the wall.
  platform::FileInformation information;
  if (const platform::Error error = file.system().GetInformation(&information)) {
    return Win32ErrorToResult(error);
  }
  *begun = names_.TimeOf(name).value_or(ToWallTime({information.creation_time}));
  return text.Open(std::move(file));
}

// Zero means no limit. With a total of 100 and sizes 60, 30 and 20, the sums are 60, 90 and 110,
// so two files stay. From the first one in excess all older ones go, however small.
TraceFileSeries::Outdated TraceFileSeries::TakeOutdated() {
  std::size_t kept = 0;
  std::uint64_t total = 0;
  for (; kept != files_.size(); ++kept) {
    total += files_[kept].size;
    const bool too_many = maximum_files_ != 0 && kept >= maximum_files_;
    const bool too_much = maximum_total_size_ != 0 && total > maximum_total_size_;
    if (kept != 0 && (too_many || too_much)) break;
  }
  Outdated outdated{folder_, {}, shared_};
  for (std::size_t i = kept; i != files_.size(); ++i) outdated.names.push_back(files_[i].name);
  files_.resize(kept);
  return outdated;
}

void TraceFileSeries::Outdated::Delete() const {
  // Without sharing for writing, opening fails while somebody has the file open to write.
  // kShareDelete lets the deletion go ahead while this handle is still open.
  constexpr std::uint32_t kUnlessWritten =
      platform::kAccessRead | platform::kShareRead | platform::kShareDelete;
  // The folder may be null when there are no names.
  if (names.empty()) return;
  const security::ScopedRevertToSelf as_process;
  for (const wstring_t& name : names) {
    platform::File file;
    platform::FileInformation information;
    if (folder->OpenFile(name, kUnlessWritten, platform::kOpenExisting, 0, &file) ==
        platform::kSharingViolation) {
      continue;
    }
    if (shared && (file.GetInformation(&information) || !information.is_own)) continue;
    (void)folder->DeleteFile(name);
  }
}

}  // namespace oxu
