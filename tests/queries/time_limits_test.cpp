// Clauses that the host has not written itself cannot run for ever, and no clause can write.
#include <vorn/query_classes.h>

#include "core/sql/time_limit.h"
#include "framework/cloning/cloning.h"
#include "queries/towns.h"

namespace vorn::stored {
namespace {

using TimeLimits = Towns;

// The recursion has no stopping condition, so max(i) never gets a result. The comparison turns the
// whole into a condition that fits a WHERE clause.
constexpr char16_t kEndless[] =
    u"(WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i FROM n) SELECT max(i) FROM n) > 0";

TEST_F(TimeLimits, StopEveryKindOfSearch) {
  const auto lands = openTable(workspace, u"Lands");
  const auto limited = where(kEndless);
  limitTime(limited.get(), 50);
  Ref<ICursor> cursor;
  int64_t number = 0;
  // Search succeeds even though the condition cannot finish; the first NextRow is where the time
  // runs out.
  EXPECT_EQ(lands->Search(limited.get(), VARIANT_TRUE, cursor.out()), S_OK);
  Ref<IRow> row;
  EXPECT_EQ(cursor->NextRow(row.out()), E_ABORT);
  EXPECT_EQ(lands->RowCount(limited.get(), &number), E_ABORT);
  // The aborted deletion must leave both rows in place, which the count at the end confirms.
  EXPECT_EQ(lands->DeleteSearchedRows(limited.get()), E_ABORT);
  const auto definition = define({u"Lands", u"Name", kEndless});
  limitTime(definition.get(), 50);
  // Here Evaluate itself reports the abort, unlike Search above.
  EXPECT_EQ(definition->Evaluate(cursor.out()), E_ABORT);
  EXPECT_EQ(count(lands), 2);
}

TEST_F(TimeLimits, StopEveryReadOfAQueryTable) {
  const auto definition = define({u"Towns", u"Name, Shape", kEndless});
  limitTime(definition.get(), 50);
  Ref<ITable> found;
  // Opening succeeds, so it does not have to evaluate the condition. The limit set on the
  // definition must reach the reads of the table made from it.
  check(query<IWorkspaceQueryTable>(workspace)->OpenQueryTable(BString(u"Found"), definition.get(), found.out()));
  // Position of Name in the selected fields; the lookup searches this one field for Ash.
  const int32_t name = 0;
  const Variant key(u"Ash");
  EXPECT_EQ(query<IRowKeyLookup>(found)->FindRow(1, &name, &key, Ref<IRow>().out()), E_ABORT);
  EXPECT_EQ(query<IGeoDataset>(found)->get_Extent(Ref<IEnvelope>().out()), E_ABORT);
}

TEST_F(TimeLimits, ApplyToWhatWasLoaded) {
  const auto filter = where(u"Rank = 7");
  // Zero means that no limit is set, as for a filter that the host has just made.
  EXPECT_EQ(timeLimitOf(filter.get()), 0);
  for (const auto& loaded : {throughStream(filter.get()), throughXml(filter.get())}) {
    EXPECT_GT(timeLimitOf(loaded.get()), 0);
    // A clone must inherit the limit, or copying a loaded filter would remove it.
    EXPECT_GT(timeLimitOf(cloneOf(query<IQueryFilter>(loaded)).get()), 0);
  }
  const auto name = create<IQueryName2>(CLSID_TableQueryName);
  check(query<IDatasetName>(name)->put_Name(BString(u"Found")));
  check(query<IDatasetName>(name)->putref_WorkspaceName(workspaceName().get()));
  EXPECT_EQ(timeLimitOf(ask(*name, &IQueryName::get_QueryDef).get()), 0) << "a host may write the query into it";
  check(name->putref_QueryDef(define({u"Lands", u"Name"}).get()));
  // The definition came from the host, so putting it into a name sets no limit; saving and loading
  // the name does.
  EXPECT_EQ(timeLimitOf(ask(*name, &IQueryName::get_QueryDef).get()), 0);
  const auto loaded = query<IQueryName2>(throughStream(name.get()));
  EXPECT_GT(timeLimitOf(ask(*loaded, &IQueryName::get_QueryDef).get()), 0);
  Ref<ISqlQueryDescription> description;
  // The same rule for a description: none while the host's own SQL is in it, one after loading.
  check(query<IWorkspaceQueryClass>(workspace)->DescribeQuery(BString(u"SELECT Name FROM Lands"), description.out()));
  EXPECT_EQ(timeLimitOf(description.get()), 0);
  EXPECT_GT(timeLimitOf(throughStream(description.get()).get()), 0);
}

TEST_F(TimeLimits, NoClauseCanWrite) {
  const auto lands = openTable(workspace, u"Lands");
  int64_t number = 0;
  EXPECT_EQ(lands->RowCount(where(u"(SELECT count(*) FROM pragma_optimize(65538)) >= 0").get(), &number),
            error::NotSupported);
  Ref<ICursor> cursor;
  EXPECT_TRUE(failed(define({u"pragma_optimize"})->Evaluate(cursor.out())));
  // Reading through such a function stays allowed. Lands has columns, so the condition holds for
  // both rows.
  EXPECT_EQ(count(lands, where(u"(SELECT count(*) FROM pragma_table_info('Lands')) > 0")), 2);
}

}  // namespace
}  // namespace vorn::stored
