#include "object_cache/sqlite/sql_table.h"

namespace oxu::norvane::sqlite_wrappers {
namespace {

std::string Quoted(std::string_view name) { return '"' + std::string(name) + '"'; }

template <class Items, class Text>
std::string Join(const Items& items, Text text, std::string_view separator = ",") {
  std::string list;
  for (const auto& item : items) {
    if (!list.empty()) list += separator;
    list += text(item);
  }
  return list;
}

std::string Definition(const SqlTable::Column& column) {
  return Quoted(column.name) + (column.kind == SqlTable::Column::kBytes ? " blob" : " integer") +
         " not null" + (column.primary_key ? " primary key" : "");
}

std::string Where(SqlTable::Conditions conditions) {
  const auto text = [](const SqlTable::Condition& condition) {
    constexpr const char* kOperators[] = {" = ", " != ", " < ", " > "};
    return Quoted(condition.column) + kOperators[condition.comparison] + "?";
  };
  return conditions.size() == 0 ? "" : " where " + Join(conditions, text, " AND ");
}

}  // namespace

std::string SqlTable::CreateTable(const Names& primary_key, std::string_view constraints) const {
  std::string text =
      "create table if not exists " + Quoted(name) + " (" + Join(columns, Definition);
  if (!primary_key.empty()) text += ",primary key(" + Join(primary_key, Quoted) + ")";
  if (!constraints.empty()) text.append(",").append(constraints);
  return text + ");";
}

std::string SqlTable::CreateIndexes() const {
  std::string text;
  for (const Index& index : indexes) {
    if (name.empty() || index.name.empty() || index.columns.empty()) continue;
    text += index.unique ? "create unique index if not exists " : "create index if not exists ";
    text += Quoted(index.name) + " on " + Quoted(name) + "(" + Join(index.columns, Quoted) + ");";
  }
  return text;
}

std::string SqlTable::Insert(Conflict conflict) const {
  constexpr const char* kClauses[] = {"",         " or rollback", " or abort", " or replace",
                                      " or fail", " or ignore"};
  return std::string("insert") + kClauses[conflict] + " into " + Quoted(name) + " (" +
         Join(columns, [](const Column& column) { return Quoted(column.name); }) + ") values (" +
         Join(columns, [](const Column&) { return "?"; }) + ");";
}

std::string SqlTable::Select(const Names& results, Conditions conditions) const {
  return "select " + Join(results, Quoted) + " from " + Quoted(name) + " " + Where(conditions) +
         ";";
}

std::string SqlTable::Delete(Conditions conditions) const {
  return "delete from " + Quoted(name) + " " + Where(conditions) + ";";
}

std::string SqlTable::Count() const { return "SELECT count(*) FROM " + std::string(name); }

std::string SqlTable::DeleteBelow(std::string_view column, std::uint64_t threshold) const {
  return "delete from " + Quoted(name) + " where " + Quoted(column) + "<" +
         std::to_string(threshold) + ";";
}

std::string SqlTable::DeleteOldest(std::uint64_t count) const {
  return "delete from " + Quoted(name) + " where  rowid in (select rowid from " + Quoted(name) +
         " order by rowid limit " + std::to_string(count) + ");";
}

}  // namespace oxu::norvane::sqlite_wrappers
