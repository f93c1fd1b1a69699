// Default methods for a dataset that cannot be copied, deleted or renamed.
#pragma once

#include <vorn/errors.h>
#include <vorn/tables.h>

#include "framework/collections/enumerators.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// An entry of an interface list. The class supplies get_Name, get_FullName, get_Type, get_Category and
// get_Workspace, and overrides whatever else it supports. The remaining methods fail with kRefusal.
//
//   class View final : public Implements<View, DatasetDefaults<E_NOTIMPL>> {
//     HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }
//     ...
template <HRESULT kRefusal = error::NotSupported, class I = IDataset>  // I may derive from IDataset
struct DatasetDefaults {
  using Interface = I;
  template <class Self>
  struct Body : Face<Self, I> {
    HRESULT get_BrowseName(BSTR* name) noexcept override { return this->get_Name(name); }
    HRESULT put_BrowseName(BSTR) noexcept override { return refuse<IDataset>(kRefusal); }
    HRESULT get_Subsets(IEnumDataset** subsets) noexcept override {
      return produce<IDataset>(subsets, [] { return make<EmptyEnum<IEnumDataset>, IEnumDataset>(); });
    }
    HRESULT get_PropertySet(IPropertySet** properties) noexcept override {
      return refuse<IDataset>(properties, kRefusal);
    }
    HRESULT CanCopy(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
    HRESULT Copy(BSTR, IWorkspace*, IDataset** copy) noexcept override { return refuse<IDataset>(copy, kRefusal); }
    HRESULT CanDelete(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
    HRESULT Delete() noexcept override { return refuse<IDataset>(kRefusal); }
    HRESULT CanRename(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
    HRESULT Rename(BSTR) noexcept override { return refuse<IDataset>(kRefusal); }
  };
};

}  // namespace vorn
