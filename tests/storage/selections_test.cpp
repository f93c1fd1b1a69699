// The support that tables and workspaces provide for selection sets.
#include <fmt/format.h>

#include <numeric>

#include <vorn/selections.h>
#include <vorn/virtual_tables.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "storage/rows.h"

namespace vorn {
namespace {

using namespace stored;

// Stands in for the selection classes, and records the arguments of Init.
class NotedSelection final : public Implements<NotedSelection, ISelectionSetImpl, ISelectionSet> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Selection, .name = u"NotedSelection"};
  using Setup = std::tuple<ITable*, IQueryFilter*, int32_t, int32_t, IWorkspace*>;
  Setup setup;

  HRESULT Init(ITable* table, IQueryFilter* filter, vornSelectionType type, vornSelectionOption option,
               IWorkspace* container) noexcept override {
    setup = {table, filter, type, option, container};
    return table->RowCount(filter, &count_);
  }
  HRESULT get_Count(int64_t* count) noexcept override { return answer(count, count_); }

  HRESULT InitRows(ITable*, IWorkspace*, ITable*) noexcept override { return E_NOTIMPL; }
  HRESULT InitFromCursor(ITable*, ICursor*, vornSelectionOption, IWorkspace*) noexcept override { return E_NOTIMPL; }
  HRESULT ConvertToIDs() noexcept override { return E_NOTIMPL; }
  HRESULT UpdateCount() noexcept override { return E_NOTIMPL; }
  HRESULT GetStoredCount(int64_t*) noexcept override { return E_NOTIMPL; }
  HRESULT GetRow(int64_t, IRow**) noexcept override { return E_NOTIMPL; }
  HRESULT AddRow(IRow*) noexcept override { return E_NOTIMPL; }
  HRESULT ContainsRow(IRow*, VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT AttachStorage(IWorkspace*, int32_t) noexcept override { return E_NOTIMPL; }
  HRESULT get_Storage(IWorkspace**) noexcept override { return E_NOTIMPL; }
  HRESULT get_SelectionID(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_IDTable(ITable**) noexcept override { return E_NOTIMPL; }
  HRESULT get_Descriptor(IUnknown**) noexcept override { return E_NOTIMPL; }
  HRESULT get_Target(ITable**) noexcept override { return E_NOTIMPL; }
  HRESULT MakePersistent() noexcept override { return E_NOTIMPL; }
  HRESULT Add(int64_t) noexcept override { return E_NOTIMPL; }
  HRESULT AddList(int64_t, const int64_t*) noexcept override { return E_NOTIMPL; }
  HRESULT Combine(ISelectionSet*, vornSetOperation, ISelectionSet**) noexcept override { return E_NOTIMPL; }
  HRESULT Search(IQueryFilter*, VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
  HRESULT Select(IQueryFilter*, vornSelectionType, vornSelectionOption, IWorkspace*,
                 ISelectionSet**) noexcept override {
    return E_NOTIMPL;
  }
  HRESULT Refresh() noexcept override { return E_NOTIMPL; }
  HRESULT get_IDs(IEnumIDs**) noexcept override { return E_NOTIMPL; }
  HRESULT RemoveList(int64_t, const int64_t*) noexcept override { return E_NOTIMPL; }

 private:
  int64_t count_ = 0;
};

TEST(SelectTest, ATableChoosesTheSelectionClass) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto towns = newTable(workspace, u"Towns", newFields({newField(u"ID", vornFieldTypeOID)}));
  EXPECT_EQ(ask(*query<IVirtualTableImpl>(towns), &IVirtualTableImpl::get_EvaluatesFIDSet), VARIANT_TRUE);
  const auto filter = where(u"ID > 1");
  Ref<ISelectionSet> selection;
  for (const auto& [type, kind] :
       {std::pair{vornSelectionTypeIDs, CLSID_Selection}, {vornSelectionTypeGlobalIDs, CLSID_FIDSetSelection}}) {
    const ClassRow rows[] = {{u"NotedSelection", kind, classMaker<NotedSelection>}};
    const ObjectMap map(rows);
    ASSERT_EQ(towns->Select(filter.get(), type, vornSelectionOptionFirst, workspace.get(), selection.out()), S_OK);
    EXPECT_EQ(static_cast<NotedSelection*>(selection.get())->setup,
              NotedSelection::Setup(towns.get(), filter.get(), type, vornSelectionOptionFirst, workspace.get()));
    EXPECT_EQ(towns->Select(where(u"Missing = 1").get(), type, vornSelectionOptionAll, nullptr, selection.out()),
              error::ColumnNotFound);
    EXPECT_NE(lastError().find("Missing"), std::string::npos);
    EXPECT_FALSE(selection);
  }
  const auto notes = newTable(workspace, u"Notes", newFields({newField(u"Text", vornFieldTypeString)}));
  EXPECT_EQ(notes->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()),
            error::NoOidField);
}

// The workspace's role in creating, combining and clearing stored selections.
TEST(SelectTest, SelectionsAreKeptCombinedAndClearedInTables) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto required = [](const char16_t* name, vornFieldType type) {
    auto field = newField(name, type);
    EXPECT_EQ(field->put_IsNullable(VARIANT_FALSE), S_OK);
    return field;
  };
  const auto number = required(u"SelectionID", vornFieldTypeInteger);
  const auto selections =
      newTable(workspace, u"Selections",
               newFields({required(u"SelectionID", vornFieldTypeOID), required(u"TargetName", vornFieldTypeString)}));
  const auto selected =
      newTable(workspace, u"SelectedObjects", newFields({number, required(u"ObjectID", vornFieldTypeInteger)}));
  const auto index = create<IIndexEdit>(CLSID_Index);
  ASSERT_EQ(index->putref_Fields(newFields({number}).get()), S_OK);
  ASSERT_EQ(selected->AddIndex(index.get()), S_OK) << lastError();
  const auto rows = openInsert(selected);
  for (const int64_t first : {1, 1001}) {
    const auto selection = static_cast<int32_t>(insert(selections, {{}, u"Towns"}));
    for (int64_t oid = first; oid < first + 1500; ++oid)
      ASSERT_EQ(rows->InsertRow(newBuffer(selected, {selection, oid}).get(), nullptr), S_OK);
    ASSERT_EQ(rows->Flush(), S_OK);
  }

