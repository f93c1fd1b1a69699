// A cursor without rows. It describes the fields that a search of the table would return.
#include <algorithm>

#include <vorn/cursors.h>
#include <vorn/workspace.h>

#include "core/errors.h"
#include "core/schema/field_lookup.h"
#include "core/sql/sql.h"
#include "core/tables/cursors.h"
#include "framework/cloning/cloning.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// Returns no rows, but copies the fields of a table and records which of them a search with the
// given field list would return. Setup does all the work: it clones the fields, and mapFields()
// then resolves each listed name with the SQL syntax of the table's workspace and stores its place
// in the field map.
Ref<ISQLSyntax> syntaxOf(ITable* table) {
  Ref<IWorkspace> workspace;
  if (const auto dataset = query<IDataset>(table)) check(dataset->get_Workspace(workspace.out()));
  return query<ISQLSyntax>(workspace);
}

}  // namespace

class EmptyCursorImpl final : public Implements<EmptyCursorImpl, ReadingCursor, When<FeatureCursor>, IEmptyCursorImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_EmptyCursorImpl, .name = u"EmptyCursorImpl"};
  static constexpr CursorResults cursorResults{.unsupported = E_FAIL, .describesErrors = false};

  HRESULT Setup(ITable* table, BSTR subFields) noexcept override {
    if (!table) return E_POINTER;
    offerFeaturesOf(table);
    return attempt<IEmptyCursorImpl>([&] {
      // The map is written into this object, so it must be a clone, or the table's own fields
      // would change.
      fields_ = cloneOf(ask(*table, &ITable::get_Fields));
      if (!fields_) throw Failure(E_FAIL);
      mapFields(table, view(subFields));
    });
  }

  IFields* fields() const noexcept { return fields_.get(); }
  Ref<IRow> nextRow() noexcept { return nullptr; }

 private:
  // Maps each listed field to its position in the list, and every other field to -1.
  void mapFields(ITable* table, std::u16string_view list) {
    if (list.empty() || list == u"*") return check(queryOrThrow<IFieldsInfo>(fields_)->ResetFieldMap());
    const std::span<int32_t> map = fieldMapOf(*fields_);
    // Fields that are not listed must read -1, so the whole map is cleared before places are given
    // out.
    std::ranges::fill(map, -1);
    const auto syntax = syntaxOf(table);
    int32_t place = 0;
    for (const std::u16string& name : splitSqlList(list)) {
      int32_t index = -1;
      check(fields_->FindFieldWithSyntax(syntax.get(), BString(name), &index));
      if (index < 0) throw Failure(error::ColumnNotFound, name);
      // For the fields ID, NAME and SHAPE and the list "SHAPE,ID", the map becomes 1, -1, 0.
      map[index] = place++;
    }
  }

  // Starts as an empty set, so fields() is not null before Setup.
  Ref<IFields> fields_ = createOrThrow<IFields>(CLSID_Fields);
};

}  // namespace vorn
