// The users and groups of a domain. Disabled users are left out.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "security_services/principal_impl.h"

namespace oxu::security {

class DirectoryEnumerator : public ObjectBase, public Implements<IPrincipalEnumerator> {
 public:
  // Starts the search. A filter without flags means users.
  DirectoryEnumerator(IServiceLocator* locator, AccountDirectory& accounts, wstring_view_t domain,
                      std::uint32_t filter);

  result_t GetCurrent(IPrincipal** out) override;
  result_t MoveNext() override;
  // Goes through what has been found again; the search is not repeated.
  result_t Reset() override;

 private:
  // False at the end.
  bool FindAnother();
  std::optional<PrincipalFacts> Describe(const platform::DirectoryRow& row) const;

  AccountDirectory& accounts_;
  const wstring_t domain_;
  std::unique_ptr<platform::DirectorySearch> search_;
  std::vector<PrincipalFacts> found_;
  std::size_t next_ = 0;
  bool has_current_ = false;
};

}  // namespace oxu::security
