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
      ObjectPtr<IPrincipal> member;
      std::uint32_t type;
      result_t result =
          CreatePrincipal(GetServiceLocator(), accounts_, {members_[next_++]}, member.Ref());
      if (Succeeded(result)) result = member->GetPrincipalType(&type);
      if (Failed(result)) return result;
      if (filter_ & (type == kPrincipalUser ? kFilterUsers : kFilterGroups)) {
        current_ = std::move(member);
        return sOk;
      }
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
