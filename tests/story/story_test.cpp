// A water company and its database, from an empty file to the copy that a contractor receives.
#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>
#include <map>

#include <vorn/attachment_manager.h>
#include <vorn/catalog_upgrader.h>
#include <vorn/dataset_creation.h>
#include <vorn/dataset_names.h>
#include <vorn/dataset_services.h>
#include <vorn/feature_edits.h>
#include <vorn/joined_tables.h>
#include <vorn/long_long_array.h>
#include <vorn/metadata.h>
#include <vorn/metadata_sync.h>
#include <vorn/persistence.h>
#include <vorn/record_sets.h>
#include <vorn/selections.h>
#include <vorn/spatial_reference.h>
#include <vorn/streams.h>
#include <vorn/table_sort.h>
#include <vorn/validation.h>

#include "story/waterworks.h"
#include "support/other_process.h"

namespace waterworks {
namespace {

using testing::ElementsAre, testing::IsEmpty, testing::Key, testing::UnorderedElementsAre;

// Each step of the story works on the datasets, ids and values that earlier steps left behind, so
// a step can't be moved or run alone. A call that fails inside check throws and ends the story
// there, whereas a failed EXPECT is only recorded and the next steps still run.
class WaterworksStory : public testing::Test {
 protected:
  void createAnOlderFile();
  void createThePipes();
  void tellMainsFromServicePipes();
  void relateInspectionsToPipes();
  void loadPipesAndInspections();
  void listTheMainsByDiameter();
  void findAndCorrectAnInvalidPipe();
  void splitAMainWhereItLeaks();
  void showInspectionsWithTheirPipes();
  void describeThePipes();
  void upgradeTheFile();
  void attachAPhoto();
  void editUndoAndSave();
  void sendTheMainsToAContractor();
  void saveTheNamesAndClose();
  void openTheSavedNames() const;

  Ref<IWorkspace> newWorkspace(const char16_t* name, const Ref<IPropertySet>& properties) const;
  // Opens the table again on each call, so that no member keeps it open when saveTheNamesAndClose
  // lets go of the workspaces.
  Ref<ITable> pipes() const { return openTable(workspace_, u"Pipes"); }
  Lines photosOf(int64_t pipe) const;

