// The methods that this back end leaves out, in classes from which the others derive. Remove a method here and write it
// in the table or workspace to support it.
#pragma once

#include <vorn/collections.h>
#include <vorn/workspace.h>

#include "feature_class.h"

namespace postgres {

// Supplies fixed answers for interface methods, so that a class derived from one of these bases
// writes just the remaining ones. Questions get a successful answer: false for whether something
// can be done, null for an absent object, -1 for an id. Methods that would have to act or hand out
// something return error::NotSupported and leave their out parameters untouched. get_BrowseName
// alone depends on the derived class, because it forwards to the virtual get_Name.
struct DatasetBase : IDataset {
  HRESULT get_BrowseName(BSTR* name) noexcept override { return get_Name(name); }
  HRESULT put_BrowseName(BSTR) noexcept override { return error::NotSupported; }
  HRESULT get_Subsets(IEnumDataset**) noexcept override { return error::NotSupported; }
  HRESULT get_PropertySet(IPropertySet**) noexcept override { return error::NotSupported; }
  HRESULT CanCopy(VARIANT_BOOL* can) noexcept override { return answer(can, VARIANT_FALSE); }
  HRESULT Copy(BSTR, IWorkspace*, IDataset**) noexcept override { return error::NotSupported; }
  HRESULT CanDelete(VARIANT_BOOL* can) noexcept override { return answer(can, VARIANT_FALSE); }
  HRESULT Delete() noexcept override { return error::NotSupported; }
  HRESULT CanRename(VARIANT_BOOL* can) noexcept override { return answer(can, VARIANT_FALSE); }
  HRESULT Rename(BSTR) noexcept override { return error::NotSupported; }
};

// A table whose schema is changed only with SQL.
struct TableBase : FeatureClassBase {
  HRESULT AddField(IField*) noexcept override { return error::NotSupported; }
  HRESULT DeleteField(IField*) noexcept override { return error::NotSupported; }
  HRESULT AddIndex(IIndex*) noexcept override { return error::NotSupported; }
  HRESULT DeleteIndex(IIndex*) noexcept override { return error::NotSupported; }
  // Absence is reported as null and not as an error, so a caller has to test the pointer as well
  // as the result.
  HRESULT get_EXTCLSID(IUID** clsid) noexcept override { return answer(clsid, nullptr); }
  HRESULT get_Extension(IUnknown** extension) noexcept override { return answer(extension, nullptr); }
  HRESULT get_ExtensionProperties(IPropertySet** properties) noexcept override { return answer(properties, nullptr); }
  // Each table answers the same -1, so this number cannot tell two tables apart.
  HRESULT get_ObjectClassID(int32_t* id) noexcept override { return answer(id, -1); }
  HRESULT get_RelationshipClasses(int32_t, IEnumRelationshipClass** classes) noexcept override {
    return answer(classes, nullptr);
  }
  HRESULT get_AreaField(IField** field) noexcept override { return answer(field, nullptr); }
  HRESULT get_LengthField(IField** field) noexcept override { return answer(field, nullptr); }
  // Null agrees with WorkspaceOpenBase, which neither opens nor creates feature datasets.
  HRESULT get_FeatureDataset(IFeatureDataset** dataset) noexcept override { return answer(dataset, nullptr); }
};

// The methods for opening and creating tables and feature classes stay abstract here, and the
// workspace implements them.
struct WorkspaceOpenBase : IWorkspaceOpen {
  HRESULT OpenFeatureDataset(BSTR, IFeatureDataset**) noexcept override { return error::NotSupported; }
  HRESULT CreateFeatureDataset(BSTR, ISpatialReference*, IFeatureDataset**) noexcept override {
    return error::NotSupported;
  }
  HRESULT CreateQueryDefinition(IQueryDefinition**) noexcept override { return error::NotSupported; }
  HRESULT OpenQuery(BSTR, IQueryDefinition*, IUnknown**) noexcept override { return error::NotSupported; }
  HRESULT OpenRelationshipClass(BSTR, IUnknown**) noexcept override { return error::NotSupported; }
};

}  // namespace postgres
