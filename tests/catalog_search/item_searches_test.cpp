// The searches of a catalog that return one item or a tree.
#include <vorn/collections.h>

#include "catalog_search/catalog_searches.h"

namespace vorn::stored {
namespace {

// Returns the item's name, or the code of the failure.
std::string nameOf(HRESULT result, const Ref<ICatalogItem>& item) {
  // The item is read only after S_OK. Every other result, S_FALSE included, is given as its code,
  // so a null item is not touched and one column of strings can hold both names and failures.
  return result == S_OK ? toUtf8(ask(*item, &ICatalogItem::get_Name).view()) : codeOf(result);
}

// Returns the names of the nodes, with those of their children in parentheses, such as "Town(Parks(Trees))".
std::string outlineOf(const Ref<INode>& node) {
  // A null node becomes the word "none", so a missing tree fails a comparison of texts instead of
  // stopping the run.
  if (!node) return "none";
  // A node hands out its object as IXMLSerialize. The query for ICatalogItem tells a tree of items
  // from a tree of types: if it gives null, the object has to be an ICatalogItemType.
  const Ref<IXMLSerialize> object = ask(*node, &INode::get_Object);
  const auto item = query<ICatalogItem>(object);
  std::string outline = toUtf8(
      (item ? ask(*item, &ICatalogItem::get_Name) : ask(*query<ICatalogItemType>(object), &ICatalogItemType::get_Name))
          .view());
  const Ref<INodes> children = ask(*node, &INode::get_Children);
  const int32_t count = children ? ask(*children, &INodes::get_Count) : 0;
  for (int32_t i = 0; i < count; ++i) {
    Ref<INode> child;
    EXPECT_EQ(children->get_Element(i, child.out()), S_OK);
    // The first child opens the parenthesis and later ones follow a space, so two children give
    // "Town(Parks Trees)". Each node with children adds exactly one "(", which the check of the
    // type tree counts. The recursion ends only if the tree has no cycle.
    outline += (i ? " " : "(") + outlineOf(child);
  }
  return count ? outline + ")" : outline;
}

TEST_F(CatalogSearch, FindsItemsByNameAndPath) {
  const Guid town = folder(u"Town");
  const Guid parks = addItem(kFeatureDatasetItemType, u"Parks", town);
  addItem(kFeatureClassItemType, u"O'Hara's oaks", parks);
  addItem(kFeatureClassItemType, u"Größen", town);
  addItem(kFeatureClassItemType, u"Sınır", town);
  addItem(kCodedValueDomainItemType, u"A/B \"codes\"", kNoContainer);
  addItem(kTableItemType, u"Benches", addItem(kFolderItemType, u"Plans 2024/25", town));
  const std::string notFound = codeOf(error::ItemNotFound);

  // Each row runs through both GetItemByPhysicalName and GetItemByName and must give the same
  // answer. Case is ignored, and a type also finds its subtypes but not other types: the oaks
  // exist, yet not as a table. The name with OR would match every row if its quote ended the SQL
  // literal. An empty name is an invalid argument, not a missing item.
  const struct {
    Guid type;
    const char16_t* name;
    std::string found;
  } names[] = {
      {kFeatureClassItemType, u"o'hara'S OAKS", "O'Hara's oaks"},
      {kDatasetItemType, u"O'Hara's oaks", "O'Hara's oaks"},  // of a subtype
      {kFeatureClassItemType, u"Größen", "Größen"},
      {kFeatureClassItemType, u"Sınır", "Sınır"},
      {kDomainItemType, u"a/b \"CODES\"", "A/B \"codes\""},
      {kTableItemType, u"O'Hara's oaks", notFound},
      {kItemItemType, u"x' OR '1'='1", notFound},
      {kItemItemType, u"", codeOf(E_INVALIDARG)},
  };
  // Both slashes separate parts and a trailing one is ignored, yet "Plans 2024/25" keeps the slash
  // in its name. GRÖSSEN finds Größen because ß becomes SS in capitals. The two failures differ:
  // an unknown last part below a known container is not found, while the unknown container Village
  // makes the path invalid.
  const struct {
    Guid type;
    const char16_t* path;
    std::string found;
  } paths[] = {
      {kFolderItemType, u"\\", ""},
      {kFolderItemType, u"\\town", "Town"},
      {kFeatureClassItemType, u"\\Town\\PARKS\\O'HARA'S oaks", "O'Hara's oaks"},
      {kFeatureClassItemType, u"\\Town\\GRÖSSEN", "Größen"},
      {kFeatureDatasetItemType, u"/Town/Parks/", "Parks"},
      {kDatasetItemType, u"\\Town\\Parks", "Parks"},
      {kTableItemType, u"\\town\\plans 2024/25\\benches", "Benches"},
      {kFeatureClassItemType, u"\\Town\\O'Hara's oaks", notFound},
      {kFeatureClassItemType, u"\\Village\\Trees", codeOf(error::InvalidCatalogPath)},
      {kFeatureClassItemType, u"\\Town\\x' OR 1) --", notFound},
      {kFeatureClassItemType, u"", codeOf(E_INVALIDARG)},
  };
  withAndWithoutCache([&] {
    Ref<ICatalogItem> item;
    for (const auto& each : names) {
      SCOPED_TRACE(toUtf8(each.name));
      HRESULT result = search_->GetItemByPhysicalName(each.type, BString(each.name), item.out());
      EXPECT_EQ(nameOf(result, item), each.found);
      result = search_->GetItemByName(each.type, BString(each.name), item.out());
      EXPECT_EQ(nameOf(result, item), each.found);
    }
    for (const auto& each : paths) {
      SCOPED_TRACE(toUtf8(each.path));
      const HRESULT result = search_->GetItemByPath(each.type, BString(each.path), item.out());
      EXPECT_EQ(nameOf(result, item), each.found);
    }

    int32_t id = 0;
    Guid type;
    // The null pointer shows that a caller may leave out a key it does not need. The id found here
    // feeds the search by object ID below.
    EXPECT_EQ(catalog_->GetItemKeys(kFeatureDatasetItemType, BString(u"PARKS"), &id, nullptr, &type), S_OK);
    EXPECT_EQ(type, kFeatureDatasetItemType);
    ASSERT_EQ(search_->GetItemByObjectID(id, item.out()), S_OK) << lastError();
    EXPECT_EQ(ask(*item, &ICatalogItem::get_UUID), parks);
    const HRESULT result = catalog_->GetRelatedItemByName(parks, kDatasetInFeatureDataset, kDatasetItemType,
                                                          BString(u"O'HARA'S OAKS"), item.out());
    EXPECT_EQ(nameOf(result, item), "O'Hara's oaks");
    BString container;
    // This goes the other way, from the name of the contained item to that of its container. If no
    // such relationship leads to the item, the result is S_FALSE and not an error, as for Parks
    // and domains.
    EXPECT_EQ(catalog_->GetRelatedOriginName(BString(u"O'Hara's oaks"), kFeatureClassItemType, kDatasetInFeatureDataset,
                                             container.out()),
              S_OK);
    EXPECT_EQ(container.view(), u"Parks");
    EXPECT_EQ(
        catalog_->GetRelatedOriginName(BString(u"Parks"), kFeatureDatasetItemType, kDomainInDataset, container.out()),
        S_FALSE);
  });

  // SQLite refuses INDEXED BY if the condition cannot use the index.
  BString condition;
  ASSERT_EQ(catalog_->GetNameCondition(BString(u"o'hara's oaks"), condition.out()), S_OK);
  // The name of the index is read from the schema. There must be exactly one, since the next query
  // forces index[0].
  const Texts index =
      sql("SELECT name FROM sqlite_master WHERE tbl_name = 'Test_Items' AND sql LIKE '%INDEX%PhysicalName%'");
  ASSERT_EQ(index.size(), 1u);
  EXPECT_EQ(sql("SELECT Name FROM Test_Items INDEXED BY \"" + index[0] + "\" WHERE " + toUtf8(condition.view())),
            Texts{"O'Hara's oaks"});
}

TEST_F(CatalogSearch, ChangesThatAreNotStoredReachNobodyElse) {
  const Guid town = folder(u"Town");
  // A failed ASSERT returns from this lambda only, and the test goes on after the call.
  const auto find = [&](auto method, const Guid& uuid, auto& object) {
    ASSERT_EQ((search_.get()->*method)(uuid, object.out()), S_OK) << lastError();
  };
  withAndWithoutCache([&] {
    Ref<ICatalogItem> item;
    Ref<ICatalogItemType> type;
    Ref<ICatalogRelationshipType> relation;
    // The second round must read the stored values again. If a search handed out an object that it
    // keeps for itself, the changes of the first round would come back as "Draft".
    for (int i = 0; i < 2; ++i) {
      find(&ICatalogSearch::GetItem, town, item);
      EXPECT_EQ(ask(*item, &ICatalogItem::get_Name).view(), u"Town");
      check(item->put_Name(BString(u"Draft")));
      find(&ICatalogSearch::GetItemType, kFolderItemType, type);
      EXPECT_EQ(ask(*type, &ICatalogItemType::get_Name).view(), u"Folder");
      check(type->put_Name(BString(u"Draft")));
      find(&ICatalogSearch::GetRelationshipType, kFolderInFolder, relation);
      EXPECT_TRUE(ask(*relation, &ICatalogRelationshipType::get_IsContainment));
      check(relation->put_IsContainment(VARIANT_FALSE));
    }
  });
}

TEST_F(CatalogSearch, TreesEndAtCyclesAndHiddenItems) {
  const Guid town = folder(u"Town"), parks = folder(u"Parks", town);
  const Guid trees = addItem(kFeatureClassItemType, u"Trees", parks);
  const Guid hidden = addItem(kFeatureDatasetItemType, u"Hidden", town, false);
  addItem(kFeatureClassItemType, u"Below", hidden);
  EXPECT_EQ(relate(town, trees, kDatasetInFolder), S_OK);  // has two containers now
  // Parks is related to Town and to itself with a type that is no containment. The statement below
  // turns these rows into containments, so Parks then contains both its own container and itself.
  for (const Guid& container : {town, parks}) EXPECT_EQ(relate(parks, container), S_OK);
  sql("UPDATE Test_ItemRelationships SET Type = '" + toUtf8(FormatGuidString(kFolderInFolder)) + "' WHERE Type = '" +
      toUtf8(FormatGuidString(kDatasetsRelatedThrough)) + "'");  // other tools can make such cycles
  // This has to come after the UPDATE, which would otherwise make it a containment too. As it is,
  // Elsewhere is only related to Town and must stay out of the tree.
  EXPECT_EQ(relate(town, addItem(kFeatureClassItemType, u"Elsewhere", kNoContainer)), S_OK);
  withAndWithoutCache([&] {
    Ref<INode> root;
    ASSERT_EQ(search_->GetItemTree(town, root.out()), S_OK) << lastError();
    // Trees appears twice because it has two containers, and the order of siblings is left open.
    // Hidden is missing together with Below, although Below itself is visible.
    EXPECT_THAT(outlineOf(root), testing::AnyOf("Town(Parks(Trees) Trees)", "Town(Trees Parks(Trees))"));
    EXPECT_EQ(search_->GetItemTree(hidden, root.out()), S_FALSE);
    // This is the UUID of a type, and no item has it.
    EXPECT_EQ(search_->GetItemTree(kItemItemType, root.out()), E_FAIL);

    ASSERT_EQ(search_->GetItemTypeTree(root.out()), S_OK) << lastError();
    const std::string types = outlineOf(root);
    EXPECT_TRUE(types.starts_with("Item("));
    const std::string countParents =
        "SELECT COUNT(*) FROM Test_ItemTypes WHERE UUID IN (SELECT ParentTypeID FROM Test_ItemTypes)";
    // The number of "(" in the outline is the number of nodes with children, so it must equal the
    // number of types that are the parent of another.
    EXPECT_EQ(std::to_string(std::ranges::count(types, '(')), sql(countParents)[0]);
  });
  // Deletion follows the containments down, through the cycle and the hidden item. Elsewhere
  // survives, since it was only related.
  EXPECT_EQ(edit_->DeleteItem(town), S_OK) << lastError();
  EXPECT_EQ(sql("SELECT Name FROM Test_Items"), (Texts{"", "Elsewhere"}));  // the root folder has no name
}

TEST_F(CatalogSearch, OnlyTablesAreFoundByTableName) {
  const Guid table = addItem(kTableItemType, u"Roads"), domain = addItem(kCodedValueDomainItemType, u"Widths");
  Guid found;
  withAndWithoutCache([&] {
    BString name;
    // The name can be read for an item of another type too, but the search by name below accepts
    // tables only.
    EXPECT_EQ(catalog_->GetTableItemName(domain, name.out()), S_OK);
    EXPECT_EQ(name.view(), u"Widths");
    EXPECT_EQ(catalog_->GetTableItemUUID(BString(u"Widths"), &found), error::ItemNotFound);
    EXPECT_EQ(catalog_->GetTableItemUUID(BString(u"ROADS"), &found), S_OK) << lastError();
    EXPECT_EQ(found, table);
    EXPECT_EQ(catalog_->GetTableItemName(table, name.out()), S_OK);
    EXPECT_EQ(name.view(), u"Roads");
  });
  EXPECT_EQ(edit_->DeleteItem(table), S_OK);
  EXPECT_EQ(catalog_->GetTableItemUUID(BString(u"Roads"), &found), error::ItemNotFound);
}

TEST_F(CatalogSearch, ExtensionDatasetsAreListedByType) {
  for (const char16_t* name : {u"Streets", u"Rails"}) addItem(kNetworkDatasetItemType, name);
  // The two networks share one type and the hidden terrain has another, so three items stand
  // against the two entries expected below.
  addItem(kTerrainItemType, u"Hills", {}, false);
  withAndWithoutCache([&] {
    Ref<ILongArray> types;
    ASSERT_EQ(catalog_->GetExtensionDatasetTypes(types.out()), S_OK) << lastError();
    EXPECT_EQ(numbersIn(types).size(), 2u);
  });
}

TEST_F(CatalogSearch, ItemsWithPhysicalNamesOfTheirOwnAreFoundByTheirPaths) {
  const auto addFolder = [&](const char16_t* name, const char16_t* physicalName) {
    const auto item = newItem(kFolderItemType, name);
    EXPECT_EQ(item->put_PhysicalName(BString(physicalName)), S_OK);
    Ref<ICatalogItem> added;
    EXPECT_EQ(edit_->AddItem(item.get(), {}, added.out()), S_OK) << lastError();
    return ask(*item, &ICatalogItem::get_UUID);
  };
  // The physical name of Maps is the name of the other folder. "\Plans" therefore fits both, and
  // the folder with that name must win; "\Archive-17" shows that a physical name still works when
  // no name fits.
  const Guid plans = addFolder(u"Plans", u"ARCHIVE-17"), maps = addFolder(u"Maps", u"PLANS");
  // Both tables are called Old, so only the right container leads to the right one.
  const Guid inMaps = addItem(kTableItemType, u"Old", maps), inPlans = addItem(kTableItemType, u"Old", plans);
  withAndWithoutCache([&] {
    for (const auto& [path, expected] : {std::pair{u"\\Maps", maps},
                                         {u"\\Plans", plans},
                                         {u"\\Maps\\Old", inMaps},
                                         {u"\\Plans\\Old", inPlans},
                                         {u"\\Archive-17", plans}}) {
      Ref<ICatalogItem> item;
      ASSERT_EQ(search_->GetItemByPath(kItemItemType, BString(path), item.out()), S_OK) << lastError();
      EXPECT_EQ(ask(*item, &ICatalogItem::get_UUID), expected) << toUtf8(path);
    }
  });
}

}  // namespace
}  // namespace vorn::stored
