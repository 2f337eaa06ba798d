#include "security_services/group_member_enumerator.h"

#include "security_services/principal_impl.h"

namespace oxu::security {

result_t GroupMemberEnumerator::GetCurrent(IPrincipal** out) {
  if (!current_) return eInvalidState;
  *out = ObjectPtr(current_).relinquish();
  return sOk;
}

result_t GroupMemberEnumerator::MoveNext() {
  return Guarded(tracer(), nullptr, [&] {
    current_.reset();
    while (next_ < members_.size()) {
      PrincipalFacts member = FactsOf(members_[next_++]);
      if (!(filter_ & (member.type == kPrincipalUser ? kFilterUsers : kFilterGroups))) continue;
      return CreatePrincipal(GetServiceLocator(), accounts_, std::move(member), current_.Ref());
    }
    return sFalse;
  });
}

result_t GroupMemberEnumerator::Reset() {
  return Guarded(tracer(), nullptr, [&] {
    next_ = 0;
    current_.reset();
    members_.clear();
    return ConvertNetApiStatus(accounts_.ListMembers(group_, &members_));
  });
}

}  // namespace oxu::security
