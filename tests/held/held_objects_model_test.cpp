// Random edits of a small town, against a plain model. Row objects, a joined table, a query table, a selection, a sort
// and a record set stay open all the time, and must agree with the model or refuse with the right error.
//
// Run with --gtest_repeat=100 --gtest_shuffle to try many seeds.
#include <map>
#include <random>
#include <set>

#include <vorn/atomic_changes.h>
#include <vorn/joined_tables.h>
#include <vorn/query_definitions.h>
#include <vorn/record_sets.h>
#include <vorn/selections.h>
#include <vorn/table_sort.h>

#include "core/schema/field_lookup.h"
#include "feature_edits/edited_classes.h"
#include "framework/cloning/cloning.h"
#include "platform/values/variant.h"

namespace vorn::stored {
namespace {

// Draws random steps and applies each of them both to a workspace and to now_, the rows and links
// that the tables must have. The single edits mostly go through the row objects in held_, some of
// which outlive their rows. Undo, abort and discard put an earlier State back into now_ while the
// row objects keep what they had, so each Held records what it stored, to predict whether its next
// Store is refused. After each step compare() reads the tables and the objects that open() left
// open, and the test ends at the first difference.
struct Place {
  const char* name;
  Guid factory;
  Kind file;
};

class HeldObjectsTest : public EditedClassesTest, public testing::WithParamInterface<Place> {
 protected:
  HeldObjectsTest() : EditedClassesTest(GetParam().factory, GetParam().file) {}

  enum Class : uint8_t { kPole, kLamp };  // lamps are parts of poles, and follow them
  // One row as the model sees it. The parent is the id of a pole, or 0 for none, which is what
  // poles themselves keep.
  struct Item {
    int32_t code = 0, x = 0, parent = 0;
    friend bool operator==(const Item&, const Item&) = default;
    friend void PrintTo(const Item& item, std::ostream* out) {
      *out << item.code << '@' << item.x << '<' << item.parent;
    }
  };
  using Items = std::map<int64_t, Item>;
  // The whole expected content, copied as a value. Taking edits back is therefore an assignment.
  // Schema changes are not part of it, so they must stay out of whatever is undone, aborted or
  // discarded.
  struct State {
    std::array<Items, 2> items;
    std::set<std::pair<int64_t, int64_t>> links;  // a pole and a lamp
    friend bool operator==(const State&, const State&) = default;
  };
  // A row object that stays in use, with what the test knows about it. The entry remains after its
  // row is deleted, so that later edits also try objects without a row.
  struct Held {
    Ref<IFeature> row;
    Class type;
    int64_t id;
    std::optional<int32_t> unsaved{};  // the code that this row object has to store
    // What it has stored since it was read, and how often the workspace had taken data back by then.
    std::optional<int32_t> code{}, x{}, parent{};
    uint64_t rollbacks = 0;
  };

  struct Note {
    // The one row that has the value. With -1, no row has it.
    int64_t id = -1;
    Variant value;  // empty before the class has the field
  };

  // Gives 0 to count - 1. The count must not be 0, since it is a divisor.
  int32_t pick(size_t count) { return static_cast<int32_t>(random_() % count); }
  static BString textOf(int32_t number) { return BString(toUtf16(std::to_string(number))); }
  // Reads a number from a text field such as Code or an integer field such as Parent. Null and
  // other types give 0, so a null Parent equals the model's "no parent".
  static int32_t numberOf(IRowBuffer& row, const char16_t* field) {
    const Variant value = valueAt(row, fieldIndexOf(*ask(row, &IRowBuffer::get_Fields), field));
    if (value.vt == VT_BSTR) return std::stoi(toUtf8(view(value.bstrVal)));
    return value.vt == VT_I4 ? value.lVal : 0;
  }
  static Item itemOf(const Ref<IRow>& row) {
    return {numberOf(*row, u"Code"), static_cast<int32_t>(std::lround(pointsOf(shapeOf(row))[0].X)),
            numberOf(*row, u"Parent")};
  }
  static Items read(const Ref<ITable>& table) {
    Items items;
    for (const Ref<IRow>& row : rowsOf(table)) items[oidOf(row)] = itemOf(row);
    return items;
  }

  // --- Single edits. Each updates the model ---

