// What vorn_RelationshipClasses records about a relationship class.
#pragma once

#include <vorn/relationships.h>

#include "storage/datasets/dataset_rows.h"

namespace vorn::storage {

// The columns that never change.
struct RelationshipProperties {
  int32_t origin, destination;  // class ids
  std::u16string originPrimaryKey, destinationPrimaryKey, originForeignKey, destinationForeignKey;
  std::u16string forwardLabel, backwardLabel;
  int32_t cardinality, notification;
  bool isComposite, isAttributed;

  // Whether the relationships are the rows of a table, which has the name of the class.
  bool hasTable() const noexcept { return isAttributed || cardinality == vornRelCardinalityManyToMany; }

  // Throws DatasetNotFound.
  static RelationshipProperties load(Connection& connection, const DatasetRow& row);
};

// The columns that files of earlier releases lack. Such a file gains each of them when it is first written.
inline constexpr char kSplitPolicyColumn[] = "SplitPolicy";
inline constexpr char kRelatesAttachmentsColumn[] = "RelatesAttachments";

// Returns 0 if the setting was never written.
int32_t readRelationshipSetting(Connection& connection, int32_t id, const char* column);
// It must run inside a Change.
void writeRelationshipSetting(Connection& connection, int32_t id, const char* column, int32_t value);

}  // namespace vorn::storage
