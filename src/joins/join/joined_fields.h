// The fields of a joined table, and where their values come from.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn::joins {

// The source fields, then the destination fields, then those that one of the tables has gained since the joined table
// was opened. They never change: when a table's schema does, the joined table replaces the whole object.
struct JoinedFields {
  Ref<IFields> fields;
  // One entry for each field: its index in the source table or, for a destination field, `sourceFieldCount` plus its
  // index in the destination table.
  std::vector<int32_t> map;
  int32_t sourceFieldCount = 0;
  std::vector<vornFieldType> types = {};  // of the fields
  int32_t shapeField = -1;                // the position of the first geometry field, or -1
  Ref<IFields> ofSource, ofDestination;   // the fields of the two tables, to which the map refers
  std::shared_ptr<const JoinedFields> sourceJoin, destinationJoin;  // null unless that table is itself a joined table
  std::vector<std::u16string> qualifiedNames = {};  // of the fields, without the numbers of repeated names
  std::u16string sourceName, destinationName;
};

// Returns the wanted name or, if that is taken, the first free one of Name_1, Name_2 and so on.
std::u16string numberedName(const std::u16string& wanted,
                            const std::function<bool(const std::u16string& name)>& isTaken);

// Returns the position of the field with this entry in the map, or -1.
int32_t positionOf(const JoinedFields& joined, int32_t origin);

// An id is VT_I8 in an ordinary field, but VT_I4 in an ObjectID field if it fits. Gives the value that a table or a
// query has for a joined field the type that this field asks for.
void convertId(const JoinedFields& joined, int32_t field, VARIANT& value) noexcept;

// Throws if a table's fields cannot be read. The sub-fields of `sourceFilter`, which may be null, choose the source
// fields, and `targetColumns` the destination fields; an empty list or "*" means all. Names without a field are
// skipped. Unless the joined table has ObjectIDs, several of its rows may show the same source row, so its ids are
// ordinary values, too. `earlier` are the fields that the joined table had before, or null. Those that are left keep
// their order and, unless a table was renamed, their names; new ones follow.
std::shared_ptr<const JoinedFields> buildJoinedFields(ITable& source, ITable& destination, IQueryFilter* sourceFilter,
                                                      std::u16string_view targetColumns, bool isLeftOuter,
                                                      bool hasObjectIds, const JoinedFields* earlier = nullptr);

// Another process may change a table's fields, so that no event reports it. The first function returns false if one of
// the tables has lost or replaced a field since, the second also if one was renamed, so that SQL would not find it or
// find another one, and the third also if one has gained a field, or a field's domain is of another type.
bool areUsable(const JoinedFields& joined, ITable& source, ITable& destination);
bool areUsableInSql(const JoinedFields& joined, ITable& source, ITable& destination);
bool areCurrent(const JoinedFields& joined, ITable& source, ITable& destination);

}  // namespace vorn::joins