  void add() {
    const Class type = pick(2) ? kPole : kLamp;
    Item item{pick(9), pick(9), 0};
    // Three of four lamps get an existing pole as their parent, if there is one. The others keep 0
    // and must stay out of the joined table.
    if (const Items& poles = now_.items[kPole]; type == kLamp && !poles.empty() && pick(4))
      item.parent = static_cast<int32_t>(std::next(poles.begin(), pick(poles.size()))->first);
    Ref<IRow> row;
    check(tables_[type]->CreateRow(row.out()));
    const Ref<IFields> fields = ask(*row, &IRow::get_Fields);
    const Variant code(textOf(item.code)), parent(item.parent);
    check(row->put_Value(fieldIndexOf(*fields, u"Code"), &code));
    check(row->put_Value(fieldIndexOf(*fields, u"Parent"), &parent));
    const auto feature = query<IFeature>(row);
    check(feature->putref_Shape(point(item.x, 0).get()));
    ASSERT_EQ(row->Store(), S_OK) << lastError();
    // The model follows only after the Store has succeeded, because the row's id is its key here.
    now_.items[type][oidOf(row)] = item;
    // The object has just stored these three values itself, so they are recorded with the present
    // count of rollbacks. Nothing is unsaved.
    held_.push_back({feature, type, oidOf(row), {}, item.code, item.x, item.parent, rollbacks()});
  }
  // Picks a row object, whether or not its row still exists. The reference points into held_ and
  // is good only until add() makes that vector grow.
  Held& anyHeld() {
    Held& held = held_[pick(held_.size())];
    if (exists(held) && ask(*query<IRowSetup>(held.row), &IRowSetup::get_IsDeleted)) {
      valueOf(held.row, 0);  // the deletion was taken back, so this reads the row again
      // Values that are not recorded count as equal in wasTakenBack(), so the object is expected
      // to store again without an error.
      held.code = held.x = held.parent = std::nullopt;
    }
    return held;
  }
  // Asks the model, not the row object, which may not have noticed a deletion.
  bool exists(const Held& held) const { return now_.items[held.type].contains(held.id); }
  uint64_t rollbacks() const {
    return ask(*query<IWorkspaceAtomicChanges>(workspace), &IWorkspaceAtomicChanges::get_Rollbacks);
  }
  // Whether the table may have taken back what this row object has stored.
  bool wasTakenBack(const Held& held) const {
    const Item& item = now_.items[held.type].at(held.id);
    return held.rollbacks != rollbacks() &&
           Item{held.code.value_or(item.code), held.x.value_or(item.x), held.parent.value_or(item.parent)} != item;
  }
  static bool isMissing(HRESULT result) { return result == error::RowNotFound || result == error::FeatureDeleted; }

  // Stores a row object, in three of four cases with a new code. The model decides between three
  // outcomes: the row is missing, the table has taken back what the object stored, or the Store
  // succeeds.
  void store() {
    Held& held = anyHeld();
    const bool changes = pick(4) != 0;
    if (changes) {
      const int32_t code = pick(100);
      const Variant text(textOf(code));
      const HRESULT put = held.row->put_Value(fieldIndexOf(*ask(*held.row, &IRow::get_Fields), u"Code"), &text);
      // The put may already refuse a deleted row, but only if the model has no such row either.
      if (put == error::FeatureDeleted) {
        EXPECT_FALSE(exists(held));
        return;
      }
      ASSERT_EQ(put, S_OK) << lastError();
      // Noted before the Store, because the object keeps the value if the Store is refused for a
      // missing row. If the row comes back, a later Store or move is expected to write it.
      held.unsaved = code;
    }
    const HRESULT result = held.row->Store();
    if (!exists(held)) {
      EXPECT_TRUE(isMissing(result)) << lastError();
    } else if (wasTakenBack(held)) {
      EXPECT_EQ(result, error::RowNotFound) << lastError();
      // The refused object is of no more use, so a newly read one takes its place, with nothing
      // unsaved or recorded.
      held = {query<IFeature>(getRow(tables_[held.type], held.id)), held.type, held.id};
    } else {
      ASSERT_EQ(result, S_OK) << lastError();
      // Moves the code from unsaved to stored and into the model in one go. Without an unsaved
      // code the Store must leave the row as it is.
      if (held.unsaved) now_.items[held.type][held.id].code = *(held.code = std::exchange(held.unsaved, {}));
      // From here on, only later rollbacks can take back what the object has stored.
      held.rollbacks = rollbacks();
    }
  }

