#include "platform/accounts/directory_search.h"

#include <ldap.h>
#include <sasl/sasl.h>
#include <unistd.h>

#include <algorithm>
#include <deque>
#include <mutex>
#include <vector>

#include <oxu/runtime/text/string_view.h>

#include "platform/accounts/account_directory.h"
#include "platform/accounts/stand_in.h"
#include "platform/errors/native_error.h"
#include "platform/errors/write_signals.h"
#include "platform/process/process_wide.h"

namespace oxu::platform {
namespace {

constexpr int kPageSize = 200;
constexpr timeval kConnectTimeout{20, 0};
constexpr timeval kAnswerTimeout{120, 0};
constexpr ber_len_t kSealed = 56;  // the least strength that encrypts

struct Free {
  void operator()(LDAP* connection) const {
    const WriteSignalsHeld signals;
    ldap_unbind_ext(connection, nullptr, nullptr);
  }
  void operator()(LDAPMessage* message) const { ldap_msgfree(message); }
  void operator()(LDAPControl* control) const { ldap_control_free(control); }
  void operator()(LDAPControl** controls) const { ldap_controls_free(controls); }
  void operator()(berval** values) const { ldap_value_free_len(values); }
  void operator()(char* bytes) const { ber_memfree(bytes); }
};
template <class T>
using Owned = std::unique_ptr<T, Free>;

Error Translate(int code) {
  switch (code) {
    case LDAP_SUCCESS:
      return kNoError;
    case LDAP_NO_MEMORY:
      return kNotEnoughMemory;
    case LDAP_SERVER_DOWN:
    case LDAP_CONNECT_ERROR:
    case LDAP_UNAVAILABLE:
      return kServerUnavailable;
    case LDAP_TIMEOUT:
    case LDAP_TIMELIMIT_EXCEEDED:
      return kTimeout;
    case LDAP_LOCAL_ERROR:  // no ticket
    case LDAP_INVALID_CREDENTIALS:
    case LDAP_INSUFFICIENT_ACCESS:
    case LDAP_STRONG_AUTH_REQUIRED:
    case LDAP_INAPPROPRIATE_AUTH:
      return kAccessDenied;
    case LDAP_AUTH_UNKNOWN:
    case LDAP_AUTH_METHOD_NOT_SUPPORTED:
      return kNotSupported;
  }
  return kGeneralFailure;
}

bool IsHostName(std::string_view name) {
  return !name.empty() && name.size() <= 253 && std::all_of(name.begin(), name.end(), [](char c) {
    return text::IsLetterOrDigit(c) || c == '-' || c == '.';
  });
}

// The ticket says who we are, so there is nothing to tell the mechanism.
int AnswerNothing(LDAP*, unsigned, void*, void* questions) {
  for (auto* question = static_cast<sasl_interact_t*>(questions); question->id != SASL_CB_LIST_END;
       ++question) {
    question->result = "";
    question->len = 0;
  }
  return LDAP_SUCCESS;
}

struct Settings {
  std::mutex mutex;
  int error = -1;  // none, once they are read
};

// At its first use the library reads its settings, and also looks for some in the working folder,
// where anybody may have left something. So that use happens in another folder, which never has
// any.
Error ReadSettings() {
  auto& [mutex, error] = ProcessWide<Settings>();
  const std::lock_guard guard(mutex);
  if (error == 0) return kNoError;
  const int failure = RunInStandIn(
      [](void* result) {
        int version;
        const int failure = chdir("/proc") != 0 ? errno : 0;
        if (failure == 0) ldap_get_option(nullptr, LDAP_OPT_PROTOCOL_VERSION, &version);
        *static_cast<int*>(result) = failure;
      },
      &error);
  return TranslateErrno(failure ? failure : error);
}

class LdapSearch final : public DirectorySearch {
 public:
  explicit LdapSearch(const char* filter) : filter_(filter) {}

  Error Start(const std::string& host) {
    if (const Error error = ReadSettings()) return error;
    const WriteSignalsHeld signals;
    if (const Error error = Bind(host)) return error;
    if (const Error error = FindBase()) return error;
    return ReadPage();
  }

  Error Next(DirectoryRow* row) override {
    if (rows_.empty() && !cookie_.empty()) {
      const WriteSignalsHeld signals;
      if (const Error error = ReadPage()) return error;
    }
    if (rows_.empty()) return cookie_.empty() ? kNoMoreItems : kMoreData;
    *row = std::move(rows_.front());
    rows_.pop_front();
    return kNoError;
  }

