// Calls IRelatedObjectEvents on the objects that are related to changed rows. include/vorn/relationships.h gives
// the rules.
//
// Call it after the rows are written and before their Change is committed, so that the reactions of the related
// objects belong to that Change. All functions throw Failure.
#pragma once

#include <array>
#include <functional>
#include <span>

#include "storage/relationships/cascade_rules.h"
#include "storage/table/table.h"

namespace vorn::storage {

class RelatedNotifier {
 public:
  using Rows = std::span<IRow* const>;

  // The table's schema must be current.
  explicit RelatedNotifier(Table& table)
      : table_(table), rules_(table.workspace().cascadeRules(table.schemaReadAt(), table.schema()->id)) {}

  // Whether any object can be notified. If not, the write needs no Change.
  bool hasTargets() const noexcept { return rules_ && !rules_->onChange.empty(); }

  // How many changed rows to pass to `changed` at once. A part that was changed together with its whole must not be
  // moved again, so a class that is related to itself needs all rows at once. For others, batches take less memory.
  size_t rowsInBatch() const noexcept;
  // Lets a feature whose shape has changed know the stored shape, from which its parts follow it. Call it before the
  // row is written.
  void beforeWrite(IRow& row);
  void changed(Rows rows);
  void changed(IRow& row) { changed(std::array{&row}); }
  void moved(Rows rows, IUnknown* vector);
  void rotated(Rows rows, IUnknown* origin, double angle);

 private:
  using SetEvent = std::function<HRESULT(IRelatedObjectEvents&, IRelationshipClass*, ISet* toChange, ISet* changed)>;
  void notifySets(Rows rows, const SetEvent& event);
  bool isIdle() const noexcept;

  Table& table_;
  const std::shared_ptr<const CascadeRules> rules_;
};

}  // namespace vorn::storage
