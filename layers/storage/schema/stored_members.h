// Stores members of an object in the columns of a system table. One list of them serves both directions:
//
//   constexpr StoredMember<Line> kMembers[] = {storedMember<&Line::name>("Name"), storedMember<&Line::width>("Width")};
//
//   Statement row = connection.prepare(fmt::format("SELECT {} FROM vorn_Lines", columnsOf(kMembers)));
//   if (row.step()) readMembers(row, kMembers, line);
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "platform/values/guid_text.h"
#include "storage/sqlite/connection.h"

namespace vorn::storage {

template <class Object>
struct StoredMember {
  const char* column;
  void (*bind)(Statement& statement, int parameter, const Object& object);
  void (*read)(const Statement& row, int column, Object& object);
};

inline void bindMember(Statement& statement, int parameter, const std::u16string& value) {
  statement.bind(parameter, std::u16string_view(value));
}
inline void readMember(const Statement& row, int column, std::u16string& value) { value = row.text(column); }
// The zero id is stored as an empty string.
inline void bindMember(Statement& statement, int parameter, const Guid& value) {
  statement.bind(parameter, std::u16string_view(value == Guid{} ? u"" : FormatGuidString(value)));
}
inline void readMember(const Statement& row, int column, Guid& value) {
  if (failed(VORN_CLSIDFromString(row.text(column), value))) value = {};
}
template <class Number>
void bindMember(Statement& statement, int parameter, Number value) {
  statement.bind(parameter, static_cast<int64_t>(value));
}
template <class Number>
void readMember(const Statement& row, int column, Number& value) {
  value = static_cast<Number>(row.integer(column));
}

template <class Value, class Object>
Object objectWith(Value Object::*);

template <auto kMember>
constexpr auto storedMember(const char* column) {
  using Object = decltype(objectWith(kMember));
  return StoredMember<Object>{
      column,
      [](Statement& statement, int parameter, const Object& object) {
        bindMember(statement, parameter, object.*kMember);
      },
      [](const Statement& row, int column, Object& object) { readMember(row, column, object.*kMember); }};
}

// Returns the names of the columns, divided by commas.
template <class Object, size_t kCount>
std::string columnsOf(const StoredMember<Object> (&members)[kCount]) {
  std::string columns = members[0].column;
  for (const auto& member : std::span(members).subspan(1)) columns.append(", ").append(member.column);
  return columns;
}
// Returns as many question marks, for the values that bindMembers binds.
template <class Object, size_t kCount>
std::string parametersFor(const StoredMember<Object> (&)[kCount]) {
  std::string parameters = "?";
  for (size_t i = 1; i < kCount; ++i) parameters += ", ?";
  return parameters;
}
template <class Object, size_t kCount>
void bindMembers(Statement& statement, const StoredMember<Object> (&members)[kCount], const Object& object) {
  for (size_t i = 0; i < kCount; ++i) members[i].bind(statement, static_cast<int>(i) + 1, object);
}
template <class Object, size_t kCount>
void readMembers(const Statement& row, const StoredMember<Object> (&members)[kCount], Object& object) {
  for (size_t i = 0; i < kCount; ++i) members[i].read(row, static_cast<int>(i), object);
}

}  // namespace vorn::storage