  // Declared first, so that the folder exists before the other members are built and is removed
  // only after they are gone. The files in it therefore outlive the references to the workspaces.
  const struct Folder {
    // The path is declared below but is already initialized here, because a constructor's body
    // runs after the initializers of the members.
    Folder() { std::filesystem::create_directory(path); }
    ~Folder() { std::filesystem::remove_all(path); }
    const std::filesystem::path path = std::filesystem::temp_directory_path() / "waterworks";
  } folder_;
  // Forks before the test opens anything.
  const OtherProcess colleague_{[this](int) {
    // Runs in the forked process, which doesn't see what the steps later assign to the members. It
    // may rely only on folder_, which was initialized before the fork, and on the files that the
    // steps put there.
    openTheSavedNames();
    return 0;
  }};
  // Set by createAnOlderFile and sendTheMainsToAContractor, and cleared together by
  // saveTheNamesAndClose.
  Ref<IWorkspace> workspace_, contractor_;
  Ref<IName> inspectedPipes_;  // the name of the joined table
};

TEST_F(WaterworksStory, OneFileServesTheCompanyFromItsFirstPipeToItsContractors) {
  createAnOlderFile();
  createThePipes();
  tellMainsFromServicePipes();
  relateInspectionsToPipes();
  loadPipesAndInspections();
  listTheMainsByDiameter();
  findAndCorrectAnInvalidPipe();
  splitAMainWhereItLeaks();
  showInspectionsWithTheirPipes();
  describeThePipes();
  upgradeTheFile();
  attachAPhoto();
  editUndoAndSave();
  sendTheMainsToAContractor();
  saveTheNamesAndClose();
  // Has to come last, because the other process reads the file of names that saveTheNamesAndClose
  // writes. The 0 is what the lambda of colleague_ returns after openTheSavedNames.
  EXPECT_EQ(colleague_.ask(0), 0);
}

// --- The older file ----------------------------------------------------------------------------------

constexpr int32_t kMain = 1, kService = 2;

// Create gives only the name of the new database, and opening that name gives the workspace. The
// properties may be null, as they are for the contractor's file.
Ref<IWorkspace> WaterworksStory::newWorkspace(const char16_t* name, const Ref<IPropertySet>& properties) const {
  Ref<IName> created;
  check(make<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)
            ->Create(BString(folder_.path.u16string()), BString(name), properties.get(), 0, created.out()));
  return as<IWorkspace>(ask(created, &IName::Open));
}

// Each name is followed by those of the datasets that it contains.
std::vector<Ref<IDatasetName>> allOf(const Ref<IEnumDatasetName>& names) {
  // Goes depth first: a name is added before the names found by the recursive call, so a feature
  // dataset comes directly before its classes.
  std::vector<Ref<IDatasetName>> all;
  // The test of names comes before Next, so a dataset without an enumerator of subsets simply adds
  // nothing and ends the recursion.
  for (Ref<IDatasetName> name; names && fetched(names->Next(name.out()));) {
    all.push_back(name);
    for (const auto& contained : allOf(ask(name, &IDatasetName::get_SubsetNames))) all.push_back(contained);
  }
  return all;
}
// Lists datasets of any type, including those inside feature datasets, which allOf reaches through
// the subset names.
std::vector<Ref<IDatasetName>> datasetsOf(const Ref<IWorkspace>& workspace) {
  Ref<IEnumDatasetName> names;
  check(workspace->get_DatasetNames(vornDTAny, names.out()));
  return allOf(names);
}

// Creates the file without a catalog, the state from which upgradeTheFile starts. The steps in
// between therefore show that schema, rows, joins and metadata work without one.
void WaterworksStory::createAnOlderFile() {
  const auto properties = make<IPropertySet>(CLSID_PropertySet);
  // The value is the text "false", not a Boolean.
  const Variant no(u"false");
  check(properties->SetProperty(BString(u"CATALOG"), &no));
  workspace_ = newWorkspace(u"water.db", properties);
  EXPECT_FALSE(ask(workspace_, &IWorkspaceCatalogSchema::get_UsesCatalog));
}

// The coordinate system is given to the feature dataset here, since newLineField sets only the
// type of the geometry.
void WaterworksStory::createThePipes() {
  Ref<ISpatialReference> utm;
  check(make<ISpatialReferenceMaker>(CLSID_SpatialReferenceFactory)->CreateFromCode(kUtmZone32, utm.out()));
  Ref<IFeatureDataset> network;
  check(as<IWorkspaceOpen>(workspace_)->CreateFeatureDataset(BString(u"Network"), utm.get(), network.out()));

  const auto materials = newCodes(u"Material", {{u"CI", u"Cast iron"}, {u"PE", u"Polyethylene"}});
  const auto diameters = newRange(u"MainDiameter", vornFieldTypeInteger, 80, 1200);
  const auto prices = newRange(u"Price", vornFieldTypeDouble, 0.0, 1e6);
  // Replaces the policy that newRange sets. A price is divided in the ratio of the lengths when a
  // pipe is split, whereas the diameter keeps its value in both pieces; splitAMainWhereItLeaks
  // depends on this difference.
  check(prices->put_SplitPolicy(vornSPTGeometryRatio));
  const auto fields = newFields(
      {newField(u"OBJECTID", vornFieldTypeOID), newLineField(), newField(u"Kind", vornFieldTypeInteger),
       newField(u"Material", vornFieldTypeString, materials), newField(u"Diameter", vornFieldTypeInteger, diameters),
       newField(u"Price", vornFieldTypeDouble, prices)});
  // The temporary reference releases the new class at the end of the statement. Later steps open
  // it by its name through pipes().
  check(network->CreateFeatureClass(BString(u"Pipes"), fields.get(), nullptr, nullptr, kSimpleFeatureType, nullptr,
                                    nullptr, Ref<IFeatureClass>().out()));
}

// Makes Kind decide which diameters are valid. Service pipes get a range of their own, from 20 to
// 63, while mains get none here and stay with the field's range from 80 to 1200.
void WaterworksStory::tellMainsFromServicePipes() {
  const auto kinds = as<IClassSubtypes>(pipes());
  check(kinds->put_SubtypeFieldName(BString(u"Kind")));
  check(kinds->AddSubtype(kMain, BString(u"Main")));
  check(kinds->AddSubtype(kService, BString(u"Service pipe")));

  const auto diameters = newRange(u"ServiceDiameter", vornFieldTypeInteger, 20, 63);
  // AddDomain reports an id, which isn't needed because the domain itself is passed to
  // putref_Domain.
  int32_t id = 0;
  check(as<IWorkspaceDomains>(workspace_)->AddDomain(diameters.get(), &id));
  check(kinds->putref_Domain(kService, BString(u"Diameter"), diameters.get()));
}

// Links the field Pipe of an inspection to the OBJECTID of a pipe, so that several inspections can
// refer to one pipe.
void WaterworksStory::relateInspectionsToPipes() {
  const auto fields = newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Pipe", vornFieldTypeInteger),
                                 newField(u"Finding", vornFieldTypeString)});
  Ref<ITable> inspections;
  check(as<IWorkspaceOpen>(workspace_)
            ->CreateTable(BString(u"Inspections"), fields.get(), nullptr, nullptr, nullptr, inspections.out()));

  // Both classes stay in named references until the relationship class is created, because the
  // definition is filled with what get() returns.
  const auto origin = as<IObjectClass>(pipes()), destination = as<IObjectClass>(inspections);
  const BString name(u"PipeInspections"), primaryKey(u"OBJECTID"), foreignKey(u"Pipe");
  const RelationshipClassDefinition definition{.name = name,
                                               .origin = origin.get(),
                                               .destination = destination.get(),
                                               .originPrimaryKey = primaryKey,
                                               .originForeignKey = foreignKey};
  check(as<IWorkspaceDatasetCreation>(workspace_)
            ->CreateRelationshipClass(nullptr, &definition, Ref<IRelationshipClass>().out()));

  Lines datasets;
  for (const auto& dataset : datasetsOf(workspace_)) datasets.push_back(textOf(ask(dataset, &IDatasetName::get_Name)));
  // Pipes follows Network because allOf lists what a dataset contains directly after it. The
  // relationship class counts as a dataset too.
  EXPECT_THAT(datasets, ElementsAre("Network", "Pipes", "Inspections", "PipeInspections"));
}