 private:
  Error Bind(const std::string& host) {
    LDAP* connection = nullptr;
    const int code = ldap_initialize(&connection, ("ldap://" + host).c_str());
    connection_.reset(connection);
    if (code != LDAP_SUCCESS) return Translate(code);

    constexpr int kVersion = LDAP_VERSION3;
    const std::pair<int, const void*> options[] = {
        {LDAP_OPT_PROTOCOL_VERSION, &kVersion},
        {LDAP_OPT_REFERRALS, LDAP_OPT_OFF},  // they would be followed without a bind
        {LDAP_OPT_RESTART, LDAP_OPT_ON},
        {LDAP_OPT_NETWORK_TIMEOUT, &kConnectTimeout},
        {LDAP_OPT_TIMEOUT, &kAnswerTimeout},
        {LDAP_OPT_X_SASL_SSF_MIN, &kSealed}};
    for (const auto& [option, value] : options) {
      if (ldap_set_option(connection, option, value) != LDAP_OPT_SUCCESS) return kNotSupported;
    }
    return Translate(ldap_sasl_interactive_bind_s(connection, nullptr, "GSSAPI", nullptr, nullptr,
                                                  LDAP_SASL_QUIET, AnswerNothing, nullptr));
  }

  Error FindBase() {
    const char* attributes[] = {"defaultNamingContext", nullptr};
    Owned<LDAPMessage> answer;
    if (const Error error =
            Search(LDAP_SCOPE_BASE, "(objectClass=*)", attributes, nullptr, answer)) {
      return error;
    }
    LDAPMessage* const root = ldap_first_entry(connection_.get(), answer.get());
    if (root) base_ = FirstValue(root, attributes[0]);
    return base_.empty() ? kInvalidData : kNoError;
  }

  Error ReadPage() {
    berval cookie{cookie_.size(), cookie_.data()};
    LDAPControl* paging = nullptr;
    const int code = ldap_create_page_control(connection_.get(), kPageSize, &cookie, 0, &paging);
    if (code != LDAP_SUCCESS) return Translate(code);
    const Owned<LDAPControl> owner(paging);

    const char* attributes[] = {"displayName",    "cn",        "userPrincipalName",
                                "sAMAccountName", "objectSid", "objectClass",
                                nullptr};
    LDAPControl* controls[] = {paging, nullptr};
    Owned<LDAPMessage> answer;
    if (const Error error =
            Search(LDAP_SCOPE_SUBTREE, filter_.c_str(), attributes, controls, answer)) {
      return error;
    }
    for (LDAPMessage* entry = ldap_first_entry(connection_.get(), answer.get()); entry;
         entry = ldap_next_entry(connection_.get(), entry)) {
      const std::vector<std::string> classes = Values(entry, "objectClass");
      rows_.push_back({.object_sid = FirstValue(entry, "objectSid"),
                       .user_principal_name = FirstValue(entry, "userPrincipalName"),
                       .sam_account_name = FirstValue(entry, "sAMAccountName"),
                       .display_name = FirstValue(entry, "displayName"),
                       .common_name = FirstValue(entry, "cn"),
                       .is_group = std::ranges::count(classes, "group") != 0});
    }
    return TakeCookie(answer.get());
  }

  Error TakeCookie(LDAPMessage* answer) {
    cookie_.clear();
    LDAPControl** controls = nullptr;
    int code = ldap_parse_result(connection_.get(), answer, nullptr, nullptr, nullptr, nullptr,
                                 &controls, 0);
    const Owned<LDAPControl*> owner(controls);
    LDAPControl* const paging = ldap_control_find(LDAP_CONTROL_PAGEDRESULTS, controls, nullptr);
    if (code != LDAP_SUCCESS || !paging) return Translate(code);

    ber_int_t estimate;
    berval cookie{};
    code = ldap_parse_pageresponse_control(connection_.get(), paging, &estimate, &cookie);
    if (const Owned<char> bytes{cookie.bv_val}) cookie_.assign(bytes.get(), cookie.bv_len);
    return Translate(code);
  }

  Error Search(int scope, const char* filter, const char** attributes, LDAPControl** controls,
               Owned<LDAPMessage>& answer) {
    LDAPMessage* message = nullptr;
    const int code = ldap_search_ext_s(connection_.get(), base_.c_str(), scope, filter,
                                       const_cast<char**>(attributes), 0, controls, nullptr,
                                       nullptr, LDAP_NO_LIMIT, &message);
    answer.reset(message);
    return Translate(code);
  }

  std::vector<std::string> Values(LDAPMessage* entry, const char* attribute) const {
    const Owned<berval*> values(ldap_get_values_len(connection_.get(), entry, attribute));
    std::vector<std::string> texts;
    for (berval** value = values.get(); value && *value; ++value) {
      texts.emplace_back((*value)->bv_val, (*value)->bv_len);
    }
    return texts;
  }

  std::string FirstValue(LDAPMessage* entry, const char* attribute) const {
    const std::vector<std::string> values = Values(entry, attribute);
    return values.empty() ? std::string() : values.front();
  }

  const std::string filter_;
  Owned<LDAP> connection_;
  std::string base_;
  std::string cookie_;  // of the next page; empty when there is none
  std::deque<DirectoryRow> rows_;
};

}  // namespace

Error SearchLdapDirectory(const std::string& host, const char* filter,
                          std::unique_ptr<DirectorySearch>* search) {
  if (!IsHostName(host)) return kInvalidParameter;
  auto started = std::make_unique<LdapSearch>(filter);
  const Error error = started->Start(host);
  if (!error) *search = std::move(started);
  return error;
}

}  // namespace oxu::platform
