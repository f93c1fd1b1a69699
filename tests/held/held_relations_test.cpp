// Rows that another client relates to a row whose insertion or deletion is a pending edit of a folder workspace.
#include <algorithm>
#include <array>
#include <map>
#include <random>

#include <vorn/edit_sessions.h>
#include <vorn/validation.h>

#include "relationship_objects/related.h"
#include "selections/selections.h"

namespace vorn::stored {
namespace {

// Checks what becomes of rows that are related by key values when a session ends. The first test
// lets a second connection relate rows to an owner that exists for only one of the two clients,
// and expects the keys to outlast that owner. RelatedKeysTest makes random edits in workspace
// sessions and compares three tables with now_, a map from row ids to keys. Its other tests edit
// one table through CLSID_EditSession and look at the related rows once that session has stopped.
class HeldRelationsTest : public RelatedTest {
 protected:
  HeldRelationsTest() : RelatedTest(CLSID_FolderWorkspaceFactory) {}
};

TEST_F(HeldRelationsTest, KeepTheKeyOfARowThatTheEndOfTheSessionDeletes) {
  const auto owners = table(u"Owners"), pets = table(u"Pets"), limbs = table(u"Limbs");
  relate(u"Keeps", owners, pets);
  relate(u"Has", owners, limbs, {.isComposite = true});
  // Feeds keeps its links in rows of its own, whereas the other two classes store the owner's id
  // in the related row.
  const auto feeds = relate(u"Feeds", owners, pets, {.destinationKey = u"OBJECTID"});
  const auto edit = query<IWorkspaceEdit>(workspace);
  std::vector<int64_t> parts;
  // Both passes end without the owner: the first saves the deletion of a stored row, the second
  // discards the insertion of a new one.
  for (const bool saves : {true, false}) {
    const int32_t pet = add(pets), limb = add(limbs);
    int32_t owner = add(owners);
    check(edit->StartEditing());
    if (saves)
      check(getRow(owners, owner)->Delete());
    else
      owner = add(owners);

    // Opened while the edit is pending, so this client does not share the session's view of the
    // owner.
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
    EXPECT_EQ(edit->StopEditing(flag(saves)), S_OK) << lastError();

    EXPECT_EQ(count(owners, among({owner})), 0);
    // The end of the session must neither clear the pet's key nor delete the limb, although the
    // limb is a part of the owner. The session's client never saw these relations.
    EXPECT_EQ(valueOf(getRow(pets, pet), kParent).lVal, owner);
    EXPECT_EQ(valueOf(getRow(limbs, limb), kParent).lVal, owner);
    parts.push_back(limb);
    // Links without an owner also stay. One is added in each pass, so there is 1 and then 2.
    EXPECT_EQ(count(query<ITable>(feeds)), std::ssize(parts));
    Ref<ISelectionSet> invalid;
    EXPECT_EQ(query<IValidation>(limbs)->Validate(nullptr, nullptr, invalid.out()), S_OK) << lastError();
    // Validation must find the limbs whose owner is missing, including the one left from the first
    // pass.
    EXPECT_EQ(oidsOf(searchIn(invalid)), parts);
  }
}

// Rows that are related by keys which several rows may have, or none. What a session deletes or takes back must have
// the effects that its client saw, and no others.
class RelatedKeysTest : public RelatedTest, public testing::WithParamInterface<Guid> {
 protected:
  // Poles are related by their Parent field instead of their id, so several poles may share a key.
  // Lamps are parts, signs are only related.
  RelatedKeysTest() : RelatedTest(GetParam()) {
    relate(u"PoleLamps", tables_[kPole], tables_[kLamp], {.originKey = u"Parent", .isComposite = true});
    relate(u"PoleSigns", tables_[kPole], tables_[kSign], {.originKey = u"Parent"});
  }

  // The values are indexes into tables_ and State, so the order must be the same in all three.
  enum Class : uint8_t { kPole, kLamp, kSign };
  // Stands for null in the model. The keys in use start at 1, so none of them is mistaken for it.
  static constexpr int32_t kNone = 0;
  using Keys = std::map<int64_t, int32_t>;
  using State = std::array<Keys, 3>;

  int32_t pick(size_t count) { return static_cast<int32_t>(random_() % count); }
  static Variant valueOfKey(int32_t key) { return key == kNone ? Variant::null() : Variant(key); }
  State read() const {
    State state;
    for (size_t i = 0; i < state.size(); ++i)
      for (const Ref<IRow>& row : rowsOf(tables_[i])) {
        const Variant key = valueOf(row, kParent);
        state[i][oidOf(row)] = key.vt == VT_I4 ? key.lVal : kNone;
      }
    return state;
  }

