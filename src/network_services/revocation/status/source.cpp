/*
 * Brings a check the status of a certificate from the cache or, once for all who ask the same
 * source, from the server. Ask looks at the cache, then meets the others in a Place; the first
 * there starts Refresh, which goes through Fetch, Download and Take and ends with Leave, whose
 * answer wakes the rest. They share a process-wide map of running refreshes under one mutex. An
 * entry must be gone from the map before its news is set.
 */
#include "network_services/revocation/status/source.h"

#include <map>
#include <mutex>

#include <oxu/network_services/http/http_errors.h>

#include "oxu/threading/io_context/timeout.h"
#include "platform/process/process_wide.h"

namespace network_services::certificate_revocation_checker {
namespace {

constexpr std::uint64_t kLongestWait = 10'000;

struct RunningRefresh {
  Completion<Answer> news{nullptr};
  // Begins with the first asker and is shared by later ones: who joins after 4 s can wait for 6 s
  // at most.
  Deadline patience{kLongestWait};  // of those who have a valid answer
};

struct Refreshes {
  std::mutex mutex;  // for looks into the map alone
  std::map<std::string, RunningRefresh> by_source;
};

}  // namespace

// Where those who want a source's news meet: the first of them is to bring it.
class Asker::Place {
 public:
  // try_emplace makes an entry only when none is there, so one Place per running refresh is the
  // first. The entry is copied, as the map may lose it while others still wait.
  explicit Place(std::string source) : source_(std::move(source)) {
    Refreshes& refreshes = platform::ProcessWide<Refreshes>();
    const std::lock_guard lock(refreshes.mutex);
    const auto [entry, is_first] = refreshes.by_source.try_emplace(source_);
    is_first_ = is_first;
    refresh_ = entry->second;
  }
  Place(const Place&) = delete;
  Place& operator=(const Place&) = delete;
  // When the first goes without having left, the others are released with eCancelled and can try
  // for themselves.
  ~Place() {
    if (is_first_ && !refresh_.news.IsDone()) Leave({.result = eCancelled});
  }

  bool is_first() const { return is_first_; }
  const Completion<Answer>& news() const { return refresh_.news; }
  const Deadline& patience() const { return refresh_.patience; }

  // Whoever comes from now on looks at the cache anew.
  void Leave(const Answer& answer) {
    Refreshes& refreshes = platform::ProcessWide<Refreshes>();
    {
      const std::lock_guard lock(refreshes.mutex);
      refreshes.by_source.erase(source_);
    }
    // Set after the erase, so that a woken asker can't join the ended refresh, and outside the
    // lock, as one that runs on at once may claim a place and need the mutex.
    refresh_.news.Set(answer);
  }

