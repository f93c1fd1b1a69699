// Adding and deleting the types of catalog items and relationships.
#include "catalog_edits/catalogs.h"

namespace vorn::stored {
namespace {

// Registers new item types and relationship types with a catalog and checks how the stored items
// react when those types are used or deleted. The fixture takes both admin interfaces from the
// catalog it inherits, and a test adds its types before the items that use them. The inherited
// add() leaves its outcome in result_, which the next add() replaces, so the check has to follow
// the call it is meant for.
constexpr Guid kSketch{"0C1B9F1E-25C5-4B8F-9A4A-5C3B2B1D7E01"}, kPlan{"0C1B9F1E-25C5-4B8F-9A4A-5C3B2B1D7E02"};
constexpr Guid kPlanInSketch{"0C1B9F1E-25C5-4B8F-9A4A-5C3B2B1D7E03"};

class CatalogTypes : public CatalogTest {
 protected:
  HRESULT addType(const char16_t* name, const Guid& uuid, const Guid& parent) {
    return itemTypes_->AddItemType(BString(name), uuid, parent, Ref<ICatalogItemType>().out());
  }
  Ref<ICatalogItemTypesAdmin> itemTypes_ = query<ICatalogItemTypesAdmin>(catalog_);
  Ref<ICatalogRelationshipTypesAdmin> relationshipTypes_ = query<ICatalogRelationshipTypesAdmin>(catalog_);
};

TEST_F(CatalogTypes, ItemsOfADeletedTypeGetTheTypeAboveIt) {
  ASSERT_EQ(addType(u"Sketch", kSketch, kDatasetItemType), S_OK) << lastError();
  // Plan lies below Sketch, so deleting Sketch concerns a branch of two types and not just one.
  ASSERT_EQ(addType(u"Plan", kPlan, kSketch), S_OK) << lastError();
  const Guid sketch = add(kSketch, u"A"), plan = add(kPlan, u"B");
  ASSERT_EQ(result_, S_OK) << lastError();
  // Deleting a type takes the types below it along but keeps the items. Both A and B end up with
  // kDatasetItemType, the nearest type that remains above them.
  ASSERT_EQ(itemTypes_->DeleteItemType(kSketch), S_OK) << lastError();
  for (const Guid& uuid : {sketch, plan}) EXPECT_EQ(ask(*item(uuid), &ICatalogItem::get_Type), kDatasetItemType);
  for (const Guid& type : {kSketch, kPlan})
    EXPECT_EQ(search_->GetItemType(type, Ref<ICatalogItemType>().out()), error::ItemNotFound);
  EXPECT_EQ(itemTypes_->DeleteItemType(kSketch), error::ItemNotFound);
}

TEST_F(CatalogTypes, TheTypesThatWorkspacesNeedStay) {
  // The snapshot shows at the end that the refused calls left nothing behind.
  const auto before = everything();
  for (const Guid& type : {kItemItemType, kDatasetItemType, kTableItemType, kFolderItemType})
    EXPECT_EQ(itemTypes_->DeleteItemType(type), E_INVALIDARG);
  for (const Guid& type : {kDatasetInFolder, kDatasetsRelatedThrough})
    EXPECT_EQ(relationshipTypes_->DeleteRelationshipType(type), E_INVALIDARG);
  // An empty parent UUID would make a type with nothing above it, next to the existing root.
  EXPECT_EQ(addType(u"Second root", kSketch, {}), E_INVALIDARG);
  EXPECT_EQ(addType(u"Second folder", kFolderItemType, kItemItemType), E_INVALIDARG);  // the UUID is in use
  EXPECT_EQ(itemTypes_->AddItemType(nullptr, kSketch, kItemItemType, Ref<ICatalogItemType>().out()), E_POINTER);
  EXPECT_EQ(everything(), before);
}

TEST_F(CatalogTypes, ContainersOfASubtypeHoldWhatTheTypeAboveItHolds) {
  ASSERT_EQ(addType(u"Project", kSketch, kFolderItemType), S_OK) << lastError();
  ASSERT_EQ(addType(u"Small project", kPlan, kSketch), S_OK) << lastError();
  // The project is two levels below the folder type, so containment has to be looked up through
  // the whole chain of parents.
  const Guid project = add(kPlan, u"Bridge");
  const Guid inside = folder(u"Plans", project);
  EXPECT_EQ(ask(*item(inside), &ICatalogItem::get_Path).view(), u"\\Bridge\\Plans");
  EXPECT_EQ(search_->GetRelationshipByEnds(kFolderInFolder, project, inside, Ref<ICatalogRelationship>().out()), S_OK);
}

TEST_F(CatalogTypes, ANewContainmentTypeMakesContainers) {
  ASSERT_EQ(addType(u"Sketch", kSketch, kDatasetItemType), S_OK);
  ASSERT_EQ(addType(u"Plan", kPlan, kDatasetItemType), S_OK);
  const Guid sketch = add(kSketch, u"A");
  // No relationship type lets a Sketch contain a Plan yet, and that missing type is what
  // ItemNotFound reports.
  add(kPlan, u"B", sketch);
  EXPECT_EQ(result_, error::ItemNotFound);

  const auto type = create<ICatalogRelationshipType>(CLSID_CatalogRelationshipType);
  EXPECT_EQ(type->put_Name(BString(u"PlanInSketch")), S_OK);
  // The origin of a containment type is the container and the destination is the content.
  EXPECT_EQ(type->put_OriginItemTypeID(kSketch), S_OK);
  EXPECT_EQ(type->put_DestItemTypeID(kPlan), S_OK);
  EXPECT_EQ(type->put_IsContainment(VARIANT_TRUE), S_OK);
  ASSERT_EQ(relationshipTypes_->AddRelationshipType(type.get(), kPlanInSketch), S_OK) << lastError();
  add(kPlan, u"B", sketch);
  EXPECT_EQ(result_, S_OK) << lastError();

  ASSERT_EQ(relationshipTypes_->DeleteRelationshipType(kPlanInSketch), S_OK);
  // The new name C rules out a clash with B, which is already in the sketch.
  add(kPlan, u"C", sketch);
  EXPECT_EQ(result_, error::ItemNotFound);
  EXPECT_EQ(relationshipTypes_->AddRelationshipType(nullptr, kPlanInSketch), E_INVALIDARG);
}

}  // namespace
}  // namespace vorn::stored
