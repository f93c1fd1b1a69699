// Attachments and relationships.
#include <vorn/feature_edits.h>

#include "attachments/trees.h"
#include "failures/changes.h"
#include "geometry/shapes.h"
#include "storage/listeners.h"

namespace vorn::failures {
namespace {

using namespace stored;
using attached::Keys;
using attached::Manager;
using attached::newFile;

// Tree 1 has two files, and the others one each.
void attach(const Site& site, Keys keys) {
  // The steps build on one another: the table, then the storage for its files, then the files.
  // `keys` decides whether files are tied to trees by object ID or by global ID, so the changes
  // that call a ByGlobalID method must be filled with attachByGlobalId.
  const auto trees = attached::newTrees(site.workspace, keys);
  const Manager manager;
  check(manager.admin->CreateAttachmentStorage(trees.get()));
  // Tree 1 comes twice so that removing the files of one tree has more than one file to delete. A
  // call that stopped after the first would leave a state that is neither the old nor the new one.
  for (const int64_t tree : {1, 1, 2, 3}) manager.add(tree, newFile(u"photo"));
}
void attachByObjectId(const Site& site) { attach(site, Keys::ObjectIds); }
void attachByGlobalId(const Site& site) { attach(site, Keys::GlobalIds); }

template <class Make>
Call onFiles(const Site& site, Make&& make) {
  // The manager is opened while the call is prepared, before Trial lets anything fail, so opening
  // it is not among the counted uses. The capture keeps it open for a repeated call, and `make`
  // gets it as const because the lambda is not mutable.
  return {[make, manager = Manager(treesOf(site))] { return make(manager); }};
}

// Tree 1 has the parts 1 and 2, tree 2 has part 3, and each part has a crew.
void relate(const Site& site) {
  // One layout serves three tables, but ParentID is a key in Parts alone, where TreeParts refers
  // to it. In Trees and Crews it is just a value.
  const auto table = [&](const char16_t* name) {
    const auto created =
        newTable(site.workspace, name,
                 newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"ParentID", vornFieldTypeInteger)}));
    // The object ID is left empty for the table to assign. The parents 1, 1 and 2 leave tree 3
    // without a part.
    for (const Variant& parent : {Variant(1), Variant(1), Variant(2)}) insert(created, {{}, parent});
    return created;
  };
  const auto trees = table(u"Trees"), parts = table(u"Parts"), crews = table(u"Crews");
  newRelation(
      trees, parts,
      {.name = u"TreeParts", .isComposite = true, .originPrimaryKey = u"OBJECTID", .originForeignKey = u"ParentID"});
  const auto crewsOfParts = newManyToMany(parts, crews, u"PartCrews", u"PartID", u"CrewID");
  // Part 1 gets crew 1, part 2 crew 2, and part 3 crew 3. So part 1 and crew 3 are still a new
  // pair for CreateStoredRelationship, while part 1 and crew 1 are an existing one for
  // DeleteStoredRelationship.
  for (const int64_t id : {1, 2, 3})
    check(crewsOfParts->CreateRelationship(objectAt(parts, id).get(), objectAt(crews, id).get(), nullptr));
}
// Calls a method of a relationship class for its origin object 1 and its destination object `other`.
template <class Make>
Call onRelation(const Site& site, const char16_t* name, int64_t other, Make&& make) {
  const auto relation = openRelation(site.workspace, name);
  const auto rowOf = [](const Ref<IObjectClass>& owner, int64_t id) { return objectAt(query<ITable>(owner), id); };
  // Both rows are looked up while the call is prepared. The captured references own them, so the
  // plain pointers handed to `make` stay valid, also when the call is repeated.
  return {[make, relation, origin = rowOf(ask(*relation, &IRelationshipClass::get_OriginClass), 1),
           destination = rowOf(ask(*relation, &IRelationshipClass::get_DestinationClass), other)] {
    return make(*relation, origin.get(), destination.get());
  }};
}
constexpr auto kRelate = [](IRelationshipClass& relation, IObject* origin, IObject* destination) {
  return relation.CreateRelationship(origin, destination, nullptr);
};
constexpr auto kSeparate = [](IRelationshipClass& relation, IObject* origin, IObject* destination) {
  return relation.DeleteRelationship(origin, destination);
};
// The destination is ignored, but stays in the signature so that onRelation can call this like the
// other two. A row with the ID `other` must still exist, because onRelation looks it up
// regardless.
constexpr auto kSeparateAll = [](IRelationshipClass& relation, IObject* origin, IObject*) {
  return relation.DeleteRelationshipsForObject(origin);
};

