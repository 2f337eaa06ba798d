// What is known of the sources of revocation data. A source is a URL, the proxy on the way there,
// and what is asked: an OCSP id, or the list of an issuer.
//
// An answer that is valid and not due counts at once. One that is valid and due waits for its
// refresh: for 10 s at most, and never longer than half of the time that the request has left for
// connecting. Then it counts, for everybody, until the refresh has ended. Without a valid answer a
// check waits for that end. An answer stays valid for five minutes after its own end, for the next
// one may be late.
//
// One refresh of a source runs at a time, for all checks of the process. It goes on when those who
// waited for it have gone, and its news is taken. Only failures, and answers that have not ended,
// hold the next one back; whoever is late with his is asked once a minute. No TLS session lasts
// longer than the answers behind it are fresh.
#pragma once

#include <functional>

#include "network_services/revocation/status/status_query.h"
#include "oxu/runtime/sync/cancellation.h"
#include "oxu/threading/io_context/task.h"
#include "oxu/threading/io_context/timers.h"

namespace network_services::certificate_revocation_checker {

// How a transfer has ended. Its body is in the query's `answer`.
struct Downloaded {
  result_t result = sOk;
  std::uint32_t status_code = 0;
  http_client::HttpHeaders headers;
  string_t content_type;
  string_t host;  // who was asked
  ip_endpoint_t endpoint;
};

// What a source has said, or why it has not.
struct Answer {
  result_t result = sOk;
  Known known = {};
  string_t pki_host = {};  // both empty when nothing was downloaded
  ip_endpoint_t pki_endpoint = {};
};

// What the checks of one facade ask with. They hold copies, and it waits until these are gone.
struct Asker {
  IServiceLocator* locator;
  ICertRevokeCache* cache;
  HeaderDialect dialect;
  std::shared_ptr<IIoContextProvider> io;
  // Called on the I/O thread. The task may fail.
  std::function<Task<Downloaded>(const RevocationRequestSettings&, const string_t& url,
                                 const StatusQuery::Download&, const CancellationToken& stop)>
      start;
  CancellationToken stop;       // the facade's, which ends all
  std::shared_ptr<void> owner;  // the facade's

  // Of one check. Its caller's stop keeps it from beginning further refreshes.
  RevocationRequestSettings settings = {};
  CancellationToken caller = {};
  Deadline limit{UINT64_MAX};
  bool cache_only = false;  // what the cache doesn't know is unknown

  // The asker must outlive the task, which doesn't fail.
  Task<Answer> Ask(std::shared_ptr<StatusQuery> query) const;

 private:
  class Place;

  static Task<> Refresh(Asker asker, std::shared_ptr<StatusQuery> query,
                        std::shared_ptr<Place> place);
  Step<Answer> Fetch(StatusQuery& query) const;
  Step<Answer> Download(StatusQuery& query) const;
  void Take(StatusQuery& query, const Downloaded& downloaded) const;
};

}  // namespace network_services::certificate_revocation_checker
