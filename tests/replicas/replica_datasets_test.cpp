// The datasets and relationship classes of a replica description.
#include "core/names/dataset_name.h"
#include "framework/collections/enumerators.h"
#include "replicas/described_town.h"
#include "support/slots.h"

namespace vorn::replicas {
namespace {

TEST(ReplicaDatasetsTest, AddsEachKindOfDatasetOnce) {
  const DescribedTown it;
  const struct {
    Ref<IDatasetName> name;
    HRESULT result;
    int32_t index, filterType;
    bool usesGeometry;
  } cases[] = {
      {it.town.name(CLSID_TableName, u"Owners"), S_OK, 0, 0, false},
      {it.town.name(CLSID_FeatureClassName, u"Parks"), S_OK, 1, 2, true},
      {it.town.name(CLSID_FeatureDatasetName, u"Roads"), S_FALSE, -1},
      {it.relationshipName(u"ParkOwners"), S_OK, -1},
      {it.relationshipName(u"Links", vornRelCardinalityManyToMany), S_OK, 2, 0, false},
  };
  for (const auto& each : cases) {
    const std::string name = named::nameOf(each.name);
    int32_t index = 7, filterType = -1;
    VARIANT_BOOL usesGeometry = VARIANT_FALSE;
    EXPECT_EQ(it.add(each.name, &index), each.result) << name;
    EXPECT_EQ(index, each.index) << name;
    EXPECT_EQ(it.add(each.name, &index), S_FALSE) << name << " again";
    EXPECT_EQ(index, each.index) << name << " again";
    if (index < 0) continue;
    check(it.filters->get_DatasetRowFilterType(index, &filterType));
    check(it.filters->get_DatasetUseGeometry(index, &usesGeometry));
    EXPECT_EQ(filterType, each.filterType) << name;
    EXPECT_EQ(usesGeometry, flag(each.usesGeometry)) << name;
  }
  EXPECT_EQ(it.datasets(), (Strings{"Owners", "Parks", "Links"}));
  EXPECT_EQ(it.relationshipClasses(), (Strings{"ParkOwners", "Links"}));
  int32_t index = 7;
  EXPECT_EQ(it.details->AddDataset(query<IName>(cases[0].name).get(), &index, it.description.get()), E_POINTER)
      << "no parser";
}

TEST(ReplicaDatasetsTest, FindsDatasetsByNamePartsAndId) {
  const DescribedTown it;
  it.add(CLSID_FeatureClassName, u"Parks");
  const int32_t owners = it.add(CLSID_TableName, u"Owners");
  const BString name(u"OWNERS"), database(u"City"), owner(u"ann"), none;
  int32_t index = 7, id = 7;

  EXPECT_EQ(it.details->FindDatasetByNameAndType(name, vornDTTable, &index), S_OK);
  EXPECT_EQ(index, owners);
  EXPECT_EQ(it.details->FindDatasetByNameAndType(name, vornDTFeatureClass, &index), S_FALSE);
  EXPECT_EQ(index, -1);
  EXPECT_EQ(it.description->FindDatasetByParts(name, BString(u""), none, vornDTTable, &index), S_OK);
  EXPECT_EQ(it.description->FindDatasetByParts(name, database, none, vornDTTable, &index), S_FALSE);

  check(it.details->SetDatasetParts(owners, vornDTTable, BString(u"owners"), database, owner));
  EXPECT_EQ(it.description->FindDatasetByParts(name, none, owner, vornDTTable, &index), S_FALSE);
  EXPECT_EQ(it.details->PutDatasetIDByParts(name, BString(u"CITY"), BString(u"Ann"), vornDTTable, 42), S_OK);
  EXPECT_EQ(it.details->GetDatasetIDByParts(name, database, owner, vornDTTable, &id), S_OK);
  EXPECT_EQ(id, 42);
  EXPECT_EQ(it.details->FindDatasetByIDAndType(42, vornDTTable, &index), S_OK);
  EXPECT_EQ(index, owners);
  EXPECT_EQ(it.details->GetDatasetIDByParts(name, none, none, vornDTTable, &id), E_FAIL);
  EXPECT_EQ(id, -1);
  EXPECT_EQ(it.details->GetDatasetIDByParts(name, none, none, vornDTRelationshipClass, &id), S_OK);
}

TEST(ReplicaDatasetsTest, FindsRelationshipClassesOnlyByTheirOwner) {
  const DescribedTown it;
  int32_t index;
  const auto name = it.relationshipName(u"ParkOwners");
  const BString table(u"ParkOwners"), database(u"City"), owner(u"ann"), none;
  Ref<IRelationshipClassInfo> info;
  check(it.add(name, &index));
  EXPECT_EQ(it.description->FindRelationshipClassInfoByParts(table, none, none, info.out()), S_FALSE);
  EXPECT_EQ(it.details->SetRelationshipClassParts(BString(u"parkowners"), table, none, owner), S_OK);
  EXPECT_EQ(it.description->FindRelationshipClassInfoByParts(table, none, owner, info.out()), S_OK);

  check(it.details->AddRelationshipClassInfo(query<IName>(name).get(), 3, 42));
  EXPECT_EQ(ask(*info, &IRelationshipClassInfo::get_Value), 3);
  EXPECT_EQ(ask(*info, &IRelationshipClassInfo::get_DatasetID), 42);
  check(it.details->SetRelationshipClassPartsByID(42, table, database, owner));
  check(it.details->SetRelationshipClassPartsByID(42, table, none, owner));
  EXPECT_EQ(it.description->FindRelationshipClassInfoByParts(table, database, owner, info.out()), S_OK)
      << "an empty database keeps the old one";
}

TEST(ReplicaDatasetsTest, RemovesADatasetWithItsRelationshipClass) {
  const DescribedTown it;
  int32_t index;
  const auto links = it.relationshipName(u"Links", vornRelCardinalityManyToMany);
  it.add(CLSID_TableName, u"Owners");
  check(it.add(links, &index));
  const int32_t parks = it.add(CLSID_FeatureClassName, u"Parks");
  Ref<IRelationshipClassInfo> info;
  check(it.description->FindRelationshipClassInfo(query<IName>(links).get(), info.out()));
  EXPECT_TRUE(ask(*it.details, &IReplicaDescriptionImpl::get_HasIncludedRelationshipClass));
  check(info->put_Excluded(VARIANT_TRUE));
  EXPECT_FALSE(ask(*it.details, &IReplicaDescriptionImpl::get_HasIncludedRelationshipClass));

  EXPECT_EQ(it.details->RemoveDataset(index), S_OK);
  EXPECT_EQ(it.datasets(), (Strings{"Owners", "Parks"}));
  EXPECT_EQ(it.relationshipClasses(), Strings{});
  check(it.description->FindDataset(query<IName>(it.town.name(CLSID_FeatureClassName, u"Parks")).get(), &index));
  EXPECT_EQ(index, parks - 1);
  EXPECT_EQ(it.details->RemoveDatasetByParts(BString(u"Links"), nullptr, nullptr, vornDTRelationshipClass), S_FALSE);
  EXPECT_EQ(it.details->RemoveDataset(2), E_INVALIDARG);

  EXPECT_TRUE(ask(*info, &IRelationshipClassInfo::get_Excluded)) << "a client may keep the object";
  EXPECT_EQ(named::nameOf(ask(*info, &IRelationshipClassInfo::get_RelationshipClassName)), "Links");
}

// The name of a parcel fabric, which consists of other datasets.
class CompositeName final : public Implements<CompositeName, IMemberDatasetNames, Extends<FdbDatasetName>> {
 public:
  static constexpr ClassInfo about{};
  explicit CompositeName(std::vector<Ref<IDatasetName>> members)
      : Implements(NameTraits{.type = vornDTParcelFabric}), members_(std::move(members)) {
    name_ = u"Parcels";
  }

