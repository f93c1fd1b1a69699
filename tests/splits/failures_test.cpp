// A split that fails at any step leaves the rows, their relationships and the source's row object as they were.
#include <fmt/format.h>

#include "platform/values/variant.h"
#include "splits/assets.h"
#include "support/failing_memory.h"

namespace vorn::stored {
namespace {

enum class Scope { None, Transaction, EditOperation };

std::string describe(const Ref<IRow>& row) {
  std::string text;
  for (int32_t index = 0; index < ask(*ask(*row, &IRow::get_Fields), &IFields::get_FieldCount); ++index) {
    const Variant value = valueOf(row, index);
    if (value.vt == VT_UNKNOWN)
      for (const auto [x, y] : pointsOf(query<IGeometry>(value.punkVal))) text += fmt::format("({} {})", x, y);
    if (value.vt == VT_BSTR) text += toUtf8(view(value.bstrVal));
    if (value.vt == VT_R8) text += fmt::format("{}", value.dblVal);
    if (const auto number = wholeNumberOf(value)) text += fmt::format("{}", *number);
    VARIANT_BOOL isChanged = VARIANT_FALSE;
    check(query<IRowChanges>(row)->get_ValueChanged(index, &isChanged));
    text += isChanged ? "*," : ",";
  }
  return text;
}

// The feature is the origin of an attributed class that duplicates and of a simple class that deletes its
// relationships, and the destination of a simple class.
class SplitFailures : public testing::TestWithParam<std::tuple<SplitKind, Scope>> {
 protected:
  SplitFailures() {
    const auto other = links.addOther(10);
    links.relate(feature, other, 5);
    links.setPolicy(vornRSPDuplicateRelated);
    const auto dropped =
        newRelation(assets.table, links.others,
                    {.name = u"Dropped", .originPrimaryKey = u"OBJECTID", .originForeignKey = u"AssetID"});
    check(query<IRelationshipClass4>(dropped)->put_SplitPolicy(vornRSPDelete));
    check(dropped->CreateRelationship(feature.get(), other.get(), nullptr));
    const auto owns = newRelation(links.others, assets.table,
                                  {.name = u"Owns", .originPrimaryKey = u"OBJECTID", .originForeignKey = u"OwnerID"});
    check(owns->CreateRelationship(other.get(), feature.get(), nullptr));
  }

  // Adds triggers that fail the write which brings the number in the table Countdown to 0.
  void addCountdown() const {
    std::string sql = "CREATE TABLE Countdown (n); INSERT INTO Countdown VALUES (0);";
    for (const char* table : {"Assets", "Visits", "Links"})
      for (const char* event : {"INSERT", "UPDATE", "DELETE"})
        sql += fmt::format(
            "CREATE TRIGGER {0}{1} BEFORE {1} ON {0} BEGIN UPDATE Countdown SET n = n - 1; "
            "SELECT RAISE(ABORT, 'countdown') FROM Countdown WHERE n = 0; END;",
            table, event);
    runAsOtherTool(assets.folder.file(), sql);
  }

  // The caller's own earlier write, and its unstored value in the source, must survive too.
  void beginScope() const {
    const auto edit = query<IWorkspaceEdit>(assets.workspace);
    if (scope == Scope::Transaction) check(query<ITransactions>(assets.workspace)->StartTransaction());
    if (scope == Scope::EditOperation) check(edit->StartEditing()), check(edit->StartEditOperation());
    links.addOther(20);
    setValue(feature, Assets::kName, u"Pending");
  }

  std::vector<std::string> storedRows() const {
    std::vector<std::string> rows;
    for (const auto& table : {assets.table, links.others, query<ITable>(links.relation)})
      for (const Ref<IRow>& row : rowsOf(table)) rows.push_back(describe(row));
    return rows;
  }