// The pipes get the ids 1 to 5 in this order, and later steps use them as plain numbers: pipe 1 is
// split, pipe 2 gets the photo and is edited, and pipe 5 is corrected. A new row belongs at the
// end.
void WaterworksStory::loadPipesAndInspections() {
  // The last pipe has a diameter of 90, outside the 20 to 63 of its subtype. Inserting it succeeds
  // all the same, and only the validation in findAndCorrectAnInvalidPipe reports it.
  load(pipes(), {u"Kind", u"Material", u"Diameter", u"Price", u"Shape"},
       {{kMain, u"CI", 300, 1000.0, line(0, 0, 100, 0)},
        {kMain, u"PE", 200, 800.0, line(100, 0, 200, 0)},
        {kMain, u"PE", 400, 2000.0, line(0, 0, 0, 100)},
        {kService, u"PE", 32, 90.0, line(80, 0, 80, 20)},
        {kService, u"PE", 90, 70.0, line(150, 0, 150, 20)}});
  const auto inspections = openTable(workspace_, u"Inspections");
  // The first column holds ids of pipes: two inspections belong to pipe 1 and one to pipe 4.
  load(inspections, {u"Pipe", u"Finding"}, {{1, u"tight"}, {1, u"leaks"}, {4, u"tight"}});
  EXPECT_THAT(read(inspections, {u"Finding"}, u"Pipe = 1"), UnorderedElementsAre("tight", "leaks"));
}

// Selects first and then sorts only the selection, so the service pipes with 32 and 90 never reach
// the sorter.
void WaterworksStory::listTheMainsByDiameter() {
  Ref<ISelectionSet> mains;
  check(pipes()->Select(where(u"Kind = 1").get(), vornSelectionTypeRowsOrIDs, vornSelectionOptionAll, nullptr,
                        mains.out()));
  const auto sort = make<ITableSort>(CLSID_TableSort);
  check(sort->putref_SelectionSet(mains.get()));
  check(sort->put_Fields(BString(u"Diameter")));
  check(sort->put_Ascending(BString(u"Diameter"), VARIANT_FALSE));
  check(sort->Sort(nullptr));
  // The rows come from the sorter's cursor, so their order is part of the result and is compared
  // as well.
  EXPECT_THAT(read(ask(sort, &ITableSort::get_Rows), {u"Diameter", u"Material"}),
              ElementsAre("400 PE", "300 CI", "200 PE"));
}