  // Adds, changes or deletes one row. With only four keys, several poles often have the same one.
  void change() {
    const int type = pick(3), key = 1 + pick(4);
    Keys& keys = now_[type];
    if (keys.empty() || pick(3) == 0) {
      keys[add(tables_[type], valueOfKey(key))] = key;
      return;
    }
    const auto changed = std::next(keys.begin(), pick(keys.size()));
    const auto row = getRow(tables_[type], changed->first);
    if (pick(2)) {
      // Only this row changes. Lamps and signs keep their key even if no pole has it any more.
      changed->second = key;
      setValue(row, kParent, valueOfKey(key));
      ASSERT_EQ(row->Store(), S_OK) << lastError();
      return;
    }
    ASSERT_EQ(row->Delete(), S_OK) << lastError();
    // Copied before the erase, which ends the life of the iterator.
    const int32_t gone = changed->second;
    keys.erase(changed);
    const auto hasGone = [&](const auto& each) { return each.second == gone; };
    // Only the last pole with a key has an effect on others. If two poles have key 3, deleting one
    // changes nothing else; deleting the second also deletes the lamps with key 3 and clears that
    // key in the signs. A pole's key is never kNone, so rows without a key are not touched.
    if (type != kPole || std::ranges::any_of(keys, hasGone)) return;
    std::erase_if(now_[kLamp], hasGone);
    for (auto& [id, held] : now_[kSign])
      if (held == gone) held = kNone;
  }

