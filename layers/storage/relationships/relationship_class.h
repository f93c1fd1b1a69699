// A simple relationship class. One that has a relationship table is a Table; see table_relationships.h.
#pragma once

#include "storage/datasets/stored_dataset.h"
#include "storage/relationships/relation.h"
#include "storage/relationships/relationship_entries.h"

namespace vorn::storage {

// Offers the relationship interfaces for a class without a relationship table. The inherited
// method classes do the work and reach their data through the relation() override, which hands
// them the one Relation held here. It is built with a null table, which sends the shared code down
// its foreign key branches.
class RelationshipClass final
    : public Implements<RelationshipClass, Also<IRelationshipClass, RelationshipMethods>,
                        Also<IRelationshipClass2, RelationshipMethods>, Also<IRelationshipClass3, RelationshipMethods>,
                        RelationshipMethods, RelationshipRowMethods, RelatedRowSearchMethods, RelatedObjectIdMethods,
                        DatasetOfRow<>, Extends<StoredDataset>> {
 public:
  static constexpr ClassInfo about{.name = u"RelationshipClass"};
  RelationshipClass(Workspace& workspace, const DatasetRow& row)
      : Implements(workspace, kRelationshipClasses, row), relation_(workspace, row, *this, nullptr) {}

 private:
  Relation& relation() noexcept override { return relation_; }

  Relation relation_;
};

}  // namespace vorn::storage
