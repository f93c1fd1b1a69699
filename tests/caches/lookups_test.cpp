/*
 * Compares what the schema caches hand out with rows that the tests write into the system tables.
 * The first test reads the caches side by side with plain selects on a second SQLite connection;
 * the later ones call typed lookups and filtered cursors. Results are mostly compared as text, in
 * which 99 marks a number that a lookup left alone, as opposed to one that it set to 0 or -1. The
 * treatment of NULL, missing rows, letter case and duplicate names differs between caches, so one
 * cache's expected text is no guide to another's.
 */
#include <sqlite3.h>

#include <vorn/names.h>
#include <vorn/workspace_name.h>

#include "caches/cache_fixture.h"
#include "core/workspace/topology_properties.h"
#include "platform/component.h"
#include "support/enumerated.h"

namespace vorn::stored {
namespace {

class CacheLookupTest : public CacheFixture {
 protected:
  // Pastes the three texts into one INSERT without quoting them, so rows must consist of complete
  // tuples with SQL literals inside, such as "(1, 2), (3, NULL)". A column that is not listed gets
  // its default.
  void add(const char* table, const char* columns, const char* rows) {
    run(fmt::format("INSERT INTO {} ({}) VALUES {}", table, columns, rows));
  }
  std::string sqlName(const char16_t* constant) {
    BString name;
    EXPECT_EQ(query<IWorkspaceTableNaming>(workspace)->GetSystemTableName(BString(constant), name.out()), S_OK);
    return toUtf8(name.view());
  }
};

TEST_F(CacheLookupTest, EveryCacheEqualsAPlainSelect) {
  // The two domains and the feature class fill the domain tables through the ordinary interfaces.
  // The loop below inserts nothing into tables whose names end in Domains, so their rows have to
  // come from here.
  const auto height = newField(u"Height", vornFieldTypeInteger), kind = newField(u"Kind", vornFieldTypeString);
  ASSERT_EQ(height->putref_Domain(newRange(u"Heights", 2, 40).get()), S_OK);
  ASSERT_EQ(kind->putref_Domain(newCodes(u"Kinds", {u"oak", u"elm"}).get()), S_OK);
  newFeatureClass(
      workspace, u"Trees",
      newFields({newField(u"ID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint), height, kind}));
  sqlite3* database = nullptr;
  ASSERT_EQ(sqlite3_open(folder.file().c_str(), &database), SQLITE_OK);
  // The statement of each pass is finalized before this closes the connection. sqlite3_close
  // refuses a connection that still has statements.
  const std::unique_ptr<sqlite3, decltype(&sqlite3_close)> closer(database, &sqlite3_close);

  int cacheCount = 0;
  for (int32_t type = 0; type <= 27; ++type) {
    if (type == 21) continue;
    const auto cache = cacheOf(type);
    ASSERT_TRUE(cache);
    EXPECT_EQ(ask(*cache, &ISchemaCacheImpl::get_CacheType), type);
    const std::string table =
        sqlName(ask(*query<ISchemaCacheTimestampImpl>(cache), &ISchemaCacheTimestampImpl::get_TableName));
    SCOPED_TRACE(table);
    sqlite3_stmt* select = nullptr;
    // This cache holds one dataset type out of a table that it shares with type 27, so the select
    // needs the same filter. Of the two rows inserted below, one all 18s and one all 19s, the
    // second passes it.
    const std::string sql = "SELECT * FROM " + table + (type == vornSCNetworkDatasets ? " WHERE DatasetType = 19" : "");
    ASSERT_EQ(sqlite3_prepare_v2(database, sql.c_str(), -1, &select, nullptr), SQLITE_OK);
    const std::unique_ptr<sqlite3_stmt, decltype(&sqlite3_finalize)> finalizer(select, &sqlite3_finalize);
    // Preparing the statement reads no rows. The read starts with the first sqlite3_step, so the
    // select also sees the rows inserted in between. Those need one value per column; type 27 uses
    // 20 and 21, because its table already has the rows of 18s and 19s from the network datasets.
    const int columns = sqlite3_column_count(select);
    // The cache is loaded already, so these rows also show that a change of each table is noticed.
    for (const int first : {18, 19})
      if (!table.ends_with("Domains"))
        run(fmt::format("INSERT INTO {} VALUES ({})", table,
                        fmt::join(std::vector(columns, first + (type == 27) * 2), ", ")));

    const auto cursor = ask(*cache, &ISchemaCacheImpl::GetCursor);
    Ref<IRow> row;
    int rowCount = 0;
    for (; sqlite3_step(select) == SQLITE_ROW; ++rowCount) {
      ASSERT_EQ(cursor->NextRow(row.out()), S_OK);
      for (int i = 0; i < columns; ++i) {
        int32_t field = -1;
        ASSERT_EQ(cursor->FindField(BString(toUtf16(sqlite3_column_name(select, i))), &field), S_OK);
        const Variant value = valueOf(row, field);
        const auto* bytes = static_cast<const char*>(sqlite3_column_blob(select, i));
        // SQLite gives a null pointer both for NULL and for a blob of length zero, so the cached
        // value decides which of the two is expected. Numbers arrive as text, 18 as "18", because
        // sqlite3_column_blob converts them; sqlite3_column_bytes then gives the length of the
        // converted value.
        const std::string stored = bytes            ? std::string(bytes, sqlite3_column_bytes(select, i))
                                   : value.isNull() ? "null"
                                                    : "";
        EXPECT_EQ(printed(value), value.vt == VT_UNKNOWN ? "<" + stored + ">" : stored)
            << sqlite3_column_name(select, i);
      }
    }
    EXPECT_EQ(cursor->NextRow(row.out()), S_FALSE);
    cacheCount += rowCount > 0;
  }
  // The types 0 to 27 without 21 make 27. A cache counts if its select gave at least one row, so
  // two empty sides cannot pass as equal.
  EXPECT_EQ(cacheCount, 27);
}

TEST_F(CacheLookupTest, RulesByID) {
  add("vorn_ValidationRules", "ID, RuleType, ClassID, RuleCategory, HelpString",
      "(1, 2, 3, 4, 'help'), (2, NULL, 3, 5, NULL), (3, 1, 4, 1, '')");
  EXPECT_EQ(lookUp(5, &IValidationRulesSchemaCacheImpl::GetValidationRule, 1), "2 3 4 help");
  EXPECT_EQ(lookUp(5, &IValidationRulesSchemaCacheImpl::GetValidationRule, 2), "0 3 5 null");
  EXPECT_EQ(lookUp(5, &IValidationRulesSchemaCacheImpl::GetValidationRule, 9), "S_FALSE 99 99 99 null");
  EXPECT_EQ(select(u"ID", 5, &IValidationRulesSchemaCacheImpl::GetCursorByClassID, 3), "1 2");

  add("vorn_RelationshipRules",
      "RuleID, OriginSubtype, OriginMinCard, OriginMaxCard, DestSubtype, DestMinCard, DestMaxCard",
      "(1, 2, 3, 4, 5, 6, 7)");
  EXPECT_EQ(lookUp(6, &IRelationshipRulesSchemaCacheImpl::GetRelationshipRule, 1), "2 3 4 5 6 7");

  // In these flags 1 reads as true, printed as -1, and 2 as false: rule 1 has the flags 1 and 2
  // and gives -1 and 0, and rule 2 has them the other way round. IsDefault of the junction rules
  // below differs, as its 2 reads as true.
  add("GDB_TopoRules",
      "RuleID, TopologyRuleType, OriginClassID, OriginSubtype, AllOriginSubtypes, DestClassID, DestSubtype, "
      "AllDestSubtypes, Name, GUID",
      "(1, 2, 3, 4, 1, 5, 6, 2, 'name', 'guid'), (2, 2, 3, 4, 2, 5, 6, 1, NULL, NULL)");
  EXPECT_EQ(lookUp(9, &ITopologyRulesSchemaCacheImpl::GetTopologyRule, 1), "2 3 4 -1 5 6 0 name guid");
  EXPECT_EQ(lookUp(9, &ITopologyRulesSchemaCacheImpl::GetTopologyRule, 2), "2 3 4 0 5 6 -1 null null");

  add("vorn_AttributeRules", "RuleID, Subtype, FieldName, DomainName",
      "(1, 2, 'Kind', 'Kinds'), (2, 2, 'Age', 'kinds')");
  EXPECT_EQ(lookUp(14, &IAttributeRulesSchemaCacheImpl::GetAttributeRule, 1), "2 Kind Kinds");
  // Domain names are matched with their case, so this finds rule 2 and not rule 1, whose domain is
  // Kinds.
  EXPECT_EQ(select(u"RuleID", 14, &IAttributeRulesSchemaCacheImpl::GetCursorByDomainName, BString(u"kinds")), "2");

  add("GDB_EdgeConnRules", "RuleID, FromClassID, FromSubtype, ToClassID, ToSubtype, Junctions",
      "(1, 2, 3, 4, 5, CAST('bytes' AS BLOB))");
  // Printing a stream leaves it at its end. The second round shows that a later lookup hands out
  // the bytes from their start again.
  for (int reader = 0; reader < 2; ++reader)
    EXPECT_EQ(lookUp(15, &IEdgeConnRulesSchemaCacheImpl::GetEdgeConnRule, 1), "2 3 4 5 <bytes>");

  add("GDB_JnConnRules",
      "RuleID, EdgeClassID, EdgeSubtype, EdgeMinCard, EdgeMaxCard, JunctionClassID, JunctionSubtype, JunctionMinCard, "
      "JunctionMaxCard, IsDefault",
      "(1, 2, 3, 4, 5, 6, 7, 8, 9, 2)");
  EXPECT_EQ(lookUp(16, &IJnConnRulesSchemaCacheImpl::GetJnConnRule, 1), "2 3 4 5 6 7 8 9 -1");
  // The column goes after the table was cached. The next lookup still succeeds and gives 0 for
  // IsDefault, whereas the refresh tests expect an error when Owner is missing from the networks
  // table.
  const auto junctionRules = openTable(workspace, c_tnJnConnRules);
  ASSERT_EQ(junctionRules->DeleteField(fieldOf(junctionRules, u"IsDefault").get()), S_OK);
  EXPECT_EQ(lookUp(16, &IJnConnRulesSchemaCacheImpl::GetJnConnRule, 1), "2 3 4 5 6 7 8 9 0");
}

TEST_F(CacheLookupTest, ClassesFieldsAndDomains) {
  add("vorn_FeatureClasses", "ObjectClassID, FeatureType, GeometryType, ShapeField, GeomNetworkID, GraphID",
      "(1, 2, 3, 'Shape', 4, 5), (2, 1, 1, NULL, NULL, NULL)");
  EXPECT_EQ(lookUp(2, &IFeatureClassSchemaCacheImpl::GetFeatureClass, 1), "2 3 Shape 4 5");
  EXPECT_EQ(lookUp(2, &IFeatureClassSchemaCacheImpl::GetFeatureClass, 2), "1 1 null -1 -1");
  EXPECT_EQ(select(u"ObjectClassID", 2, &IFeatureClassSchemaCacheImpl::GetCursorByGeomNetworkID, 4), "1");
  // Class 2 has no network, and the lookup above gives -1 for its NULL. Asking the cursor for -1
  // does not select it all the same.
  for (const int32_t none : {0, -1})
    EXPECT_EQ(select(u"ObjectClassID", 2, &IFeatureClassSchemaCacheImpl::GetCursorByGeomNetworkID, none), "");

  add("vorn_FieldInfo", "ClassID, FieldName, DefaultDomainName", "(1, 'Z', 'Kinds'), (2, 'B', ''), (1, 'A', NULL)");
  EXPECT_EQ(select(u"FieldName", 3, &IFieldInfoSchemaCacheImpl::GetCursorByClassID, 1), "Z A");
  EXPECT_EQ(select(u"FieldName", 3, &IFieldInfoSchemaCacheImpl::GetCursorByDomainName, BString(u"Kinds")), "Z");
  EXPECT_EQ(select(u"FieldName", 3, &IFieldInfoSchemaCacheImpl::GetCursorByDomainName, BString(u"KINDS")), "");
  EXPECT_EQ(select(u"FieldName", 3, &IFieldInfoSchemaCacheImpl::GetCursorByDomainName, BString()), "B");

  add("vorn_DefaultValues", "ClassID, FieldName, Subtype", "(1, 'A', 2), (2, 'B', 1)");
  EXPECT_EQ(select(u"FieldName", 10, &IDefaultValuesSchemaCacheImpl::GetCursorByClassID, 2), "B");

  // The key is a class ID, and both rows have class 7. The later row is returned: ID 2, code 10.
  add("vorn_Subtypes", "ID, ClassID, SubtypeCode, SubtypeName", "(1, 7, 20, 'first'), (2, 7, 10, 'last')");
  EXPECT_EQ(lookUp(17, &ISubtypesSchemaCacheImpl::GetSubtype, 7), "2 10 last");

  add("vorn_Domains", "ID, Owner, DomainName, Description, DomainType, FieldType, MergePolicy, SplitPolicy, Definition",
      "(1, 'me', 'Kinds', 'about', 2, 3, 4, 5, CAST('codes' AS BLOB))");
  // Domain 1 has the type 2 and is served by the coded value cache, while this one is a range.
  // Asking the range cache for domain 1 gives S_FALSE and leaves both numbers at 99.
  const int32_t range = addDomain(workspace, newRange(u"Heights", 2.5, 40., vornFieldTypeDouble));
  EXPECT_EQ(lookUp(18, &IDomainsSchemaCacheImpl::GetDomain, 1), "me Kinds about 2 3 4 5");
  EXPECT_EQ(lookUp(19, &IRangeDomainsSchemaCacheImpl::GetRangeDomain, range), "2.5 40");
  EXPECT_EQ(lookUp(19, &IRangeDomainsSchemaCacheImpl::GetRangeDomain, 1), "S_FALSE 99 99");
  EXPECT_EQ(lookUp(20, &ICodedValueDomainsSchemaCacheImpl::GetCodedValueDomain, 1), "<codes>");
}

TEST_F(CacheLookupTest, MembersWeightsAndReplicas) {
  // A NULL weight reads as 0, as class 6 shows. The class with the ID 2 belongs to topology 3, so
  // it must not appear among the classes of topology 2.
  add("vorn_TopoClasses", "ClassID, TopologyID, Weight, XYRank, ZRank",
      "(1, 2, 3.5, 4, 5), (6, 2, NULL, 1, 1), (2, 3, 5, 1, 1)");
  EXPECT_EQ(lookUp(8, &ITopologyClassSchemaCacheImpl::GetTopologyClass, 1), "2 3.5 4 5");
  EXPECT_EQ(lookUp(8, &ITopologyClassSchemaCacheImpl::GetTopologyClass, 6), "2 0 1 1");
  EXPECT_EQ(select(u"ClassID", 8, &ITopologyClassSchemaCacheImpl::GetCursorByTopologyID, 2), "1 6");

  add("GDB_NetWeightAsocs", "NetworkID, WeightID, TableName, FieldName",
      "(1, 2, 'Roads', 'a'), (2, 1, 'Roads', 'b'), (1, 2, '', 'c'), (2, 2, 'Rails', 'd')");
  EXPECT_EQ(
      select(u"FieldName", 12, &INetWeightAssociationsSchemaCacheImpl::GetCursorByTableName, BString(u"Roads"), 2),
      "b");
  EXPECT_EQ(select(u"FieldName", 12, &INetWeightAssociationsSchemaCacheImpl::GetCursorByTableName, BString(u""), 1),
            "");
  // The weight comes first and the network second. Weight 2 in network 1 gives a and c; with the
  // numbers swapped it would be b.
  EXPECT_EQ(select(u"FieldName", 12, &INetWeightAssociationsSchemaCacheImpl::GetCursorByWeightID, 2, 1), "a c");

  add("GDB_RasterCatalogs", "ObjectClassID, RasterField, IsRasterDataset", "(1, 'Raster', 1)");
  EXPECT_EQ(lookUp(13, &IRasterCatalogsSchemaCacheImpl::GetRasterCatalog, 1), "Raster -1");

  add("vorn_Replicas", "ID", "(4)");
  add("GDB_ReplicasEx", "ID", "(5)");
  // Row 4 belongs to replica 3, so the cursor for replica 4 must return row 1. A filter on the
  // wrong column would return 4.
  add("vorn_ReplicaDatasets", "ID, ReplicaID", "(1, 4), (4, 3)");
  EXPECT_EQ(select(u"ID", 22, &IReplicasSchemaCacheImpl::GetCursor), "4");
  EXPECT_EQ(select(u"ID", 24, &IReplicasExSchemaCacheImpl::GetCursor), "5");
  EXPECT_EQ(select(u"ID", 23, &IReplicaDatasetsSchemaCacheImpl::GetCursorByReplicaID, 4), "1");
}

TEST_F(CacheLookupTest, NamesAreQualifiedAndFoundInAnyCase) {
  // Dataset 1 is known by database, owner and name joined with dots, dataset 2 by its bare name,
  // as its other parts are NULL. STRASSE finds Straße, so ß has to equal ss when case is folded;
  // plain lower-casing would miss it.
  add("vorn_FeatureDatasets", "ID, DatabaseName, Owner, Name, SRID",
      "(1, 'db', 'me', 'Straße', 7), (2, NULL, NULL, 'Äcker', NULL)");
  using Datasets = IFeatureDatasetSchemaCacheImpl;
  EXPECT_EQ(lookUp(0, &Datasets::GetIDByName, BString(u"DB.ME.STRASSE")), "1 7");
  EXPECT_EQ(lookUp(0, &Datasets::GetIDByName, BString(u"Äcker")), "2 -1");
  // A null name and an unknown ID give E_FAIL from these two lookups. GetQualifiedName and
  // GetNameByID answer a miss with S_FALSE, which is a success code, so callers cannot treat the
  // results alike.
  EXPECT_EQ(lookUp(0, &Datasets::GetIDByName, nullptr), "E_FAIL 99 99");
  EXPECT_EQ(lookUp(0, &Datasets::GetFeatureDatasetByID, 1), "db.me.Straße 7");
  EXPECT_EQ(lookUp(0, &Datasets::GetFeatureDatasetByID, 9), "E_FAIL null 99");
  const auto datasets = cacheOf<Datasets>(0);
  BString name;
  EXPECT_EQ(datasets->GetQualifiedName(BString(u"db.me.strasse"), name.out()), S_OK);
  EXPECT_EQ(name.view(), u"db.me.Straße");
  EXPECT_EQ(datasets->GetQualifiedName(BString(u"Other"), name.out()), S_FALSE);
  EXPECT_EQ(datasets->GetNameByID(2, name.out()), S_OK);
  EXPECT_EQ(name.view(), u"Äcker");
  EXPECT_EQ(datasets->GetNameByID(9, name.out()), S_FALSE);
  EXPECT_FALSE(name);

  // Of two rows with the same name the later one wins, so Twice gives ID 2. Row 1 is then out of
  // reach by its ID too, and GetNetworkByID fails for 1. Row 3 differs in case and does not
  // replace row 2.
  add("GDB_Networks", "ID, Name, NetworkType, IndexType, Normalized",
      "(1, 'Twice', 0, 0, 0), (2, 'Twice', 3, 4, NULL), (3, 'TWICE', 0, 0, 0)");
  EXPECT_EQ(lookUp(26, &INetworksSchemaCacheImpl::GetNetworkByName, BString(u"Twice")), "2 3 4 -1");
  EXPECT_EQ(lookUp(26, &INetworksSchemaCacheImpl::GetNetworkByID, 2), "Twice 3 4 -1");
  EXPECT_EQ(lookUp(26, &INetworksSchemaCacheImpl::GetNetworkByID, 1), "E_FAIL null 99 99 99");

  using Networks = IGeometricNetworksSchemaCacheImpl;
  // The NULL type and dataset of Loose read as -1, yet the cursor for dataset -1 selects nothing.
  // The object classes and relationship classes below behave differently there.
  add("vorn_GeomNetworks", "ID, Name, NetworkType, DatasetID", "(1, 'Pipes', 2, 3), (2, 'Loose', NULL, NULL)");
  EXPECT_EQ(lookUp(11, &Networks::GetGeometricNetworkByName, BString(u"Pipes")), "1 2 3");
  EXPECT_EQ(lookUp(11, &Networks::GetGeometricNetworkByName, BString(u"Other")), "E_FAIL 99 99 99");
  EXPECT_EQ(lookUp(11, &Networks::GetGeometricNetworkByID, 2), "Loose -1 -1");
  EXPECT_EQ(select(u"Name", 11, &Networks::GetCursorByDatasetID, 3), "Pipes");
  EXPECT_EQ(select(u"Name", 11, &Networks::GetCursorByDatasetID, -1), "");
}

TEST_F(CacheLookupTest, ObjectClasses) {
  using Classes = IObjectClassSchemaCacheImpl;
  run("CREATE TABLE A (X)");
  run("CREATE TABLE B (X)");
  // Dataset 0 and no dataset are kept apart: the cursor for 0 selects A, and the one for -1
  // selects B, whose dataset is NULL. The lookup also gives -1 for that NULL, so its result can be
  // passed on to the cursor.
  add("vorn_ObjectClasses", "ID, Name, AliasName, ModelName, CLSID, EXTCLSID, EXTPROPS, SubtypeField, DatasetID",
      "(1, 'A', 'alias', 'model', 'class', 'extension', CAST('bytes' AS BLOB), 'Kind', 0), (2, 'B', NULL, NULL, NULL, "
      "NULL, NULL, NULL, NULL)");
  EXPECT_EQ(lookUp(1, &Classes::GetObjectClassByName, BString(u"a")), "1 alias model class extension <bytes> Kind 0");
  EXPECT_EQ(lookUp(1, &Classes::GetObjectClassByID, 1), "A alias model class extension <bytes> Kind 0");
  EXPECT_EQ(lookUp(1, &Classes::GetObjectClassByID, 2), "B null null null null null null -1");
  EXPECT_TRUE(lookUp(1, &Classes::GetObjectClassByID, 3).starts_with("E_FAIL"));
  EXPECT_EQ(select(u"Name", 1, &Classes::GetCursorByDatasetID, 0), "A");
  EXPECT_EQ(select(u"Name", 1, &Classes::GetCursorByDatasetID, -1), "B");

  // Both cursors exist before either reads the shared stream to its end.
  const auto first = ask(*cacheOf(1), &ISchemaCacheImpl::GetCursor),
             second = ask(*cacheOf(1), &ISchemaCacheImpl::GetCursor);
  EXPECT_EQ(printed(first, u"EXTPROPS"), "<bytes> null");
  // If the two cursors shared a position in the stream, the first would have used it up and this
  // would print "<> null".
  EXPECT_EQ(printed(second, u"EXTPROPS"), "<bytes> null");
}

TEST_F(CacheLookupTest, RelationshipClasses) {
  using Relationships = IRelationshipSchemaCacheImpl;
  add("vorn_RelationshipClasses",
      "ID, Name, OriginClassID, DestClassID, ForwardLabel, BackwardLabel, Cardinality, Notification, IsComposite, "
      "IsAttributed, OriginPrimaryKey, DestPrimaryKey, OriginForeignKey, DestForeignKey, DatasetID",
      "(1, 'Owns', 2, 3, 'to', 'from', 4, 5, 1, 0, 'a', 'b', 'c', 'd', 6)");
  // These rows leave most columns unset. For Self the labels and keys come out as null, the
  // cardinality, notification and flags as 0, and the dataset as -1, the value by which the cursor
  // finds such rows.
  add("vorn_RelationshipClasses", "ID, Name, OriginClassID, DestClassID",
      "(2, 'Self', 3, 3), (3, 'Far', 3, 8), (4, 'None', 7, 8)");
  EXPECT_EQ(lookUp(4, &Relationships::GetRelationshipClass, BString(u"OWNS")), "1 2 3 to from 4 5 -1 0 a b c d 6");
  EXPECT_EQ(lookUp(4, &Relationships::GetRelationshipClass, BString(u"Self")),
            "2 3 3 null null 0 0 0 0 null null null null -1");
  EXPECT_TRUE(lookUp(4, &Relationships::GetRelationshipClass, BString(u"Other")).starts_with("E_FAIL"));
  // Either side counts: class 3 is the destination of Owns and the origin of Far. Self has it on
  // both sides and still appears once.
  EXPECT_EQ(select(u"Name", 4, &Relationships::GetCursorByClassID, 3), "Owns Self Far");
  EXPECT_EQ(select(u"Name", 4, &Relationships::GetCursorByDatasetID, 6), "Owns");
  EXPECT_EQ(select(u"Name", 4, &Relationships::GetCursorByDatasetID, -1), "Self Far None");

  Ref<IRelationshipClassInfoEnumImpl> infos;
  ASSERT_EQ(cacheOf<Relationships>(4)->GetRelationshipClassInfos(3, infos.out()), S_OK);
  std::string found;
  for (const auto& info : itemsOf(infos))
    found += fmt::format("{} {} {};", toUtf8(ask(*info, &IRelationshipClassInfoImpl::get_Name).view()),
                         ask(*info, &IRelationshipClassInfoImpl::get_OriginClassID),
                         ask(*info, &IRelationshipClassInfoImpl::get_DestClassID));
  EXPECT_EQ(found, "Owns 2 3;Self 3 3;Far 3 8;");
}

TEST_F(CacheLookupTest, TopologiesDecodeTheirExtent) {
  using Topologies = ITopologySchemaCacheImpl;
  Ref<IByteBufferStream> properties;
  ASSERT_EQ(MerivalUtil::EncodeTopologyPropertiesInfo({create<IPolygon>(CLSID_Polygon)}, properties), S_OK);
  insert(openTable(workspace, u"vorn_Topologies"), {{}, {}, {}, u"Parcels", 4, properties});
  add("vorn_Topologies", "ID, Name, DatasetID, Properties", "(7, 'Damaged', 5, CAST('x' AS BLOB))");
  EXPECT_EQ(lookUp(7, &Topologies::GetTopologyByID, 1), "Parcels 4 object");
  EXPECT_EQ(lookUp(7, &Topologies::GetTopologyByName, BString(u"parcels")), "1 4 object");
  EXPECT_EQ(lookUp(7, &Topologies::GetTopologyByID, 2), "S_FALSE null -1 null");
  EXPECT_EQ(lookUp(7, &Topologies::GetTopologyByName, BString(u"Other")), "S_FALSE -1 -1 null");
  EXPECT_EQ(select(u"Name", 7, &Topologies::GetCursorByDatasetID, 5), "Damaged");
  Ref<IPolygon> extent;
  // The blob of Damaged cannot be decoded, which fails a lookup that asks for the extent. The row
  // itself is still cached, as the cursor for dataset 5 has just shown.
  EXPECT_LT(cacheOf<Topologies>(7)->GetTopologyByID(7, nullptr, nullptr, extent.out()), 0);
  EXPECT_FALSE(extent);
}

// Stands in for the class of an extension. It fails to load from an empty stream.
class Definition final
    : public Implements<Definition, INetworkDatasetDefinition, IPersistStream, IDefinitionWorkspace> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_NetworkDatasetDefinition, .name = u"Definition"};
  HRESULT GetClassID(Guid* id) noexcept override { return answer(id, about.clsid); }
  HRESULT IsDirty() noexcept override { return E_NOTIMPL; }
  HRESULT Save(IStream*, int32_t) noexcept override { return E_NOTIMPL; }
  HRESULT GetSizeMax(uint64_t*) noexcept override { return E_NOTIMPL; }
  // Keeps the printed form of the bytes, such as "<streets>", so that a test can tell which row's
  // properties arrived. The brackets come from the printing, hence the comparison with "<>".
  HRESULT Load(IStream* stream) noexcept override {
    bytes = printed(Variant(Ref<IStream>(stream)));
    return bytes == "<>" ? STG_E_READFAULT : S_OK;
  }
  HRESULT putref_WorkspaceName(IWorkspaceName* name) noexcept override { return name->get_PathName(path.out()); }

  std::string bytes;
  BString path;
};

TEST_F(CacheLookupTest, DefinitionsAreLoadedAndGivenTheirWorkspace) {
  using Networks = INetworkDatasetSchemaCacheImpl;
  using Extensions = IExtensionDatasetSchemaCacheImpl;
  // Cache 25 is limited to the type 19, so for dataset 4 it lists Streets, while cache 27 also
  // lists Hills with its type 20. Bare has no properties and is found without an error, with a
  // null definition.
  add("GDB_ExtensionDatasets", "ID, Name, DatasetType, DatasetID, Properties",
      "(1, 'Streets', 19, 4, CAST('streets' AS BLOB)), (2, 'Bare', 19, NULL, NULL), (3, 'Hills', 20, 4, CAST('hills' "
      "AS BLOB)), (4, 'Cut', 19, 5, CAST('' AS BLOB))");
  EXPECT_EQ(select(u"Name", 25, &Networks::GetCursorByDatasetID, 4), "Streets");
  EXPECT_EQ(select(u"Name", 27, &Extensions::GetCursorByDatasetID, 4), "Streets Hills");
  EXPECT_EQ(lookUp(25, &Networks::GetNetworkDatasetByID, 2), "Bare -1 null");
  EXPECT_EQ(lookUp(25, &Networks::GetNetworkDatasetByName, BString(u"Hills")), "S_FALSE -1 -1 null");

  Ref<INetworkDatasetDefinition> network;
  // The class of the definition is not registered yet, so a row with properties cannot produce its
  // object. Once map exists, the same kind of call gets as far as Load, whose error is passed on
  // to the caller.
  EXPECT_EQ(cacheOf<Networks>(25)->GetNetworkDatasetByID(1, nullptr, nullptr, network.out()), REGDB_E_CLASSNOTREG);
  static constexpr ClassRow kRows[] = {{u"Definition", Definition::about.clsid, classMaker<Definition>}};
  const ObjectMap map(kRows);
  EXPECT_EQ(cacheOf<Networks>(25)->GetNetworkDatasetByID(4, nullptr, nullptr, network.out()), STG_E_READFAULT);
  EXPECT_FALSE(network);
  ASSERT_EQ(cacheOf<Networks>(25)->GetNetworkDatasetByName(BString(u"streets"), nullptr, nullptr, network.out()), S_OK);
  Definition& loaded = *implementationOf<Definition>(network.get());
  EXPECT_EQ(loaded.bytes, "<streets>");
  EXPECT_EQ(loaded.path.view(), wide(folder.file()).view());

  int32_t id = 0, dataset = 0;
  // This cache fills an object that the caller passes in, where the network cache makes a new one.
  // The object is still the definition of Streets, so loaded must now show the bytes of Hills.
  EXPECT_EQ(cacheOf<Extensions>(27)->GetExtensionDatasetByName(BString(u"Hills"), &id, &dataset, network.get()), S_OK);
  EXPECT_EQ(std::tuple(id, dataset, loaded.bytes), std::tuple(3, 4, "<hills>"));
  EXPECT_EQ(cacheOf<Extensions>(27)->GetExtensionDatasetByID(9, nullptr, &dataset, network.get()), S_FALSE);
  EXPECT_EQ(dataset, -1);
}

}  // namespace
}  // namespace vorn::stored
