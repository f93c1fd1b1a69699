// Eight threads use the library at once, each with objects of its own. All begin at the same moment, so that they also
// compete for everything that is created on first use. `workers FOLDER` ends when every thread has done its work.
#include <barrier>
#include <thread>
#include <vector>

#include <vorn/catalog.h>
#include <vorn/dataset_services.h>
#include <vorn/edit_sessions.h>
#include <vorn/joined_tables.h>
#include <vorn/memory_relationships.h>
#include <vorn/metadata.h>
#include <vorn/metadata_sync.h>
#include <vorn/persistence.h>
#include <vorn/record_sets.h>
#include <vorn/streams.h>

#include "../../examples/town.h"

using namespace vorn;
using host::as, host::check, host::expect, host::fetched, host::make;

namespace {

constexpr int kThreads = 8;

// Counts by walking the cursor to its end, so every matching row is really fetched. Without a
// filter the search receives null and covers the whole table.
int countIn(const Ref<ITable>& table, const Ref<IQueryFilter>& filter = {}) {
  Ref<ICursor> cursor;
  int count = 0;
  check(table->Search(filter.get(), VARIANT_TRUE, cursor.out()));
  for (Ref<IRow> row; fetched(cursor->NextRow(row.out()));) ++count;
  return count;
}

// Sends the object through XML, JSON and a stream. `empty` is a new object of the same class.
void exchange(const Ref<IUnknown>& object, const Ref<IUnknown>& empty) {
  std::string xml;
  std::u16string json;
  Ref<IUnknown> fromXml;
  check(saveXml(object.get(), u"Object", nullptr, xml));
  check(loadXml(xml, nullptr, fromXml));
  check(saveJson(object.get(), nullptr, json));
  // JSON is read into an object that the caller supplies, whereas loadXml and LoadObject each hand
  // back a new one.
  check(loadJson(json, nullptr, empty.get()));
  const auto stream = make<IFileByteStream>(CLSID_MemoryStream);
  // The copy that came from XML goes into the stream, not the original. The comparison at the end
  // therefore covers both the XML and the stream step.
  check(SaveObject(fromXml.get(), as<IStream>(stream).get(), VARIANT_TRUE));
  // Saving leaves the position behind the written data, so loading has to start from the beginning
  // again.
  check(as<IStream>(stream)->Seek(0, SeekFrom::Start, nullptr));
  void* loaded = nullptr;
  check(LoadObject(&loaded, IUnknown::iid, as<IStream>(stream).get()));
  // LoadObject returns a reference that the caller owns. Adopting takes it over without counting
  // it again.
  const auto fromStream = Ref<IUnknown>::adopt(static_cast<IUnknown*>(loaded));
  std::string again;
  // The element name must be the same as in the first save, or the two texts would differ even for
  // equal objects.
  check(saveXml(fromStream.get(), u"Object", nullptr, again));
  expect(again == xml, "An object changed on its way through the documents.");
}

// The polygon covers x from 0 to 50 and y from 0 to 100. A tree has to meet both the spatial
// relation and the where clause to be counted.
void search(const Ref<ITable>& trees) {
  const auto west = town::shapeOf(CLSID_Polygon, {{0, 0}, {0, 100}, {50, 100}, {50, 0}});
  const auto filter = make<ISpatialFilter>(CLSID_SpatialFilter);
  check(filter->putref_Geometry(west.get()));
  check(filter->put_SpatialRel(vornSpatialRelIntersects));
  check(filter->put_WhereClause(BString(u"Height > 8")));
  expect(countIn(trees, filter) == 1, "One tall tree should be in the west.");
}

// Relates one species to many trees, by the Code of the species and the Species of the tree. The
// joined table has one row for each tree, hence four.
void join(const Ref<IWorkspace>& workspace) {
  const auto species = as<IObjectClass>(town::openTable(workspace, u"Species"));
  const auto trees = as<IObjectClass>(town::openTable(workspace, u"Trees"));
  Ref<IRelationshipClass> relationship;
  Ref<IRelQueryTable> joined;
  check(make<IMemoryRelationshipClassFactory>(CLSID_MemoryRelationshipClassFactory)
            ->Open(BString(u"SpeciesTrees"), species.get(), BString(u"Code"), trees.get(), BString(u"Species"),
                   BString(u"trees"), BString(u"species"), vornRelCardinalityOneToMany, relationship.out()));
  check(make<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
            ->Open(relationship.get(), VARIANT_FALSE, nullptr, nullptr, nullptr, VARIANT_FALSE, VARIANT_TRUE,
                   joined.out()));
  expect(countIn(as<ITable>(joined)) == 4, "Every tree should be joined to its species.");
}

// Reaches the metadata through the dataset's name object and the catalog through the workspace.
// Success of the calls is all that is checked.
void describe(const Ref<IWorkspace>& workspace, const Ref<ITable>& trees) {
  Ref<IName> name;
  Ref<IUnknown> catalog;
  Ref<ICatalogItemsResultPortion> items;
  check(as<IDataset>(trees)->get_FullName(name.out()));
  check(as<IMetadata>(name)->SynchronizeMetadata(vornSyncAlways, 0));
  check(as<IWorkspaceCatalog>(workspace)->GetCatalogDataset(catalog.out()));
  check(as<ICatalogSearch>(catalog)->GetItemsOfType(kFeatureClassItemType, nullptr, items.out()));
}

// Writes the table from the record set that was loaded from XML, so the four rows must have
// travelled inside the document.
void copyRecords(const Ref<ITable>& trees, const Ref<IWorkspace>& target) {
  const auto records = make<IRecordSetInit>(CLSID_RecordSet);
  check(records->SetSourceTable(trees.get(), nullptr));
  std::string xml;
  Ref<IUnknown> loaded;
  Ref<ITable> copy;
  check(saveXml(records.get(), u"Records", nullptr, xml));
  check(loadXml(xml, nullptr, loaded));
  check(as<IRecordSet2>(loaded)->SaveAsTable(target.get(), BString(u"Copy"), copy.out()));
  expect(countIn(copy) == 4, "Every tree should be copied.");
}

// The deletion is enclosed in an edit operation, because undo and redo act on whole operations.
// Undo brings the tree back, redo deletes it again, and StopEditing saves, so three of four trees
// remain.
void edit(const Ref<IWorkspace>& workspace) {
  const auto trees = town::openTable(workspace, u"Trees");
  const auto edits = as<IWorkspaceEdit2>(workspace);
  Ref<IRow> tree;
  check(edits->StartEditing());
  check(edits->StartEditOperation());
  check(trees->GetRow(4, tree.out()));
  check(tree->Delete());
  check(edits->StopEditOperation());
  check(edits->UndoEditOperation());
  check(edits->RedoEditOperation());
  check(edits->StopEditing(VARIANT_TRUE));
  expect(countIn(trees) == 3, "One tree should be gone.");
}

// The edit runs on a second workspace with its own file, so it cannot take a tree from the one in
// which the other steps expect four.
void work(const std::string& folder) {
  const auto fields = make<IFieldsEdit>(CLSID_Fields);
  check(fields->AddField(town::newField(u"Name", vornFieldTypeString).get()));
  check(fields->AddField(town::newShapeField(vornGeometryPoint).get()));
  exchange(fields, make<IUnknown>(CLSID_Fields));

  const auto workspace = town::build((folder + "/town.db").c_str());
  const auto trees = town::openTable(workspace, u"Trees");
  search(trees);
  join(workspace);
  describe(workspace, trees);
  copyRecords(trees, workspace);
  edit(town::build((folder + "/edited.db").c_str(), CLSID_FolderWorkspaceFactory));
}

}  // namespace

int main(int count, char** arguments) {
  if (count < 2) return 2;
  const std::string folder = arguments[1];
  // The count must equal the number of threads started below. With fewer threads the barrier would
  // never open.
  std::barrier<> begin(kThreads);
  std::vector<std::thread> threads;
  // The index is captured by value because the loop goes on changing it. The barrier and the
  // folder are captured by reference and must outlive the threads.
  for (int i = 0; i < kThreads; ++i)
    threads.emplace_back([&, i] {
      begin.arrive_and_wait();
      // Both rounds use the same paths, such as FOLDER/3/town.db for thread 3, so the second
      // builds where the first has already worked. Different threads never share a path.
      for (int times = 0; times < 2; ++times) work(folder + "/" + std::to_string(i));
    });
  // Waits before the barrier and the folder go out of scope. Destroying a thread that was not
  // joined would also end the process.
  for (auto& thread : threads) thread.join();
}
