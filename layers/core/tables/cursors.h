// What cursors have in common.
#pragma once

#include <vorn/tables.h>

#include "platform/component.h"
#include "platform/failure.h"

namespace vorn {

// A cursor's operations under their names for features. An entry of an interface list:
//
//   class ThingCursor final : public Implements<ThingCursor, ICursor, When<FeatureCursor>> {
//     bool offers(const IFeatureCursor*) const noexcept;  // whether its rows are features
struct FeatureCursor {
  using Interface = IFeatureCursor;
  template <class Self>
  struct Body : Face<Self, IFeatureCursor> {
    // The row's result counts, also when the row turns out to be no feature.
    HRESULT NextFeature(IFeature** feature) noexcept override {
      if (!feature) return E_POINTER;
      *feature = nullptr;
      Ref<IRow> row;
      const HRESULT result = self().NextRow(row.out());
      if (succeeded(result) && row) *feature = query<IFeature>(row).detach();
      return result;
    }
    HRESULT UpdateFeature(IFeature* feature) noexcept override { return self().UpdateRow(query<IRow>(feature).get()); }
    HRESULT DeleteFeature() noexcept override { return self().DeleteRow(); }
    HRESULT InsertFeature(IFeatureBuffer* buffer, VARIANT* oid) noexcept override {
      return self().InsertRow(query<IRowBuffer>(buffer).get(), oid);
    }

   private:
    Self& self() noexcept { return static_cast<Self&>(*this); }
  };
};

}  // namespace vorn
