// The enumerators that their creator fills.
#include "framework/collections/enumerators.h"

#include <vorn/enumerators.h>

#include "names/town.h"

namespace vorn::named {
namespace {

// Makes table names that belong to no workspace and wraps them in an enumerator. An empty list
// still gives an enumerator, just one without items, which is a different case for the aggregate
// than a null list.
Ref<IEnumDatasetName> listOfNames(std::initializer_list<const char16_t*> names) {
  std::vector<Ref<IDatasetName>> items;
  for (const char16_t* name : names) items.push_back(newName(CLSID_TableName, name));
  return make<SimpleEnumerator2<IEnumDatasetName>, IEnumDatasetName>(items);
}

// Both methods fail with the same error, so a DatabaseError from an aggregate that holds this list
// can be traced to it.
struct BrokenNameList final : Implements<BrokenNameList, IEnumDatasetName> {
  static constexpr ClassInfo about{};
  HRESULT Next(IDatasetName**) noexcept override { return error::DatabaseError; }
  HRESULT Reset() noexcept override { return error::DatabaseError; }
};

Ref<IEnumDatasetName> aggregateOf(std::initializer_list<Ref<IEnumDatasetName>> lists) {
  const auto aggregate = made<IAggregateDatasetNameEnumImpl>(CLSID_AggregateDatasetNameEnumImpl);
  for (const auto& list : lists) check(aggregate->Add(list.get()));
  return query<IEnumDatasetName>(aggregate);
}

TEST(AggregateEnumeratorTest, JoinsItsListsAndResetsThem) {
  // The empty list comes first and the null one in the middle, so the aggregate has to step over
  // both and still reach C.
  const auto all = aggregateOf({listOfNames({}), listOfNames({u"A", u"B"}), nullptr, listOfNames({u"C"})});
  EXPECT_EQ(namesIn(all), (Strings{"A", "B", "C"}));
  check(all->Reset());
  EXPECT_EQ(namesIn(all), (Strings{"A", "B", "C"}));
}

TEST(AggregateEnumeratorTest, ReportsAFailingListOnceAndGoesOn) {
  const auto all = aggregateOf({make<BrokenNameList, IEnumDatasetName>(), listOfNames({u"A"})});
  EXPECT_EQ(all->Next(Ref<IDatasetName>().out()), error::DatabaseError);
  // Reset passes on the error of the broken list, yet the aggregate stays usable: the reading
  // below gets past that list and finds A.
  EXPECT_EQ(all->Reset(), error::DatabaseError);
  EXPECT_EQ(namesIn(all), Strings{"A"});
}

TEST(ContainerEnumeratorTest, ListsTheClassesOfAFeatureDataset) {
  const stored::Folder folder;
  const Town town(folder.file());
  const Strings classes = {"Lanes", "Signs", "Streets"};
  const auto features = made<IFeatureClassContainerEnumImpl>(CLSID_FeatureClassContainerEnumImpl);
  const auto objects = made<IObjectClassContainerEnumImpl>(CLSID_ObjectClassContainerEnumImpl);

  // VARIANT_TRUE goes with the container interface itself. Further down, VARIANT_FALSE goes with
  // the plain dataset.
  check(features->Init(VARIANT_TRUE, query<IFeatureClassContainer>(town.roads).get()));
  EXPECT_EQ(namesIn(query<IEnumFeatureClass>(features)), classes);
  check(objects->Init(town.roads.get()));
  EXPECT_EQ(namesIn(query<IEnumObjectClass>(objects)), classes);

  // Init starts features afresh, while objects stays at its end after the reading above. The
  // aggregate therefore yields three names, not six.
  check(features->Init(VARIANT_FALSE, town.roads.get()));
  const auto both = made<IAggregateDatasetEnumImpl>(CLSID_AggregateDatasetEnumImpl);
  check(both->Add(query<IEnumDataset>(features).get()));
  check(both->Add(query<IEnumDataset>(objects).get()));
  EXPECT_EQ(namesIn(query<IEnumDataset>(both)), classes) << "the second list is at its end";

  // Without this Reset, Next would be at the end of the list, where S_FALSE is no failure, and the
  // effect of the deletion would not be seen.
  check(query<IEnumDataset>(objects)->Reset());
  check(town.roads->Delete());
  EXPECT_TRUE(failed(query<IEnumDataset>(objects)->Next(Ref<IDataset>().out())));
}

TEST(ContainerEnumeratorTest, RefusesAnObjectThatIsNoContainer) {
  const auto other = made<IUnknown>(CLSID_PropertySet);
  const auto features = made<IFeatureClassContainerEnumImpl>(CLSID_FeatureClassContainerEnumImpl);
  EXPECT_EQ(features->Init(VARIANT_TRUE, nullptr), E_POINTER);
  EXPECT_EQ(features->Init(VARIANT_FALSE, other.get()), E_NOINTERFACE);
  // Neither Init above succeeded, so the enumerator has no container, and Next fails instead of
  // reporting an empty list.
  EXPECT_EQ(query<IEnumDataset>(features)->Next(Ref<IDataset>().out()), E_FAIL);
  EXPECT_EQ(made<IObjectClassContainerEnumImpl>(CLSID_ObjectClassContainerEnumImpl)->Init(other.get()), E_POINTER);
}

TEST(NamesEnumeratorTest, RemovesNamesDuringAnEnumeration) {
  const auto names = made<IEnumName>(CLSID_NamesEnumerator);
  const auto edit = query<IEnumNameEdit>(names);
  const auto a = query<IName>(newName(CLSID_TableName, u"A")), b = query<IName>(newName(CLSID_TableName, u"B"));
  for (const auto& name : {a, b, b, a}) check(edit->Add(name.get()));
  EXPECT_EQ(edit->Add(nullptr), E_INVALIDARG);
  EXPECT_EQ(edit->RemoveCurrent(), S_FALSE);
  // Takes out one entry, the first A, so A, B, B, A becomes B, B, A. Next then delivers a B, and
  // RemoveCurrent leaves B, A still to be read.
  EXPECT_EQ(edit->Remove(a.get()), S_OK);

  check(names->Next(Ref<IName>().out()));
  EXPECT_EQ(edit->RemoveCurrent(), S_OK);
  EXPECT_EQ(namesIn(names), (Strings{"B", "A"}));

  // The reading above moved the position to 2, and now only B is left. That is why namesIn finds
  // nothing below although the list is not empty.
  EXPECT_EQ(edit->Remove(a.get()), S_OK);  // leaves the position beyond the end
  EXPECT_EQ(edit->Remove(a.get()), S_FALSE);
  EXPECT_EQ(edit->RemoveCurrent(), S_FALSE);
  EXPECT_EQ(namesIn(names), Strings{});
}

TEST(DatasetTypeEnumTest, KeepsTheLastTypeAtTheEnd) {
  const auto types = made<IEnumDatasetType>(CLSID_EnumDatasetType);
  check(query<IEnumDatasetTypeImpl>(types)->Add(vornDTTopology));
  vornDatasetType type{};
  EXPECT_EQ(types->Next(&type), S_OK);
  // S_FALSE leaves Topology in the output, so a caller must go by the result and not by the value.
  EXPECT_EQ(types->Next(&type), S_FALSE);
  EXPECT_EQ(type, vornDTTopology);
}

TEST(SchemaLockEnumTest, AddingItselfSharesEachLockOnce) {
  const auto locks = made<IEnumSchemaLockInfo>(CLSID_SchemaLockEnumImpl);
  const auto edit = query<IEnumSchemaLockInfoImpl>(locks);
  check(edit->AddLockInfo(vornExclusiveSchemaLock, BString(u"Parks"), BString(u"ann")));
  check(edit->Add(nullptr));
  // The list is its own source here, so AddEnum must stop after the one lock it held at the start.
  // It adds that same object again, not a copy.
  check(edit->AddEnum(locks.get()));
  check(locks->Reset());

  const auto all = itemsOf(locks);
  ASSERT_EQ(all.size(), 2u);
  EXPECT_EQ(all[0], all[1]);
  EXPECT_EQ(ask(*all[0], &ISchemaLockInfo::get_SchemaLockType), vornExclusiveSchemaLock);
  EXPECT_EQ(ask(*all[0], &ISchemaLockInfo::get_TableName).view(), u"Parks");
  EXPECT_EQ(ask(*all[0], &ISchemaLockInfo::get_UserName).view(), u"ann");
}

}  // namespace
}  // namespace vorn::named
