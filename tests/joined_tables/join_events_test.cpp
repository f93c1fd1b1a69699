// Joined tables follow their tables: they forward events, and return what a join that is opened now returns.
#include <random>

#include "joined_tables/joins.h"
#include "storage/listeners.h"
#include "support/other_process.h"

namespace vorn::stored {
namespace {

// Passes the schema events of a table to a function, for as long as it exists.
class SchemaListener : Subscription {
 public:
  using Handler = std::function<void(char event, std::u16string_view field)>;  // the event is '+', '-' or '*'
  // The sink owns the handler. The field's name is a view of the caller's string, so a handler
  // that needs it later has to copy it.
  SchemaListener(const Ref<ITable>& table, Handler handler)
      : Subscription(table, make<Sink, IObjectClassSchemaEvents>(std::move(handler))) {}

 private:
  struct Sink final : Implements<Sink, IObjectClassSchemaEvents> {
    static constexpr ClassInfo about{};
    explicit Sink(Handler handler) : handler(std::move(handler)) {}
    // The method is noexcept, so an exception thrown by the handler would end the program.
    HRESULT OnAddField(BSTR name) noexcept override { return handler('+', view(name)), S_OK; }
    HRESULT OnDeleteField(BSTR name) noexcept override { return handler('-', view(name)), S_OK; }
    HRESULT OnSchemaChanged() noexcept override { return handler('*', u""), S_OK; }
    Handler handler;
  };
};

// Pairs a way of storing and opening with the path that the join is expected to take. The Guid is
// held by reference and has to outlive the tests, as the CLSID constants do.
struct JoinKind {
  const char* name;
  JoinPath path;
  const Guid& kind;
  bool staysInMemory = false;
};
// Found by googletest through the namespace; otherwise it would print the bytes of the struct.
void PrintTo(const JoinKind& kind, std::ostream* out) { *out << kind.name; }

class JoinEvents : public testing::TestWithParam<JoinKind> {
 protected:
  // Writes through a row object, which is what makes the table send an event for that row.
  static void change(const Ref<ITable>& table, int64_t oid, int32_t field, const Variant& value) {
    const auto row = getRow(table, oid);
    setValue(row, field, value);
    check(row->Store());
  }

  Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file(), GetParam().kind);
  const Ref<ITable> trees = newKeyedTable(workspace, u"Trees"), parks = newKeyedTable(workspace, u"Parks");
  const Ref<IRelationshipClass> relationship = relate(parks, trees);
  // Left outer, so a tree without a park stays in the join with nulls for the park's fields.
  const JoinOptions options{.isLeftOuter = true, .staysInMemory = GetParam().staysInMemory};
};
INSTANTIATE_TEST_SUITE_P(, JoinEvents,
                         testing::Values(JoinKind{"Database", JoinPath::Database, CLSID_LocalWorkspaceFactory},
                                         JoinKind{"Pairs", JoinPath::Pairs, CLSID_LocalWorkspaceFactory, true},
                                         JoinKind{"Map", JoinPath::Map, CLSID_FolderWorkspaceFactory}),
                         [](const auto& tested) { return std::string(tested.param.name); });

TEST_P(JoinEvents, AreForwardedWithJoinedRows) {
  addRows(parks, {u"a", u"b", u"c"});
  addRows(trees, {u"b", u"a", u"x"});
  const auto joined = openJoin(relationship, options);
  // Makes sure that the events are tested on the intended path, as a join that fell back to
  // another could pass as well.
  EXPECT_EQ(pathOf(joined), GetParam().path);
  std::string first, second;
  const auto listenInto = [&](std::string& log) {
    return RowListener(joined, [&](char event, IObject& row) {
      // Logs the event, the tree's OBJECTID and, from column 5, the park's Code: "*1b" is a change
      // of tree 1 in park b.
      log += event + textOf(valueOf(Ref<IObject>(&row), 0)) + textOf(valueOf(Ref<IObject>(&row), 5)) + " ";
      EXPECT_EQ(ask(row, &IObject::get_Class), query<IObjectClass>(joined));
    });
  };
  const RowListener one = listenInto(first), other = listenInto(second);

  change(trees, 1, kNote, u"note");
  change(trees, 1, kCode, u"a");
  change(trees, 1, kCode, u"c");
  addRows(trees, {u"b"});
  change(parks, 2, kNote, u"note");
  check(getRow(trees, 2)->Delete());
  check(createRow(parks, {{}, {}, u"x"})->Store());
  check(createRow(parks, {{}, {}, u"y"})->Store());  // no tree stands there
  check(getRow(parks, 2)->Delete());
  // Tree 1 has moved to c by the time park b changes, so that event names tree 4 alone. A new park
  // x gives "+3x", and deleting park b gives "-4b", although both trees have a row in the left
  // outer join before and after.
  EXPECT_EQ(first, "*1b *1a *1c +4b *4b -2a +3x -4b ");
  EXPECT_EQ(second, first);

  first.clear();
  const auto settings = query<IRelQueryTableSettings>(joined);
  EXPECT_TRUE(ask(*settings, &IRelQueryTableSettings::get_FireEvents));
  check(settings->put_FireEvents(VARIANT_FALSE));
  // The row does change, so the empty log shows that the setting silences the events.
  change(trees, 1, kNote, u"other");
  EXPECT_EQ(first, "");
}

TEST_P(JoinEvents, FieldsAreTakenOverBeforeListenersAreNotified) {
  addRows(parks, {u"a"});
  addRows(trees, {u"a"});
  const auto joined = openJoin(relationship, options);
  std::string log;
  const SchemaListener listener(joined, [&](char event, std::u16string_view field) {
    // The general event carries no field to look up.
    if (event == '*') return;
    const bool hasField = indexOf(joined, std::u16string(field).c_str()) >= 0;
    // An exclamation mark means that the join lacks the field at that moment: wrong for an added
    // field, right for a deleted one.
    log += event + toUtf8(field) + (hasField ? " " : "! ");
  });
  check(parks->AddField(newField(u"Area", vornFieldTypeInteger).get()));
  check(workspace->ExecuteSQL(BString(u"UPDATE Parks SET Area = 7")));
  check(trees->DeleteField(fieldOf(trees, u"Note").get()));
  EXPECT_EQ(log, "+Parks.Area -Trees.Note! ");
  EXPECT_EQ(pathOf(joined), GetParam().path);
  // The 7 at the end shows that the join also reads the values of the added field, and the tree's
  // row has lost its Note.
  EXPECT_EQ(rowsOf(search(joined)), "1,a,1,null,a,7");
}

// The fields of the second table have numbers then.
TEST_P(JoinEvents, NameTheFieldsOfTablesWithTheSameName) {
  const auto others = newKeyedTable(newWorkspace(folder.file("others.db"), GetParam().kind), u"Trees");
  const auto joined = openJoin(relate(others, trees), options);
  JoinOptions codes = options;
  // The narrow join takes only Code from the other table, so that table's new fields cannot clash
  // with those of the source.
  codes.targetColumns = u"Code";
  const auto narrow = openJoin(relate(others, trees), codes);
  std::string log, narrowLog;
  const auto listenInto = [](std::string& log) {
    // The handler keeps a reference, so the string has to outlive the listener.
    return [&log](char event, std::u16string_view field) {
      if (event != '*') log += event + toUtf8(field) + " ";
    };
  };
  const SchemaListener listener(joined, listenInto(log)), other(narrow, listenInto(narrowLog));
  for (const auto& table : {others, trees}) {
    check(table->DeleteField(fieldOf(table, u"Note").get()));
    check(table->AddField(newField(u"Area", vornFieldTypeInteger).get()));
  }
  // The first Area takes the plain name because Trees has no such field yet. When Trees gets one
  // too, the name is taken and the field becomes Area_1.
  EXPECT_EQ(log, "-Trees.Note_1 +Trees.Area -Trees.Note +Trees.Area_1 ");
  EXPECT_EQ(narrowLog, "-Trees.Note_1 +Trees.Area -Trees.Note +Trees.Area ") << "without the fields of the other table";
}

// It is notified before the join, and looks at its fields.
TEST_P(JoinEvents, AreSentAfterAnotherListenerHasUsedTheJoin) {
  const auto others = newKeyedTable(newWorkspace(folder.file("others.db"), GetParam().kind), u"Trees");
  // Declared before the listener that refers to it, but opened after it, which puts that listener
  // ahead of the join. No field may change until the join is assigned, because the handler uses
  // it.
  Ref<ITable> joined;
  const SchemaListener first(others,
                             [&](char, std::u16string_view) { EXPECT_TRUE(ask(*joined, &ITable::get_Fields)); });
  joined = openJoin(relate(others, trees), options);
  std::string log;
  const SchemaListener listener(joined, [&](char event, std::u16string_view field) { log += event + toUtf8(field); });
  check(trees->DeleteField(fieldOf(trees, u"Note").get()));
  check(others->DeleteField(fieldOf(others, u"Note").get()));
  check(others->AddField(newField(u"Area", vornFieldTypeInteger).get()));
  // Each change gives one field event and one general event. Reading the fields early must not
  // make the join believe that it has already reported the change.
  EXPECT_EQ(log, "-Trees.Note*-Trees.Note_1*+Trees.Area*");
}

TEST_P(JoinEvents, AListenerMayReleaseTheTable) {
  addRows(parks, {u"a"});
  addRows(trees, {u"a"});
  Ref<ITable> joined = openJoin(relationship, options);
  int calls = 0;
  // Takes any arguments, so that it serves both as a row handler and as a schema handler.
  const auto release = [&](auto&&...) {
    ++calls;
    joined = nullptr;
  };
  {
    // The braces end this subscription before the join is opened again.
    const RowListener listener(joined, release);
    change(trees, 1, kNote, u"note");
    change(trees, 1, kNote, u"other");
  }
  joined = openJoin(relationship, options);
  const SchemaListener listener(joined, release);
  check(parks->AddField(newField(u"Area", vornFieldTypeInteger).get()));
  check(trees->AddField(newField(u"Area", vornFieldTypeInteger).get()));
  // The first event of each kind releases the join, and the second change finds no join to forward
  // it. That makes one call for the rows and one for the schema.
  EXPECT_EQ(calls, 2);
}

// One write to a table may change many rows of a join, and so many rows of a join with that join.
TEST_P(JoinEvents, ANestedJoinFollowsItsTables) {
  const auto owners = newKeyedTable(workspace, u"Owners");
  addRows(owners, {u"x", u"y"});
  addRows(parks, {u"a"});
  addRows(trees, {u"a", u"a"});
  change(parks, 1, kNote, u"x");
  const auto nested = openJoin(relationship, options);
  // The nested join is the source here and the destination in ofNested below, so changes are
  // followed from both sides.
  const auto byNested = openJoin(relate(owners, nested, u"Code", u"Parks.Note"), options);
  JoinOptions forward = options;
  forward.isForward = true;
  const auto ofNested = openJoin(relate(owners, nested, u"Code", u"Parks.Note"), forward);
  EXPECT_EQ(rowsOf(search(byNested)), "1,null,a,1,x,a,1,null,x;2,null,a,1,x,a,1,null,x");
  EXPECT_EQ(rowsOf(search(ofNested)),
            "1,null,x,1,null,a,1,x,a;1,null,x,2,null,a,1,x,a;2,null,y,null,null,null,null,null,null");
  // Both trees stand in park 1, so this one write moves two nested rows from owner x to owner y.
  // In ofNested x then keeps one row with six nulls, and y gets two rows.
  change(parks, 1, kNote, u"y");
  EXPECT_EQ(rowsOf(search(byNested)), "1,null,a,1,y,a,2,null,y;2,null,a,1,y,a,2,null,y");
  EXPECT_EQ(rowsOf(search(ofNested)),
            "1,null,x,null,null,null,null,null,null;2,null,y,1,null,a,1,y,a;2,null,y,2,null,a,1,y,a");
}

// Random edits of every kind.
TEST_P(JoinEvents, AJoinEqualsOneThatIsOpenedNow) {
  // The same seed of googletest repeats the same steps.
  std::mt19937 random{testing::UnitTest::GetInstance()->random_seed() + 1u};
  // One key in six is null. The others are among 30 values, few enough for duplicates and matches
  // to be frequent.
  const auto anyKey = [&] { return random() % 6 ? Variant(toUtf16(std::to_string(random() % 30))) : Variant::null(); };
  const auto joined = openJoin(relationship, options);
  const auto edits = query<IWorkspaceEdit>(workspace);
  std::vector<std::u16string> added;
  for (int step = 0; step < 200 && !HasFailure(); ++step) {
    const Ref<ITable>& table = random() % 3 ? trees : parks;
    const Oids oids = oidsOf(search(table));
    // An empty table gives -1, and the steps that need a row are then skipped.
    const int64_t oid = oids.empty() ? -1 : oids[random() % oids.size()];
    switch (random() % 8) {
      case 0:
      case 1:
      case 2:
        addRows(table, {anyKey(), anyKey()});
        break;
      case 3:
        if (oid >= 0) change(table, oid, kCode, anyKey());
        break;
      case 4:
        if (oid >= 0) check(getRow(table, oid)->Delete());
        break;
      case 5:
        // Writes many rows in one statement, such as 2, 15 and 28, without going through row
        // objects.
        check(workspace->ExecuteSQL(BString(u"UPDATE Trees SET Code = '7' WHERE OBJECTID % 13 = 2")));
        break;
      case 6:
        check(edits->StartEditing());
        check(edits->StartEditOperation());
        addRows(table, {anyKey()});
        // Half of the operations are undone, so the join must also drop rows that it has seen for
        // a while. Stopping with VARIANT_TRUE then saves what is left.
        check(random() % 2 ? edits->AbortEditOperation() : edits->StopEditOperation());
        check(edits->StopEditing(VARIANT_TRUE));
        break;
      default:
        // Adds a field if there is none to remove. Only fields added here are removed, the latest
        // first, so the key and the note stay.
        if (random() % 2 || added.empty()) {
          added.push_back(u"Field" + toUtf16(std::to_string(step)));
          check(parks->AddField(newField(added.back().c_str(), vornFieldTypeInteger).get()));
        } else {
          check(parks->DeleteField(fieldOf(parks, added.back().c_str()).get()));
          added.pop_back();
        }
    }
    // Compares after about one step in four, so that several changes can pile up between two
    // reads.
    if (random() % 4) continue;
    // Other target columns make the factory open another table.
    JoinOptions fresh = options;
    fresh.targetColumns = u"*";
    EXPECT_EQ(rowsOf(search(joined)), rowsOf(search(openJoin(relationship, fresh)))) << step;
  }
  // The join must have kept up on its own path and not by changing to another one.
  EXPECT_EQ(pathOf(joined), GetParam().path);
}

// Another process sends no events.
TEST(JoinOfTwoProcesses, FollowsSchemaChanges) {
  const Folder folder;
  // The function opens its own workspace on each request. The file and the table have to exist by
  // the first request, not yet at this point.
  const OtherProcess other([&](int isAdding) {
    const auto parks = openTable(openWorkspace(folder.file()), u"Parks");
    return isAdding ? parks->AddField(newField(u"Area", vornFieldTypeInteger).get())
                    : parks->DeleteField(fieldOf(parks, u"Note").get());
  });
  const auto workspace = newWorkspace(folder.file());
  const auto parks = newKeyedTable(workspace, u"Parks"), trees = newKeyedTable(workspace, u"Trees");
  addRows(parks, {u"a"});
  addRows(trees, {u"a"});
  const auto related = relate(parks, trees);
  // One join is left to the database and one is kept in memory, as each has to discover the change
  // in its own way.
  const auto inDatabase = openJoin(related), inMemory = openJoin(related, {.staysInMemory = true});
  const auto expectRows = [&](const char* rows) {
    EXPECT_EQ(rowsOf(search(inDatabase)), rows);
    EXPECT_EQ(rowsOf(search(inMemory)), rows);
    EXPECT_EQ(pathOf(inDatabase), JoinPath::Database);
  };
  expectRows("1,null,a,1,null,a");
  EXPECT_EQ(other.ask(0), S_OK);
  // The park's Note is gone, so its columns are now OBJECTID and Code.
  expectRows("1,null,a,1,a");
  EXPECT_EQ(other.ask(1), S_OK);
  // The new Area comes last and is null.
  expectRows("1,null,a,1,a,null");
}

}  // namespace
}  // namespace vorn::stored
