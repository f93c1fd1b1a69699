// The notifications that a stored row sends to its related objects.
#include <gmock/gmock.h>

#include <functional>

#include "relationship_objects/related.h"
#include "support/forwarding.h"

namespace vorn::stored {

// A host's row class that passes its notifications to `onChanged`.
class ReactingRow final : public Implements<ReactingRow, IRelatedObjectEvents, Extends<Aggregating>> {
 public:
  static constexpr ClassInfo about{.clsid = Guid("5B0C1E0A-77D2-4C55-9A41-3E6F1D2B8C01"), .name = u"ReactingRow"};
  // The function is static because the library makes these rows from their class id, so a test
  // holds no instance to give it to. It has to be set before the first edit that notifies: calling
  // an empty std::function throws, and the caller below is noexcept, which would end the process.
  static inline std::function<HRESULT(const Ref<IRow>& self, const Ref<IRow>& changed)> onChanged;

  ReactingRow() : Implements(CLSID_Object) {}
  // Hands the test the row itself, reached through the aggregated inner object, and the row that
  // changed. The result goes back to the library unaltered, so a failure in the reaction becomes
  // the failure of the edit that caused it.
  HRESULT OnRelatedChanged(IRelationshipClass*, IObject* changed) noexcept override {
    return onChanged(query<IRow>(inner_), changed);
  }
  HRESULT OnRelatedMoved(IRelationshipClass*, IObject*, IUnknown*) noexcept override { return E_NOTIMPL; }
  HRESULT OnRelatedSetMoved(IRelationshipClass*, ISet*, ISet*, IUnknown*) noexcept override { return E_NOTIMPL; }
  HRESULT OnRelatedRotated(IRelationshipClass*, IObject*, IUnknown*, double) noexcept override { return E_NOTIMPL; }
  HRESULT OnRelatedSetRotated(IRelationshipClass*, ISet*, ISet*, IUnknown*, double) noexcept override {
    return E_NOTIMPL;
  }
};

// Logs the edits that the library's feature asks of it.
class EditableFeature final : public Implements<EditableFeature, IFeatureEdit, Extends<Aggregating>> {
 public:
  static constexpr ClassInfo about{.clsid = Guid("5B0C1E0A-77D2-4C55-9A41-3E6F1D2B8C02"), .name = u"EditableFeature"};
  // Shared by all instances, because the library creates the features. A test takes the text and
  // empties it in one step, so each expectation covers one edit only.
  static inline std::string log;

  EditableFeature() : Implements(CLSID_Feature) {}
  // A missing vector is logged as "?" instead of "move", so an expected "move" also confirms that
  // the library passed a vector.
  HRESULT MoveRowSet(ISet* rows, IUnknown* vector) noexcept override { return record(vector ? "move" : "?", *rows); }
  // The angle is cut to a whole number, so 3.0 is logged as "turn3".
  HRESULT RotateRowSet(ISet* rows, IUnknown*, double angle) noexcept override {
    return record("turn" + std::to_string(static_cast<int>(angle)), *rows);
  }
  HRESULT DeleteRowSet(ISet*) noexcept override { return E_NOTIMPL; }
  HRESULT DelegateQuery(IRowQueryDelegate*, double, IUnknown**) noexcept override { return E_NOTIMPL; }
  HRESULT Split(IGeometry*, ISet**) noexcept override { return E_NOTIMPL; }