  std::vector<int> thousand(1000);
  std::iota(thousand.begin(), thousand.end(), 1);
  const std::pair<std::string, int64_t> steps[] = {
      {"INSERT INTO SelectedObjects (SelectionID, ObjectID) SELECT 3, ObjectID FROM SelectedObjects "
       "WHERE SelectionID IN (1, 2) GROUP BY ObjectID",
       2500},
      {"DELETE FROM SelectedObjects WHERE SelectionID = 3 AND ObjectID IN (SELECT ObjectID FROM SelectedObjects "
       "WHERE ObjectID IN (SELECT ObjectID FROM SelectedObjects WHERE SelectionID IN (1, 2) GROUP BY ObjectID "
       "HAVING Count(*) > 1))",
       2000},
      {fmt::format("DELETE FROM SelectedObjects WHERE SelectionID = 3 AND ObjectID IN ({})", fmt::join(thousand, ",")),
       1000},
  };
  for (const auto& [sql, left] : steps) {
    EXPECT_EQ(workspace->ExecuteSQL(BString(toUtf16(sql))), S_OK) << lastError();
    EXPECT_EQ(count(selected, where(u"SelectionID = 3 ")), left);
  }

  const auto transactions = query<ITransactions>(workspace);
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  const auto cleared = update(selected, where(u"SelectionID = 1"));
  while (next(cleared)) ASSERT_EQ(cleared->DeleteRow(), S_OK) << lastError();
  EXPECT_EQ(getRow(selections, 1)->Delete(), S_OK) << lastError();
  ASSERT_EQ(transactions->CommitTransaction(), S_OK);
  EXPECT_EQ(count(selected), 2500);
  EXPECT_EQ(oidsOf(search(selections)), std::vector<int64_t>{2});
}

}  // namespace
}  // namespace vorn
