// Adding items that are made from data elements.
#include <vorn/class_ids.h>
#include <vorn/data_elements.h>

#include "catalog_edits/catalogs.h"
#include "core/text/string_arrays.h"

namespace vorn::stored {
namespace {

// Builds data elements in memory, with names as the sole link between relationship classes or
// topologies and the feature classes they use. AddDataElement has to turn those names into
// relationships between items, which related() then reads back from the tables.
class CatalogElements : public CatalogTest {
 protected:
  static Ref<IDataElement> newElement(const Guid& kind, const char16_t* name) {
    const auto element = create<IDataElement>(kind);
    EXPECT_EQ(element->put_Name(BString(name)), S_OK);
    // The path puts each element at the top level, wherever it ends up. The items must get their
    // paths from their containers instead.
    EXPECT_EQ(element->put_CatalogPath(BString(u"\\" + std::u16string(name))), S_OK);
    // An element without this mark is refused as incomplete, as is a feature dataset whose
    // children are not marked as expanded.
    EXPECT_EQ(element->put_FullPropsRetrieved(VARIANT_TRUE), S_OK);
    return element;
  }
  static Ref<IDataElement> newFeatureDataset(const char16_t* name, std::initializer_list<Ref<IDataElement>> children) {
    const auto element = newElement(CLSID_FeatureDatasetDataElement, name);
    const auto array = create<IArray>(CLSID_Array);
    for (const auto& child : children) EXPECT_EQ(array->Add(child.get()), S_OK);
    EXPECT_EQ(element->putref_Children(array.get()), S_OK);
    EXPECT_EQ(element->put_ChildrenExpanded(VARIANT_TRUE), S_OK);
    return element;
  }
  // The ends are given by name, so they may refer to elements that stand elsewhere in the tree or
  // to none at all.
  static Ref<IDataElement> newRelation(const char16_t* name, const BString& origin, const BString& destination) {
    const auto element = newElement(CLSID_RelationshipClassDataElement, name);
    const auto ends = query<IRelationshipDefinition>(element);
    EXPECT_EQ(ends->putref_OriginClassNames(stringArrayOf({origin}).get()), S_OK);
    EXPECT_EQ(ends->putref_DestinationClassNames(stringArrayOf({destination}).get()), S_OK);
    return element;
  }
  static Ref<IDataElement> newTopology(const char16_t* name, const std::vector<BString>& classes) {
    const auto element = newElement(CLSID_TopologyDataElement, name);
    EXPECT_EQ(query<ITopologyElement>(element)->putref_FeatureClassNames(stringArrayOf(classes).get()), S_OK);
    return element;
  }

  // The names of related items, origin first, without those of the root folder and of containment.
  std::vector<std::string> related() {
    // The join with the relationship types leaves out containment, which would otherwise add a row
    // for nearly each item.
    return sql(
        "SELECT o.Name || ' ' || d.Name FROM Test_ItemRelationships r JOIN Test_Items o ON o.UUID = r.OriginID "
        "JOIN Test_Items d ON d.UUID = r.DestID JOIN Test_ItemRelationshipTypes t ON t.UUID = r.Type "
        "WHERE t.IsContainment = 0");
  }
};

TEST_F(CatalogElements, AFeatureDatasetComesWithItsContentsAndTheirRelationships) {
  // Parks is not in Inner but in the surrounding Town, so names have to be resolved across the
  // levels of the whole tree.
  const auto inner = newFeatureDataset(u"Inner", {newElement(CLSID_FeatureClassDataElement, u"Paths"),
                                                  newRelation(u"PathsInParks", u"Parks", u"Paths")});
  // Unknown matches no element and must be passed over without an error. NextPark has Parks at
  // both ends and still gives a single relationship, because a pair can be related once.
  const auto town = newFeatureDataset(
      u"Town",
      {newElement(CLSID_FeatureClassDataElement, u"Parks"), newElement(CLSID_FeatureClassDataElement, u"Trees"),
       newTopology(u"Rules", {u"Parks", u"Trees", u"Unknown"}), newRelation(u"NextPark", u"Parks", u"Parks"),
       newRelation(u"TreesInParks", u"Parks", u"Trees"), inner});
  Ref<ICatalogItem> added;
  ASSERT_EQ(catalog_->AddDataElement(town.get(), folder(u"Data"), added.out()), S_OK) << lastError();

  // The path comes from the folder Data, not from the path \Town that the element carries.
  EXPECT_EQ(ask(*added, &ICatalogItem::get_Path).str(), u"\\Data\\Town");
  // The pattern asks for a backslash after Town, so the eight items below it are listed and Town
  // itself is not.
  EXPECT_EQ(
      sql("SELECT Path FROM Test_Items WHERE Path LIKE '%Town\\%'"),
      (std::vector<std::string>{"\\Data\\Town\\Inner", "\\Data\\Town\\Inner\\Paths",
                                "\\Data\\Town\\Inner\\PathsInParks", "\\Data\\Town\\NextPark", "\\Data\\Town\\Parks",
                                "\\Data\\Town\\Rules", "\\Data\\Town\\Trees", "\\Data\\Town\\TreesInParks"}));
  // The feature classes are the origins for a relationship class, whereas a topology is the origin
  // for its feature classes.
  EXPECT_EQ(related(),
            (std::vector<std::string>{"Parks NextPark", "Parks PathsInParks", "Parks TreesInParks",
                                      "Paths PathsInParks", "Rules Parks", "Rules Trees", "Trees TreesInParks"}));

  // The definition has no children, and the element has them again.
  Ref<IUnknown> definition;
  ASSERT_EQ(item(ask(*added, &ICatalogItem::get_UUID))->get_DataElement(definition.out()), S_OK) << lastError();
  EXPECT_FALSE(ask(*query<IDataElement>(definition), &IDataElement::get_ChildrenExpanded));
  // The six are Parks, Trees, Rules, NextPark, TreesInParks and Inner. Children of Inner do not
  // count here.
  EXPECT_EQ(ask(*ask(*town, &IDataElement::get_Children), &IArray::get_Count), 6);
}

// Each element is refused for a different reason: missing properties, children that are not
// expanded, a topology without its list of classes, and an incomplete child.
TEST_F(CatalogElements, AnElementThatCannotBeAddedLeavesNothing) {
  const auto incomplete = newElement(CLSID_FeatureClassDataElement, u"Trees");
  EXPECT_EQ(incomplete->put_FullPropsRetrieved(VARIANT_FALSE), S_OK);
  const auto collapsed = newFeatureDataset(u"Town", {});
  EXPECT_EQ(collapsed->put_ChildrenExpanded(VARIANT_FALSE), S_OK);
  const auto before = everything();
  for (const auto& element :
       {incomplete, collapsed, newFeatureDataset(u"Town", {newElement(CLSID_TopologyDataElement, u"Rules")}),
        newFeatureDataset(u"Town", {newElement(CLSID_FeatureClassDataElement, u"Parks"), incomplete})}) {
    Ref<ICatalogItem> added;
    EXPECT_EQ(catalog_->AddDataElement(element.get(), {}, added.out()), E_INVALIDARG);
    EXPECT_EQ(everything(), before);
  }
}

}  // namespace
}  // namespace vorn::stored