void WaterworksStory::findAndCorrectAnInvalidPipe() {
  // Validates a newly opened table on each call, so the second call sees the corrected row.
  const auto invalidPipes = [&] {
    Ref<ISelectionSet> invalid;
    check(as<IValidation>(pipes())->Validate(nullptr, nullptr, invalid.out()));
    return read(invalid, {u"OBJECTID", u"Diameter"});
  };
  EXPECT_THAT(invalidPipes(), ElementsAre("5 90"));  // a main may be that large, but not a service pipe
  // 50 lies between 20 and 63. openTheSavedNames expects this value again.
  change(getRow(pipes(), 5), u"Diameter", 50);
  EXPECT_THAT(invalidPipes(), IsEmpty());
}

// The point at 40 divides the pipe of length 100 into pieces of 40 and 60. The price of 1000
// becomes 400 and 600 by the ratio of lengths, and the diameter of 300 is copied. Pipe 1 is the
// only one of cast iron, so the clause finds just its pieces.
void WaterworksStory::splitAMainWhereItLeaks() {
  Ref<ISet> pieces;
  check(as<IFeatureEdit2>(getRow(pipes(), 1))->SplitWithAttributes(point(40, 0).get(), pieces.out()));
  EXPECT_THAT(read(pipes(), {u"Diameter", u"Price"}, u"Material = 'CI'"), UnorderedElementsAre("300 400", "300 600"));
}

// Kept in sorted order, because inspectedPipes sorts what it reads and the lists are compared
// element by element. Both inspections of pipe 1 appear with the price 600, and the piece with 400
// doesn't appear at all.
const Lines kInspectedPipes{"leaks 300 600", "tight 300 600", "tight 32 90"};  // the longer piece keeps the inspections

// Sorts the lines because the join promises no order here. Both processes read through this
// function, so their results can be compared with the same constant.
Lines inspectedPipes(const Ref<ITable>& joined) {
  Lines lines = read(joined, {u"Inspections.Finding", u"Pipes.Diameter", u"Pipes.Price"});
  std::ranges::sort(lines);
  return lines;
}

void WaterworksStory::showInspectionsWithTheirPipes() {
  Ref<IUnknown> related;
  check(as<IWorkspaceOpen>(workspace_)->OpenRelationshipClass(BString(u"PipeInspections"), related.out()));
  Ref<IRelQueryTable> joined;
  check(make<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
            ->Open(as<IRelationshipClass>(related).get(), VARIANT_FALSE, nullptr, nullptr, nullptr, VARIANT_FALSE,
                   VARIANT_FALSE, joined.out()));
  EXPECT_EQ(inspectedPipes(as<ITable>(joined)), kInspectedPipes);
  // The name is enough to open the join again, so only it is kept and later saved with the names
  // of the datasets.
  inspectedPipes_ = ask(joined, &IDataset::get_FullName);
}

constexpr char16_t kTitle[] = u"dataIdInfo/idCitation/resTitle";

// Works for the metadata of a table and for the documentation of a catalog item, since both are
// read by the same path.
std::string titleIn(const Ref<IPropertySet>& document) {
  BString title;
  check(as<IXmlPropertySet>(document)->SimpleGetProperty(BString(kTitle), title.out()));
  return textOf(title);
}