  // Moves one to three rows in a single call and lets the lamps of a moved pole follow.
  void move() {
    std::vector<Held*> moved;
    // Several objects may stand for the same row. Only the first one drawn is taken, so that the
    // model moves a row once.
    std::set<std::pair<Class, int64_t>> ids;
    for (int i = pick(3); i >= 0; --i)
      if (Held& held = anyHeld(); ids.emplace(held.type, held.id).second) moved.push_back(&held);
    // One row that is gone, but whose object does not know it yet, makes the whole call fail. An
    // object that knows of its deletion does not.
    bool fails = false;
    Rows rows;
    for (Held* each : moved) {
      rows.push_back(each->row);
      // A deleted row is left out.
      if (!exists(*each) && !ask(*query<IRowSetup>(each->row), &IRowSetup::get_IsDeleted)) fails = true;
    }
    // From 1 to 5 and not 0, so that a move that did not happen shows in x.
    const int32_t dx = 1 + pick(5);
    const auto set = setOf(rows);
    // The first draw is always taken, so rows has a first element.
    const HRESULT result = query<IFeatureEdit>(rows[0])->MoveRowSet(set.get(), vectorOf(dx, 0).get());
    if (fails) {
      EXPECT_EQ(result, error::RowNotFound) << lastError();
      // Nothing may have moved, not even the rows that exist, so the model stays as it is.
      return;
    }
    ASSERT_EQ(result, S_OK) << lastError();
    for (Held* each : moved) {
      if (!exists(*each)) continue;
      Item& item = now_.items[each->type][each->id];
      item.x += dx;
      // The move stores the row object, and with it a code that was put but not yet stored.
      if (each->unsaved) item.code = *each->unsaved;
      *each = {each->row, each->type, each->id, {}, each->unsaved, item.x, {}, rollbacks()};
      if (each->type != kPole) continue;
      // Lamps that were in the set themselves have moved already. With dx 3, a lamp at 4 that was
      // passed together with its pole must end at 7, not at 10.
      for (auto& [id, lamp] : now_.items[kLamp])
        if (lamp.parent == each->id && !ids.contains({kLamp, id})) lamp.x += dx;
    }
  }

  // Deletes a row through a held object. The entry stays in held_, so later edits meet the deleted
  // row.
  void remove() {
    const Held& held = anyHeld();
    const HRESULT result = held.row->Delete();
    if (!exists(held)) {
      // A lamp that is already gone may also answer with success, a pole may not.
      EXPECT_TRUE(isMissing(result) || (held.type == kLamp && result == S_OK)) << lastError();
      return;
    }
    ASSERT_EQ(result, S_OK) << lastError();
    // A row takes its links with it, whichever side of the link it is on.
    const auto erase = [&](Class type, int64_t id) {
      now_.items[type].erase(id);
      std::erase_if(now_.links, [&](const auto& link) { return (type == kPole ? link.first : link.second) == id; });
    };
    erase(held.type, held.id);
    // The ids are collected first, because erase() removes lamps from the very map that this loop
    // walks through.
    std::vector<int64_t> parts;
    for (const auto& [id, lamp] : now_.items[kLamp])
      if (held.type == kPole && lamp.parent == held.id) parts.push_back(id);
    for (const int64_t id : parts) erase(kLamp, id);
  }

  // Links a pole and a lamp in Feeds. Draws of the wrong classes do nothing, and neither do pairs
  // that are linked already, since the model can hold a pair only once.
  void relate() {
    const Held &pole = anyHeld(), &lamp = anyHeld();
    if (pole.type != kPole || lamp.type != kLamp || now_.links.contains({pole.id, lamp.id})) return;
    Ref<IRelationship> made;
    const HRESULT result = feeds_->CreateRelationship(pole.row.get(), lamp.row.get(), made.out());
    if (!exists(pole) || !exists(lamp)) {
      // Any error code will do here, as failures are negative.
      EXPECT_LT(result, 0) << "a link to a missing row";
      return;
    }
    ASSERT_EQ(result, S_OK) << lastError();
    now_.links.emplace(pole.id, lamp.id);
  }

  void change() {
    // An edit that is listed twice is drawn twice as often: store, move and relate have two
    // chances in eight, add and remove one.
    static constexpr void (HeldObjectsTest::*kEdits[])() = {
        &HeldObjectsTest::add,  &HeldObjectsTest::store,  &HeldObjectsTest::store,  &HeldObjectsTest::move,
        &HeldObjectsTest::move, &HeldObjectsTest::remove, &HeldObjectsTest::relate, &HeldObjectsTest::relate};
    (this->*kEdits[pick(std::size(kEdits))])();
  }

