// Workspaces whose tables do less than stored ones.
#pragma once

#include <vorn/write_counts.h>

#include "selections/wrapped_table.h"
#include "storage/rows.h"
#include "support/overlay.h"
#include "support/workspace_stubs.h"

namespace vorn::stored {

// It refuses indexes, without describing the failure.
class UnindexedTable final : public Implements<UnindexedTable, Extends<WrappedTable>> {
 public:
  static constexpr ClassInfo about{.name = u"UnindexedTable"};
  explicit UnindexedTable(const Ref<ITable>& table) : Implements(table, Wrapping()) {}
  // Creating the table itself still works, so a caller that then adds an index fails with a new
  // table already in place.
  HRESULT AddIndex(IIndex*) noexcept override { return error::NotSupported; }
};

// It does not notice that it was dropped.
class UnawareTable final : public Implements<UnawareTable, Refuse<ITableWriteCounts>, Extends<WrappedTable>> {
 public:
  static constexpr ClassInfo about{.name = u"UnawareTable"};
  // Reads the fields once, while the table exists, and get_Fields repeats them from then on
  // without asking the table.
  explicit UnawareTable(const Ref<ITable>& table) : Implements(table, Wrapping()), fields_(fieldsOf(table)) {}
  HRESULT get_Fields(IFields** fields) noexcept override { return answer(fields, fields_); }

 private:
  const Ref<IFields> fields_;
};

// While it exists, tables that are opened or created through IWorkspaceOpen come back wrapped in
// Table, which needs a constructor that takes a Ref<ITable>.
template <class Table>
class WorkspaceOf final : public OpenStubs<Overlay<IWorkspaceOpen>> {
 public:
  // Queries IWorkspaceOpen before the base class is built over the workspace, so inner_ is the
  // workspace's own implementation. Queried later, it could be this overlay, and OpenTable would
  // call itself.
  explicit WorkspaceOf(const Ref<IWorkspace>& workspace) : WorkspaceOf(workspace, query<IWorkspaceOpen>(workspace)) {}
  HRESULT OpenTable(BSTR name, ITable** table) noexcept override {
    return produce(table, [&] {
      Ref<ITable> opened;
      check(inner_->OpenTable(name, opened.out()));
      return make<Table, ITable>(opened);
    });
  }
  HRESULT CreateTable(BSTR name, IFields* fields, IUID* clsid, IUID* extension, BSTR keyword,
                      ITable** table) noexcept override {
    return produce(table, [&] {
      Ref<ITable> created;
      check(inner_->CreateTable(name, fields, clsid, extension, keyword, created.out()));
      return make<Table, ITable>(created);
    });
  }

 private:
  WorkspaceOf(const Ref<IWorkspace>& workspace, Ref<IWorkspaceOpen> inner)
      : OpenStubs(workspace), inner_(std::move(inner)) {}
  const Ref<IWorkspaceOpen> inner_;
};
using Unindexed = WorkspaceOf<UnindexedTable>;

}  // namespace vorn::stored
