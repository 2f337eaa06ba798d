// The description of a table, and the statements that follow from it. Values are never a part of
// the texts: each stands as a "?", in the order of the columns or the conditions.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace oxu::norvane::sqlite_wrappers {

struct SqlTable {
  using Names = std::vector<std::string_view>;

  struct Column {
    enum Kind { kBytes, kInteger };
    std::string_view name;
    Kind kind;
    bool primary_key = false;
  };

  struct Index {
    std::string_view name;
    Names columns;
    bool unique = false;
  };

  struct Condition {
    enum Operator { kEqual, kNotEqual, kLess, kGreater };
    std::string_view column;
    Operator comparison = kEqual;
  };
  using Conditions = std::initializer_list<Condition>;

  enum Conflict { kNone, kRollback, kAbort, kReplace, kFail, kIgnore };

  std::string CreateTable(const Names& primary_key = {}, std::string_view constraints = {}) const;
  // One statement for each index that has a name and columns.
  std::string CreateIndexes() const;
  std::string Insert(Conflict conflict) const;
  std::string Select(const Names& results, Conditions conditions) const;
  std::string Delete(Conditions conditions) const;
  std::string Count() const;
  std::string DeleteBelow(std::string_view column, std::uint64_t threshold) const;
  // Those with the smallest row ids.
  std::string DeleteOldest(std::uint64_t count) const;

  std::string_view name;
  std::vector<Column> columns;
  std::vector<Index> indexes;
};

}  // namespace oxu::norvane::sqlite_wrappers
