// Relates trees to their inspections, attaches a photo to a tree, and deletes the tree with all that belongs to it.
#include <vorn/attachment_manager.h>
#include <vorn/collections.h>
#include <vorn/dataset_creation.h>
#include <vorn/streams.h>

#include "town.h"

using namespace vorn;
using host::as, host::check, host::expect, host::fetched, host::make, host::textOf, host::valueOf;

// The null filter makes the count cover the whole table. Each call asks the table again, so the
// same reference gives the new number after a deletion.
static int64_t countOf(const Ref<ITable>& table) {
  int64_t count = 0;
  check(table->RowCount(nullptr, &count));
  return count;
}

int main() {
  const auto workspace = town::build("build/relate_and_attach.db");
  const auto trees = town::openTable(workspace, u"Trees");
  const auto inspections =
      town::newTable(workspace, u"Inspections",
                     {town::newField(u"TreeID", vornFieldTypeInteger), town::newField(u"Result", vornFieldTypeString)});
  // Each pair fills TreeID and Result, since the ObjectID is skipped. Tree 1 gets two inspections
  // and tree 2 gets one, and the counts expected below depend on this.
  town::addRows(inspections, {{1, u"sound"}, {1, u"hollow"}, {2, u"sound"}});

  // The class is composite: inspections are parts of their tree.
  const RelationshipClassDefinition definition{.name = u"TreeInspections",
                                               .origin = as<IObjectClass>(trees),
                                               .destination = as<IObjectClass>(inspections),
                                               .originPrimaryKey = u"OBJECTID",
                                               .originForeignKey = u"TreeID",
                                               .cardinality = vornRelCardinalityOneToMany,
                                               .isComposite = VARIANT_TRUE};
  Ref<IRelationshipClass> relationships;
  check(as<IWorkspaceDatasetCreation>(workspace)->CreateRelationshipClass(nullptr, &definition, relationships.out()));

  Ref<IRow> tree;
  Ref<ISet> related;
  // ObjectID 1 is the first tree that town::build inserts. The reference is kept, because the same
  // row is deleted at the end.
  check(trees->GetRow(1, tree.out()));
  check(relationships->GetObjectsRelatedToObject(as<IObject>(tree).get(), related.out()));
  // Rows match where their TreeID equals the OBJECTID of the tree, so this prints "sound" and
  // "hollow" but not the inspection of tree 2.
  for (Ref<IUnknown> each; fetched(related->Next(each.out()));)
    std::printf("Tree 1 was found %s\n", textOf(valueOf(as<IRow>(each), u"Result")).c_str());

  // Attachments need their storage once for each class. Later, open it with OpenAttachmentStorage.
  const auto manager = make<IAttachmentManager>(CLSID_AttachmentManager);
  check(as<IAttachmentStorageAdmin>(manager)->CreateAttachmentStorage(trees.get()));
  const auto bytes = make<IByteBufferStream>(CLSID_MemoryStream);
  const auto photo = make<IAttachment>(CLSID_Attachment);
  // The length is given in bytes and leaves out the terminating null of the literal.
  check(bytes->ImportFromMemory("a photo", 7));
  check(photo->put_Name(BString(u"crown.jpg")));
  check(photo->put_ContentType(BString(u"image/jpeg")));
  check(photo->putref_Data(bytes.get()));
  // The tree is named by its ObjectID here, not by its row.
  check(manager->AddAttachment(1, photo.get(), nullptr));
  // This table exists only once CreateAttachmentStorage has run, so it cannot be opened earlier.
  const auto photos = town::openTable(workspace, u"Trees__ATTACH");
  std::printf("There are %d inspections and %d photo\n", int(countOf(inspections)), int(countOf(photos)));
  expect(countOf(inspections) == 3 && countOf(photos) == 1, "There should be three inspections and one photo.");

  // As the relationship is composite, the two inspections with TreeID 1 go too: 3 - 2 leaves 1,
  // and the photos fall from 1 to 0.
  check(tree->Delete());
  std::printf("Without tree 1, there are %d and %d\n", int(countOf(inspections)), int(countOf(photos)));
  expect(countOf(inspections) == 1 && countOf(photos) == 0, "The tree's inspections and photo should be deleted too.");
}
