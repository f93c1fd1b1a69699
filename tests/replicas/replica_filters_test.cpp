// The row filters of a replica description, on a real table.
#include <vorn/selections.h>

#include "core/tables/searches.h"
#include "replicas/described_town.h"

namespace vorn::replicas {
namespace {

using selections::Ids, selections::idSetOf;

// Checks how a replica description filters the rows of a dataset: ids become a selection set, a
// selection set leaves its ids behind, and the geometry filter depends on the kind of dataset. The
// fixture puts the table Owners into the description and stores four rows, so the ids 1 to 4
// exist. Tests write through the editing interfaces and read the result back through the filters.
struct FilteredOwners : DescribedTown {
  int32_t index = add(CLSID_TableName, u"Owners");
  Ref<ITable> table = stored::openTable(town.workspace, u"Owners");

  FilteredOwners() {
    for (int i = 0; i < 4; ++i) check(ask(*table, &ITable::CreateRow)->Store());
  }
  Ref<ISelectionSet> selection(HRESULT expected = S_OK) const {
    Ref<ISelectionSet> selection;
    EXPECT_EQ(filters->get_DatasetSelectionSet(index, selection.out()), expected);
    return selection;
  }
  Ids selectedIds() const { return itemsOf(ask(*selection(), &ISelectionSet::get_IDs)); }
};

TEST(ReplicaFiltersTest, SelectsTheRowsOfTheIds) {
  const FilteredOwners it;
  EXPECT_FALSE(it.selection());
  // Without ids there is no selection and S_OK; an empty id set also gives no selection, but
  // S_FALSE.
  check(it.details->putref_DatasetSelectionIDs(it.index, idSetOf(Ids{}).get()));
  EXPECT_FALSE(it.selection(S_FALSE));
  check(it.details->putref_DatasetSelectionIDs(it.index, idSetOf(Ids{2, 4}).get()));
  EXPECT_EQ(it.selectedIds(), (Ids{2, 4}));
  EXPECT_EQ(it.selection(), it.selection()) << "it is built once";
  // New ids must discard the selection that was kept, or 2 and 4 would come back.
  check(it.details->putref_DatasetSelectionIDs(it.index, idSetOf(Ids{1}).get()));
  EXPECT_EQ(it.selectedIds(), Ids{1});

  check(query<IDataset>(it.table)->Delete());
  // Fresh ids force a new selection to be built, which now has to open the deleted table.
  check(it.details->putref_DatasetSelectionIDs(it.index, idSetOf(Ids{2}).get()));
  EXPECT_FALSE(it.selection(error::TableNotFound));
}

TEST(ReplicaFiltersTest, TakesTheIdsOfASelection) {
  const FilteredOwners it;
  Ref<ISelectionSet> selection;
  Ref<IFIDSet> ids;
  check(it.table->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()));
  check(it.filterEdit->putref_DatasetSelectionSet(it.index, selection.get()));
  EXPECT_EQ(it.selection(), selection);
  // Taking the selection away keeps the ids that were read from it.
  check(it.filterEdit->putref_DatasetSelectionSet(it.index, nullptr));
  check(it.filters->get_DatasetSelectionIDs(it.index, ids.out()));
  EXPECT_EQ(itemsOf(ask(*ids, &IFIDSet::get_IDs)), (Ids{1, 2, 3, 4}));
}

TEST(ReplicaFiltersTest, UsesTheGeometryOnlyForFeatureClasses) {
  const FilteredOwners it;
  const int32_t parks = it.add(CLSID_FeatureClassName, u"Parks");
  VARIANT_BOOL uses = VARIANT_TRUE;
  EXPECT_EQ(it.filterEdit->put_DatasetUseGeometry(it.index, VARIANT_TRUE), S_FALSE);
  check(it.filters->get_DatasetUseGeometry(it.index, &uses));
  EXPECT_FALSE(uses);
  EXPECT_EQ(it.filterEdit->put_DatasetUseGeometry(it.index, VARIANT_FALSE), S_OK);
  EXPECT_EQ(it.filterEdit->put_DatasetUseGeometry(parks, VARIANT_TRUE), S_OK);
  // Parks was added last, so parks + 1 lies past the end.
  EXPECT_EQ(it.filterEdit->put_DatasetUseGeometry(parks + 1, VARIANT_FALSE), E_INVALIDARG);
}

}  // namespace
}  // namespace vorn::replicas
