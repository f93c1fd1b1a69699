// Record sets whose tables lose and gain fields.
#include <vorn/errors.h>

#include "record_sets/record_set_fixture.h"

namespace vorn::stored {
namespace {

// The tests replace a field of a table under an existing record set and then call expectCopies().
// It first tries the copies that leave the set as it is, namely clone, SaveAsTable() and
// CopyToTable(), and calls Detach() last because that changes the set itself.
class ChangedFieldsTest : public RecordSetFixture {
 protected:
  // Compares every kind of copy with the table.
  void expectCopies(const Ref<IRecordSet2>& set, const Ref<ITable>& table) {
    const Snapshot expected = snapshotOf(table);
    const Names names = namesOf(fieldsOf(table));
    EXPECT_EQ(namesOf(ask(*set, &IRecordSet::get_Fields)), names);
    EXPECT_TRUE(sameRows(snapshotOf(set), expected));
    EXPECT_TRUE(sameRows(snapshotOf(cloneOf(set)), expected));

    Ref<ITable> saved, copied;
    ASSERT_EQ(set->SaveAsTable(workspace.get(), BString(u"Saved"), saved.out()), S_OK) << lastError();
    ASSERT_EQ(settings(set)->CopyToTable(VARIANT_FALSE, 0, workspace.get(), BString(u"Copied"), nullptr, copied.out(),
                                         nullptr),
              S_OK)
        << lastError();
    for (const Ref<ITable>& copy : {saved, copied}) {
      EXPECT_EQ(namesOf(fieldsOf(copy)), names);
      EXPECT_TRUE(sameRows(snapshotOf(copy), expected));
      // Frees the names Saved and Copied, since a test may call this function again.
      check(query<IDataset>(copy)->Delete());
    }
    ASSERT_EQ(set->Detach(), S_OK) << lastError();
    EXPECT_EQ(namesOf(ask(*set, &IRecordSet::get_Fields)), names);
    EXPECT_TRUE(sameRows(snapshotOf(set), expected));
  }
};

TEST_F(ChangedFieldsTest, CopiesHaveTheFieldsThatTheSourceHasNow) {
  // One replacement has a new name. The other keeps the name A but holds text in place of an
  // integer, so a copy that still went by the former field's type would fail.
  const std::pair<const char16_t*, Variant> kAdded[] = {{u"C", 3}, {u"A", u"text"}};
  for (const bool isQuery : {false, true})
    for (const auto& [name, value] : kAdded) {
      SCOPED_TRACE(testing::Message() << toUtf8(name) << (isQuery ? " of a query" : " of a table"));
      const auto table = newTable(workspace, u"T",
                                  newFields({newField(u"ID", vornFieldTypeOID), newField(u"A", vornFieldTypeInteger),
                                             newField(u"B", vornFieldTypeInteger)}));
      insert(table, {{}, 1, 2});
      auto set = recordSetOf(table);
      if (isQuery) {
        const auto definition = ask(*query<IWorkspaceOpen>(workspace), &IWorkspaceOpen::CreateQueryDefinition);
        check(definition->put_Tables(BString(u"T")));
        // Replaces the set by one that reads T through a query definition instead of the table
        // object.
        check(init(set = emptyRecordSet())->SetCursorSource(definition.get()));
      }
      replaceField(table, u"A", name, value);
      if (isQuery) search(set);  // reads the fields again
      expectCopies(set, table);
      check(query<IDataset>(table)->Delete());
    }
}

TEST_F(ChangedFieldsTest, OwnRowsFollowTheirTable) {
  for (const bool wasUsed : {false, true}) {
    const auto set = visitSet(1);
    Visits held(set);
    const auto table = ask(*set, &IRecordSet2::get_Table);
    // Covers both a cursor that has already inserted a row before the change and one that has not.
    if (wasUsed) {
      ASSERT_EQ(held.add(2), S_OK) << lastError();
    }
    replaceField(table, u"N", u"Note", u"text");
    // The cursor was opened before the field was replaced and refuses the row, so this visit is
    // not stored.
    EXPECT_EQ(held.add(3), error::CursorInvalidated);

    // The buffer still has the former fields, which are matched by name.
    const auto cursor = ask(*init(set), &IRecordSetInit::Insert);
    ASSERT_EQ(cursor->InsertRow(held.buffer.get(), held.oid.out()), S_OK) << lastError();
    const auto buffer = ask(*init(set), &IRecordSetInit::CreateRowBuffer);
    setValue(buffer, 2, Variant(u"more"));
    ASSERT_EQ(cursor->InsertRow(buffer.get(), held.oid.out()), S_OK) << lastError();
    ASSERT_EQ(cursor->Flush(), S_OK) << lastError();
    // One row comes from visitSet(1), two were inserted after the change, and add(2) gives a
    // fourth if it ran. The refused add(3) does not count.
    EXPECT_EQ(count(table), wasUsed ? 4 : 3);
    const Snapshot rows = snapshotOf(set);
    // The last row but one came from the old buffer: its Seen is carried over, and Note, which
    // that buffer did not have, is null.
    EXPECT_EQ(rows[rows.size() - 2].at(u"Seen").date, Visits::kMidnight);
    EXPECT_EQ(rows[rows.size() - 2].at(u"Note").vt, VT_NULL);
    expectCopies(set, table);
  }
}

}  // namespace
}  // namespace vorn::stored
