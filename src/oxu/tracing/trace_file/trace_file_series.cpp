#include "oxu/tracing/trace_file/trace_file_series.h"

#include <algorithm>
#include <utility>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/file/directory.h"
#include "oxu/runtime/file/path.h"
#include "oxu/tracing/trace_file/open_trace_file.h"
#include "oxu/tracing/trace_file/restore_text.h"
#include "oxu/tracing/trace_file/trace_file_text.h"
#include "platform/files/access_text.h"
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
    : folder_(PlaceOf(settings).folder),
      names_(PlaceOf(settings).base, settings.naming == kTraceFileFixed,
             settings.process_id_in_name),
      maximum_files_(settings.maximum_files),
      maximum_total_size_(settings.maximum_total_size),
      security_(settings.security),
      compressed_(settings.compression == 1),
      shared_(shared) {
  ThrowIfFailed(filesystem::CreateDirectories(folder_));
  List();
}

void TraceFileSeries::List() {
  files_.clear();
  filesystem::DirectoryIterator entry;
  result_t result = entry.Open(folder_);
  for (; result == sOk; result = entry.Next()) {
    filesystem::FileAttributesData data;
    if (!names_.Include(entry.name()) || Failed(entry.GetData(&data))) continue;
    if (data.size != 0 && data.size % kSeriesBlock == 0) {
      // Either someone is writing to it, who keeps us out, or was killed.
      filesystem::File file;
      if (Succeeded(OpenTraceFile(PathOf(entry.name()), shared_, platform::kShareDelete,
                                  platform::kOpenExisting, &file))) {
        (void)RestoreText(file, &data.size);
      }
    }
    files_.push_back({entry.name(), data.size, data.last_write_time});
  }
  ThrowIfFailed(result);

  std::sort(files_.begin(), files_.end(),
            [](const Entry& a, const Entry& b) { return a.name > b.name; });
  if (!names_.fixed() || files_.empty()) return;
  if (files_.front().name.ends_with(u"_9999.log")) {
    // Then the numbers begin anew: files with smaller ones may be newer.
    const datetime_t written = files_.front().written;
    std::stable_partition(files_.begin(), files_.end(),
                          [&](const Entry& file) { return file.written > written; });
  }
  const wstring_t unnumbered = TraceFileNames::Complete(names_.MakeStem({}, 0), 0);
  std::stable_partition(files_.begin(), files_.end(),
                        [&](const Entry& file) { return file.name == unnumbered; });
}

result_t TraceFileSeries::Begin(datetime_t wall_time, MappedText& text) {
  const wstring_t stem = names_.MakeStem(wall_time, platform::CurrentProcessId());
  constexpr int kAttempts = 10;
  for (int attempt = 1;; ++attempt) {
    if (const result_t result = filesystem::CreateDirectories(folder_); Failed(result)) {
      return result;
    }
    const result_t result = TryBegin(stem, text);
    const bool taken = result == eSharingViolation || result == eAlreadyExists;
    if (!taken || attempt == kAttempts) return result;
    List();  // there are files of another process
  }
}

result_t TraceFileSeries::TryBegin(const wstring_t& stem, MappedText& text) {
  platform::AccessList access;
  if (!security_.empty()) {
    const platform::Error error = platform::ReadAccessText(security_, &access);
    if (error) return Win32ErrorToResult(error);
  }

  const int index = NextIndex(stem);
  wstring_t name = TraceFileNames::Complete(stem, index);
  if (names_.fixed() && index != 0) {
    const wstring_t unnumbered = TraceFileNames::Complete(stem, 0);
    if (files_.front().name == unnumbered) {
      if (const result_t result = NumberNewest(name); Failed(result)) return result;
    }
    name = unnumbered;
  }

  files_.reserve(files_.size() + 1);
  const wstring_t path = PathOf(name);
  filesystem::File file;
  result_t result =
      OpenTraceFile(path, shared_, platform::kShareDelete, platform::kOpenAlways, &file);
  if (Failed(result)) return result;
  std::uint64_t size = 0;
  result = file.GetSize(&size);
  const bool is_new = size == 0;
  if (Succeeded(result) && is_new && !security_.empty()) {
    result = Win32ErrorToResult(platform::WriteAccessList(file.system(), access));
  }
  platform::RequestCompression(file.system(), compressed_);
  if (Succeeded(result)) result = text.Open(std::move(file));
  if (Failed(result)) {
    if (is_new) filesystem::DeleteFile(path);
    return result;
  }
  files_.insert(files_.begin(), {std::move(name), size, {}});
  return sOk;
}

int TraceFileSeries::NextIndex(const wstring_t& stem) const {
  // With a fixed name the newest file has no number, and the next one the latest.
  const std::size_t count =
      names_.fixed() ? std::min<std::size_t>(files_.size(), 2) : files_.size();
  int highest = -1;
  for (std::size_t i = 0; i < count; ++i) {
    highest = std::max(highest, TraceFileNames::IndexOf(files_[i].name, stem).value_or(-1));
  }
  if (highest < TraceFileNames::kHighestIndex) return highest + 1;
  return names_.fixed() ? 1 : 0;
}

result_t TraceFileSeries::NumberNewest(const wstring_t& name) {
  const wstring_t from = PathOf(files_.front().name);
  const wstring_t to = PathOf(name);
  const auto rename = [&] { return platform::RenameFile(from, to, platform::Existing::kKeep); };
  platform::Error error = rename();
  const auto oldest = std::find_if(files_.begin(), files_.end(),
                                   [&](const Entry& file) { return file.name == name; });
  if (error == platform::kAlreadyExists && oldest != files_.end()) {
    // The numbers have begun anew.
    Delete(to);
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

result_t TraceFileSeries::Continue(MappedText& text, datetime_t* begun) {
  if (files_.empty()) return eNotFound;
  const wstring_t& name = files_.front().name;
  filesystem::File file;
  const result_t result =
      OpenTraceFile(PathOf(name), shared_, platform::kShareDelete, platform::kOpenExisting, &file);
  if (Failed(result)) return result;
  platform::FileInformation information;
  if (const platform::Error error = file.system().GetInformation(&information)) {
    return Win32ErrorToResult(error);
  }
  *begun = names_.TimeOf(name).value_or(ToWallTime({information.creation_time}));
  return text.Open(std::move(file));
}

std::vector<wstring_t> TraceFileSeries::TakeOutdated() {
  std::size_t kept = 0;
  std::uint64_t total = 0;
  for (; kept != files_.size(); ++kept) {
    total += files_[kept].size;
    const bool too_many = maximum_files_ != 0 && kept >= maximum_files_;
    const bool too_much = maximum_total_size_ != 0 && total > maximum_total_size_;
    if (kept != 0 && (too_many || too_much)) break;
  }
  std::vector<wstring_t> outdated;
  for (std::size_t i = kept; i != files_.size(); ++i) outdated.push_back(PathOf(files_[i].name));
  files_.resize(kept);
  return outdated;
}

void TraceFileSeries::Delete(const wstring_t& path) {
  constexpr std::uint32_t kUnlessWritten =
      platform::kAccessRead | platform::kShareRead | platform::kShareDelete;
  filesystem::File file;
  if (file.Open(path, kUnlessWritten, platform::kOpenExisting) == eSharingViolation) return;
  filesystem::DeleteFile(path);
}

}  // namespace oxu
