// The system's tables of users and groups, for the sources of this folder only.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

#include "platform/errors/error.h"

namespace oxu::platform {

struct UserEntry {
  std::string name;
  uid_t id;
  gid_t group;
  std::string full_name;
  std::string home;
};

struct GroupEntry {
  std::string name;
  gid_t id;
  std::vector<std::string> members;  // without those whose primary group it is
};

// kNoneMapped when there is none.
Error FindUser(const std::string& name, UserEntry* user);
Error FindUser(uid_t id, UserEntry* user);
Error FindGroup(const std::string& name, GroupEntry* group);
Error FindGroup(gid_t id, GroupEntry* group);

// A process has one position in each table: the host must not go through it meanwhile.
Error ReadUsers(std::vector<UserEntry>* users);
Error ReadGroups(std::vector<GroupEntry>* groups);

std::vector<gid_t> GroupsOf(const UserEntry& user);

}  // namespace oxu::platform
