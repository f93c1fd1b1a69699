// Default methods for a dataset that cannot be copied, deleted or renamed.
#pragma once

#include <vorn/errors.h>
#include <vorn/tables.h>

#include "framework/collections/enumerators.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// The results in which such datasets differ.
struct DatasetResults {
  HRESULT unsupported = error::NotSupported;
  HRESULT noSubsets = S_OK;  // of returning an empty enumerator
};

// An entry of an interface list. The class supplies get_Name, get_FullName, get_Type, get_Category and
// get_Workspace, and overrides whatever else it supports.
//
//   class View final : public Implements<View, DatasetDefaults<DatasetResults{.unsupported = E_NOTIMPL}>> {
//     HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }
//     ...
template <DatasetResults kResults = DatasetResults{}, class I = IDataset>  // I may derive from IDataset
struct DatasetDefaults {
  using Interface = I;
  template <class Self>
  struct Body : Face<Self, I> {
    HRESULT get_BrowseName(BSTR* name) noexcept override { return this->get_Name(name); }
    HRESULT put_BrowseName(BSTR) noexcept override { return refuse<IDataset>(kResults.unsupported); }
    HRESULT get_Subsets(IEnumDataset** subsets) noexcept override {
      RETURN_IF_FAILED(produce<IDataset>(subsets, [] { return make<EmptyEnum<IEnumDataset>, IEnumDataset>(); }));
      return kResults.noSubsets;
    }
    HRESULT get_PropertySet(IPropertySet** properties) noexcept override {
      return refuse<IDataset>(properties, kResults.unsupported);
    }
    HRESULT CanCopy(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
    HRESULT Copy(BSTR, IWorkspace*, IDataset** copy) noexcept override {
      return refuse<IDataset>(copy, kResults.unsupported);
    }
    HRESULT CanDelete(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
    HRESULT Delete() noexcept override { return refuse<IDataset>(kResults.unsupported); }
    HRESULT CanRename(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
    HRESULT Rename(BSTR) noexcept override { return refuse<IDataset>(kResults.unsupported); }
  };
};

}  // namespace vorn
