// Returns the changed rows of one table, as they are in the edit session and as they are stored.
#pragma once

#include <vector>

#include <vorn/edit_sessions.h>

#include "core/tables/id_set.h"
#include "platform/component.h"

namespace vorn {

class EditSessionDifferenceCursor final
    : public Implements<EditSessionDifferenceCursor, IDifferenceCursor, IDifferenceCursorEx> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_EditSessionDifferenceCursor, .name = u"EditSessionDifferenceCursor"};

  // Has no rows.
  EditSessionDifferenceCursor() noexcept = default;
  // `table` must implement IEditSessionChanges. Reads the first rows, and throws if that fails.
  EditSessionDifferenceCursor(ITable& table, vornDifferenceKind kind, IdSet ids);

  HRESULT Next(int64_t* oid, IRow** row) noexcept override;
  HRESULT Next(int64_t* oid, IRow** current, IRow** stored, ILongArray** changedFields) noexcept override;

 private:
  struct Difference {
    int64_t id;
    Ref<IRow> current, stored;
  };
  bool next(Difference& difference);
  void fetchBatch();
  Ref<ILongArray> changedFieldsOf(const Difference& difference) const;

  Ref<ITable> table_;
  Ref<IEditSessionChanges> changes_;
  vornDifferenceKind kind_ = vornDifferenceInsert;
  IdSet ids_;                      // those that have not been fetched
  std::vector<Difference> batch_;  // in reverse order
};

}  // namespace vorn
