// The definitions of items, and the columns that are derived from them.
#include <gmock/gmock.h>

#include "catalog_edits/catalogs.h"
#include "framework/files/private_files.h"
#include "platform/system/registry.h"
#include "storage/roads.h"
#include "support/element_samples.h"

namespace vorn::stored {
namespace {

// The item has the type of a feature class whatever element it receives. Differences between the
// cases therefore come from the element, not from the item type.
Ref<ICatalogItem> itemOf(const Ref<IUnknown>& element) {
  const auto item = newItem(kFeatureClassItemType, u"Trees");
  EXPECT_EQ(item->putref_DataElement(element.get()), S_OK) << lastError();
  return item;
}
// The result can be null, which boundsFor checks before it uses the shape.
Ref<IGeometry> shapeOf(const Ref<ICatalogItem>& item) {
  return ask(*query<ICatalogItemImpl>(item), &ICatalogItemImpl::get_Shape);
}

TEST(ItemDefinition, SetsTheSubtypesAndInfos) {
  // The value -1 stands for a subtype that the element does not provide, and an empty text for
  // missing information. A topology fills the first subtype alone, and a plain table fills
  // nothing.
  const struct {
    const Guid& element;
    int32_t subtype1, subtype2;
    std::u16string_view info1, info2;
  } kCases[] = {{CLSID_FeatureClassDataElement, 11, vornGeometryPolygon, u"Shape", u"Surface"},
                {CLSID_RelationshipClassDataElement, 3, 1, u"", u""},
                {CLSID_TopologyDataElement, 5, -1, u"", u""},
                {CLSID_TableDataElement, -1, -1, u"", u""}};
  for (const auto& each : kCases) {
    const auto item = itemOf(elementSample(each.element));
    EXPECT_EQ(ask(*item, &ICatalogItem::get_DatasetSubtype1), each.subtype1);
    EXPECT_EQ(ask(*item, &ICatalogItem::get_DatasetSubtype2), each.subtype2);
    EXPECT_EQ(ask(*item, &ICatalogItem::get_DatasetInfo1).view(), each.info1);
    EXPECT_EQ(ask(*item, &ICatalogItem::get_DatasetInfo2).view(), each.info2);
  }
}

TEST(ItemDefinition, TheFootprintIsThatOfTheExtent) {
  const auto utm = reference(kUtm32);
  // Builds an element with the given extent, puts it into an item and reads back the envelope of
  // the shape derived from it. A null reference stands for an unknown coordinate system.
  const auto boundsFor = [](const WKSEnvelope& extent, const Ref<ISpatialReference>& reference) {
    const auto envelope = create<IEnvelope>(CLSID_Envelope);
    check(envelope->PutWKSCoords(&extent));
    check(envelope->putref_SpatialReference(reference.get()));
    const auto element = create<IGeoDatasetElement>(CLSID_FeatureClassDataElement);
    check(element->putref_Extent(envelope.get()));
    WKSEnvelope bounds;
    if (const auto shape = shapeOf(itemOf(element)))
      check(ask(*shape, &IGeometry::get_Envelope)->QueryWKSCoords(&bounds));
    return bounds;
  };
  // The coordinates are taken over as they are: the extent ends at 30 in the projected system, and
  // so does the footprint.
  EXPECT_EQ(boundsFor({1, 2, 30, 40}, utm).XMax, 30);
  // The default envelope stands for an empty dataset; its footprint starts at -180, as that of the
  // whole world does.
  EXPECT_EQ(boundsFor({}, utm).XMin, -180) << "an empty dataset may get shapes anywhere";
  // From 7, 8 to 7, 8 the extent has no width or height, so its own area would be 0.
  EXPECT_GT(boundsFor({7, 8, 7, 8}, utm).Area(), 0) << "a single point gets a small area";
  EXPECT_EQ(boundsFor({1, 2, 30, 40}, nullptr).XMin, -180) << "a dataset in an unknown system may be anywhere";
}

// The dump's file name is made from the item's name, which here contains a parent directory and
// both kinds of separators. Unless these are replaced, the file would land elsewhere.
TEST(ItemDefinition, ADumpStaysInTheTemporaryDirectory) {
  const auto enableDumps = [](uint32_t enabled) {
    check(changeRegistry([&](Registry& registry) {
      registry.set(u"HKEY_CURRENT_USER\\Software\\VORN\\Duzizidudod", u"XMLOutputEnabled", enabled);
      return S_OK;
    }));
  };
  const auto item = newItem(kTableItemType, u"../x\\Trees");
  // Dumps are switched on for a single assignment and off right after it, because the registry
  // setting would otherwise affect later tests. The check between them is an EXPECT, so a failure
  // there does not skip the switching off.
  enableDumps(1);
  EXPECT_EQ(item->putref_DataElement(elementSample(CLSID_TableDataElement).get()), S_OK);
  enableDumps(0);
  std::vector<std::filesystem::path> dumps;
  // Both separators have become underscores, so ../x\Trees is found as .._x_Trees_ with something
  // more behind it.
  for (const auto& file : std::filesystem::directory_iterator(privateTempDirectory()))
    if (file.path().filename().string().starts_with(".._x_Trees_")) dumps.push_back(file.path());
  // A dump left behind by an interrupted run would also be counted and make this fail, which is
  // why the test removes its file at the end.
  ASSERT_EQ(dumps.size(), 1u);
  EXPECT_THAT(readSmallFile(dumps[0], 1 << 20), testing::HasSubstr("<FieldInfos"));
  std::filesystem::remove(dumps[0]);
}

class StoredDefinition : public CatalogTest {};

TEST_F(StoredDefinition, HasTheShortFormAndIsCompletedFromTheTable) {
  const Roads roads(workspace_);
  Ref<IDataElement> described;
  check(create<IDataElementMaker>(CLSID_DataElementMaker)
            ->CreateDataElement(query<IDataset>(roads.streets).get(), nullptr, described.out()));
  Ref<ICatalogItem> added;
  ASSERT_EQ(edit_->AddItem(itemOf(described).get(), {}, added.out()), S_OK) << lastError();
  const Guid uuid = ask(*added, &ICatalogItem::get_UUID);

  // The item is read anew by its UUID; `added` would not show what the catalog really stored.
  const auto stored = item(uuid);
  const auto element = ask(*stored, &ICatalogItem::get_DataElement);
  // The second call must return the same object, not an equal one.
  EXPECT_EQ(ask(*stored, &ICatalogItem::get_DataElement), element) << "it is read once";
  EXPECT_EQ(ask(*query<IDatasetElement>(element), &IDatasetElement::get_DatasetID),
            ask(*stored, &ICatalogItem::get_ObjectID));
  // The short form leaves out the fields but keeps the name of the id field. GetFullDataElement
  // below is given the open table and supplies the fields.
  EXPECT_EQ(ask(*query<IDETable>(element), &IDETable::get_Fields), nullptr);
  EXPECT_EQ(ask(*query<IDETable>(element), &IDETable::get_OIDFieldName).view(), u"OBJECTID");

  Ref<IUnknown> full;
  ASSERT_EQ(stored->GetFullDataElement(query<ITable>(roads.streets).get(), full.out()), S_OK) << lastError();
  EXPECT_NE(ask(*query<IDETable>(full), &IDETable::get_Fields), nullptr);
  // The completed element must still say which item it belongs to.
  EXPECT_EQ(ask(*query<IElementIdentity>(full), &IElementIdentity::get_ItemUUID), uuid);
}

TEST_F(StoredDefinition, DamageGivesAnErrorWithTheNameOfTheDataset) {
  const auto described = elementSample(CLSID_TableDataElement);
  Ref<ICatalogItem> added;
  ASSERT_EQ(edit_->AddItem(itemOf(described).get(), {}, added.out()), S_OK) << lastError();
  const Guid uuid = ask(*added, &ICatalogItem::get_UUID);
  // These blobs are written straight into the Definition column, since the interface would not
  // store such values.
  for (const char* damaged : {"x'3C613E'", "x'00'"}) {
    sql(std::string("UPDATE Test_Items SET Definition = ") + damaged + " WHERE Name = 'Trees'");
    // The item has to be fetched again for each blob, because an item reads its definition once
    // and keeps it.
    const auto broken = item(uuid);
    Ref<IUnknown> element;
    EXPECT_EQ(broken->get_DataElement(element.out()), error::XmlNotParsed) << damaged;
    EXPECT_THAT(lastError(), testing::HasSubstr("physical name: TREES")) << damaged;
    // The damage is confined to the definition; other columns of the item can still be read.
    EXPECT_EQ(ask(*broken, &ICatalogItem::get_IsLink), VARIANT_FALSE);
  }
}

}  // namespace
}  // namespace vorn::stored
