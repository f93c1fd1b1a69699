// A read-only row that presents the row of another table, its inner row.
//
//   class ViewRow final : public WrappingRow<ViewRow, WrappingRowResults{.edit = E_FAIL}, IViewRowImpl> {
//    public:
//     static constexpr ClassInfo about{.name = u"ViewRow"};
//     HRESULT readValue(int32_t index, VARIANT* value) noexcept { return innerRow()->get_Value(map_[index], value); }
//
// A recycling cursor calls setInnerRow again for each row. That allocates nothing.
//
// A value transformer can replace values of such a row through IRowValueWriter. They are kept here, because the inner
// row may be shared, and would store them. They apply only until the next call of setInnerRow.
#pragma once

#include <map>

#include <vorn/errors.h>
#include <vorn/feature_edits.h>
#include <vorn/rows.h>
#include <vorn/tables.h>
#include <vorn/value_transformers.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/variant.h"

namespace vorn {

// The results in which wrapping rows differ.
struct WrappingRowResults {
  HRESULT edit = E_NOTIMPL;         // of setting a value, storing and deleting
  HRESULT bufferValue = edit;       // of IFeatureBuffer::put_Value
  HRESULT bufferShape = E_NOTIMPL;  // of IFeatureBuffer::putref_Shape
};

namespace wrapping {

// List entries that refuse every change. Each row interface has its own, because the results may differ.
template <WrappingRowResults kResults>
struct ReadOnlyFeature {
  using Interface = IFeature;
  template <class Self>
  struct Body : Face<Self, IFeature> {
    HRESULT put_Value(int32_t, const VARIANT*) noexcept override { return refuse<IRowBuffer>(kResults.edit); }
    HRESULT Store() noexcept override { return refuse<IRow>(kResults.edit); }
    HRESULT Delete() noexcept override { return refuse<IRow>(kResults.edit); }
    HRESULT putref_Shape(IGeometry*) noexcept override { return refuse<IFeature>(E_NOTIMPL); }
  };
};
template <WrappingRowResults kResults>
struct ReadOnlyBuffer {
  using Interface = IFeatureBuffer;
  template <class Self>
  struct Body : Face<Self, IFeatureBuffer> {
    HRESULT put_Value(int32_t, const VARIANT*) noexcept override {
      return refuse<IFeatureBuffer>(kResults.bufferValue);
    }
    HRESULT putref_Shape(IGeometry*) noexcept override { return refuse<IFeatureBuffer>(kResults.bufferShape); }
  };
};
template <WrappingRowResults kResults>
struct ReadOnlyRow64 {
  using Interface = IRow64;
  template <class Self>
  struct Body : Face<Self, IRow64> {
    HRESULT put_Value(int32_t, const VARIANT*) noexcept override { return refuse<IRow64>(kResults.edit); }
  };
};

}  // namespace wrapping

// The class supplies readValue, and calls setUp and setInnerRow. It implements the interfaces of a feature only while
// the inner row is one. `Others` are further entries of its interface list.
template <class Self, WrappingRowResults kResults, class... Others>
class WrappingRow
    : public Implements<Self, Also<IRow, IFeature>, Also<IRowBuffer, IFeature>, Also<IObject, IFeature>,
                        wrapping::ReadOnlyRow64<kResults>, When<wrapping::ReadOnlyFeature<kResults>>,
                        When<wrapping::ReadOnlyBuffer<kResults>>, When<IFeatureDraw>, IRowValueWriter, Others...> {
 public:
  bool offers(const IUnknown*) const noexcept { return feature_ != nullptr; }

  HRESULT get_Value(int32_t index, VARIANT* value) noexcept override {  // serves all four row interfaces
    if (!replaced_.empty())
      if (const auto found = replaced_.find(index); found != replaced_.end()) return answer(value, found->second);
    return static_cast<Self*>(this)->readValue(index, value);
  }
  HRESULT WriteValue(int32_t index, const VARIANT* value) noexcept override {
    if (index < 0 || !value) return E_POINTER;
    return guard([&] { replaced_.insert_or_assign(index, Variant(*value)); });
  }
  HRESULT get_Fields(IFields** fields) noexcept override {
    return fields_ ? answer(fields, fields_) : ofInner(&IRow::get_Fields, fields);
  }
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override { return ofInner(&IRow::get_HasOID, has); }
  HRESULT get_OID(int64_t* oid) noexcept override { return ofInner(&IRow::get_OID, oid); }
  HRESULT get_OID64(int64_t* oid) noexcept override { return this->get_OID(oid); }
  HRESULT get_Table(ITable** table) noexcept override { return answer(table, table_); }
  HRESULT get_Class(IObjectClass** objectClass) noexcept override {
    return produce(objectClass, [&] { return query<IObjectClass>(table_); });
  }

  HRESULT get_ShapeCopy(IGeometry** shape) noexcept override { return ofFeature(&IFeature::get_ShapeCopy, shape); }
  HRESULT get_Shape(IGeometry** shape) noexcept override { return ofFeature(&IFeature::get_Shape, shape); }
  HRESULT get_Extent(IEnvelope** extent) noexcept override { return ofFeature(&IFeature::get_Extent, extent); }
  HRESULT get_FeatureType(int32_t* type) noexcept override { return ofFeature(&IFeature::get_FeatureType, type); }

  HRESULT Draw(int32_t phase, IDisplay* display, IUnknown* symbol, VARIANT_BOOL isSymbolInstalled, IGeometry* geometry,
               int32_t style) noexcept override {
    const auto drawn = query<IFeatureDraw>(feature_);
    return drawn ? drawn->Draw(phase, display, symbol, isSymbolInstalled, geometry, style)
                 : refuse<IFeatureDraw>(E_NOTIMPL);
  }
  HRESULT putref_RedrawArea(IRedrawArea*) noexcept override { return refuse<IFeatureDraw>(E_NOTIMPL); }
  HRESULT get_RedrawArea(IRedrawArea** area) noexcept override {
    RETURN_IF_FAILED(clearOut(area));
    const auto drawn = query<IFeatureDraw>(feature_);
    return drawn ? drawn->get_RedrawArea(area) : refuse<IFeatureDraw>(E_NOTIMPL);
  }

 protected:
  // The table is the one that returns this row. Without fields, the row has those of its inner row.
  void setUp(ITable* table, IFields* fields) noexcept {
    table_ = table;
    fields_ = fields;
  }
  void setInnerRow(IRow* row) noexcept {
    replaced_.clear();
    if (row == inner_.get()) return;
    inner_ = row;
    feature_ = query<IFeature>(row);
  }
  const Ref<IRow>& innerRow() const noexcept { return inner_; }            // null before setInnerRow
  const Ref<IFeature>& innerFeature() const noexcept { return feature_; }  // null if the row is no feature
  const Ref<IFields>& fields() const noexcept { return fields_; }
  const Ref<ITable>& table() const noexcept { return table_; }

 private:
  template <class C, class T>
  HRESULT ofInner(HRESULT (C::*getter)(T*) noexcept, T* out) noexcept {
    RETURN_IF_FAILED(clearOut(out));
    return inner_ ? (inner_.get()->*getter)(out) : refuse<IRow>(E_UNEXPECTED);
  }
  template <class C, class T>
  HRESULT ofFeature(HRESULT (C::*getter)(T*) noexcept, T* out) noexcept {
    RETURN_IF_FAILED(clearOut(out));
    return feature_ ? (feature_.get()->*getter)(out) : refuse<IFeature>(E_NOTIMPL);
  }

  Ref<ITable> table_;  // released last, because it may own the table of the inner row
  Ref<IFields> fields_;
  Ref<IRow> inner_;
  Ref<IFeature> feature_;
  std::map<int32_t, Variant> replaced_;  // by field
};

}  // namespace vorn
