// Users and groups: of this computer, and of a directory.
//
// A principal is known by its binary security identifier. The user with the id N is S-1-22-1-N, and
// its domain is the computer's name; the group is S-1-22-2-N, in the domain "Unix Group". An empty
// domain means this computer, and there the user where a user and a group bear one name.
//
// Providers serve any number of threads; a principal or an enumerator one caller at a time.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

inline constexpr FactoryClass CLSID_PrincipalProvider{0xF294E839};
// An IPrincipalEnumerator of the people who have a home folder here. Needs IRegistryStorageFactory.
inline constexpr FactoryClass CLSID_ProfileEnumerator{0xF897565B};

using SecurityIdentifier = vector_t<std::uint8_t>;

// No account has this name or identifier.
inline constexpr result_t eNoneMapped = Win32ErrorToResult(1332);

enum PrincipalType : std::uint32_t { kPrincipalUser = 0, kPrincipalGroup = 1 };
enum PrincipalFilter : std::uint32_t { kFilterUsers = 0x1, kFilterGroups = 0x2 };

struct IPrincipal : Interface<0x9B8368F7> {
  // The full name, or else "domain\name".
  virtual result_t GetDisplayName(wstring_t* name) = 0;
  virtual result_t GetPrincipalName(wstring_t* name) = 0;
  virtual result_t GetDomainName(wstring_t* domain) = 0;
  virtual result_t GetSecurityIdentifier(SecurityIdentifier* identifier) = 0;
  virtual result_t GetPrincipalType(std::uint32_t* type) = 0;
  // Whether that is this principal or a member of it. Members of a directory's group don't count.
  virtual result_t ContainsPrincipal(const SecurityIdentifier& identifier, bool* contains) = 0;
  // When the profile was last used, in 100 nanoseconds since 1601. eNotSupported unless the profile
  // enumerator made the principal.
  virtual result_t GetProfileTime(std::uint64_t* time) = 0;
};

// Begins before the first principal.
struct IPrincipalEnumerator : Interface<0x731E4202> {
  virtual result_t GetCurrent(IPrincipal** out) = 0;  // eInvalidState when it stands on none
  virtual result_t MoveNext() = 0;                    // sFalse at the end
  virtual result_t Reset() = 0;
};

// What a principal has that is a group. Only users can be members.
struct IPrincipalGroup : Interface<0x54512CD5> {
  virtual result_t AddMember(IPrincipal* member) = 0;
  virtual result_t DeleteMember(IPrincipal* member) = 0;
  virtual result_t EnumerateMembers(std::uint32_t filter, IPrincipalEnumerator** out) = 0;
};

struct IPrincipalProvider : Interface<0x18B77E6C> {
  virtual result_t GetPrincipal(const wstring_t& name, const wstring_t& domain,
                                IPrincipal** out) = 0;
  // eInvalidArgument for bytes that are no identifier. Its account is looked for only when needed.
  virtual result_t GetPrincipalBySid(const SecurityIdentifier& identifier, const wstring_t& domain,
                                     IPrincipal** out) = 0;
  // Of this computer, groups first, when the domain is empty or its host name. Any other is the
  // name of an LDAP server, which is asked with the caller's Kerberos ticket, over a sealed
  // connection.
  virtual result_t CreatePrincipalEnumerator(const wstring_t& domain, std::uint32_t filter,
                                             IPrincipalEnumerator** out) = 0;
};

// For root only, and only for accounts of this computer: eNotFound for any other domain. A name has
// at most 32 ASCII letters, digits, "_", "." and "-", and begins with a letter or "_". Hints are
// not kept: the system has no place for them. eNotSupported while the process ignores SIGCHLD.
struct IPrincipalManagement : Interface<0xECE039A2> {
  // Both: eAlreadyExists when a user or a group bears the name.
  virtual result_t CreateLocalGroup(const wstring_t& name, const wstring_t& domain,
                                    IPrincipal** out) = 0;
  // Without a home folder. ePasswordInvalid, and no user, when the system refuses the password.
  virtual result_t CreatePrincipalUser(const wstring_t& name, const wstring_t& domain,
                                       const wstring_t& password, const wstring_t& hint,
                                       void* unused, IPrincipal** out) = 0;
  virtual result_t DeletePrincipal(const wstring_t& name, const wstring_t& domain) = 0;
  virtual result_t Reserved(void*, void*) = 0;  // eNotImplemented
  virtual result_t ChangePassword(const wstring_t& name, const wstring_t& domain,
                                  const wstring_t& password, const wstring_t& hint) = 0;
};

struct ISessionPrincipalProvider : Interface<0xCDDAF245> {
  // The user of a login session, by its number in logind or utmp; eNotFound when there is none.
  virtual result_t GetSessionPrincipal(std::uint32_t session, IPrincipal** out) = 0;
};

}  // namespace oxu
