#include "security_services/profile_enumerator_impl.h"

#include <algorithm>

#include <oxu/serialization/registry_storage.h>

#include "platform/accounts/profile_list.h"

namespace oxu::security {
namespace {

constexpr const char* kServiceProfiles[] = {"S-1-5-18", "S-1-5-19", "S-1-5-20"};

bool IsSkipped(IStorage& profile) {
  std::uint32_t size = 0;
  if (Failed(profile.GetName(nullptr, &size))) return true;
  if (size <= 1) return false;
  std::string name(size, '\0');
  if (Failed(profile.GetName(name.data(), &size))) return true;
  return std::ranges::any_of(kServiceProfiles, [&](const char* service) {
    return text::EqualsIgnoreCaseAscii(name.c_str(), service);
  });
}

template <class T>
std::optional<T> ReadValue(IStorage& node, const char* name) {
  types::variant_t value;
  if (Failed(node.GetValue(name, &value, nullptr)) || !value.get_if<T>()) return std::nullopt;
  return std::move(*value.get_if<T>());
}

}  // namespace

ProfileEnumeratorImpl::ProfileEnumeratorImpl(IServiceLocator* locator, AccountDirectory& accounts)
    : ObjectBase(locator), accounts_(accounts) {
  ObjectPtr<IRegistryStorageFactory> registry;
  ObjectPtr<IStorage> root;
  ThrowIfFailed(GetInterface(locator, registry));
  std::vector<Account> users;
  ThrowIfFailed(Win32ErrorToResult(platform::RefreshProfileList(accounts, &users)));
  for (Account& user : users) users_.emplace(user.sid.ToText(), std::move(user));
  ThrowIfFailed(registry->OpenRegistryStorage("HKLM", root.Ref(), false));
  ThrowIfFailed(root->GetNode(platform::kProfileListKey, list_.Ref()));
  ThrowIfFailed(list_->GetNodesCount(&count_));
}

result_t ProfileEnumeratorImpl::GetCurrent(IPrincipal** out) {
  if (!current_) return eInvalidState;
  return Guarded(tracer(), nullptr,
                 [&] { return CreatePrincipal(GetServiceLocator(), accounts_, *current_, out); });
}

result_t ProfileEnumeratorImpl::MoveNext() {
  return Guarded(tracer(), nullptr, [&] {
    current_.reset();
    while (!current_ && next_ < count_) {
      ObjectPtr<IStorage> profile;
      ThrowIfFailed(list_->GetNode(next_++, profile.Ref()));
      current_ = ReadProfile(*profile);
    }
    return current_ ? sOk : sFalse;
  });
}

result_t ProfileEnumeratorImpl::Reset() {
  next_ = 0;
  current_.reset();
  return sOk;
}

std::optional<PrincipalFacts> ProfileEnumeratorImpl::ReadProfile(IStorage& profile) const {
  if (IsSkipped(profile)) return std::nullopt;
  const auto identifier = ReadValue<SecurityIdentifier>(profile, "Sid");
  const std::optional<Sid> sid = identifier ? Sid::FromBytes(*identifier) : std::nullopt;
  if (!sid) return std::nullopt;
  Account account;
  if (const auto user = users_.find(sid->ToText()); user != users_.end()) {
    account = user->second;
  } else if (accounts_.FindBySid(*sid, &account)) {
    return std::nullopt;
  }
  std::optional<wstring_t> folder = ReadValue<wstring_t>(profile, "ProfileImagePath");
  if (!folder) return std::nullopt;
  PrincipalFacts facts = FactsOf(account);
  facts.profile_folder = std::move(folder);
  return facts;
}

}  // namespace oxu::security
