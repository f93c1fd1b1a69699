// A workspace whose new tables refuse indexes, without describing the failure.
#pragma once

#include "selections/wrapped_table.h"
#include "support/overlay.h"
#include "support/workspace_stubs.h"

namespace vorn::stored {

class UnindexedTable final : public Implements<UnindexedTable, Extends<WrappedTable>> {
 public:
  static constexpr ClassInfo about{.name = u"UnindexedTable"};
  explicit UnindexedTable(const Ref<ITable>& table) : Implements(table, Wrapping()) {}
  HRESULT AddIndex(IIndex*) noexcept override { return error::NotSupported; }
};
class Unindexed final : public OpenStubs<Overlay<IWorkspaceOpen>> {
 public:
  explicit Unindexed(const Ref<IWorkspace>& workspace) : Unindexed(workspace, query<IWorkspaceOpen>(workspace)) {}
  HRESULT OpenTable(BSTR name, ITable** table) noexcept override { return inner_->OpenTable(name, table); }
  HRESULT CreateTable(BSTR name, IFields* fields, IUID* clsid, IUID* extension, BSTR keyword,
                      ITable** table) noexcept override {
    return produce(table, [&] {
      Ref<ITable> created;
      check(inner_->CreateTable(name, fields, clsid, extension, keyword, created.out()));
      return make<UnindexedTable, ITable>(created);
    });
  }

 private:
  Unindexed(const Ref<IWorkspace>& workspace, Ref<IWorkspaceOpen> inner)
      : OpenStubs(workspace), inner_(std::move(inner)) {}
  const Ref<IWorkspaceOpen> inner_;
};

}  // namespace vorn::stored