 private:
  // Appends one entry for each call: the edit, the id of every row in the set, then a semicolon.
  // One call with rows 1 and 3 gives "move 1 3;" while two calls give "move 1;move 3;", so the log
  // tells how the rows were grouped.
  static HRESULT record(const std::string& edit, ISet& rows) {
    log += edit;
    // The set keeps its own position, which the caller may have moved, so it is put back to the
    // start before the rows are read.
    check(rows.Reset());
    for (const auto& row : itemsOf(Ref<ISet>(&rows))) log += " " + std::to_string(oidOf(query<IRow>(row)));
    log += ";";
    return S_OK;
  }
};

namespace {

constexpr ClassRow kHostClasses[] = {{u"ReactingRow", ReactingRow::about.clsid, classMaker<ReactingRow>},
                                     {u"EditableFeature", EditableFeature::about.clsid, classMaker<EditableFeature>}};

class NotificationsTest : public RelatedTest {
 protected:
  // The function is static and outlives the test, while the lambdas stored in it capture the
  // fixture or locals of the test body. Clearing it leaves no dangling reference for the next
  // test.
  ~NotificationsTest() override { ReactingRow::onChanged = nullptr; }

  Ref<ITable> reacting(const char16_t* name) { return table(name, {}, &ReactingRow::about.clsid); }
  // The shape follows the five common fields and so has index 5. An insert that sets it must give
  // six values.
  Ref<ITable> points(const char16_t* name, const Guid* rowClass = nullptr) {
    return table(name, newShapeField(u"Shape", vornGeometryPoint), rowClass);
  }
  // Notifications go out during Store, so the result includes the failure of any row that reacted.
  static HRESULT storeCode(const Ref<IRow>& row, const Variant& code) {
    setValue(row, kCode, code);
    return row->Store();
  }
  // Makes each notified row copy the code of the row that changed.
  void copyCodes() {
    // The reaction stores its own row, which in turn notifies the rows related to that one. A
    // single edit therefore travels along a whole chain of relationships, and the counter tells
    // how many rows took part.
    ReactingRow::onChanged = [this](const Ref<IRow>& self, const Ref<IRow>& changed) {
      ++reactions;
      return storeCode(self, valueOf(changed, kCode));
    };
  }

