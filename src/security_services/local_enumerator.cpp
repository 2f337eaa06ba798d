#include "security_services/local_enumerator.h"

#include "security_services/principal_impl.h"

namespace oxu::security {

LocalEnumerator::LocalEnumerator(IServiceLocator* locator, AccountDirectory& accounts,
                                 std::uint32_t filter)
    : ObjectBase(locator), accounts_(accounts), filter_(filter) {
  ThrowIfFailed(LocalEnumerator::Reset());
}

// The list has the identifiers. The names would not do: a user and a group may share one.
result_t LocalEnumerator::GetCurrent(IPrincipal** out) {
  if (next_ == 0) return eInvalidState;
  return Guarded(tracer(), nullptr, [&] {
    PrincipalFacts facts = FactsOf(list_[next_ - 1]);
    if (!facts.type) return eNotMatched;
    return CreatePrincipal(GetServiceLocator(), accounts_, std::move(facts), out);
  });
}

result_t LocalEnumerator::MoveNext() {
  return Guarded(tracer(), nullptr, [&] {
    while (next_ == list_.size()) {
      if (const result_t result = ReadNextList(); result != sOk) return result;
    }
    ++next_;
    return sOk;
  });
}

result_t LocalEnumerator::Reset() {
  unread_ = filter_;
  const result_t result = Guarded(tracer(), nullptr, [&] { return ReadNextList(); });
  return Failed(result) ? result : sOk;
}

result_t LocalEnumerator::ReadNextList() {
  list_.clear();
  next_ = 0;
  const std::uint32_t kind = unread_ & (unread_ & kFilterGroups ? kFilterGroups : kFilterUsers);
  if (kind == 0) return sFalse;
  unread_ &= ~kind;

  std::vector<Account> list;
  if (kind == kFilterGroups ? accounts_.ListGroups(&list) : accounts_.ListUsers(&list)) {
    return ePlatform;
  }
  list_ = std::move(list);
  return sOk;
}

}  // namespace oxu::security
