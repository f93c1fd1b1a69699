// Copies values from one row to another.
#pragma once

#include <span>
#include <vector>

#include <vorn/ref.h>
#include <vorn/rows.h>

namespace vorn {

// For each source field, the index of the target field, or -1 to skip the field.
using FieldMap = std::vector<int32_t>;

// Matches fields by name, ignoring case. A field without a partner of its own name gets the one whose name a new table
// would have made of it, or the other way round: the Trees.Height of a join is the Trees_Height of its copy. A shape
// may also have the other's name as its alias. Everything that copies values between different fields matches them with
// this function. Throws on a failure.
FieldMap mapFieldsByName(IFields& source, IFields& target);
// Matches the fields of a row to those of the table that it is inserted into. A table has only one shape, which may
// have another name there. Throws error::FieldNotFound if the row has ordinary fields and the table has, too, but none
// of them in common: all values would be lost.
FieldMap mapRowToTable(IFields& ofRow, IFields& ofTable);
// The same, for a row whose fields were matched by name before.
void completeRowMap(IFields& ofRow, IFields& ofTable, FieldMap& map);
// Follows the first map, and then the second.
FieldMap composed(FieldMap first, const FieldMap& second);

// Copies every mapped value, including ids and fields that are not editable; map the ids to -1 to keep the target's
// own. The target's fields are examined once, so keep the plan for all rows. Methods throw at the first value that the
// target rejects.
//
// - A value that is unset in the source (VT_EMPTY) becomes unset in the target, so one buffer can be reused.
// - Null is copied even into a field that is not nullable, because stored tables hold such values.
// - Objects are cloned, so the source's shapes are not changed.
class FieldPlan {
 public:
  // `target` are the fields of the rows that will be written.
  FieldPlan(IFields& target, std::span<const int32_t> map);

  // Makes every copy unset those ObjectID and GlobalID fields of the target that the map leaves out.
  void unsetUnmappedIds(IFields& target);

  void copy(IRowBuffer& source, IRowBuffer& target) const;
  // `values` has one value for each source field. If it is shorter, the other fields become unset.
  void copy(std::span<const Variant> values, IRowBuffer& target) const;

 private:
  friend class PlannedRow;
  struct Step {
    int32_t from;  // -1 unsets the target field
    int32_t to;
    Ref<IField> field;
    vornFieldType type;
    VARTYPE verbatimType;  // values of this type need no conversion or check; VT_EMPTY if there is no such type
    bool isEditable;       // put_Value can write it
    bool isNullable;
    bool isShape = false;  // the first geometry field
  };
  static Step makeStep(IFields& target, int32_t from, int32_t to);

  std::vector<Step> steps_;
};

// A row that is filled by a plan again and again. Both must outlive this object.
class PlannedRow {
 public:
  // A row object records its original values when they are overwritten. A buffer that only feeds an insert cursor does
  // not need that, and is filled much faster without it.
  enum class Changes { Tracked, Untracked };
  PlannedRow(const FieldPlan& plan, IRowBuffer& row, Changes changes);

  void fill(IRowBuffer& source);
  void fill(std::span<const Variant> values);

 private:
  void write(const FieldPlan::Step& step, Variant&& value);
  HRESULT put(const FieldPlan::Step& step, const Variant& value);
  RowValueSlot* findSlot(int32_t field);

  const FieldPlan& plan_;
  IRowBuffer& row_;
  const Changes changes_;
  const Ref<IRowBufferImpl> impl_;
  std::span<RowValueSlot> slots_;           // the row's own; looked up on first use
  std::span<const int32_t> slotOfField_{};  // owned by the row's fields
};

namespace FdaCoreUtil {

// Builds the map for two rows with the same fields.
HRESULT SetupIdentityFieldMap(IFields* fields, FieldMap& map) noexcept;

// Copies one row as FieldPlan does.
HRESULT CopyRowBuffer(IRowBuffer* source, IRowBuffer* target, std::span<const int32_t> map) noexcept;

}  // namespace FdaCoreUtil
}  // namespace vorn