 private:
  const std::string source_;
  RunningRefresh refresh_;
  bool is_first_ = false;
};

Task<Answer> Asker::Ask(std::shared_ptr<StatusQuery> query) const {
  for (bool has_waited = false;; has_waited = true) {
    const std::optional<Known> known = query->Look();
    // The first pass takes only an answer that isn't due. After a wait a valid one is enough, or
    // an answer that stays due would keep the loop going.
    if (known && (known->fresh_for > 0 || has_waited)) co_return Answer{.known = *known};
    if (cache_only) co_return Answer{.known = known.value_or(Known())};
    if (caller.IsStopRequested() || stop.IsStopRequested()) co_return Answer{.result = eCancelled};

    const auto place = std::make_shared<Place>(query->source());
    // Refresh takes copies, so it doesn't depend on this asker. It works on the same query from
    // here on, while Ask keeps to its own copy of what was known.
    if (place->is_first()) Refresh(*this, query, place);
    const CancellationSource enough(stop);
    std::optional<Timeout> patience;
    if (known && !place->news().IsDone()) {
      // With 7000 ms of patience and 8000 ms of limit left, the wait is min(7000, 4000) = 4000 ms.
      // Without a valid answer no timeout is set.
      const std::uint64_t longest =
          std::min(place->patience().RemainingMilliseconds(), limit.RemainingMilliseconds() / 2);
      if (longest == 0) co_return Answer{.known = *known};
      patience.emplace(*io, query->tracer(), enough, longest);
    }
    const Task<Answer> news = UntilStopped(place->news().GetTask(), enough.GetToken());
    Answer answer{.result = eCancelled};
    try {
      answer = co_await news;
    } catch (const std::exception&) {
      // The wait was long enough, or the facade ends.
    }
    if (stop.IsStopRequested()) co_return Answer{.result = eCancelled};
    // A wait that ran out lands here too, as `answer` still holds eCancelled.
    if (Failed(answer.result) && known) co_return Answer{.known = *known};
    // Another's news may say nothing of this certificate, and another's facade may have ended.
    if (place->is_first() || (Failed(answer.result) && answer.result != eCancelled)) {
      // After another's success or cancelled refresh the loop goes round: the next look finds the
      // news, or this asker may claim the place.
      co_return answer;
    }
  }
}

Task<> Asker::Refresh(Asker asker, std::shared_ptr<StatusQuery> query,
                      std::shared_ptr<Place> place) {
  // What is raised becomes a result, so that Leave passes on the real reason and not the
  // destructor's eCancelled.
  Answer answer;
  try {
    // News may have come between the last look and the claim of the place.
    const std::optional<Known> known = query->Look();
    if (known && known->fresh_for > 0) {
      answer.known = *known;
    } else if (query->MayRequest()) {
      if (!asker.io->IsOwnThread()) co_await ResumeOn(*asker.io);
      answer = co_await asker.Fetch(*query);
    } else if (known) {
      // It is too early to ask again, so the valid answer counts although it is due.
      answer.known = *known;
    } else {
      answer.result = eCertificateRevocationRequestLimitExceeded;
    }
  } catch (const std::exception&) {
    answer.result = TraceCurrentException(query->tracer(), kTag);
  }
  place->Leave(answer);
}

Step<Answer> Asker::Fetch(StatusQuery& query) const {
  Answer answer = co_await Download(query);
  if (answer.result == eCancelled) co_return answer;
  query.RecordRequest(answer.result);
  // A failed request falls back on the cached answer, dated anew: one valid for 60 more minutes is
  // then fresh for 30, unless its maxAge is shorter. The failure has to be recorded before sOk
  // takes its place.
  if (Failed(answer.result) && query.known()) {
    Line(query.tracer(), kTraceInfo)
        << "But result from cache is available " << StatusNumber(query.known()->status);
    query.Confirm(std::nullopt);
    answer.result = sOk;
  }
  answer.known = query.known().value_or(Known());
  co_return answer;
}

Step<Answer> Asker::Download(StatusQuery& query) const {
  Downloaded downloaded;
  try {
    // `start` gets this by reference, so it stays here until the transfer has ended.
    const StatusQuery::Download wanted = query.PrepareDownload();
    const Task<Downloaded> transfer = start(settings, query.url(), wanted, stop);
    downloaded = co_await transfer;
  } catch (const std::exception&) {
    downloaded.result = TraceCurrentException(query.tracer(), kTag);
  }
  const result_t result = Guarded(query.tracer(), kTag, [&] { Take(query, downloaded); });
  co_return Answer{result, {}, downloaded.host, downloaded.endpoint};
}

void Asker::Take(StatusQuery& query, const Downloaded& downloaded) const {
  ITracer* const tracer = query.tracer();
  if (Failed(downloaded.result)) {
    Line(tracer, kTraceError) << "Failed get result from server "
                              << ResultCodeWithText{downloaded.result, HttpsErrorText};
    ThrowCheckResultFailed(downloaded.result);
  }
  const std::uint32_t code = downloaded.status_code;
  if (code != 200 && code != 304) {
    Line(tracer, kTraceNotable) << "Invalid response for " << query.kind()
                                << " request. Code:" << code;
    ThrowCheckResultFailedWithMessage(eInvalidResult, "bad http status " + std::to_string(code));
  }
  Freshness freshness;
  // Read before the branch for 304, which needs the max age.
  for (const http_client::HttpHeaderItem& header : downloaded.headers) {
    ParseCacheHeader(tracer, dialect, header.Name, header.Value, query.time(), freshness);
  }
  if (code == 304) {
    Line(tracer, kTraceInfo) << "Received 304 - not modified.";
    if (!query.known()) {
      ThrowCheckResultFailed(dialect == HeaderDialect::kCurl ? eInvalidState : eInvalidResult);
    }
    Line(tracer, kTraceInfo) << "Result from cache is available: " << query.known()->status;
    return query.Confirm(freshness.max_age);
  }
  if (!query.IsExpectedContentType(downloaded.content_type, dialect)) {
    Line(tracer, kTraceNotable) << "Invalid content type of " << query.kind()
                                << " response. Content-Type:" << downloaded.content_type
                                << (query.kind() == "OCSP" ? " != application/ocsp-response" : "");
    ThrowCheckResultFailedWithMessage(eInvalidResult,
                                      "invalid content type " + downloaded.content_type);
  }
  query.Accept(freshness);
}

}  // namespace network_services::certificate_revocation_checker