// Pole 1 carries lamp 1, which follows it.
void raisePole(const Site& site) {
  // Both tables get one row with the PoleID 1 at (0, 0). In Lamps that value refers to pole 1; in
  // Poles no relationship uses it.
  const auto table = [&](const char16_t* name) {
    const auto created =
        newTable(site.workspace, name,
                 newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"PoleID", vornFieldTypeInteger),
                            newShapeField(u"Shape", vornGeometryPoint)}));
    insert(created, {{}, 1, point(0, 0)});
    return created;
  };
  newRelation(table(u"Poles"), table(u"Lamps"),
              {.name = u"PoleLamps",
               .notification = vornRelNotificationForward,
               .isComposite = true,
               .originPrimaryKey = u"OBJECTID",
               .originForeignKey = u"PoleID"});
}

// Deletes trees and, with them, their parts. The result lists the rows for which the listeners of both received events.
Call deleteHeardTrees(const Site& site) {
  const auto deleted = std::make_shared<std::vector<int64_t>>();
  deleted->reserve(100);  // the listeners themselves must not run out of memory
  std::vector<std::shared_ptr<RowListener>> listeners;
  const auto trees = treesOf(site), parts = openTable(site.workspace, u"Parts");
  for (const auto& table : {trees, parts})
    listeners.push_back(std::make_shared<RowListener>(table, [deleted](char event, IObject& row) {
      if (event == '-') deleted->push_back(ask(row, &IObject::get_OID));
    }));
  // The filter takes the trees 1 and 2, which own the parts 1, 2 and 3 between them. Tree 3 has no
  // parts and stays.
  return {[=, filter = where(u"OBJECTID < 3")] { return trees->DeleteSearchedRows(filter.get()); },
          [=, parts = parts] {
            std::string text;
            for (const int64_t id : *deleted) text += std::to_string(id) + ' ';
            return text;
          }};
}

