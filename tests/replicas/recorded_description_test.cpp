// Filling a replica description from the record of a stored replica.
#include "replica_records/replicas.h"
#include "replicas/replicated_town.h"

namespace vorn::replicas {
namespace {

struct RecordedTown : ReplicatedTown {
  Ref<IReplicaRecord2> record = made<IReplicaRecord2>(CLSID_ReplicaRecord);
  Ref<IReplicaDescriptionImpl> details = query<IReplicaDescriptionImpl>(description);

  Ref<IReplicaDatasetRecord2> add(const char16_t* name, vornDatasetType type, const char16_t* secondName = u"") const {
    const auto dataset = stored::addDataset(*record, name, type);
    check(dataset->put_SecondName(BString(secondName)));
    return dataset;
  }
  HRESULT fill(bool useDefaultRules = false, bool withDatasets = true) const {
    return details->InitFromRecordEx(record.get(), workspace.get(), flag(useDefaultRules), flag(withDatasets));
  }
};

TEST(RecordedDescriptionTest, TakesTheFilterOfEachDataset) {
  const RecordedTown it;
  const auto ids = made<IFIDSet>(CLSID_FIDSet);
  check(ids->Add(int64_t{1} << 33));
  check(it.add(u"Streets", vornDTFeatureClass)->put_WhereClause(BString(u"ParentID > 5")));
  check(it.add(u"Owners", vornDTTable)->putref_SelectionIDs(ids.get()));
  it.add(u"StreetOwners", vornDTRelationshipClass);
  it.add(u"Demolished", vornDTRelationshipClass);
  it.add(u"Roads", vornDTFeatureDataset);
  it.add(u"Photos", vornDatasetType{9});
  check(it.record->put_HasVariantValues(VARIANT_TRUE));
  ASSERT_EQ(it.fill(), S_OK) << stored::lastError();
  EXPECT_EQ(it.datasets(), "Streets Owners | StreetOwners");
  EXPECT_EQ(it.mappings(), "Streets Owners StreetOwners Demolished Roads");
  EXPECT_TRUE(ask(*it.description, &IReplicaDescription4::get_BooleanOption6));

  const auto filters = query<IReplicaFilterDescription2>(it.description);
  BString clause;
  VARIANT_BOOL usesClause, usesSelection;
  Ref<IFIDSet> selected;
  int64_t id;
  check(filters->get_DatasetWhereClause(0, clause.out()));
  check(filters->get_DatasetUseWhereClause(0, &usesClause));
  EXPECT_EQ(clause.view(), u"ParentID > 5");
  EXPECT_TRUE(usesClause);
  check(filters->get_DatasetUseSelection(1, &usesSelection));
  check(filters->get_DatasetSelectionIDs(1, selected.out()));
  EXPECT_TRUE(usesSelection);
  EXPECT_NE(selected, ids) << "a copy";
  EXPECT_EQ(selected->Next(&id), S_OK);
  EXPECT_EQ(id, int64_t{1} << 33);

  it.exclude(it.owners);
  EXPECT_EQ(it.pruned(), "Streets Demolished Roads");

  EXPECT_EQ(it.fill(false, false), S_OK);
  EXPECT_EQ(it.datasets(), "|");
  EXPECT_EQ(it.details->InitFromRecord(nullptr, it.workspace.get()), E_POINTER);
}

TEST(RecordedDescriptionTest, UsesTheNameThatADatasetHasHere) {
  const struct {
    int32_t role;
    int16_t storesSecondNames;
    bool useDefaultRules;
    const char* datasets;
  } cases[] = {{0, VARIANT_FALSE, false, "Lanes |"},
               {0, VARIANT_TRUE, false, "Streets |"},
               {0, VARIANT_FALSE, true, "Streets |"},
               {1, VARIANT_TRUE, true, "City.Lanes |"}};
  for (const auto& each : cases) {
    const RecordedTown it;
    it.add(u"City.Lanes", vornDTFeatureClass, u"Town.Streets");
    check(it.record->put_Role(each.role));
    check(it.record->put_ShortValue1(each.storesSecondNames));
    ASSERT_EQ(it.fill(each.useDefaultRules), S_OK) << stored::lastError();
    EXPECT_EQ(it.datasets(), each.datasets);
    EXPECT_EQ(it.mappings(), "City.Lanes>Town.Streets");
    int32_t index;
    EXPECT_EQ(
        it.description->FindDatasetByParts(BString(u"Lanes"), nullptr, BString(u"City"), vornDTFeatureClass, &index),
        S_OK);
  }
}

}  // namespace
}  // namespace vorn::replicas