  // --- Steps ---

  void operate() {
    const State before = now_;
    check(session_->StartEditOperation());
    for (int i = pick(5); i > 0; --i) change();
    if (pick(4) == 0) {
      ASSERT_EQ(session_->AbortEditOperation(), S_OK) << lastError();
      // Only the model goes back. The row objects still hold what they stored, which
      // wasTakenBack() finds out later. An aborted operation leaves both stacks alone.
      now_ = before;
      return;
    }
    ASSERT_EQ(session_->StopEditOperation(), S_OK) << lastError();
    done_.push_back(before);
    // A new operation ends the chance to redo what was undone before.
    undone_.clear();
  }
  void undoOrRedo() {
    const auto redoing = query<IWorkspaceEdit2>(workspace);
    // A workspace without IWorkspaceEdit2 can only undo. Otherwise two of three calls undo and one
    // redoes.
    const bool undoes = !redoing || pick(3);
    auto &from = undoes ? done_ : undone_, &to = undoes ? undone_ : done_;
    // With nothing left to undo or redo, the call must report S_FALSE and change nothing.
    ASSERT_EQ(undoes ? session_->UndoEditOperation() : redoing->RedoEditOperation(), from.empty() ? S_FALSE : S_OK)
        << lastError();
    if (from.empty()) return;
    // The stacks hold whole states. If done_ ends with A and now_ is B, undoing makes A current
    // and puts B on undone_, from where a redo brings it back.
    to.push_back(std::exchange(now_, from.back()));
    from.pop_back();
  }
  void startOrStop() {
    if (isEditing_) {
      const bool saves = pick(2);
      ASSERT_EQ(session_->StopEditing(flag(saves)), S_OK) << lastError();
      // Discarding drops the operations of the whole session, including those that were finished.
      if (!saves) now_ = saved_;
      // Undo does not reach beyond a session, so both stacks start empty in the next one.
      done_.clear();
      undone_.clear();
    } else {
      ASSERT_EQ(session_->StartEditing(), S_OK) << lastError();
      saved_ = now_;
    }
    isEditing_ = !isEditing_;
  }
  // Makes one to four edits in a transaction outside an edit session and takes them all back.
  void rollBack() {
    const State before = now_;
    const auto transactions = query<ITransactions>(workspace);
    check(transactions->StartTransaction());
    for (int i = pick(4); i >= 0; --i) change();
    ASSERT_EQ(transactions->AbortTransaction(), S_OK) << lastError();
    now_ = before;
  }
  // Replaces the field Note by one of another type, and gives one row a value.
  void replaceNote(Class type) {
    static const Variant kValues[] = {7, 2.75, u"text"};
    const Ref<ITable>& table = tables_[type];
    // An empty value means that the class has no Note yet, so there is nothing to delete.
    if (notes_[type].value.vt != VT_EMPTY) check(table->DeleteField(fieldOf(table, u"Note").get()));
    // Goes round the three types with the shared counter: if changes_ was 0 it becomes 1, which
    // picks 2.75 and a double field. The id starts again at -1, so without rows no row is expected
    // to have the value.
    notes_[type] = {.value = kValues[++changes_ % 3]};
    const VARTYPE kind = notes_[type].value.vt;
    const auto added = kind == VT_I4 ? vornFieldTypeInteger : kind == VT_R8 ? vornFieldTypeDouble : vornFieldTypeString;
    ASSERT_EQ(table->AddField(newField(u"Note", added, added == vornFieldTypeString ? 9 : 0).get()), S_OK)
        << lastError();
    const Items& items = now_.items[type];
    if (items.empty()) return;
    // A single row gets the value. expectNote() demands null in the others, which shows whether
    // values of the old field survive.
    notes_[type].id = std::next(items.begin(), pick(items.size()))->first;
    const auto row = getRow(table, notes_[type].id);
    setValue(row, indexOf(table, u"Note"), notes_[type].value);
    ASSERT_EQ(row->Store(), S_OK) << lastError();
  }
  // Replaces a Note, renames the poles, or deletes or adds a field. The row objects and the open
  // tables have to cope with the new fields. step() calls it only outside a session, because State
  // could not take it back.
  void changeSchema() {
    if (pick(3) == 0) return replaceNote(pick(2) ? kPole : kLamp);
    ITable& table = *tables_[pick(2)];
    const Ref<IFields> fields = ask(table, &ITable::get_Fields);
    // Negative once an earlier call has deleted the field from this table. Then a new field is
    // added instead.
    const int32_t unused = fieldIndexOf(*fields, pick(2) ? u"Ref" : u"Friend");
    if (pick(3) == 0) {
      poleName_ = u"Poles" + toUtf16(std::to_string(++changes_));
      // The rename comes from either connection, so the workspace must also notice one that it did
      // not make.
      const auto client = pick(2) ? workspace : elsewhere_;
      const auto dataset =
          query<IDataset>(openTable(client, ask(*query<IDataset>(tables_[kPole]), &IDataset::get_Name)));
      ASSERT_EQ(dataset->Rename(BString(poleName_)), S_OK) << lastError();
    } else if (unused >= 0) {
      ASSERT_EQ(table.DeleteField(fieldAt(*fields, unused).get()), S_OK) << lastError();
    } else {
      const auto name = u"Extra" + toUtf16(std::to_string(++changes_));
      ASSERT_EQ(table.AddField(newField(name.c_str(), vornFieldTypeInteger).get()), S_OK) << lastError();
    }
  }
  // Lets the other connection change a lamp behind the back of the row objects. This happens only
  // outside a session, since a discarded session would also drop the write from the model.
  void writeElsewhere() {
    const auto table = openTable(elsewhere_, u"Lamps");
    if (now_.items[kLamp].empty()) return;
    // A reference into the model, so the assignments to code and x below update it along with the
    // row.
    auto& [id, item] = *std::next(now_.items[kLamp].begin(), pick(now_.items[kLamp].size()));
    const auto row = getRow(table, id);
    const Variant code(textOf(item.code = pick(100)));
    check(row->put_Value(fieldIndexOf(*ask(*row, &IRow::get_Fields), u"Code"), &code));
    check(query<IFeature>(row)->putref_Shape(point(item.x = pick(100), 0).get()));
    ASSERT_EQ(row->Store(), S_OK) << lastError();
  }
  // In a session, five of six steps edit: three of five run an operation, the others undo or redo.
  // The sixth ends the session. Outside, one step in three starts a session, and the rest are
  // shared evenly between the four cases.
  void step() {
    if (isEditing_ && pick(6)) return pick(5) < 3 ? operate() : undoOrRedo();
    if (isEditing_ || pick(3) == 0) return startOrStop();
    switch (pick(4)) {
      case 0:
        return change();
      case 1:
        return rollBack();
      case 2:
        return changeSchema();
      default:
        return writeElsewhere();
    }
  }

