// Opens the query that a query table presents, and chooses the ObjectIDs of its rows.
#pragma once

#include <optional>
#include <string>

#include <vorn/query_definitions.h>
#include <vorn/workspace.h>

#include "joins/query_table/key_ids.h"

namespace vorn {

struct OpenQuery {
  std::u16string name;
  Ref<IQueryName2> fullName;  // null if the result has no name
  Ref<IWorkspace> workspace;
  Ref<ITable> result;  // reads the query's rows, or their copy
  Ref<IFields> fields;
  Ref<IFields> fieldsOfResult;  // from which `fields` was made
  // The rows have ObjectIDs if there is an ObjectID field. They are those of the result, unless `ids` is set.
  std::u16string oidField;
  std::optional<KeyIds> ids;
  bool findsIds = false;  // whether the result evaluates FID sets of `ids`
  bool isCopy = false;    // the result is a scratch table, which belongs to the query table

  bool hasNumbers() const noexcept { return ids && ids->areNumbers(); }
};

// Completes the name's query: its definition lists each field, and includes the fields of the primary key. Throws on a
// failure.
//
// - If the query selects the ObjectID of its only table, the rows keep it.
// - A primary key of one integer field becomes the ObjectID.
// - The values of any other primary key are numbered.
// - If they are not unique, or if the name has no key and asks for a local copy, a scratch table receives a copy of the
//   rows and gives them ObjectIDs. If it cannot be created, they have none.
OpenQuery openQuery(std::u16string_view name, IQueryName2& queryName);

// Describes the fields anew if the result has replaced its own, because a field has got another type. Throws if the
// query has become invalid.
void updateFields(OpenQuery& open);

}  // namespace vorn
