// The default event hooks, which do nothing. An object that aggregates the row can supply its own.
#pragma once

#include "rows/feature/feature_entry.h"

namespace vorn {

class RowHooks : public FeatureEntry<RowHooks, IRowEvents> {
 public:
  HRESULT OnChanged() noexcept override { return S_OK; }
  HRESULT OnDelete() noexcept override { return S_OK; }
  HRESULT OnInitialize() noexcept override { return S_OK; }
  HRESULT OnNew() noexcept override { return S_OK; }
  HRESULT OnValidate() noexcept override { return S_OK; }
};

class FeatureHooks : public FeatureEntry<FeatureHooks, IFeatureEvents> {
 public:
  HRESULT OnMerge() noexcept override { return S_OK; }
  HRESULT OnSplit() noexcept override { return S_OK; }
  HRESULT OnInitShape() noexcept override { return S_OK; }
};

}  // namespace vorn