  // --- Comparison ---

  void expectNote(IRow& row, Class type, int64_t id, const std::u16string& field = u"Note") {
    const Note& note = notes_[type];
    if (note.value.vt == VT_EMPTY) return;
    const int32_t index = fieldIndexOf(*ask(row, &IRow::get_Fields), field);
    ASSERT_GE(index, 0) << toUtf8(field);
    EXPECT_TRUE(equalValues(valueAt(row, index), id == note.id ? note.value : Variant::null())) << toUtf8(field) << id;
  }
  // Reads on in a search that stays open. It returns each row as it is then, and misses none that was there all the
  // time.
  void readOn() {
    const Items& poles = now_.items[kPole];
    if (!reading_) {
      reading_ = search(tables_[kPole], nullptr, pick(2));
      // The poles that exist now are those that the search owes. Later ones may turn up but need
      // not.
      for (const auto& [id, item] : poles) unread_.insert(id);
    }
    // A pole that is gone at a comparison is no longer owed, even if an undo brings it back.
    std::erase_if(unread_, [&](int64_t id) { return !poles.contains(id); });
    // Runs from -3 to 2, so four of six calls read nothing and the search stays open over many
    // steps.
    for (int i = pick(6) - 3; i > 0; --i) {
      Ref<IRow> row;
      const HRESULT result = reading_->NextRow(row.out());
      if (result != S_OK) {
        ASSERT_TRUE(result == S_FALSE || result == error::CursorInvalidated) << lastError();
        // Only a regular end promises completeness, an invalidated cursor does not. The message is
        // built only if the check fails, and then unread_ has a first element.
        EXPECT_TRUE(result != S_FALSE || unread_.empty()) << *unread_.begin() << " is missing";
        reading_ = nullptr;
        unread_.clear();
        return;
      }
      const int64_t id = oidOf(row);
      ASSERT_TRUE(poles.contains(id)) << id << " is gone";
      EXPECT_EQ(itemOf(row), poles.at(id)) << id;
      unread_.erase(id);
    }
  }
  void compare() {
    readOn();
    for (const Class type : {kPole, kLamp}) ASSERT_EQ(read(tables_[type]), now_.items[type]);
    // Feeds has one row for each link. Only their number is compared.
    ASSERT_EQ(count(query<ITable>(feeds_)), std::ssize(now_.links));

    std::set<std::pair<int64_t, int32_t>> expected, found;
    // Only lamps whose parent is an existing pole appear in the join. A lamp with parent 0 must be
    // absent.
    for (const auto& [id, lamp] : now_.items[kLamp])
      if (const auto pole = now_.items[kPole].find(lamp.parent); pole != now_.items[kPole].end())
        expected.emplace(id, pole->second.code);
    for (const Ref<IRow>& row : rowsOf(joined_)) {
      const int64_t lamp = oidOf(row);
      // The field carries the present name of the pole table, so the open join must follow a
      // rename.
      found.emplace(lamp, numberOf(*row, (poleName_ + u".Code").c_str()));
      expectNote(*row, kLamp, lamp, u"Lamps.Note");
      expectNote(*row, kPole, now_.items[kLamp][lamp].parent, poleName_ + u".Note");
    }
    ASSERT_EQ(found, expected);

    // A query reads the stored rows, without the pending edits of a folder workspace.
    if (!isEditing_ || GetParam().factory == CLSID_LocalWorkspaceFactory) {
      std::map<int64_t, int32_t> codes, queried;
      for (const auto& [id, lamp] : now_.items[kLamp]) codes[id] = lamp.code;
      for (const Ref<IRow>& row : rowsOf(query_)) {
        queried[oidOf(row)] = numberOf(*row, u"Code");
        // The query does not gain fields.
        if (fieldIndexOf(*ask(*row, &IRow::get_Fields), u"Note") >= 0) expectNote(*row, kLamp, oidOf(row));
      }
      ASSERT_EQ(queried, codes);
    }

    const Items& poles = now_.items[kPole];
    Oids left, recorded;
    // The selection was made in open(). Deleted rows must leave its count, and rows that come back
    // must be counted again. Poles added later do not belong to it.
    for (const int64_t id : selected_)
      if (poles.contains(id)) left.push_back(id);
    ASSERT_EQ(ask(*selection_, &ISelectionSet::get_Count), std::ssize(left));

    // Sorts anew each time, because the result must show the present rows. Sorting by OBJECTID
    // gives the same order as the model's map.
    ASSERT_EQ(sort_->Sort(nullptr), S_OK) << lastError();
    Oids all;
    for (const auto& [id, item] : poles) all.push_back(id);
    ASSERT_EQ(itemsOf(ask(*sort_, &ITableSort::get_IDs)), all);
    // A clone must give the same rows as the record set it was made from.
    for (const auto& set : {records_, cloneOf(records_)}) {
      Ref<ICursor> records;
      ASSERT_EQ(set->Search(VARIANT_FALSE, records.out()), S_OK) << lastError();
      recorded.clear();
      while (const auto row = next(records)) {
        const int64_t id = oidOf(row);
        recorded.push_back(id);
        // An unknown id is left for the comparison below, as at() would throw.
        if (poles.contains(id)) {
          EXPECT_EQ(numberOf(*row, u"Code"), poles.at(id).code);
        }
        expectNote(*row, kPole, id);
      }
      // The record set promises no order.
      std::ranges::sort(recorded);
      ASSERT_EQ(recorded, all);
    }
  }

