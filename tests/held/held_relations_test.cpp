// Rows that another client relates to a row whose insertion or deletion is a pending edit of a folder workspace.
#include "relationship_objects/related.h"

namespace vorn::stored {
namespace {

class HeldRelationsTest : public RelatedTest {
 protected:
  HeldRelationsTest() : RelatedTest(CLSID_FolderWorkspaceFactory) {}
};

TEST_F(HeldRelationsTest, TheEndOfTheSessionCarriesItsDeletionsOver) {
  const auto owners = table(u"Owners"), pets = table(u"Pets"), limbs = table(u"Limbs");
  relate(u"Keeps", owners, pets);
  relate(u"Has", owners, limbs, {.isComposite = true});
  relate(u"Feeds", owners, pets, {.destinationKey = u"OBJECTID"});
  const auto edit = query<IWorkspaceEdit>(workspace);
  for (const bool saves : {true, false}) {
    const int32_t kept = add(owners), pet = add(pets), limb = add(limbs), moved = add(limbs), freed = add(limbs);
    int32_t owner = add(owners);
    check(edit->StartEditing());
    check(edit->StartEditOperation());
    if (saves)
      check(getRow(owners, owner)->Delete());
    else
      owner = add(owners);  // the end of the session deletes it again
    check(edit->StopEditOperation());

    const auto elsewhere = openWorkspace(folder.file());
    const auto seen = objectAt(openTable(elsewhere, u"Owners"), owner);
    const auto connect = [&](const char16_t* relation, const char16_t* name, int32_t id) {
      EXPECT_EQ(openRelation(elsewhere, relation)
                    ->CreateRelationship(seen.get(), objectAt(openTable(elsewhere, name), id).get(), nullptr),
                S_OK)
          << lastError();
    };
    connect(u"Keeps", u"Pets", pet);
    connect(u"Feeds", u"Pets", pet);
    connect(u"Has", u"Limbs", limb);
    connect(u"Has", u"Limbs", moved);
    connect(u"Has", u"Limbs", freed);
    if (saves) {  // these edits go elsewhere before the row is deleted
      check(edit->StartEditOperation());
      for (const auto& [id, newOwner] : {std::pair(moved, kept), std::pair(freed, 999)}) {
        const auto row = getRow(limbs, id);
        setValue(row, kParent, newOwner);
        check(row->Store());
      }
      check(edit->StopEditOperation());
    }
    EXPECT_EQ(edit->StopEditing(flag(saves)), S_OK) << lastError();

    EXPECT_EQ(count(owners, among({owner})), 0);
    EXPECT_EQ(valueOf(getRow(pets, pet), kParent).vt, VT_NULL);
    EXPECT_EQ(count(query<ITable>(openRelation(workspace, u"Feeds"))), 0);
    EXPECT_EQ(count(limbs, among({limb})), 0);
    EXPECT_EQ(count(limbs, among({moved, freed})), saves ? 2 : 0);
  }
}

}  // namespace
}  // namespace vorn::stored
