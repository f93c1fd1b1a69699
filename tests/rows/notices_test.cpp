// The notifications that a stored row sends to its outer object and to its table, and their order.
#include "relationships/relations.h"
#include "rows/recording_table.h"
#include "storage/listeners.h"
#include "support/forwarding.h"

namespace vorn {
namespace {

using namespace stored;

// Aggregates a row and records its events.
class Hooks final : public Implements<Hooks, IRowEvents, Extends<Aggregating>> {
 public:
  static constexpr ClassInfo about{.name = u"Hooks"};
  Hooks() : Implements(CLSID_Object) {}
  HRESULT OnChanged() noexcept override { return record("changed"); }
  HRESULT OnDelete() noexcept override { return record("deleted"); }
  HRESULT OnInitialize() noexcept override { return record("initialized"); }
  HRESULT OnNew() noexcept override { return record("new"); }
  HRESULT OnValidate() noexcept override { return record("validated"); }

  Calls calls;
  // Each hook returns this, so setting a failure here lets a test see whether Store passes a
  // hook's error on to its caller.
  HRESULT result = S_OK;

 private:
  // Logs before it answers, so a hook that fails still leaves its name in `calls`.
  HRESULT record(const char* call) {
    calls.push_back(call);
    return result;
  }
};

// Aggregates a row and replaces a string.
class Renamed final : public Implements<Renamed, IRowBuffer, Extends<Aggregating>> {
 public:
  static constexpr ClassInfo about{.name = u"Renamed"};
  explicit Renamed(int32_t field) : Implements(CLSID_Object), field_(field) {}
  // Replaces one field and passes other indexes to the IRow of the aggregated row. A caller that
  // reads through this object therefore gets real values for the remaining fields.
  HRESULT get_Value(int32_t index, VARIANT* value) noexcept override {
    return index == field_ ? answer(value, Variant(u"Renamed")) : query<IRow>(inner_)->get_Value(index, value);
  }
  HRESULT put_Value(int32_t, const VARIANT*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Fields(IFields** fields) noexcept override { return query<IRow>(inner_)->get_Fields(fields); }

 private:
  const int32_t field_;
};

using NoticesTest = RecordedStreetsTest;

TEST_F(NoticesTest, ARowHasTheValuesThatItsOuterObjectSupplies) {
  static_cast<void>(newStoredRow());
  const auto expected = read(1);
  // This put stays in memory and is never stored. The second read(1) below therefore still gets
  // the old name, and the two rows can compare equal only if the comparison reads Name through the
  // outer object.
  put(expected, kName, u"Renamed");
  VARIANT_BOOL equal = VARIANT_FALSE;
  const auto renamed = recordedRow(read(1), false, make<Renamed, IRowBuffer>(kName));
  EXPECT_EQ(query<IRowCompare>(expected)->IsEqual(renamed.get(), &equal), S_OK) << lastError();
  EXPECT_TRUE(equal);
}

TEST_F(NoticesTest, NotifiesTheTableBeforeWriting) {
  const auto row = recordedRow(newRow(), true);
  put(row, kLanes, int16_t{2});
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  // A new row sends "creating" where a stored one sends "storing". The successful Store also ends
  // the new state, which is why the cases below expect "storing" from the same row.
  EXPECT_EQ(recorder->calls, (Calls{"open", "creating", "close", "write"}));
  // The cases show how far a store gets. If opening the bracket fails, nothing else is called, not
  // even the close. If the notification fails, the bracket is still closed but nothing is written.
  // A failing close also prevents the write, because writing comes after the bracket. When the
  // bracket is already open, the row neither records an open nor closes a bracket that it did not
  // open.
  const struct {
    const char* failing;
    bool bracketIsOpen;
    Calls calls;
  } cases[] = {
      {"", false, {"open", "storing", "close", "write"}},
      {"", true, {"storing", "write"}},
      {"open", false, {"open"}},
      {"storing", false, {"open", "storing", "close"}},
      {"close", false, {"open", "storing", "close"}},
      {"write", false, {"open", "storing", "close", "write"}},
  };
  for (const auto& each : cases) {
    recorder->failing = each.failing;
    recorder->bracketIsOpen = each.bracketIsOpen;
    recorder->calls.clear();
    // The text is the same in each round, yet a write is still expected in the second case, so
    // putting an equal value does not make Store skip the table.
    put(row, kName, u"Quay");
    EXPECT_EQ(row->Store(), *each.failing ? E_ABORT : S_OK);
    EXPECT_EQ(recorder->calls, each.calls) << each.failing;
  }
  recorder->failing.clear();
}

TEST_F(NoticesTest, StoreVariantsSkipOrReplaceTheChangeNotification) {
  const auto row = recordedRow(newStoredRow());
  const auto native = query<IRowImpl>(row);
  // The store runs while the argument is evaluated, before the body takes the log. The exchange
  // leaves the log empty, so each expectation sees the calls of one store.
  const auto calls = [&](HRESULT result) {
    EXPECT_EQ(result, S_OK) << lastError();
    return std::exchange(recorder->calls, {});
  };
  // With VARIANT_TRUE the row leaves out the change notification but keeps the bracket and the
  // write.
  EXPECT_EQ(calls(native->StoreRow(VARIANT_TRUE)), (Calls{"open", "close", "write"}));
  // The A and B variants call OnStoringA or OnStoringB in the place where OnStoring would be
  // called.
  EXPECT_EQ(calls(native->StoreWithClassCallA(nullptr)), (Calls{"open", "storing A", "close", "write"}));
  EXPECT_EQ(calls(native->StoreWithClassCallB(nullptr)), (Calls{"open", "storing B", "close", "write"}));
  // The same silence can come from the table: a plain Store then sends no "storing" either.
  recorder->skipsChangeNotices = true;
  EXPECT_EQ(calls(row->Store()), (Calls{"open", "close", "write"}));
}

TEST_F(NoticesTest, ARecycledRowIsNotStoredWhileItsTableIsEdited) {
  const auto row = recordedRow(newStoredRow());
  // Being recycled is not enough to refuse a store. The first Store succeeds, and the second fails
  // once the table also reports that it is being edited.
  EXPECT_EQ(query<IRowSetup>(row)->put_Recycled(VARIANT_TRUE), S_OK);
  EXPECT_EQ(row->Store(), S_OK);
  recorder->isEdited = true;
  EXPECT_EQ(row->Store(), error::RecycledRow);
}

TEST_F(NoticesTest, CallsTheHooksOfTheOuterObject) {
  const auto events = make<Hooks, IRowEvents>();
  // The pointer does not own the object; `events` keeps it alive while the test reads `calls` and
  // changes `result`.
  auto* hooks = static_cast<Hooks*>(events.get());
  const auto row = recordedRow(newRow(), true, events);
  // The row is aggregated, so its IRow and the hooks' IRowEvents must share one COM identity.
  EXPECT_TRUE(sameObject(row.get(), events.get()));
  put(row, kName, u"Quay");
  put(row, kLanes, int16_t{2});
  hooks->result = E_ABORT;
  EXPECT_EQ(row->Store(), E_ABORT);
  EXPECT_EQ(count(table), 0) << "a hook stops the store";
  hooks->result = S_OK;
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  // The first "new" belongs to the aborted store. The row stayed new, so the second store calls
  // OnNew again, and the third, after the insert, calls OnChanged.
  EXPECT_EQ(hooks->calls, (Calls{"new", "new", "changed"}));
  EXPECT_EQ(nameOf(read(1)), u"Quay");
}

// The handler gets the error, and the first call succeeds.
TEST_F(NoticesTest, AnEventThatAlwaysStoresTheRowAgainIsStopped) {
  const auto row = newStoredRow();
  // Holds a failure from a nested store; calls that succeed do not overwrite it. It is declared
  // before the listener, which captures it by reference and so is destroyed first.
  HRESULT innermost = S_OK;
  // Storing from inside the notification raises the next notification, so the calls nest until one
  // of them is refused with E_FAIL. The handler returns nothing, so that error goes no further
  // unless the row itself passes it on.
  const RowListener listener(table, [&](char, IObject& changed) {
    const HRESULT stored = changed.Store();
    if (failed(stored)) innermost = stored;
  });
  put(row, kName, u"Quay");
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  EXPECT_EQ(innermost, E_FAIL);
  EXPECT_EQ(nameOf(read(1)), u"Quay");
}

// --- Related objects ---------------------------------------------------------------------------------

// Aggregates a feature and supplies its own IFeatureEdit.
class Mover final : public Implements<Mover, IFeatureEdit, Extends<Aggregating>> {
 public:
  static constexpr ClassInfo about{.name = u"Mover"};
  Mover() : Implements(CLSID_Feature) {}
  HRESULT DeleteRowSet(ISet*) noexcept override { return E_NOTIMPL; }
  HRESULT DelegateQuery(IRowQueryDelegate*, double, IUnknown**) noexcept override { return E_NOTIMPL; }
  // Looks for this aggregate in the given set and keeps the answer in `moved`. The flag turns true
  // only if the call arrives and the set contains this very object.
  HRESULT MoveRowSet(ISet* rows, IUnknown*) noexcept override { return rows->Find(controlling(), &moved); }
  HRESULT RotateRowSet(ISet* rows, IUnknown*, double) noexcept override { return rows->Find(controlling(), &rotated); }
  HRESULT Split(IGeometry*, ISet**) noexcept override { return E_NOTIMPL; }

