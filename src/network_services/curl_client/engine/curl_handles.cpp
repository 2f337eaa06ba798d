#include "network_services/curl_client/engine/curl_handles.h"

#include <new>
#include <string>

#include <oxu/runtime/exception.h>

namespace network_services::http_client {

void CurlList::Append(const char* line) {
  curl_slist* const head = curl_slist_append(head_.get(), line);
  if (!head) throw std::bad_alloc();
  if (!head_) head_.reset(head);
}

CurlRequestHandles::CurlRequestHandles() : easy_(curl_easy_init()) {
  if (!easy_) oxu::ThrowCheckFailed();
}

void CurlRequestHandles::SetBlob(CURLoption option, std::string_view bytes) {
  curl_blob blob{const_cast<char*>(bytes.data()), bytes.size(), CURL_BLOB_COPY};
  Set(option, &blob);
}

long CurlRequestHandles::GetNumber(CURLINFO info) const {
  long number = 0;
  return curl_easy_getinfo(easy(), info, &number) == CURLE_OK ? number : 0;
}

std::string_view CurlRequestHandles::GetText(CURLINFO info) const {
  const char* text = nullptr;
  return curl_easy_getinfo(easy(), info, &text) == CURLE_OK && text ? text : "";
}

const SSL* CurlRequestHandles::GetTlsConnection() const {
  const curl_tlssessioninfo* session = nullptr;
  if (curl_easy_getinfo(easy(), CURLINFO_TLS_SSL_PTR, &session) != CURLE_OK) return nullptr;
  return static_cast<const SSL*>(session->internals);
}

void CurlRequestHandles::AddHeader(const char* line) {
  const bool first = !headers_.get();
  headers_.Append(line);
  if (first) Set(CURLOPT_HTTPHEADER, headers_.get());
}

void CurlRequestHandles::AddProxyHeader(const char* line) {
  proxy_headers_.Append(line);
  Set(CURLOPT_PROXYHEADER, proxy_headers_.get());
}

void CurlRequestHandles::AddResolveEntry(const char* entry) {
  if (!share_) {
    share_.reset(curl_share_init());
    if (!share_ || curl_share_setopt(share_.get(), CURLSHOPT_SHARE, CURL_LOCK_DATA_DNS) != 0) {
      throw std::bad_alloc();
    }
    Set(CURLOPT_SHARE, share_.get());
  }
  resolve_.Append(entry);
  Set(CURLOPT_RESOLVE, resolve_.get());
}

void CurlRequestHandles::ThrowRefused(CURLoption option, CURLcode code) {
  if (code == CURLE_OUT_OF_MEMORY) throw std::bad_alloc();
  const curl_easyoption* const known = curl_easy_option_by_id(option);
  oxu::ThrowCheckResultFailedWithMessage(
      oxu::eNotSupported, "Can't set CURLOPT_" + (known ? known->name : std::to_string(option)));
}

}  // namespace network_services::http_client