  // Calls `splitFailingAt` with 1, 2 and so on until the split succeeds. Returns the number of failures.
  template <class Split>
  int failEachStep(Split&& splitFailingAt) {
    beginScope();
    const std::vector<std::string> before = storedRows();
    const std::string sourceBefore = describe(feature);
    int step = 1;
    for (; failed(splitFailingAt(step)) && !HasFailure(); ++step) {
      EXPECT_EQ(storedRows(), before) << step;
      EXPECT_EQ(describe(feature), sourceBefore) << step;
    }
    EXPECT_EQ(sorted(assets.costs()), (std::vector<double>{25, 75}));
    EXPECT_EQ(count(assets.table, where(u"Name = 'Pending'")), 2);
    EXPECT_EQ(count(assets.table, where(u"OwnerID = 1")), 1);
    EXPECT_EQ(count(query<ITable>(links.relation), where(u"Weight = 5")), 2);
    return step - 1;
  }

  const SplitKind kind = std::get<0>(GetParam());
  const Scope scope = std::get<1>(GetParam());
  const Assets assets;
  const Links links{assets, {.isAttributed = true}};
  const Ref<IFeature> feature = assets.add(line({{0, 0}, {8, 0}}));
  const Ref<IGeometry> splitter = point(2, 0);
};

TEST_P(SplitFailures, AtEveryWrite) {
  addCountdown();
  const int failures = failEachStep([&](int step) {
    check(assets.workspace->ExecuteSQL(BString(toUtf16(fmt::format("UPDATE Countdown SET n = {}", step)))));
    return split(feature, splitter, kind).code;
  });
  EXPECT_GE(failures, 11);
}

// This also fails the calls that only read. It runs without a transaction of the caller, because SQLite may roll a
// whole transaction back when memory runs out.
class SplitWithoutMemory : public SplitFailures {};

TEST_P(SplitWithoutMemory, AtAnyStep) {
  constexpr int kStride = 3;
  const auto edit = query<IFeatureEdit2>(feature);
  const int failures = failEachStep([&](int step) {
    Ref<ISet> created;
    const FailingMemory memory((step - 1) * kStride);
    return kind == SplitKind::Keeping ? edit->SplitWithAttributes(splitter.get(), created.out())
                                      : edit->Split(splitter.get(), created.out());
  });
  EXPECT_GE(failures, 20);
}

class SplitInsideTransaction : public SplitFailures {};

// Fails one allocation after another, until SQLite rolls back the caller's earlier write too.
TEST_P(SplitInsideTransaction, ARollbackForLackOfMemoryIsReportedAtTheCommit) {
  const auto edit = query<IFeatureEdit2>(feature);
  const auto session = query<IWorkspaceEdit>(assets.workspace);
  const int64_t before = count(links.others);
  beginScope();
  for (int allowed = 0; count(links.others) > before; ++allowed) {
    Ref<ISet> created;
    HRESULT result = S_OK;
    {
      const FailingDatabaseMemory memory(allowed);
      result = edit->SplitWithAttributes(splitter.get(), created.out());
    }
    ASSERT_LT(result, 0);
  }
  EXPECT_LT(split(feature, splitter).code, 0) << "no write may follow in place of the lost ones";
  if (scope == Scope::EditOperation) {
    EXPECT_EQ(session->StopEditOperation(), E_OUTOFMEMORY);
    EXPECT_LT(session->StopEditing(VARIANT_TRUE), 0);
  } else {
    EXPECT_LT(query<ITransactions>(assets.workspace)->CommitTransaction(), 0);
  }
  EXPECT_EQ(assets.costs(), std::vector<double>{100});
}

INSTANTIATE_TEST_SUITE_P(Split, SplitInsideTransaction,
                         testing::Combine(testing::Values(SplitKind::Keeping),
                                          testing::Values(Scope::Transaction, Scope::EditOperation)));
INSTANTIATE_TEST_SUITE_P(Split, SplitFailures,
                         testing::Combine(testing::Values(SplitKind::Keeping, SplitKind::Replacing),
                                          testing::Values(Scope::None, Scope::Transaction, Scope::EditOperation)));
INSTANTIATE_TEST_SUITE_P(Split, SplitWithoutMemory,
                         testing::Combine(testing::Values(SplitKind::Keeping, SplitKind::Replacing),
                                          testing::Values(Scope::None)));

}  // namespace
}  // namespace vorn::stored