  const ObjectMap classes{kHostClasses};
  int reactions = 0;
};

TEST_F(NotificationsTest, FollowTheDirectionOfTheClass) {
  const auto nodes = reacting(u"Nodes");
  // The innermost call runs first and returns id 1, which becomes the Parent of the next row, and
  // so on outwards. Row 2 therefore has one origin, row 1, and two destinations, rows 3 and 4.
  add(nodes, add(nodes, add(nodes))), add(nodes, 2), add(nodes);  // 1 <- 2 <- 3 and 4; 5 is unrelated
  std::multiset<int64_t> notified;
  // This reaction stores nothing, so the notification ends with the direct neighbours of row 2 and
  // the sets below need no second level.
  ReactingRow::onChanged = [&](const Ref<IRow>& self, const Ref<IRow>& changed) {
    EXPECT_EQ(oidOf(changed), 2);
    notified.insert(oidOf(self));
    return S_OK;
  };
  // Forward runs from an origin to its destinations, here from row 2 to the rows whose Parent is
  // 2. Backward runs to the row that the Parent of row 2 names.
  const std::pair<vornRelNotification, std::multiset<int64_t>> cases[] = {{vornRelNotificationNone, {}},
                                                                          {vornRelNotificationForward, {3, 4}},
                                                                          {vornRelNotificationBackward, {1}},
                                                                          {vornRelNotificationBoth, {1, 3, 4}}};
  // One update for each way to write a row: Store, an update cursor, a set of rows and a searched
  // update. The second fetches row 2 without its Parent field, yet the backward cases still expect
  // row 1, which only that field names. The third writes a row that has no changed value and still
  // notifies.
  const std::function<HRESULT()> updates[] = {
      [&] { return storeCode(getRow(nodes, 2), u"x"); },
      [&] { return storeCode(next(search(nodes, where(u"OBJECTID = 2", u"OBJECTID,Code"), false)), u"y"); },
      [&] { return query<ITableWrite>(nodes)->WriteSet(setOf(std::array{getRow(nodes, 2)}).get()); },
      [&] {
        return nodes->UpdateSearchedRows(among({2}).get(), newBuffer(nodes, {{}, u"z"}).get());
      }};
  for (const auto& [direction, expected] : cases) {
    // The class is deleted at the end of each round. If it stayed, its notifications would be
    // added to those of the next direction.
    const auto tree = relate(u"Tree", nodes, nodes, {.notification = direction});
    for (const auto& update : updates) {
      EXPECT_EQ(update(), S_OK) << lastError();
      // Taking the set empties it for the next update. The pointer difference prints the index of
      // the update that failed.
      EXPECT_EQ(std::exchange(notified, {}), expected) << direction << " " << &update - updates;
    }
    // The new row's origin is row 5, so a backward notification would run the reaction with a
    // changed row other than 2 and fail its check. The row stays in the table but is no neighbour
    // of row 2, so the later rounds keep their expected sets.
    add(nodes, 5);  // an insert notifies nobody
    check(query<IDataset>(tree)->Delete());
  }
}

TEST_F(NotificationsTest, CarryWholeRowsDespiteAQueryDefinition) {
  const auto crews = reacting(u"Crews"), trees = reacting(u"Trees");
  relate(u"Care", crews, trees, {.notification = vornRelNotificationForward});
  // Tree 1 gets crew 1 as its Parent, the single relationship along which the change below
  // travels.
  add(trees, add(crews));
  // Limits both classes to their OBJECTID, so an ordinary read no longer fetches Code.
  for (const auto& each : {crews, trees}) {
    const auto definition = ask(*query<IWorkspaceOpen>(workspace), &IWorkspaceOpen::CreateQueryDefinition);
    check(definition->put_Tables(ask(*query<IDataset>(each), &IDataset::get_Name)));
    check(definition->put_SubFields(BString(u"OBJECTID")));
    check(query<IStoredClassImpl>(each)->putref_QueryDefinition(definition.get()));
  }
  ReactingRow::onChanged = [&](const Ref<IRow>& self, const Ref<IRow>& changed) {
    ++reactions;
    // VT_NULL is a value that was read and is null in the table. A field that the query definition
    // leaves out reads as VT_EMPTY, as the last line of the test shows, so this tells that both
    // rows came with all their fields.
    for (const auto& row : {self, changed}) EXPECT_EQ(valueOf(row, kCode).vt, VT_NULL);
    return S_OK;
  };
  EXPECT_EQ(query<ITableWrite>(crews)->WriteSet(setOf(std::array{getRow(crews, 1)}).get()), S_OK) << lastError();
  EXPECT_EQ(reactions, 1);
  EXPECT_EQ(valueOf(getRow(trees, 1), kCode).vt, VT_EMPTY);
}

TEST_F(NotificationsTest, ObjectsThatChangeEachOtherAreEachNotifiedOnce) {
  const auto crews = reacting(u"Crews"), trees = reacting(u"Trees");
  // The destination key gives the class a table of its own, which lets every crew be linked with
  // every tree. Related rows then form cycles.
  const auto links =
      relate(u"Care", crews, trees, {.destinationKey = u"OBJECTID", .notification = vornRelNotificationBoth});
  for (int i = 0; i < 2; ++i) add(crews), add(trees);
  execute(u"INSERT INTO Care (FromKey, ToKey) VALUES (1, 1), (1, 2), (2, 1), (2, 2)");
  copyCodes();
  // Crew 1 notifies the trees, and each tree that stores its copy notifies the crews again.
  // Without a guard this would not end. Each of the other three rows reacts once and crew 1, which
  // began it, not at all, hence 3. The second round shows that the rows can be notified again by a
  // new edit.
  for (const char16_t* code : {u"first", u"second"}) {
    EXPECT_EQ(storeCode(getRow(crews, 1), code), S_OK) << lastError();
    EXPECT_EQ(std::exchange(reactions, 0), 3);
    for (const auto& each : {crews, trees}) EXPECT_EQ(count(each, where(u"Code = '" + std::u16string(code) + u"'")), 2);
  }
}

TEST_F(NotificationsTest, AFailedOrEndlessResponseCancelsTheWholeChange) {
  const auto nodes = reacting(u"Nodes");
  relate(u"Chain", nodes, nodes, {.notification = vornRelNotificationForward});
  // Builds a chain of 5000 rows in which row i has the Parent i - 1. Row 1 names row 0, which does
  // not exist, so the chain starts there.
  execute(
      u"INSERT INTO Nodes (OBJECTID, Parent) WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n "
      u"WHERE i < 5000) SELECT i, i - 1 FROM n");
  const auto coded = where(u"Code IS NOT NULL");
  copyCodes();
  // The change would have to pass through 4999 more rows. The library gives up on the way, and the
  // count of 0 shows that even the first row's own change is undone.
  EXPECT_EQ(storeCode(getRow(nodes, 1), u"x"), E_FAIL);
  EXPECT_THAT(lastError(), testing::HasSubstr("too long"));
  EXPECT_EQ(count(nodes, coded), 0);

  // From row 4900 the chain is short enough to reach its end, where row 5000 refuses. That code
  // comes back through a hundred nested calls of Store, and all of their writes are cancelled.
  ReactingRow::onChanged = [](const Ref<IRow>& self, const Ref<IRow>&) {
    return oidOf(self) == 5000 ? E_NOINTERFACE : storeCode(self, u"y");
  };
  const auto row = getRow(nodes, 4900);
  EXPECT_EQ(storeCode(row, u"x"), E_NOINTERFACE);
  EXPECT_EQ(count(nodes, coded), 0);

  copyCodes();
  EXPECT_EQ(row->Store(), S_OK) << "the row keeps its pending change";
  // Rows 4900 to 5000 are 101 rows, and each now holds the value that the first one kept pending.
  EXPECT_EQ(count(nodes, where(u"Code = 'x'")), 101);
}

TEST_F(NotificationsTest, CompositeFeaturesAreAskedOnceToFollowTheirOrigin) {
  const auto poles = points(u"Poles"), lamps = points(u"Lamps", &EditableFeature::about.clsid);
  relate(u"PoleLamps", poles, lamps, {.isComposite = true, .notification = vornRelNotificationForward});
  for (int i = 0; i < 2; ++i) insert(poles, {{}, {}, {}, {}, {}, point(0, 0)});
  // Lamps 1 and 3 belong to pole 1, and lamp 2 belongs to pole 2.
  for (const int32_t pole : {1, 2, 1}) add(lamps, pole);
  const auto pole = query<IFeature>(getRow(poles, 1));
  const auto write = query<ITableWrite>(poles);
  // The edit is an argument, so it has run to its end before the body takes the log. Each call
  // returns just what that edit asked of the lamps.
  const auto edits = [](HRESULT result) {
    EXPECT_EQ(result, S_OK) << lastError();
    return std::exchange(EditableFeature::log, {});
  };

  check(pole->putref_Shape(point(1, 1).get()));
  // Store asks the lamps one by one, in contrast to MoveSet below, which passes them as one set. A
  // change of the code alone leaves the shape as it was and asks nothing.
  EXPECT_EQ(edits(pole->Store()), "move 1;move 3;");
  EXPECT_EQ(edits(storeCode(pole, u"x")), "");

  check(pole->putref_Shape(point(2, 2).get()));
  // The shape put in the line above is still pending when MoveSet runs. The Store that follows
  // must not ask the lamps to move a second time.
  EXPECT_EQ(edits(write->MoveSet(setOf(std::array{pole}).get(), create<IUnknown>(CLSID_Line).get())), "move 1 3;");
  EXPECT_EQ(edits(pole->Store()), "");
  EXPECT_EQ(edits(write->RotateSet(setOf(std::array{getRow(poles, 2)}).get(), point(0, 0).get(), 3)), "turn3 2;");
}

}  // namespace
}  // namespace vorn::stored
