// libcurl's handles as owned objects, and the only calls of its variadic functions: those take a
// `long` where the type of a number says nothing, and would read garbage after an `int`.
#pragma once

#include <curl/curl.h>
#include <openssl/types.h>

#include <cstdint>
#include <memory>
#include <string_view>
#include <type_traits>

namespace network_services::http_client {

template <auto Free>
struct CurlDeleter {
  template <class T>
  void operator()(T* handle) const {
    Free(handle);
  }
};

using CurlMulti = std::unique_ptr<CURLM, CurlDeleter<curl_multi_cleanup>>;

inline CURLMcode SetMultiOption(CURLM* multi, CURLMoption option, long value) {
  return curl_multi_setopt(multi, option, value);
}

inline CURLcode SetOption(CURL* easy, CURLoption option, long value) {
  return curl_easy_setopt(easy, option, value);
}

// A list that stays where it is when it grows, so libcurl sees lines that are added later.
class CurlList {
 public:
  // Raises std::bad_alloc.
  void Append(const char* line);
  curl_slist* get() const { return head_.get(); }

 private:
  std::unique_ptr<curl_slist, CurlDeleter<curl_slist_free_all>> head_;
};

// The easy handle of one transfer, with what must outlive it.
class CurlRequestHandles {
 public:
  // Raises CheckFailedException when libcurl has no memory.
  CurlRequestHandles();

  CURL* easy() const { return easy_.get(); }

  template <class T>
  CURLcode TrySet(CURLoption option, T value) {
    if constexpr (std::is_pointer_v<T> || std::is_null_pointer_v<T>) {
      return curl_easy_setopt(easy(), option, value);
    } else if (option / CURLOPTTYPE_OBJECTPOINT == CURLOPTTYPE_OFF_T / CURLOPTTYPE_OBJECTPOINT) {
      return curl_easy_setopt(easy(), option, static_cast<curl_off_t>(value));
    } else {
      return curl_easy_setopt(easy(), option, static_cast<long>(value));
    }
  }
  // Raises eOutOfMemory or eNotSupported: a transfer without one of its options could go anywhere.
  template <class T>
  void Set(CURLoption option, T value) {
    if (const CURLcode code = TrySet(option, value); code != CURLE_OK) ThrowRefused(option, code);
  }
  // libcurl copies the bytes.
  void SetBlob(CURLoption option, std::string_view bytes);

  // 0 and empty when libcurl doesn't know.
  long GetNumber(CURLINFO info) const;
  std::string_view GetText(CURLINFO info) const;
  // That of the connection in use; null without TLS, and outside of libcurl's callbacks.
  const SSL* GetTlsConnection() const;

  void AddHeader(const char* line);
  void AddProxyHeader(const char* line);

  // Gives "host:port:addresses" to this transfer alone, in a DNS cache of its own.
  void AddResolveEntry(const char* entry);

 private:
  [[noreturn]] static void ThrowRefused(CURLoption option, CURLcode code);

  std::unique_ptr<CURLSH, CurlDeleter<curl_share_cleanup>> share_;
  CurlList resolve_;
  CurlList headers_;
  CurlList proxy_headers_;
  std::unique_ptr<CURL, CurlDeleter<curl_easy_cleanup>> easy_;
};

}  // namespace network_services::http_client