  HRESULT get_MemberNames(IEnumDatasetName** names) noexcept override {
    return produce(names, [&] { return make<SimpleEnumerator2<IEnumDatasetName>, IEnumDatasetName>(members_); });
  }

 private:
  Ref<IUnknown> open() override { return nullptr; }
  std::vector<Ref<IDatasetName>> members_;
};

TEST(ReplicaDatasetsTest, AddsTheMembersOfACompositeDataset) {
  const DescribedTown it;
  it.add(CLSID_FeatureClassName, u"Parks");
  const auto parcels = make<CompositeName, IName>(std::vector{it.town.name(CLSID_FeatureClassName, u"Parks"),
                                                              it.town.name(CLSID_FeatureDatasetName, u"Roads"),
                                                              it.town.name(CLSID_TableName, u"Owners")});
  int32_t index;
  EXPECT_EQ(it.add(parcels, &index), S_OK);
  EXPECT_EQ(index, 1);
  EXPECT_EQ(it.datasets(), (Strings{"Parks", "Parcels", "Owners"}));
  for (int32_t i = 0; i < 3; ++i) {
    VARIANT_BOOL isMember;
    check(it.description->get_DatasetIsMember(i, &isMember));
    EXPECT_EQ(isMember, flag(i != 1)) << i;
  }
}

TEST(ReplicaDatasetsTest, FindsOutHowTheDataIsRegistered) {
  const DescribedTown it;
  const auto type = [&] { return ask(*it.details, &IReplicaDescriptionImpl::get_DataRegistrationType); };
  it.add(CLSID_TableName, u"Missing");
  EXPECT_EQ(type(), -1);
  it.add(CLSID_TableName, u"Owners");
  EXPECT_EQ(type(), 1);
  check(it.details->put_DataRegistrationFlag(VARIANT_TRUE));
  EXPECT_EQ(type(), 3);
}

TEST(ReplicaDatasetsTest, KeepsTheSlotsOfItsInterfaces) {
  EXPECT_EQ(slotOf(&IReplicaDescription4::FindDataset), 11u);
  EXPECT_EQ(slotOf(&IReplicaDescription4::FindRelationshipClassInfoByParts), 17u);
  EXPECT_EQ(slotOf(&IReplicaDescription4::get_NameMappings), 24u);
  EXPECT_EQ(slotOf(&IReplicaDescriptionImpl::InitFromRecord), 16u);
  EXPECT_EQ(slotOf(&IReplicaDescriptionImpl::AddDataset), 26u);
  EXPECT_EQ(slotOf(&IReplicaDescriptionImpl::put_IntegerOption1), 42u);
  EXPECT_EQ(slotOf(&IReplicaDescriptionImpl::get_DatasetType), 65u);
  EXPECT_EQ(slotOf(&IReplicaFilterDescription2::get_DatasetSelectionIDs), 11u);
  EXPECT_EQ(slotOf(&IReplicaFilterDescriptionImpl::get_DatasetObjectRef), 10u);
  EXPECT_EQ(slotOf(&IReplicaFilterDescriptionEditImpl::put_DatasetFilterFlag4), 10u);
  EXPECT_EQ(slotOf(&IReplicaDataset2::put_SecondName), 10u);
  EXPECT_EQ(slotOf(&IReplicaDescriptionExtension::get_ClassID), 4u);
}

}  // namespace
}  // namespace vorn::replicas