  // Creates the tables and opens the objects that stay open. The order matters: add() needs the
  // tables, and the join, the selection and the query are opened on rows that are already there.
  void open() {
    tables_ = {features(u"Poles", vornGeometryPoint), features(u"Lamps", vornGeometryPoint)};
    // The composite class makes lamps go with a deleted pole, and forward notification makes them
    // follow a moved one. The base class is named because relate() of this class hides its
    // function.
    const auto parts = EditedClassesTest::relate(u"PoleLamps", tables_[kPole], tables_[kLamp],
                                                 {.isComposite = true, .notification = vornRelNotificationForward});
    feeds_ = EditedClassesTest::relate(u"Feeds", tables_[kPole], tables_[kLamp], {.destinationKey = u"OBJECTID"});
    // Also fills held_, so that anyHeld() has something to pick from.
    for (int i = 0; i < 8; ++i) add();
    Ref<IRelQueryTable> joined;
    check(create<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
              ->OpenEx(parts.get(), VARIANT_FALSE, nullptr, nullptr, nullptr, VARIANT_FALSE, VARIANT_FALSE,
                       VARIANT_FALSE, joined.out()));
    joined_ = query<ITable>(joined);
    for (const auto& [id, item] : now_.items[kPole]) selected_.push_back(id);
    check(tables_[kPole]->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection_.out()));
    check(sort_->putref_Table(tables_[kPole].get()));
    check(sort_->put_Fields(BString(u"OBJECTID")));
    check(query<IRecordSetInit>(records_)->SetSourceTable(tables_[kPole].get(), nullptr));
    const auto lamps = ask(*query<IWorkspaceOpen>(workspace), &IWorkspaceOpen::CreateQueryDefinition);
    check(lamps->put_Tables(BString(u"Lamps")));
    check(query<IWorkspaceQueryTable>(workspace)->OpenQueryTable(BString(u"Query"), lamps.get(), query_.out()));
  }

