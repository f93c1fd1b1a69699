// What vorn_RelationshipClasses records about a relationship class, except the split policy, which can change.
#pragma once

#include <vorn/relationships.h>

#include "storage/datasets/dataset_rows.h"

namespace vorn::storage {

struct RelationshipProperties {
  int32_t origin, destination;  // class ids
  std::u16string originPrimaryKey, destinationPrimaryKey, originForeignKey, destinationForeignKey;
  std::u16string forwardLabel, backwardLabel;
  int32_t cardinality, notification;
  bool isComposite, isAttributed, relatesAttachments;

  // Whether the relationships are the rows of a table, which has the name of the class.
  bool hasTable() const noexcept { return isAttributed || cardinality == vornRelCardinalityManyToMany; }

  // Throws DatasetNotFound.
  static RelationshipProperties load(Connection& connection, const DatasetRow& row);
  void save(Connection& connection, int32_t id) const;
};

}  // namespace vorn::storage
