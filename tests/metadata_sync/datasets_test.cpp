// SynchronizeMetadata on the datasets of a real workspace, in a host that never registered the library.
#include <vorn/workspace_connections.h>

#include "core/workspace/connection_properties.h"
#include "metadata_sync/synchronizers.h"
#include "relationships/relations.h"

namespace vorn::documents {
namespace {

using testing::ElementsAre;

// The tests synchronize real datasets and then read the stored document back, so they cover the
// whole way from the dataset through the synchronizers to the workspace. Facts are not recorded
// here; what counts is the text that ends up in the document.
class DatasetSynchronizationTest : public FreshHostTest {
 protected:
  // Takes a dataset, a table or a name alike, as long as it answers to IMetadata. By default it
  // runs in vornSyncAlways and without a minimum age.
  template <class J>
  static HRESULT synchronize(const Ref<J>& owner, int32_t mode = vornSyncAlways, int32_t minimumAge = 0) {
    return query<IMetadata>(owner)->SynchronizeMetadata(mode, minimumAge);
  }
  // Changes one value by loading, altering and storing the whole document, without synchronizing.
  // The tests use it to play a person who edits the metadata by hand.
  template <class J>
  static void edit(const Ref<J>& owner, const std::string& path, const Variant& value) {
    const Document document = storedDocument(owner);
    check(set(document, path, value));
    storeDocument(owner, document);
  }

