// What defines a join, as the joined table and its in-memory cursors share it.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <vorn/ref.h>
#include <vorn/relationships.h>
#include <vorn/tables.h>

#include "joins/join/joined_fields.h"
#include "relationships/maps/relationship_maps.h"

namespace vorn::joins {

struct JoinSettings {
  Ref<IRelationshipClass> relationshipClass;
  bool isForward = false;  // the source is the origin class
  Ref<ITable> source, destination;
  Ref<IQueryFilter> sourceFilter;  // may be null
  std::u16string targetColumns;
  bool isLeftOuter = false;

  // These follow from the members above.
  bool isFeatureClass = false;  // the source is one
  bool hasMany = false;         // a source row may have several destination rows
  bool hasObjectIds = false;
  int32_t batchSize = 50;  // the number of source rows for which related rows are searched at once
  std::shared_ptr<const JoinedFields> fields;
  Ref<IRelationshipMap> map;                          // may be null
  std::shared_ptr<const JoinedFields> earlierFields;  // before their last change; null if there was none
};

// The functions throw on a failure.

// Returns the name of a field of the source or the destination in the joined table. If the joined table does not have
// the field, returns its name before the last change of the fields or, if it was not there either, the one it would
// get.
std::u16string joinedNameOf(const JoinSettings& join, ITable& table, std::u16string_view field);
// Returns the name of the joined table's ObjectID field, or an empty string if it has none.
std::u16string oidFieldNameOf(const JoinSettings& join);

// Returns the position of the field in the joined table as findColumn finds it, or -1.
int32_t findJoinedField(const JoinSettings& join, std::u16string_view name);

// Returns the positions of the fields that the filter's sub-fields name, or nullopt if it fetches all fields. Names of
// no field or of several are skipped.
std::optional<std::vector<int32_t>> findFetchedFields(const JoinSettings& join, IQueryFilter& filter);

}  // namespace vorn::joins
