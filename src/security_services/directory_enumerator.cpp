#include "security_services/directory_enumerator.h"

#include "platform/threads/thread.h"

namespace oxu::security {
namespace {

// Normal accounts (512) that are not disabled (2); the rule tests bits.
constexpr char kUsers[] =
    "(&(objectClass=user)(objectCategory=person)"
    "(userAccountControl:1.2.840.113556.1.4.803:=512)"
    "(!(userAccountControl:1.2.840.113556.1.4.803:=2)))";
constexpr char kGroups[] = "(objectCategory=group)";

std::string SearchFilter(std::uint32_t filter) {
  if (!(filter & kFilterGroups)) return kUsers;
  return filter & kFilterUsers ? std::string("(|") + kUsers + kGroups + ")" : kGroups;
}

constexpr int kMostEmptyPages = 10;

std::string_view NameIn(const platform::DirectoryRow& row) {
  const std::string_view address = row.user_principal_name;
  return address.empty() ? row.sam_account_name : address.substr(0, address.find('@'));
}

}  // namespace

DirectoryEnumerator::DirectoryEnumerator(IServiceLocator* locator, AccountDirectory& accounts,
                                         wstring_view_t domain, std::uint32_t filter)
    : ObjectBase(locator), accounts_(accounts), domain_(domain) {
  if (const auto error =
          accounts_.SearchDomain(Narrow(domain), SearchFilter(filter).c_str(), &search_)) {
    ThrowCheckResultFailed(Win32ErrorToResult(error));
  }
}

result_t DirectoryEnumerator::GetCurrent(IPrincipal** out) {
  if (!has_current_) return eInvalidState;
  return Guarded(tracer(), nullptr, [&] {
    return CreatePrincipal(GetServiceLocator(), accounts_, found_[next_ - 1], out);
  });
}

result_t DirectoryEnumerator::MoveNext() {
  return Guarded(tracer(), nullptr, [&] {
    has_current_ = false;
    if (next_ == found_.size() && !FindAnother()) return sFalse;
    ++next_;
    has_current_ = true;
    return sOk;
  });
}

result_t DirectoryEnumerator::Reset() {
  next_ = 0;
  has_current_ = false;
  return sOk;
}

bool DirectoryEnumerator::FindAnother() {
  for (int empty_pages = 0; empty_pages <= kMostEmptyPages;) {
    platform::DirectoryRow row;
    const platform::Error error = search_->Next(&row);
    if (error == platform::kNoMoreItems) break;
    if (error == platform::kMoreData) {
      ++empty_pages;
      platform::YieldThread();
    } else if (error) {
      ThrowCheckResultFailed(Win32ErrorToResult(error));
    } else if (std::optional<PrincipalFacts> facts = Describe(row)) {
      found_.push_back(std::move(*facts));
      return true;
    }
  }
  return false;
}

std::optional<PrincipalFacts> DirectoryEnumerator::Describe(
    const platform::DirectoryRow& row) const {
  PrincipalFacts facts{.sid = {},
                       .domain = domain_,
                       .display_name = text::ToWideLossy(
                           row.display_name.empty() ? row.common_name : row.display_name)};

  // This computer knows no names for the identifiers of a domain, so the row tells it all.
  if (std::optional<Sid> sid = Sid::FromBytes(
          {reinterpret_cast<const std::uint8_t*>(row.object_sid.data()), row.object_sid.size()})) {
    facts.sid = std::move(*sid);
    facts.name =
        text::ToWideLossy(row.sam_account_name.empty() ? NameIn(row) : row.sam_account_name);
    facts.type = row.is_group ? kPrincipalGroup : kPrincipalUser;
    return facts;
  }

  facts.name = text::ToWideLossy(NameIn(row));
  if (facts.name.empty()) ThrowCheckResultFailed(ePlatform);
  Account account;
  if (Failed(GetPrincipalIdByName(accounts_, JoinName(facts.name, domain_), &account)) ||
      Failed(PrincipalTypeOf(account, &facts.type.emplace()))) {
    return std::nullopt;
  }
  facts.sid = std::move(account.sid);
  return facts;
}

}  // namespace oxu::security
