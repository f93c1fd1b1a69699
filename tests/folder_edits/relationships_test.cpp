// Relationships are followed in the edit sessions of a folder workspace and of a file workspace, with the same edits.
#include <vorn/collections.h>

#include "folder_edits/folder_edits.h"
#include "relationships/relations.h"

namespace vorn {
namespace {

using namespace stored;

// Sets up the same town in a folder workspace and in a file workspace, makes the same change in an
// edit operation of both, and expects the same relationships from both. The file workspace serves
// as the reference, so no case spells out its expected result. The folder workspace then has to
// return to its first state on undo, and to the changed one after redo and saving. One relation is
// held by matching key values in the two tables, the other by pairs of its own.
constexpr int32_t kStreetCode = 1, kStreet = 1, kName = 2;  // the fields after OBJECTID

// The streets 1 to 3 have the codes 10 to 30. The pipes 1 and 2 belong to street 1, pipe 3 to street 2, and the street
// of pipe 4, with the code 40, does not exist. Street 1 was inspected with the pipes 1 and 3, and street 2 with pipe 2.
struct Town {
  // All rows and relationships are stored before the session starts, so that only the change of
  // the case is pending. The tables already exist when this body runs, because the member
  // initializers create them.
  explicit Town(const Guid& kind) : workspace(newWorkspace(folder.file(), kind)) {
    for (const int32_t code : {10, 20, 30}) insert(streets, {{}, code, u"Lane"});
    for (const int32_t street : {10, 10, 20, 40}) insert(pipes, {{}, street, u"Pipe"});
    streetPipes = newRelation(streets, pipes,
                              {.name = u"StreetPipes", .originPrimaryKey = u"Code", .originForeignKey = u"Street"});
    inspections = newManyToMany(streets, pipes, u"Inspections", u"StreetID", u"PipeID");
    for (const auto& [street, pipe] : IdPairs{{1, 1}, {1, 3}, {2, 2}}) relate(inspections, street, pipe);
    check(edit->StartEditing());
  }

  void relate(const Ref<IRelationshipClass>& relation, int64_t street, int64_t pipe) {
    EXPECT_EQ(relation->CreateRelationship(objectAt(streets, street).get(), objectAt(pipes, pipe).get(), nullptr), S_OK)
        << lastError();
  }
  static void set(const Ref<ITable>& table, int64_t id, int32_t field, const Variant& value) {
    const auto row = getRow(table, id);
    setValue(row, field, value);
    EXPECT_EQ(row->Store(), S_OK) << lastError();
  }

  // What the relationship classes return for each row of both tables, and for all rows of a table together.
  std::map<std::string, IdPairs> relationships() const {
    // The keys name the relation, the table and, for single rows, the id. Two towns thus differ
    // also when a row is missing, or when the same pairs are found from the wrong side.
    std::map<std::string, IdPairs> found;
    for (const auto& relation : {streetPipes, inspections}) {
      for (const auto& table : {streets, pipes}) {
        const std::string name = nameOf(query<IDataset>(relation)) + " of " + nameOf(query<IDataset>(table));
        const Rows rows = rowsOf(table);
        Ref<IEnumRelationship> each;
        for (const auto& row : rows) {
          // The entry is made even if nothing is related, as for pipe 4 in both relations. It
          // collects the ends of the relationships and then the ids of the related objects, so
          // both ways of asking must agree between the workspaces.
          IdPairs& ofRow = found[name + ' ' + std::to_string(oidOf(row))];
          EXPECT_EQ(relation->GetRelationshipsForObject(query<IObject>(row).get(), each.out()), S_OK) << lastError();
          if (each) ofRow = endIdsOf(each);
          for (const int64_t id : relatedIds(relation, row)) ofRow.emplace_back(oidOf(row), id);
        }
        EXPECT_EQ(relation->GetRelationshipsForObjectSet(setOf(rows).get(), each.out()), S_OK) << lastError();
        if (each) found[name] = endIdsOf(each);
        // Sorted, so that the order in which the pairs are enumerated does not count.
        found[name + ", pairs"] = sorted(idPairsOf(enumerate(relation, rows)));
      }
    }
    return found;
  }

  // The order of the members matters: each initializer uses members above it, and the workspace is
  // released before the folder that holds its file.
  Folder folder;
  Ref<IWorkspace> workspace;
  Ref<IWorkspaceEdit> edit = query<IWorkspaceEdit>(workspace);
  Ref<ITable> streets = newClass(u"Streets", u"Code"), pipes = newClass(u"Pipes", u"Street");
  Ref<IRelationshipClass> streetPipes, inspections;

