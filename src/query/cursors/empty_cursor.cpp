// Stands in for a search that has nothing to look for.
#include <algorithm>

#include <vorn/cursors.h>
#include <vorn/workspace.h>

#include "core/errors.h"
#include "core/sql/sql.h"
#include "core/tables/cursors.h"
#include "framework/cloning/cloning.h"

namespace vorn {
namespace {

Ref<ISQLSyntax> syntaxOf(ITable* table) {
  Ref<IWorkspace> workspace;
  if (const auto dataset = query<IDataset>(table)) check(dataset->get_Workspace(workspace.out()));
  return query<ISQLSyntax>(workspace);
}

}  // namespace

class EmptyCursorImpl final : public Implements<EmptyCursorImpl, ICursor, When<FeatureCursor>, IEmptyCursorImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_EmptyCursorImpl, .name = u"EmptyCursorImpl"};
  bool offers(const IFeatureCursor*) const noexcept { return isOfFeatures_; }

  HRESULT Setup(ITable* table, BSTR subFields) noexcept override {
    if (!table) return E_POINTER;
    isOfFeatures_ = query<IFeatureClass>(table) != nullptr;
    return guard([&] {
      Ref<IFields> all;
      check(table->get_Fields(all.out()));
      fields_ = cloneOf(all);
      if (!fields_) throw Failure(E_FAIL);
      choose(table, view(subFields));
    });
  }

  HRESULT FindField(BSTR name, int32_t* index) noexcept override {
    return index ? fields_->FindField(name, index) : E_POINTER;
  }
  HRESULT get_Fields(IFields** fields) noexcept override { return answer(fields, fields_); }
  HRESULT NextRow(IRow** row) noexcept override {
    RETURN_IF_FAILED(answer(row, static_cast<IRow*>(nullptr)));
    return S_FALSE;
  }
  HRESULT UpdateRow(IRow*) noexcept override { return E_FAIL; }
  HRESULT DeleteRow() noexcept override { return E_FAIL; }
  HRESULT InsertRow(IRowBuffer*, VARIANT*) noexcept override { return E_FAIL; }
  HRESULT Flush() noexcept override { return S_FALSE; }

 private:
  // Gives the fields of the list their places in its order, and the others none.
  void choose(ITable* table, std::u16string_view list) {
    const auto info = query<IFieldsInfo>(fields_);
    if (!info) throw Failure(E_NOINTERFACE);
    if (list.empty() || list == u"*") return check(info->ResetFieldMap());
    int32_t count = 0;
    int32_t* map = nullptr;
    check(fields_->get_FieldCount(&count));
    check(info->get_FieldMap(&map));
    std::fill_n(map, count, -1);
    const auto syntax = syntaxOf(table);
    int32_t place = 0;
    for (const std::u16string& name : splitSqlList(list)) {
      int32_t index = -1;
      check(fields_->FindFieldWithSyntax(syntax.get(), BString(name), &index));
      if (index < 0) throw Failure(refuse<IEmptyCursorImpl>(error::ColumnNotFound, name));
      map[index] = place++;
    }
  }

  bool isOfFeatures_ = false;
  Ref<IFields> fields_ = create<IFields>(CLSID_Fields);
};

}  // namespace vorn
