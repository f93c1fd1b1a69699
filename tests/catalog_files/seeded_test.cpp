// A file's kind does not affect its schema, and the catalog always describes the current schema. That is also true for
// a file that is upgraded to the newer kind.
#include <vorn/catalog_upgrader.h>
#include <vorn/topologies.h>

#include "catalog_files/schema_changes.h"
#include "core/catalog/catalog.h"

namespace vorn::stored {
namespace {

// Leaves out ids, and the private classes of topologies, whose names contain ids.
std::vector<std::string> schemaIn(const std::string& path) {
  // The lists of two files are compared as a whole, so the order of the rows counts too. The
  // queries join ids to names because the same dataset may have different ids in two files.
  std::vector<std::string> schema;
  for (const char* sql :
       {"SELECT class.Name, AliasName, SubtypeField, DefaultSubtype, class.CLSID, container.Name, GeometryType, "
        "GeomNetworkID IS NULL FROM vorn_ObjectClasses AS class LEFT JOIN vorn_FeatureDatasets AS container ON "
        "DatasetID = container.ID LEFT JOIN vorn_FeatureClasses ON ObjectClassID = class.ID "
        "WHERE NOT class.Name GLOB 'GDB_*' AND NOT class.Name GLOB 'T_[0-9]*_*'",
        "SELECT Name, FieldName, Type, Length, DefaultDomainName, Position FROM vorn_FieldInfo "
        "JOIN vorn_ObjectClasses ON ID = ClassID WHERE NOT Name GLOB 'GDB_*' AND NOT Name GLOB 'T_[0-9]*_*'",
        "SELECT Name, SubtypeCode, SubtypeName FROM vorn_Subtypes AS subtype JOIN vorn_ObjectClasses AS class ON "
        "class.ID = ClassID",
        "SELECT Name, Subtype, FieldName, DefaultNumber FROM vorn_DefaultValues JOIN vorn_ObjectClasses ON ID = "
        "ClassID",
        "SELECT Name, Subtype, FieldName, DomainName FROM vorn_AttributeRules JOIN vorn_ValidationRules AS rule ON "
        "rule.ID = RuleID JOIN vorn_ObjectClasses AS class ON class.ID = ClassID",
        "SELECT DomainName, MinValue, MaxValue FROM vorn_Domains",
        "SELECT link.Name, origin.Name, destination.Name, IsAttributed FROM vorn_RelationshipClasses AS link "
        "JOIN vorn_ObjectClasses AS origin ON OriginClassID = origin.ID "
        "JOIN vorn_ObjectClasses AS destination ON DestClassID = destination.ID",
        "SELECT topology.Name, class.Name FROM vorn_Topologies AS topology LEFT JOIN vorn_TopoClasses ON "
        "TopologyID = topology.ID LEFT JOIN vorn_ObjectClasses AS class ON ClassID = class.ID",
        "SELECT Name FROM vorn_GeomNetworks"}) {
    const auto rows = rowsIn(path, sql);
    schema.insert(schema.end(), rows.begin(), rows.end());
  }
  // Adds the contents of the tables to their descriptions. The table's name in front of each row
  // tells equal rows of different tables apart.
  for (const std::string& table : rowsIn(path,
                                         "SELECT Name FROM vorn_ObjectClasses WHERE NOT Name GLOB 'GDB_*' AND "
                                         "NOT Name GLOB 'T_[0-9]*_*'"))
    for (const std::string& row : rowsIn(path, "SELECT * FROM \"" + table + "\"")) schema.push_back(table + ": " + row);
  return schema;
}

// Opens the dataset that an item describes, choosing the call by the item's type. Domains, folders
// and the workspace itself must not be passed in, as they would end up in OpenTable().
Ref<IDataset> openItem(const Ref<IWorkspace>& workspace, ICatalogItem& item) {
  const Guid type = ask(item, &ICatalogItem::get_Type);
  const BString name = ask(item, &ICatalogItem::get_Name);
  Ref<IUnknown> opened;
  const auto open = query<IWorkspaceOpen>(workspace);
  if (type == kRelationshipClassItemType) {
    check(open->OpenRelationshipClass(name, opened.out()));
    return query<IDataset>(opened);
  }
  Ref<IFeatureDataset> container;
  if (type == kFeatureDatasetItemType) {
    check(open->OpenFeatureDataset(name, container.out()));
    return query<IDataset>(container);
  }
  Ref<IDataset> dataset;
  if (type == kTopologyItemType) {
    check(query<IWorkspaceTopologyOpen>(workspace)->OpenTopology(name, dataset.out()));
    return dataset;
  }
  if (type == kGeometricNetworkItemType) {
    const std::u16string path = ask(item, &ICatalogItem::get_Path).str();
    // A network is reached through its feature dataset, whose name is cut out of the path. For
    // \D3\G7 the last backslash is at 3, so two characters from position 1 give D3. This needs a
    // feature dataset that lies directly in the root.
    check(open->OpenFeatureDataset(BString(path.substr(1, path.rfind(u'\\') - 1)), container.out()));
    check(query<INetworkContainer>(container)->get_NetworkByName(name, dataset.out()));
    return dataset;
  }
  Ref<ITable> table;
  // What remains are tables and feature classes. Those inside a feature dataset are opened by name
  // alone as well.
  check(open->OpenTable(name, table.out()));
  return query<IDataset>(table);
}

std::string definitionOf(const Ref<ICatalogItem>& item) {
  VARIANT bytes;  // lent by the item
  check(query<ICatalogItemImpl>(item)->get_DefinitionValue(&bytes));
  const auto* array = bytes.parray;
  // Copies by length, since the bytes may contain zeros. The copy also stays valid after the item
  // is released.
  return {static_cast<const char*>(array->data), array->count};
}

// The definition that the item would get now.
std::string newDefinitionOf(const Ref<IWorkspace>& workspace, ICatalogItem& item) {
  Ref<IDataElement> element;
  // Builds the definition from the live domain or dataset, so a catalog that missed a schema
  // change shows up as a difference from the stored one.
  const Guid type = ask(item, &ICatalogItem::get_Type);
  if (type == kRangeDomainItemType || type == kCodedValueDomainItemType) {
    Ref<IDomain> domain;
    check(query<IWorkspaceDomains>(workspace)->get_DomainByName(ask(item, &ICatalogItem::get_Name), domain.out()));
    check(GdbCatalogUtil::GetGPDomainFromDomain(domain.get(), element.out()));
  } else {
    check(create<IDataElementMaker>(CLSID_DataElementMaker)
              ->CreateDataElement(openItem(workspace, item).get(), nullptr, element.out()));
    // The id is taken from the item under test, so that both definitions carry the same one.
    check(query<IDatasetElement>(element)->put_DatasetID(ask(item, &ICatalogItem::get_ObjectID)));
  }
  // This item only converts the element to bytes, in the same way as for a stored item. It is
  // never added to the catalog.
  const auto fresh = create<ICatalogItem>(CLSID_CatalogItem);
  check(fresh->put_Type(type));
  check(fresh->putref_DataElement(element.get()));
  return definitionOf(fresh);
}

void expectCurrentCatalog(const Ref<IWorkspace>& workspace, const std::string& path) {
  // Tables and feature classes must have exactly one item each. Relationship classes with a table
  // of their own are also listed among the object classes, but their items have another type, so
  // they are left out.
  EXPECT_EQ(rowsIn(path,
                   "SELECT item.Name FROM GDB_Items AS item JOIN GDB_ItemTypes AS type ON type.UUID = Type "
                   "WHERE type.Name IN ('Table', 'Feature Class')"),
            rowsIn(path,
                   "SELECT Name FROM vorn_ObjectClasses WHERE NOT Name GLOB 'GDB_*' AND Name NOT IN "
                   "(SELECT Name FROM vorn_RelationshipClasses)"));
  // Deleting a dataset must also remove its relationships, so none may point to an item that is
  // gone.
  EXPECT_THAT(rowsIn(path,
                     "SELECT * FROM GDB_ItemRelationships WHERE OriginID NOT IN (SELECT UUID FROM GDB_Items) OR "
                     "DestID NOT IN (SELECT UUID FROM GDB_Items)"),
              testing::IsEmpty());
  // With no filter, the search returns the items of the whole catalog, whose definitions are then
  // compared byte for byte.
  Ref<ICatalogItemsResultPortion> portion;
  check(query<ICatalogDatasetImpl>(catalogOf(workspace))->SearchItems(nullptr, nullptr, portion.out()));
  for (const auto& item : elementsOf(ask(*portion, &ICatalogItemsResultPortion::get_CatalogItems))) {
    const Guid type = ask(*item, &ICatalogItem::get_Type);
    // Folders and the workspace have no dataset or domain from which a definition could be made.
    if (type == kFolderItemType || type == kWorkspaceItemType) continue;
    EXPECT_EQ(definitionOf(item), newDefinitionOf(workspace, *item))
        << toUtf8(ask(*item, &ICatalogItem::get_Path).view());
  }
}

TEST(SeededSchemaChangesTest, GiveBothKindsOfFilesTheSameSchemaAndTheNewerACurrentCatalog) {
  // The upgrade comes at step 30, counted from 0, so the third file gets 30 changes as an older
  // file and 30 as a newer one.
  constexpr int kSteps = 60, kUpgradedBefore = 30;
  for (uint32_t seed = 1; seed <= 4; ++seed) {
    const Folder folder;
    const auto older = newWorkspaceOf(Kind::Older, folder.file("older.db"));
    const auto newer = newWorkspaceOf(Kind::Newer, folder.file("newer.db"));
    const auto upgraded = newWorkspaceOf(Kind::Older, folder.file("upgraded.db"));
    // The same seed gives all three files the same changes. Each object must therefore make
    // exactly one step in each round.
    SchemaChanges olderChanges(older, seed), newerChanges(newer, seed), upgradedChanges(upgraded, seed);
    for (int step = 0; step < kSteps && !testing::Test::HasFailure(); ++step) {
      SCOPED_TRACE("seed " + std::to_string(seed) + ", step " + std::to_string(step));
      const HRESULT expected = olderChanges.step();
      // Kept right away, because the next step can replace the last error before the message is
      // written.
      const std::string olderError = lastError();
      // Refusals are compared as well: a change that one kind of file rejects must be rejected by
      // the other with the same code.
      EXPECT_EQ(newerChanges.step(), expected) << lastError() << " in place of " << olderError;
      expectCurrentCatalog(newer, folder.file("newer.db"));
      if (step == kUpgradedBefore) {
        const auto upgrader = create<ICatalogUpgraderImpl>(CLSID_CatalogUpgrader);
        check(upgrader->putref_Workspace(upgraded.get()));
        ASSERT_EQ(upgrader->Upgrade(), S_OK);
        // Checks the catalog straight after the upgrade, before the next change could hide what
        // the upgrade itself left out.
        expectCurrentCatalog(upgraded, folder.file("upgraded.db"));
      }
      EXPECT_EQ(upgradedChanges.step(), expected) << lastError() << " in place of " << olderError;
      // Before the upgrade this file is still of the older kind, so its catalog is checked only
      // from this step on.
      if (step >= kUpgradedBefore) expectCurrentCatalog(upgraded, folder.file("upgraded.db"));
    }
    // The older file is the reference for both others, so the upgraded file must also end up with
    // the same schema and rows as the one that was newer from the start.
    EXPECT_EQ(schemaIn(folder.file("newer.db")), schemaIn(folder.file("older.db")));
    EXPECT_EQ(schemaIn(folder.file("upgraded.db")), schemaIn(folder.file("older.db")));
  }
}

}  // namespace
}  // namespace vorn::stored