// The first synchronization fills in the dataset's name as the title. After the title has been set
// by hand, a second one must leave it alone, even with vornSyncAlways.
void WaterworksStory::describeThePipes() {
  check(as<IMetadata>(pipes())->SynchronizeMetadata(vornSyncAlways, 0));
  EXPECT_EQ(titleIn(ask(pipes(), &IMetadata::GetMetadata)), "Pipes");

  const auto document = ask(pipes(), &IMetadata::GetMetadata);
  const Variant title(u"Water pipes of the town");
  check(as<IXmlPropertySet>(document)->SetPropertyX(BString(kTitle), &title, vornXmlText, vornXmlAddOrReplace,
                                                    VARIANT_FALSE));
  // The title was changed in the document, which has to be handed back to the table.
  check(as<IMetadata>(pipes())->SetMetadata(document.get()));
  check(as<IMetadata>(pipes())->SynchronizeMetadata(vornSyncAlways, 0));
  EXPECT_EQ(titleIn(ask(pipes(), &IMetadata::GetMetadata)), "Water pipes of the town");
}

// --- The upgraded file ---------------------------------------------------------------------------------

void WaterworksStory::upgradeTheFile() {
  // CheckPrerequisites comes first: if it fails, check throws and the file isn't upgraded.
  const auto upgrader = make<ICatalogUpgraderImpl>(CLSID_CatalogUpgrader);
  check(upgrader->putref_Workspace(workspace_.get()));
  check(upgrader->CheckPrerequisites(VARIANT_TRUE));
  check(upgrader->Upgrade());

  // The same workspace object offers the catalog after the upgrade, without being opened again.
  const auto catalog = as<ICatalogSearch>(ask(workspace_, &IWorkspaceCatalog::GetCatalogDataset));
  Ref<ICatalogItem> item;
  check(catalog->GetItemByPath(kFeatureClassItemType, BString(u"\\Network\\Pipes"), item.out()));
  // The title was written before there was a catalog, so finding it at the item shows that the
  // upgrade took the metadata along.
  EXPECT_EQ(titleIn(ask(item, &ICatalogItem::get_Documentation)), "Water pipes of the town");
}

// Returns the names of the photos of one pipe, and an empty list if there are none. The storage
// must exist already, so attachAPhoto creates it before the first call.
Lines WaterworksStory::photosOf(int64_t pipe) const {
  const auto manager = make<IAttachmentManager>(CLSID_AttachmentManager);
  check(as<IAttachmentStorageAdmin>(manager)->OpenAttachmentStorage(pipes().get()));
  const auto parents = make<ILongLongArray>(CLSID_LongLongArray);
  check(parents->Add(pipe));
  Ref<IEnumAttachment> photos;
  check(manager->GetAttachmentsByParentIDs(parents.get(), VARIANT_TRUE, photos.out()));
  Lines names;
  for (Ref<IAttachment> photo; fetched(photos->Next(photo.out()));)
    names.push_back(textOf(ask(photo, &IAttachment::get_Name)));
  return names;
}

void WaterworksStory::attachAPhoto() {
  const auto content = make<IByteBufferStream>(CLSID_MemoryStream);
  // 9 is the length of the text without its terminating zero.
  check(content->ImportFromMemory("a picture", 9));
  const auto photo = make<IAttachment>(CLSID_Attachment);
  check(photo->put_Name(BString(u"valve.jpg")));
  check(photo->put_ContentType(BString(u"image/jpeg")));
  check(photo->putref_Data(content.get()));

  const auto manager = make<IAttachmentManager>(CLSID_AttachmentManager);
  // Adds the table Pipes__ATTACH and the relationship class Pipes__ATTACHREL, which
  // openTheSavedNames finds among the datasets.
  check(as<IAttachmentStorageAdmin>(manager)->CreateAttachmentStorage(pipes().get()));
  check(manager->AddAttachment(2, photo.get(), nullptr));
  EXPECT_THAT(photosOf(2), ElementsAre("valve.jpg"));
}

// The change and the deletion are separate operations, so undoing takes back only the deletion. In
// a single operation the new diameter would be lost too.
void WaterworksStory::editUndoAndSave() {
  const auto session = as<IWorkspaceEdit>(workspace_);
  check(session->StartEditing());
  check(session->StartEditOperation());
  change(getRow(pipes(), 2), u"Diameter", 250);
  check(session->StopEditOperation());

  check(session->StartEditOperation());
  check(getRow(pipes(), 2)->Delete());
  check(session->StopEditOperation());
  // Deleting the pipe has removed its photo as well, and the undo below has to bring back both.
  EXPECT_THAT(photosOf(2), IsEmpty());

  check(session->UndoEditOperation());
  // VARIANT_TRUE saves the edits that are left, here the diameter of 250.
  check(session->StopEditing(VARIANT_TRUE));
  EXPECT_THAT(read(pipes(), {u"Diameter"}, u"OBJECTID = 2"), ElementsAre("250"));
  EXPECT_THAT(photosOf(2), ElementsAre("valve.jpg"));
}

