// What carries one request and its answer, whichever protocol is spoken.
//
// It is used on the I/O thread, in this order: WriteRequestHttpHeaders, WaitForContinue when
// IsExpect100Continue; ReadReaponseHttpHeaders, then ReadResponseHttpBody or
// ReadAndIgnoreResponseBody; StopTransport. Each waits for the one before. Beside the reading, when
// HasRequestContent, the pieces of the body are written one after the other: servers answer while
// they read. Failures are raised. A request that is sent again gets a new transport.
#pragma once

#include <cstdint>

#include <oxu/network_services/http/http_request.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/value/ip_address.h>
#include <oxu/runtime/value/range.h>

#include "oxu/threading/io_context/step.h"

namespace network_casablanca {

struct IHttpTransport : oxu::Interface<0xFC23F2E1> {
  // Both read to the end of the answer, and do nothing once that is reached.
  virtual oxu::Step<> ReadAndIgnoreResponseBody() = 0;
  // Interim answers are skipped.
  virtual oxu::Step<> ReadReaponseHttpHeaders() = 0;
  // Writes to the output that the transport was given. eTimeout when nothing comes or goes for as
  // long as the request's requestTimeout.
  virtual oxu::Step<> ReadResponseHttpBody() = 0;
  virtual oxu::Step<> WriteRequestHttpHeaders() = 0;
  // False: the server has answered, and takes no more of the body.
  virtual oxu::Step<bool> WriteHttpRequestBody(oxu::byte_range_t piece, bool is_last) = 0;
  // Ends the exchange wherever it stands. Nothing is written to the output afterwards.
  virtual void StopTransport() = 0;

  // Of the answer whose header was read last.
  virtual std::uint16_t GetStatusCode() const = 0;
  virtual const network_services::http_client::HttpHeaders& GetResponseHeaders() const = 0;

  // Whether the request announces a body that isn't empty.
  virtual bool HasRequestContent() const = 0;
  virtual bool IsHttp2() const = 0;
  virtual oxu::ip_endpoint_t GetRemoteEndpoint() const = 0;
  virtual bool IsExpect100Continue() const = 0;

  // True: send the body now. False: the final answer has come instead, and its header is read.
  virtual oxu::Step<bool> WaitForContinue() = 0;
  // Whether request and answer have ended exactly, so that another request may follow them.
  virtual bool CanReuseConnection() const = 0;
  // Whether any byte of an answer has come.
  virtual bool HasResponseBegun() const = 0;
  // Whether the request has never left, or the server says that it did nothing with it.
  virtual bool IsUntouched() const = 0;
};

}  // namespace network_casablanca