 private:
  Ref<ITable> newClass(const char16_t* name, const char16_t* key) {
    // The key comes right after OBJECTID and the name after it, which is what the field constants
    // at the top rely on.
    return newTable(workspace, name,
                    newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(key, vornFieldTypeInteger),
                               newField(u"Name", vornFieldTypeString, 20)}));
  }
};

struct Case {
  const char* name;
  // A plain function pointer, so a case cannot capture anything and depends only on the town it is
  // given.
  void (*change)(Town& town);
};
// Lets GoogleTest show a failed case by its name instead of the bytes of the struct.
void PrintTo(const Case& each, std::ostream* out) { *out << each.name; }

class FolderRelationshipsTest : public testing::TestWithParam<Case> {};

TEST_P(FolderRelationshipsTest, AreThoseOfAFileWorkspace) {
  Town folder(CLSID_FolderWorkspaceFactory), file(CLSID_LocalWorkspaceFactory);
  const auto before = file.relationships();
  EXPECT_EQ(folder.relationships(), before);
  // The operation makes the whole change one step, so a single undo takes back even the cases that
  // edit several rows.
  for (Town* town : {&folder, &file}) operate(town->edit, [&] { GetParam().change(*town); });
  const auto after = file.relationships();
  EXPECT_EQ(folder.relationships(), after);
  check(folder.edit->UndoEditOperation());
  EXPECT_EQ(folder.relationships(), before);
  check(editOf(folder.workspace)->RedoEditOperation());
  // After this the relationships have to be found from stored rows alone, with the same result as
  // from the pending edits.
  check(folder.edit->StopEditing(VARIANT_TRUE));
  EXPECT_EQ(folder.relationships(), after);
}

INSTANTIATE_TEST_SUITE_P(
    , FolderRelationshipsTest,
    testing::Values(Case{"OriginRenamed", [](Town& town) { town.set(town.streets, 3, kName, u"Road"); }},
                    Case{"DestinationRenamed", [](Town& town) { town.set(town.pipes, 1, kName, u"Drain"); }},
                    Case{"BothRenamed",
                         [](Town& town) {
                           town.set(town.streets, 1, kName, u"Road");
                           town.set(town.pipes, 1, kName, u"Drain");
                         }},
                    Case{"OriginKeyChanged", [](Town& town) { town.set(town.streets, 1, kStreetCode, 11); }},
                    Case{"OriginGetsTheKeyOfAnOrphan", [](Town& town) { town.set(town.streets, 3, kStreetCode, 40); }},
                    Case{"OriginsSwapKeys",
                         [](Town& town) {
                           // For a moment both streets have the code 20. At the end street 1 has
                           // pipe 3, and street 2 has the pipes 1 and 2.
                           town.set(town.streets, 1, kStreetCode, 20);
                           town.set(town.streets, 2, kStreetCode, 10);
                         }},
                    Case{"OriginDeleted", [](Town& town) { check(getRow(town.streets, 1)->Delete()); }},
                    Case{"OriginInsertedForAnOrphan",
                         [](Town& town) {
                           insert(town.streets, {{}, 40, u"New"});
                         }},
                    Case{"DestinationMoved", [](Town& town) { town.set(town.pipes, 2, kStreet, 30); }},
                    Case{"DestinationOrphaned", [](Town& town) { town.set(town.pipes, 2, kStreet, 50); }},
                    Case{"DestinationDeleted", [](Town& town) { check(getRow(town.pipes, 1)->Delete()); }},
                    Case{"DestinationInserted",
                         [](Town& town) {
                           insert(town.pipes, {{}, 10, u"New"});
                         }},
                    Case{"BothInsertedAndRelated",
                         [](Town& town) {
                           // The pipe starts without a street, and both new rows are still pending
                           // when they are related. Their ids must therefore already be usable
                           // within the session.
                           const int64_t street = insert(town.streets, {{}, 60, u"New"}),
                                         pipe = insert(town.pipes, {{}, {}, u"New"});
                           town.relate(town.streetPipes, street, pipe);
                           town.relate(town.inspections, street, pipe);
                         }},
                    Case{"RelationshipsDeleted",
                         [](Town& town) {
                           // Street 1 is edited first, so that relationships are also removed from
                           // a row with a pending edit. Pipe 2 of street 1 and the inspection of
                           // street 1 with pipe 3 are to remain.
                           town.set(town.streets, 1, kName, u"Road");
                           for (const auto& relation : {town.streetPipes, town.inspections}) {
                             EXPECT_EQ(relation->DeleteRelationshipsForObject(objectAt(town.pipes, 1).get()), S_OK)
                                 << lastError();
                             EXPECT_EQ(relation->DeleteRelationshipsForObject(objectAt(town.streets, 2).get()), S_OK)
                                 << lastError();
                           }
                         }}),
    [](const auto& each) { return std::string(each.param.name); });

}  // namespace
}  // namespace vorn