// Sends the mains as XML text and stores them from that text in a second database. The four rows
// are the two pieces of pipe 1, the edited pipe 2 and pipe 3.
void WaterworksStory::sendTheMainsToAContractor() {
  const auto mains = make<IRecordSetInit>(CLSID_RecordSet);
  check(mains->SetSourceTable(pipes().get(), where(u"Kind = 1").get()));
  std::string message;
  check(saveXml(mains.get(), u"Mains", nullptr, message));

  Ref<IUnknown> received;
  check(loadXml(message, nullptr, received));
  contractor_ = newWorkspace(u"contractor.db", nullptr);
  Ref<ITable> copy;
  check(as<IRecordSet2>(received)->SaveAsTable(contractor_.get(), BString(u"Mains"), copy.out()));
  EXPECT_THAT(read(copy, {u"Material", u"Diameter"}), UnorderedElementsAre("CI 300", "CI 300", "PE 250", "PE 400"));
}

// --- A colleague's process -----------------------------------------------------------------------------

void WaterworksStory::saveTheNamesAndClose() {
  // The names follow one another in one stream without a count, and the reader goes on until it
  // reaches the stream's size.
  const auto file = make<IFileByteStream>(CLSID_MemoryStream);
  // The braces copy both references for the duration of the loop only, so the copies don't keep
  // the workspaces open afterwards.
  for (const auto& workspace : {workspace_, contractor_})
    for (const auto& dataset : datasetsOf(workspace)) check(SaveObject(dataset.get(), file.get(), true));
  check(SaveObject(inspectedPipes_.get(), file.get(), true));
  check(file->SaveToFile(BString((folder_.path / "names").u16string())));
  // Gives up the fixture's references before the other process opens the same databases.
  inspectedPipes_ = nullptr;
  workspace_ = contractor_ = nullptr;
}

void WaterworksStory::openTheSavedNames() const {
  const auto file = make<IFileByteStream>(CLSID_MemoryStream);
  check(file->LoadFromFile(BString((folder_.path / "names").u16string())));
  std::map<std::string, Ref<IUnknown>> opened;
  // The saved names differ in length, so the stream itself has to say after each object where the
  // next one starts.
  for (uint64_t position = 0; position < ask(file, &IFileByteStream::get_Size);) {
    void* name = nullptr;
    check(LoadObject(&name, IName::iid, file.get()));
    // LoadObject hands over a reference with the pointer. adopt takes it over without adding
    // another, which would never be released.
    const auto dataset = ask(Ref<IName>::adopt(static_cast<IName*>(name)), &IName::Open);
    // Datasets of both databases share this map, so their names must differ. The contractor's
    // table is called Mains, a name that the first database doesn't use.
    opened[textOf(ask(dataset, &IDataset::get_Name))] = dataset;
    check(file->Seek(0, SeekFrom::Current, &position));
  }
  // The map is sorted by name, so the keys come in alphabetical order and not in the order of
  // saving. Inspections_Pipes is the joined table.
  EXPECT_THAT(opened, ElementsAre(Key("Inspections"), Key("Inspections_Pipes"), Key("Mains"), Key("Network"),
                                  Key("PipeInspections"), Key("Pipes"), Key("Pipes__ATTACH"), Key("Pipes__ATTACHREL")));
  EXPECT_THAT(read(as<ITable>(opened["Pipes"]), {u"Diameter"}, u"Kind = 2"), UnorderedElementsAre("32", "50"));
  // The mains sent have 300, 300, 250 and 400, so the strict comparison leaves one.
  EXPECT_THAT(read(as<ITable>(opened["Mains"]), {u"Diameter"}, u"Diameter > 300"), ElementsAre("400"));
  EXPECT_EQ(inspectedPipes(as<ITable>(opened["Inspections_Pipes"])), kInspectedPipes);
}

}  // namespace
}  // namespace waterworks