  VARIANT_BOOL moved = VARIANT_FALSE, rotated = VARIANT_FALSE;
};

TEST_F(NoticesTest, OnlyCompositeDestinationsFollowTheOrigin) {
  const auto places = newTable(workspace, u"Places",
                               newFields({newField(u"ID", vornFieldTypeOID), newField(u"Kind", vornFieldTypeInteger)}));
  // The key is the one of the origin table: ID when Places is the origin, OBJECTID when the
  // streets are.
  const auto relate = [](const char16_t* name, const Ref<ITable>& origin, const Ref<ITable>& destination,
                         const char16_t* key, bool isComposite) {
    return newRelation(
        origin, destination,
        {.name = name, .isComposite = isComposite, .originPrimaryKey = key, .originForeignKey = u"Kind"});
  };
  // The row under test belongs to `table`. It follows in the first case, where it is the
  // destination of a composite relationship. The second is not composite, and in the third the row
  // is on the origin side.
  const struct {
    Ref<IRelationshipClass> relationship;
    bool follows;
  } cases[] = {{relate(u"Parts", places, table, u"ID", true), true},
               {relate(u"Neighbours", places, table, u"ID", false), false},
               {relate(u"Wholes", table, places, u"OBJECTID", true), false}};
  for (const auto& each : cases) {
    // A fresh object for each case, because nothing sets the two flags back to false.
    const auto object = make<Mover, IFeatureEdit>();
    const auto* mover = static_cast<Mover*>(object.get());
    const auto events = query<IRelatedObjectEvents>(recordedRow(newStoredRow(), false, object));
    // Both calls return S_OK even when the row does not follow, so only the flags of the mover
    // tell the cases apart.
    EXPECT_EQ(events->OnRelatedMoved(each.relationship.get(), nullptr, nullptr), S_OK);
    EXPECT_EQ(events->OnRelatedRotated(each.relationship.get(), nullptr, nullptr, 1), S_OK);
    EXPECT_EQ(mover->moved != VARIANT_FALSE, each.follows);
    EXPECT_EQ(mover->rotated != VARIANT_FALSE, each.follows);
  }
}

}  // namespace
}  // namespace vorn
