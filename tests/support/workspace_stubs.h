#pragma once

#include <vorn/workspace.h>

namespace vorn {

// The methods of IWorkspaceOpen, for test classes that need few of them. Base is that interface or derives from it.
template <class Base>
struct OpenStubs : Base {
  using Base::Base;
  HRESULT OpenTable(BSTR, ITable**) noexcept override { return E_NOTIMPL; }
  HRESULT CreateTable(BSTR, IFields*, IUID*, IUID*, BSTR, ITable**) noexcept override { return E_NOTIMPL; }
  HRESULT OpenFeatureClass(BSTR, IFeatureClass**) noexcept override { return E_NOTIMPL; }
  HRESULT CreateFeatureClass(BSTR, IFields*, IUID*, IUID*, int32_t, BSTR, BSTR, IFeatureClass**) noexcept override {
    return E_NOTIMPL;
  }
  HRESULT OpenFeatureDataset(BSTR, IFeatureDataset**) noexcept override { return E_NOTIMPL; }
  HRESULT CreateFeatureDataset(BSTR, ISpatialReference*, IFeatureDataset**) noexcept override { return E_NOTIMPL; }
  HRESULT CreateQueryDefinition(IQueryDefinition**) noexcept override { return E_NOTIMPL; }
  HRESULT OpenQuery(BSTR, IQueryDefinition*, IUnknown**) noexcept override { return E_NOTIMPL; }
  HRESULT OpenRelationshipClass(BSTR, IUnknown**) noexcept override { return E_NOTIMPL; }
};

}  // namespace vorn
