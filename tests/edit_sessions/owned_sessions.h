// A workspace that edits some of its tables through sessions.
#pragma once

#include <vorn/workspace.h>

#include "core/tables/dataset_defaults.h"
#include "edit_sessions/sessions.h"
#include "framework/collections/enumerators.h"
#include "selections/wrapped_table.h"
#include "support/forwarding.h"
#include "support/workspace_stubs.h"

namespace vorn::stored {

// A table that has its session's interfaces and the real table's name.
class OwnedTable final : public Implements<OwnedTable, DatasetDefaults<>, Extends<Aggregating>> {
 public:
  static constexpr ClassInfo about{.name = u"OwnedTable"};
  // The base is given the session's class, so asking this object itself for IEditSession reaches
  // the session. The session gets its table here, before anyone else can use the object.
  explicit OwnedTable(const Ref<ITable>& stored) : Implements(CLSID_EditSession), stored_(stored) {
    check(query<IEditSession>(static_cast<IDataset*>(this))->SetTable(stored.get()));
  }
  // This and the getters below answer from the stored table, not the session, so callers that look
  // a table up by name or type find it as if it were unwrapped.
  HRESULT get_Name(BSTR* name) noexcept override { return query<IDataset>(stored_)->get_Name(name); }
  HRESULT get_FullName(IName** name) noexcept override { return query<IDataset>(stored_)->get_FullName(name); }
  HRESULT get_Type(vornDatasetType* type) noexcept override { return query<IDataset>(stored_)->get_Type(type); }
  HRESULT get_Category(BSTR* category) noexcept override { return query<IDataset>(stored_)->get_Category(category); }
  HRESULT get_Workspace(IWorkspace** workspace) noexcept override {
    return query<IDataset>(stored_)->get_Workspace(workspace);
  }

 private:
  const Ref<ITable> stored_;
};

// Offers only the tables it was given, each wrapped in an OwnedTable. The wrappers are made once,
// in the constructor, so opening a table twice gives the same object and the same session, and
// edits made through one caller's table show in the other's.
class OwningWorkspace final : public Implements<OwningWorkspace, OpenStubs<IWorkspaceOpen>, Extends<LimitedWorkspace>> {
 public:
  static constexpr ClassInfo about{.name = u"OwningWorkspace"};
  OwningWorkspace(const Ref<IWorkspace>& inner, const std::vector<Ref<ITable>>& tables) : Implements(inner, 0) {
    for (const auto& table : tables) tables_.push_back(make<OwnedTable, IDataset>(table));
  }
  // The type must match exactly. When nothing matches, the caller gets an enumerator over an empty
  // list, not an error.
  HRESULT get_Datasets(vornDatasetType type, IEnumDataset** datasets) noexcept override {
    std::vector<Ref<IDataset>> found;
    for (const auto& table : tables_)
      if (ask(*table, &IDataset::get_Type) == type) found.push_back(table);
    return produce(datasets, [&] { return make<SimpleEnumerator2<IEnumDataset>, IEnumDataset>(std::move(found)); });
  }
  HRESULT OpenTable(BSTR name, ITable** table) noexcept override {
    for (const auto& each : tables_)
      if (ask(*each, &IDataset::get_Name).view() == view(name)) return answer(table, query<ITable>(each));
    // A table that exists in the inner workspace but was not passed to the constructor is refused
    // too.
    return refuse<IWorkspaceOpen>(table, error::TableNotFound);
  }

 private:
  std::vector<Ref<IDataset>> tables_;
};

}  // namespace vorn::stored