  const std::string title_ = "dataIdInfo/idCitation/resTitle", item_ = "Vorn/DataProperties/itemProps/";
  // workspace_ has to stay above roads_, because members are initialized in the order of their
  // declaration and roads_ is built inside this workspace.
  const Ref<IWorkspace> workspace_ = stored::newWorkspace(folder_.file());
  const stored::Roads roads_{workspace_};
};

TEST_F(DatasetSynchronizationTest, DescribesEveryKindOfDataset) {
  // The table has OBJECTID as its single field, so the list of attribute labels can be compared as
  // a whole.
  const auto owners =
      stored::newTable(workspace_, u"Owners", stored::newFields({stored::newField(u"OBJECTID", vornFieldTypeOID)}));
  const auto owns = stored::newManyToMany(owners, query<ITable>(roads_.streets), u"Owns", u"OwnerID", u"StreetID");
  const std::string members = item_ + "relatedItems/item/itemName";
  // The kind is the end of the format name, and path selects what is particular to that sort of
  // dataset. The values are compared in document order, so the members of Roads must come as
  // Junctions, Streets, StreetJunctions. The count for Streets relies on the sample data holding
  // exactly one street.
  const struct {
    Ref<IUnknown> owner;
    std::string name, kind, path;
    Strings values;
  } cases[] = {
      {fullName(owners), "Owners", " Table", "eainfo/detailed/attr/attrlabl", {"OBJECTID"}},
      {fullName(roads_.streets), "Streets", " Feature Class", "spdoinfo/ptvctinf/vornterm/efeacnt", {"1"}},
      {fullName(roads_.relationshipClass), "StreetJunctions", " Relationship Class", "//otfcname", {"Streets"}},
      {fullName(owns),
       "Owns",
       " Relationship Class",
       "eainfo/detailed[attr/attrlabl = 'OwnerID']/relinfo/otfcname",
       {"Owners"}},
      {fullName(roads_.dataset), "Roads", " Feature Dataset", members, {"Junctions", "Streets", "StreetJunctions"}},
      {fullName(roads_.topology), "RoadTopology", " Topology", members, {"Streets"}},
      {fullName(roads_.network), "RoadNetwork", " Geometric Network", members, {"Junctions"}},
      {workspace_, "test.db", "", "mdHrLvName[../mdLang/countryCode/@value = 'AUT']", {"dataset"}},
  };
  for (const auto& [owner, name, kind, path, values] : cases) {
    SCOPED_TRACE(name);
    ASSERT_EQ(synchronize(owner), S_OK) << lastError();
    const Document document = storedDocument(owner);
    EXPECT_EQ(textOf(document, title_), name);
    EXPECT_EQ(textOf(document, "distInfo/distFormat/formatName"), "File Duzizidudod" + kind);
    // The link names the file of the workspace and not the dataset, so it is the same in each row.
    EXPECT_EQ(textOf(document, item_ + "itemLocation/linkage"), "file://" + folder_.file());
    EXPECT_EQ(strings(document, path), values);
  }
}

TEST_F(DatasetSynchronizationTest, EveryKindOfWorkspaceGivesALinkToItsFileAndNoPassword) {
  const std::string connectionFile = folder_.file("town.xun");
  const auto connection = fromConnectionString(u"SERVER=s;USER=u;PASSWORD=secret;DATABASE=" + toUtf16(folder_.file()));
  check(made<IConnectionFileWriter>(CLSID_ServerWorkspaceFactory)
            ->WriteConnectionFile(connection.get(), bstr(connectionFile), VARIANT_FALSE, nullptr));
  // The same connection file is opened through three factories. Just the server factory reports
  // the format as XUN; the other two describe the file database that the connection leads to.
  for (const auto& [factory, format] : {std::pair{CLSID_ServerWorkspaceFactory, "XUN Feature Class"},
                                        {CLSID_FolderWorkspaceFactory, "File Duzizidudod Feature Class"},
                                        {CLSID_ScratchWorkspaceFactory, "File Duzizidudod Feature Class"}}) {
    const auto streets = stored::openTable(stored::openWorkspace(connectionFile, factory), u"Streets");
    // Each pass starts from a bare document, so the values checked below come from this factory
    // and not from the pass before.
    storeDocument(streets, documentOf("<metadata/>"));
    ASSERT_EQ(synchronize(streets), S_OK) << lastError();
    const Document document = storedDocument(streets);
    EXPECT_EQ(textOf(document, "distInfo/distFormat/formatName"), format);
    // The link leads to the database behind the connection and not to town.xun.
    EXPECT_EQ(textOf(document, item_ + "itemLocation/linkage"), "file://" + folder_.file());
    BString xml;
    check(document->RemoveComments(nullptr, xml.out()));
    // The search covers the text of the document instead of a single element, so a password would
    // be noticed wherever it turned up there.
    EXPECT_THAT(toUtf8(xml.view()), testing::Not(testing::HasSubstr("secret")));
  }
}

TEST_F(DatasetSynchronizationTest, AnEditGivesTheDocumentItsDate) {
  const auto editor = made<IXmlPropertySetEdit>(CLSID_XmlPropertySetEdit);
  check(editor->putref_Object(roads_.streets.get()));
  const Variant purpose(u"navigation");
  check(editor->SetProperty(BString(u"dataIdInfo/idPurp"), &purpose, vornXmlText, vornXmlAddOrReplace));
  check(editor->putref_Object(roads_.junctions.get()));  // stores the first document
  const Document document = storedDocument(roads_.streets);
  // Exactly one synchronized date stamp may exist. It is compared with ModDate rather than with
  // the clock, so the test does not depend on the day it runs.
  EXPECT_THAT(strings(document, "mdDateSt[@Sync = 'TRUE']"), ElementsAre(textOf(document, "Vorn/ModDate")));
}

TEST_F(DatasetSynchronizationTest, AStrayVertexCostsOnlyTheGeographicExtent) {
  // The coordinate system is given to the feature dataset, and the class created inside it takes
  // it over.
  const auto park = stored::newFeatureDataset(workspace_, u"Park", reference(kUtm32));
  const auto trees = query<ITable>(stored::newClassIn(park, u"Trees", vornGeometryPoint));
  // An easting of 90,000,000 metres lies far beyond what UTM zone 32 can turn into degrees. The
  // native extent can still be written, but the geographic box has to be left out without failing
  // the rest.
  stored::insert(trees, {{}, point(9e7, 5000000)});
  ASSERT_EQ(synchronize(trees), S_OK) << lastError();
  const Document document = storedDocument(trees);
  EXPECT_EQ(textOf(document, "//nativeExtBox/westBL"), "90000000.000000");
  EXPECT_EQ(textOf(document, "//GeoBndBox/westBL"), "(none)");
  EXPECT_THAT(textOf(document, "Vorn/DataProperties/coordRef/projcsn"), testing::HasSubstr("32N"));
  EXPECT_EQ(textOf(document, "eainfo/detailed/enttyp/enttypc"), "1");
}

TEST_F(DatasetSynchronizationTest, StoresNothingUnlessTheDocumentIsDue) {
  // A dataset without a document counts as new, so this mode declines. The query after it checks
  // that declining has not stored an empty document either.
  EXPECT_EQ(synchronize(roads_.streets, vornSyncIfNotNew), S_FALSE);
  EXPECT_EQ(stored::count(stored::openTable(workspace_, u"GDB_Items"), stored::where(u"Documentation NOT NULL")), 0);
  EXPECT_EQ(synchronize(roads_.streets, vornSyncIfNew), S_OK);
  // The run before stored a document, so the dataset is no longer new.
  EXPECT_EQ(synchronize(roads_.streets, vornSyncIfNew), S_FALSE);
  // The document is only moments old and misses the minimum age of 600 seconds. Without that age
  // the next call finds it due at once.
  EXPECT_EQ(synchronize(roads_.streets, vornSyncIfNotNew, 600), S_FALSE);
  EXPECT_EQ(synchronize(roads_.streets, vornSyncIfNotNew), S_OK);
}

TEST_F(DatasetSynchronizationTest, TheModeDecidesAboutTheTitleAlsoWithoutATable) {
  edit(roads_.dataset, title_, u"Mine");
  // The order matters: vornSyncOverwrite replaces the edited title for good, so it has to come
  // after the two modes that keep it.
  for (const auto& [mode, title] :
       {std::pair{vornSyncAlways, "Mine"}, {vornSyncOverwriteKeepTitle, "Mine"}, {vornSyncOverwrite, "Roads"}}) {
    ASSERT_EQ(synchronize(roads_.dataset, mode), S_OK);
    EXPECT_EQ(textOf(storedDocument(roads_.dataset), title_), title) << mode;
  }
}

TEST_F(DatasetSynchronizationTest, MembersThatAreGoneLeaveTheListUnlessAPersonEditedThem) {
  const std::string briefs = item_ + "relatedItems/item";
  check(synchronize(roads_.dataset));
  check(query<IDataset>(roads_.relationshipClass)->Delete());
  check(synchronize(roads_.dataset));
  EXPECT_THAT(strings(storedDocument(roads_.dataset), briefs + "/itemName"), ElementsAre("Junctions", "Streets"));

  // The first entry was Junctions. Once renamed by hand it belongs to the person and stays, and
  // the member Junctions gets a fresh entry of its own.
  edit(roads_.dataset, briefs + "[1]/itemName", u"Main streets");
  // Two runs show that the result is stable: the second must neither add Junctions again nor drop
  // the edited entry.
  for (int i = 0; i < 2; ++i) check(synchronize(roads_.dataset));
  EXPECT_THAT(strings(storedDocument(roads_.dataset), briefs + "/itemName"),
              ElementsAre("Main streets", "Junctions", "Streets"));

  // A note below a synchronized element leaves that element's mark in place.
  edit(roads_.dataset, briefs + "[1]/objCount/note", u"estimated");
  check(synchronize(roads_.dataset));
  EXPECT_THAT(strings(storedDocument(roads_.dataset), briefs + "/objCount/note"), ElementsAre("estimated"));
}

TEST_F(DatasetSynchronizationTest, APlainPropertySetStaysAsItIs) {
  const auto plain = made<IPropertySet>(CLSID_PropertySet);
  const Variant author(u"me");
  check(plain->SetProperty(bstr("Author"), &author));
  check(query<IMetadata>(roads_.streets)->SetMetadata(plain.get()));
  // A plain property set is not an XML document, so there is nothing to synchronize into. The call
  // must fail without replacing what the user stored.
  EXPECT_EQ(synchronize(roads_.streets), E_NOINTERFACE);
  EXPECT_TRUE(equal(ask(*query<IMetadata>(roads_.streets), &IMetadata::GetMetadata).get(), plain.get()));
}

TEST_F(DatasetSynchronizationTest, ADeletedDatasetDoesNotReachTheMetadataOfItsSuccessor) {
  check(roads_.network->Delete());
  // The new network bears the name of the deleted one, so a lookup by name alone would find it.
  // The old object must report that its dataset is gone instead of writing to the successor.
  stored::newNetwork(roads_.dataset, u"RoadNetwork", {roads_.junctions.get()});
  EXPECT_EQ(query<IMetadata>(roads_.network)->SetMetadata(query<IPropertySet>(documentOf("<m/>")).get()),
            error::DatasetNotFound);
}

}  // namespace
}  // namespace vorn::documents
