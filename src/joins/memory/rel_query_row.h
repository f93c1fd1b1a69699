// A row of a table that is joined in memory: a source row and the destination row that is related to it.
#pragma once

#include <memory>

#include "core/tables/wrapping_row.h"
#include "joins/join/joined_fields.h"
#include "joins/memory/set_up.h"

namespace vorn {

class RelQueryRow final : public WrappingRow<RelQueryRow, WrappingRowResults{}, IRelQueryRow, IRelQueryRowImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RelQueryRow, .name = u"RelQueryRow"};

  // What the rows of one search have in common.
  struct Kind {
    std::shared_ptr<const joins::JoinedFields> fields;
    bool hasObjectIds = false;
    bool wasDestinationSought = true;
    // Whether other joined rows may have the same row object.
    bool sharesSource = false, sharesDestination = false;
  };
  RelQueryRow() noexcept = default;
  RelQueryRow(Kind kind, ITable& table) noexcept : kind_(std::move(kind)) { setUp(&table, kind_.fields->fields.get()); }

  void setRows(IRow* source, IRow* destination) noexcept {
    setInnerRow(source);
    if (destination != destination_.get()) destination_ = destination;
  }

  HRESULT Init(IRow* source, IRow* destination, VARIANT_BOOL wasDestinationSought, IFields* joinedFields,
               IFields* destinationFields, VARIANT_BOOL hasObjectIds, const int32_t* map, int32_t fieldCount,
               ITable* table) noexcept override;

  HRESULT readValue(int32_t index, VARIANT* value) noexcept;
  HRESULT get_Shape(IGeometry** shape) noexcept override { return get_ShapeCopy(shape); }
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override { return answer(has, kind_.hasObjectIds); }
  HRESULT get_SourceRow(IRow** row) noexcept override;
  HRESULT get_DestinationRow(IRow** row) noexcept override;

 private:
  Kind kind_;
  Ref<IRow> destination_;
};

}  // namespace vorn