  // The seed comes from GoogleTest, so a failing run can be repeated. Without shuffling it is 0,
  // and each run makes the same edits.
  std::mt19937 random_{static_cast<uint32_t>(testing::UnitTest::GetInstance()->random_seed())};
  // A second connection to the same data, through the other kind of workspace.
  const Ref<IWorkspace> elsewhere_ =
      openWorkspace(folder.file(), GetParam().factory == CLSID_LocalWorkspaceFactory ? CLSID_FolderWorkspaceFactory
                                                                                     : CLSID_LocalWorkspaceFactory);
  const Ref<IWorkspaceEdit> session_ = query<IWorkspaceEdit>(workspace);
  std::array<Ref<ITable>, 2> tables_;
  Ref<IRelationshipClass> feeds_;
  // The present name of the pole table, needed for the field names of the join.
  std::u16string poleName_ = u"Poles";
  std::vector<Held> held_;
  // What the tables must hold now, and what they held when the session started.
  State now_, saved_;
  std::vector<State> done_, undone_;
  bool isEditing_ = false;
  // Numbers new names, so that none is used twice, and picks the next type of Note.
  int changes_ = 0;
  std::array<Note, 2> notes_;

  Ref<ICursor> reading_;
  // Poles that the open search still has to return.
  std::set<int64_t> unread_;
  Ref<ITable> joined_, query_;
  Oids selected_;
  Ref<ISelectionSet> selection_;
  const Ref<ITableSort> sort_ = create<ITableSort>(CLSID_TableSort);
  const Ref<IRecordSet> records_ = create<IRecordSet>(CLSID_RecordSet);
};
INSTANTIATE_TEST_SUITE_P(, HeldObjectsTest,
                         testing::Values(Place{"Local", CLSID_LocalWorkspaceFactory, Kind::Newer},
                                         Place{"LocalWithoutCatalog", CLSID_LocalWorkspaceFactory, Kind::Older},
                                         Place{"Folder", CLSID_FolderWorkspaceFactory, Kind::Older},
                                         Place{"FolderWithCatalog", CLSID_FolderWorkspaceFactory, Kind::Upgraded}),
                         [](const auto& tested) { return std::string(tested.param.name); });

TEST_P(HeldObjectsTest, AgreeWithTheModel) {
  constexpr int kSteps = 150;
  SCOPED_TRACE(testing::UnitTest::GetInstance()->random_seed());
  open();
  // Stops at the first failure, since the model and the tables may differ from then on. An ASSERT
  // in a helper leaves only that helper, so HasFailure() is asked here.
  for (int i = 0; i < kSteps && !HasFailure(); ++i) {
    SCOPED_TRACE(i);
    step();
    if (!HasFailure()) compare();
  }
  // Ends a session that the last step left open, without saving.
  if (isEditing_) static_cast<void>(session_->StopEditing(VARIANT_FALSE));
}

}  // namespace
}  // namespace vorn::stored