// An entry has a name, a function that fills the original folder once, and one that prepares the
// call on a fresh copy for each run. The optional last value selects another kind of workspace.
// FailureTest derives the first position that fails from a hash of the name, so renaming an entry
// can change which calls are made to fail.
const Change kRelatedChanges[] = {
    // The parts of the tree are deleted with it.
    {"DeleteOriginInFolder", relate,
     [](const Site& site) {
       // The deletion happens inside an edit session, and the session is saved when the call
       // finishes, after the failures have ended. If saving does not give S_OK, the result is
       // kLost, which Trial accepts just if the folder still equals one that was opened without
       // any edit.
       const auto edits = query<IWorkspaceEdit>(site.workspace);
       check(edits->StartEditing());
       return Call{
           [trees = treesOf(site), filter = where(u"OBJECTID = 1")] { return trees->DeleteSearchedRows(filter.get()); },
           [edits]() -> std::string { return edits->StopEditing(VARIANT_TRUE) == S_OK ? "" : kLost; }};
     },
     &CLSID_FolderWorkspaceFactory},
    {"CreateAttachmentStorage", [](const Site& site) { attached::newTrees(site.workspace, Keys::GlobalIds); },
     [](const Site& site) {
       // Unlike in onFiles, the manager is not opened for the table, since the storage for files
       // does not exist before this call.
       return Call{[manager = Manager(), trees = treesOf(site)] {
         return manager.admin->CreateAttachmentStorage(trees.get());
       }};
     }},
    {"DeleteAttachmentStorage", attachByObjectId,
     [](const Site& site) {
       return onFiles(site, [trees = treesOf(site)](const Manager& manager) {
         return manager.admin->DeleteAttachmentStorage(trees.get());
       });
     }},
    {"AddKeywordsAndExifInfoFields", attachByObjectId,
     [](const Site& site) {
       return onFiles(site, [](const Manager& manager) { return manager.maintenance->AddKeywordsAndExifInfoFields(); });
     }},
    {"AddAttachment", attachByObjectId,
     [](const Site& site) {
       // The file is made in advance, so a repeated call passes the same object again.
       return onFiles(site, [file = newFile(u"plan")](const Manager& manager) {
         return manager->AddAttachment(2, file.get(), nullptr);
       });
     }},
    {"AddAttachmentByGlobalID", attachByGlobalId,
     [](const Site& site) {
       // The captured Variant owns the string, so it must live as long as the lambda that passes
       // its bstrVal on.
       const Variant id = valueOf(getRow(treesOf(site), 2), attached::kTreeGlobalId);
       return onFiles(site, [id, file = newFile(u"plan")](const Manager& manager) {
         return manager->AddAttachmentByGlobalID(id.bstrVal, file.get(), nullptr);
       });
     }},
    {"UpdateAttachment", attachByObjectId,
     [](const Site& site) {
       // The new name is set on the object alone while preparing. UpdateAttachment has to bring it
       // into the file, so the state without the call still shows the old name.
       const auto file = Manager(treesOf(site)).get(3);
       check(file->put_Name(BString(u"a new name")));
       return onFiles(site, [file](const Manager& manager) { return manager->UpdateAttachment(file.get()); });
     }},
    {"DeleteAttachment", attachByObjectId,
     [](const Site& site) {
       return onFiles(site, [](const Manager& manager) { return manager->DeleteAttachment(3); });
     }},
    {"DeleteAttachmentsForObject", attachByObjectId,
     [](const Site& site) {
       return onFiles(site, [](const Manager& manager) { return manager->DeleteAttachmentsForObject(1); });
     }},
    {"DeleteAttachmentsForObjectByGlobalID", attachByGlobalId,
     [](const Site& site) {
       const Variant id = valueOf(getRow(treesOf(site), 1), attached::kTreeGlobalId);
       return onFiles(
           site, [id](const Manager& manager) { return manager->DeleteAttachmentsForObjectByGlobalID(id.bstrVal); });
     }},
    {"DeleteRowWithAttachments", attachByGlobalId,
     [](const Site& site) { return Call{[tree = getRow(treesOf(site), 1)] { return tree->Delete(); }}; }},
    {"CreateSimpleRelationship", relate, [](const Site& site) { return onRelation(site, u"TreeParts", 3, kRelate); }},
    {"CreateStoredRelationship", relate, [](const Site& site) { return onRelation(site, u"PartCrews", 3, kRelate); }},
    {"DeleteSimpleRelationship", relate, [](const Site& site) { return onRelation(site, u"TreeParts", 2, kSeparate); }},
    {"DeleteStoredRelationship", relate, [](const Site& site) { return onRelation(site, u"PartCrews", 1, kSeparate); }},
    {"DeleteSimpleRelationshipsForObject", relate,
     [](const Site& site) { return onRelation(site, u"TreeParts", 1, kSeparateAll); }},
    {"DeleteStoredRelationshipsForObject", relate,
     [](const Site& site) { return onRelation(site, u"PartCrews", 1, kSeparateAll); }},
    {"DeleteRowWithParts", relate,
     [](const Site& site) { return Call{[tree = getRow(treesOf(site), 1)] { return tree->Delete(); }}; }},
    {"DeleteHeardRowsWithParts", relate, deleteHeardTrees},
    // The pole has an unsaved shape. Its lamp must follow it there first, and then by the vector.
    {"MoveFeatureWithPart", raisePole,
     [](const Site& site) {
       // The stored shapes are at (0, 0), the unsaved pole is at (10, 0), and the vector adds (1,
       // 0). The pole and its lamp must both end at (11, 0); a lamp that followed the vector alone
       // would stop at (1, 0).
       const auto pole = getRow(openTable(site.workspace, u"Poles"), 1);
       check(query<IFeature>(pole)->putref_Shape(point(10, 0).get()));
       return Call{[pole, set = setOf(Rows{pole}), vector = vectorOf(1, 0)] {
         return query<IFeatureEdit>(pole)->MoveRowSet(set.get(), vector.get());
       }};
     }},
};
TEST_CHANGES(Related, kRelatedChanges);

}  // namespace
}  // namespace vorn::failures