  std::mt19937 random_{static_cast<uint32_t>(testing::UnitTest::GetInstance()->random_seed())};
  const std::array<Ref<ITable>, 3> tables_{table(u"Poles"), table(u"Lamps"), table(u"Signs")};
  State now_;
};
INSTANTIATE_TEST_SUITE_P(, RelatedKeysTest, testing::Values(CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory),
                         [](const auto& tested) { return tested.index ? "Folder" : "Local"; });

TEST_P(RelatedKeysTest, AgreeWithTheModel) {
  SCOPED_TRACE(testing::UnitTest::GetInstance()->random_seed());
  const auto edit = query<IWorkspaceEdit>(workspace);
  for (int session = 0; session < 12 && !HasFailure(); ++session) {
    SCOPED_TRACE(session);
    for (int i = pick(4); i > 0; --i) change();
    // Taken after the edits outside the session, which a discard must leave in place.
    const State saved = now_;
    std::vector<State> done;
    check(edit->StartEditing());
    for (int i = pick(6); i > 0; --i) {
      const State before = now_;
      check(edit->StartEditOperation());
      for (int j = pick(5); j > 0; --j) change();
      if (pick(5) == 0) {
        ASSERT_EQ(edit->AbortEditOperation(), S_OK) << lastError();
        now_ = before;
      } else {
        ASSERT_EQ(edit->StopEditOperation(), S_OK) << lastError();
        // The state before the operation, which an undo brings back. Aborted operations are not
        // recorded, so the undo below must skip them.
        done.push_back(before);
      }
      if (!done.empty() && pick(3) == 0) {
        ASSERT_EQ(edit->UndoEditOperation(), S_OK) << lastError();
        now_ = done.back();
        done.pop_back();
      }
      // The effects on lamps and signs must show at once, not only when the session is saved.
      ASSERT_EQ(read(), now_) << "in the session";
    }
    const bool saves = pick(3);
    ASSERT_EQ(edit->StopEditing(flag(saves)), S_OK) << lastError();
    if (!saves) now_ = saved;
    ASSERT_EQ(read(), now_) << (saves ? "saved" : "discarded");
  }
}

// A session of a single table (CLSID_EditSession) has effects on other tables only when it is saved.
TEST_P(RelatedKeysTest, ASessionOfOneTableCarriesOnlyItsDeletionsOver) {
  using Edit = void (*)(IEditSession & session, const Ref<ITable>& poles, int64_t pole, int64_t other);
  // Static, so that the edits in the table below can use it without a capture and still convert to
  // the function pointer Edit.
  static constexpr auto changeKey = [](const Ref<ITable>& poles, int64_t id, int32_t key) {
    const auto cursor = update(poles, among({id}));
    const auto row = next(cursor);
    setValue(row, kParent, key);
    ASSERT_EQ(cursor->UpdateRow(row.get()), S_OK) << lastError();
  };
  static constexpr auto remove = [](const Ref<ITable>& poles, int64_t id) {
    const auto cursor = update(poles, among({id}));
    // The cursor must stand on the row before DeleteRow() can delete it.
    ASSERT_TRUE(next(cursor));
    ASSERT_EQ(cursor->DeleteRow(), S_OK) << lastError();
  };
  // The lamp and the sign have key 5 in each case. The last column but one tells whether they must
  // be unchanged after the session.
  static constexpr struct {
    const char* name;
    int32_t key;  // of the pole
    Edit edit;
    bool saves, leavesParts;
    // The key of the second pole. Only the last case gives it 5 as well, so that two poles share
    // the key at first.
    int32_t otherKey = 2;
  } kCases[] = {
      {"added and discarded", 1, [](auto&, auto& poles, auto, auto) { add(poles, 5); }, false, true},
      {"added and undone", 1,
       [](auto& session, auto& poles, auto, auto) {
         check(session.StartEditOperation());
         add(poles, 5);
         check(session.StopEditOperation());
         check(session.UndoEditOperation());
       },
       true, true},
      {"deleted with another key", 5,
       [](auto&, auto& poles, auto pole, auto) {
         // The key at the time of the deletion counts. The pole goes with 9, so the rows with 5
         // stay.
         changeKey(poles, pole, 9);
         remove(poles, pole);
       },
       true, true},
      {"deleted after another row got its key", 5,
       [](auto&, auto& poles, auto pole, auto other) {
         // The other pole takes over key 5 before the deletion, so the rows still have a pole.
         changeKey(poles, other, 5);
         remove(poles, pole);
       },
       true, true},
      {"added and deleted", 1, [](auto&, auto& poles, auto, auto) { remove(poles, add(poles, 5)); }, true, true},
      {"deleted", 5, [](auto&, auto& poles, auto pole, auto) { remove(poles, pole); }, true, false},
      {"deleted after another row gave up its key", 5,
       [](auto&, auto& poles, auto pole, auto other) {
         // Both poles start with 5. Once the other one has 9, the deleted pole is the last with
         // the key, and its parts must go.
         changeKey(poles, other, 9);
         remove(poles, pole);
       },
       true, false, 5},
  };
  for (const auto& tested : kCases) {
    SCOPED_TRACE(tested.name);
    now_ = {};
    for (const Class type : {kLamp, kSign}) now_[type][add(tables_[type], 5)] = 5;
    const int64_t pole = add(tables_[kPole], tested.key), other = add(tables_[kPole], tested.otherKey);
    const auto session = create<IEditSession>(CLSID_EditSession);
    check(session->SetTable(tables_[kPole].get()));
    tested.edit(*session, query<ITable>(session), pole, other);
    ASSERT_EQ(session->StopEditing(flag(tested.saves)), S_OK) << lastError();
    const State left = read();
    // Only tells changed from unchanged: a deleted lamp and a cleared sign both differ from the
    // model.
    EXPECT_EQ(left[kLamp] == now_[kLamp], tested.leavesParts);
    EXPECT_EQ(left[kSign] == now_[kSign], tested.leavesParts);
    // The cases share the tables, so each must leave them empty for the next.
    for (const char16_t* name : {u"Poles", u"Lamps", u"Signs"}) execute(std::u16string(u"DELETE FROM ") + name);
  }
}

TEST_P(RelatedKeysTest, ASessionOfOneTableDeletesOnlyThePartsThatARowHasInTheEnd) {
  const auto pipes = table(u"Pipes");
  // Pipes are parts of other pipes, so the edited table is also the one that the deletions are
  // carried over to.
  relate(u"Branches", pipes, pipes, {.isComposite = true});
  relate(u"Friends", pipes, pipes, {.foreignKey = u"Friend"});
  execute(u"CREATE UNIQUE INDEX Codes ON Pipes (Code)");
  const int64_t old = insert(pipes, {{}, u"A7"}), other = insert(pipes, {{}, u"B2"});
  // At first, moved, renamed and removed are parts of old, and added is a part of other.
  const int64_t moved = insert(pipes, {{}, {}, {}, old}), added = insert(pipes, {{}, {}, {}, other});
  const int64_t renamed = insert(pipes, {{}, {}, {}, old}), removed = insert(pipes, {{}, {}, {}, old});
  const auto session = create<IEditSession>(CLSID_EditSession);
  check(session->SetTable(pipes.get()));
  const auto change = [&](int64_t id, int32_t field, const Variant& value) {
    const auto cursor = update(query<ITable>(session), among({id}));
    const auto row = next(cursor);
    setValue(row, field, value);
    ASSERT_EQ(cursor->UpdateRow(row.get()), S_OK) << lastError();
  };
  // Before old is deleted, moved leaves it and added joins it. The parts at the end of the session
  // must count, not those at its start.
  change(moved, kParent, other);
  change(moved, kFriend, old);
  change(added, kParent, old);
  // A change to another field must not save renamed from going with its parent.
  change(renamed, kRef, u"worn");
  // Here removed is deleted by itself as well as being a part of old, so the save meets it twice.
  for (const auto cursor = update(query<ITable>(session), among({old, removed})); next(cursor);)
    ASSERT_EQ(cursor->DeleteRow(), S_OK) << lastError();
  // The unique index allows A7 only once, so the save has to delete old before it writes moved.
  change(moved, kCode, u"A7");  // is free now
  EXPECT_EQ(session->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(oidsOf(search(pipes)), (Oids{other, moved}));
  // The Friend of moved was old. That relation is not composite, so the row stays and only the key
  // is cleared.
  EXPECT_EQ(count(pipes, where(u"Code = 'A7' AND Friend IS NULL AND Parent = " + toUtf16(std::to_string(other)))), 1);
}

}  // namespace
}  // namespace vorn::stored
