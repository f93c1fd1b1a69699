#include "storage/workspace/workspace_basics.h"

#include <optional>
#include <vector>

#include <vorn/errors.h>

#include "framework/text/utf8.h"
#include "storage/table/table.h"
#include "storage/workspace/client_sql.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

// Enumerates a fixed list of tables, opening each one only when Next reaches it.
class StoredDatasetEnum final : public Implements<StoredDatasetEnum, IEnumDataset> {
 public:
  static constexpr ClassInfo about{.name = u"StoredDatasetEnum"};
  StoredDatasetEnum(Workspace& workspace, std::vector<ListedTable> tables)
      : workspace_(&workspace), tables_(std::move(tables)) {}

  HRESULT Next(IDataset** dataset) noexcept override {
    return produce<IEnumDataset>(dataset, [&]() -> std::optional<Ref<Table>> {
      while (position_ < tables_.size()) {
        try {
          return workspace_->openTable(tables_[position_++].name);
        } catch (const Failure& failure) {
          if (failure.result != error::TableNotFound) throw;  // skips a table that was dropped in the meantime
        }
      }
      return std::nullopt;
    });
  }
  HRESULT Reset() noexcept override {
    position_ = 0;
    return S_OK;
  }

 private:
  const Ref<Workspace> workspace_;
  const std::vector<ListedTable> tables_;
  size_t position_ = 0;
};

}  // namespace

HRESULT WorkspaceBasics::get_ConnectionProperties(IPropertySet** properties) noexcept {
  RETURN_IF_FAILED(clearOut(properties));
  return attempt<IWorkspace>([&] {
    const auto factory = ask(*this, &IWorkspace::get_WorkspaceFactory);
    check(factory->ReadConnectionPropertiesFromFile(ask(*this, &IWorkspace::get_PathName), properties));
  });
}

HRESULT WorkspaceBasics::get_WorkspaceFactory(IWorkspaceFactory** factory) noexcept {
  return produce<IWorkspace>(factory, [&] {
    Ref<IWorkspaceFactory> created;
    check(create(workspace().kind().factory, created));
    return created;
  });
}

HRESULT WorkspaceBasics::get_PathName(BSTR* path) noexcept { return answer(path, connection().path()); }
HRESULT WorkspaceBasics::get_Type(vornWorkspaceType* type) noexcept { return answer(type, workspace().kind().type); }

HRESULT WorkspaceBasics::get_Datasets(vornDatasetType type, IEnumDataset** datasets) noexcept {
  return produce<IWorkspace>(datasets, [&] {
    std::vector<ListedTable> tables = listTables(connection());
    std::erase_if(tables, [&](const ListedTable& table) {
      return type != vornDTAny && type != (table.isFeatureClass ? vornDTFeatureClass : vornDTTable);
    });
    return make<StoredDatasetEnum, IEnumDataset>(workspace(), std::move(tables));
  });
}

HRESULT WorkspaceBasics::get_DatasetNames(vornDatasetType, IEnumDatasetName** names) noexcept {
  return refuse<IWorkspace>(names, E_NOTIMPL);
}

HRESULT WorkspaceBasics::ExecuteSQL(BSTR statement) noexcept {
  return attempt<IWorkspace>([&] {
    Statement foreign = connection().prepareForeign(translateClientSql(view(statement)));
    if (foreign.isReadOnly()) return foreign.run();
    Connection::Change change(connection());
    foreign.run();
    for (const DroppedTable& table : purgeDroppedTables(connection()))
      workspace().requireUnlocked(table.id, table.name);
    change.commit();
    workspace().updateTables();
  });
}

}  // namespace vorn::storage
