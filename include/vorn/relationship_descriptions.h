// Creating a relationship class from a description that refers to its classes by name.
#pragma once

#include <vorn/data_elements.h>
#include <vorn/relationships.h>

namespace vorn {

struct ICatalogItem;
struct IDatasetName;
struct IFields;

// The rest of the data element of a relationship class. The values are those of RelationshipClassDefinition.
struct IRelationshipDescription : IRelationshipDefinition {
  static constexpr Guid iid{"98E0398C-E4DD-44A1-B00A-FCD0E097433E"};
  virtual HRESULT get_OriginClassName(BSTR* name) noexcept = 0;
  virtual HRESULT get_DestinationClassName(BSTR* name) noexcept = 0;
  virtual HRESULT get_ForwardPathLabel(BSTR* label) noexcept = 0;
  virtual HRESULT get_BackwardPathLabel(BSTR* label) noexcept = 0;
  virtual HRESULT get_OriginPrimaryKey(BSTR* name) noexcept = 0;
  virtual HRESULT get_DestinationPrimaryKey(BSTR* name) noexcept = 0;
  virtual HRESULT get_OriginForeignKey(BSTR* name) noexcept = 0;
  virtual HRESULT get_DestinationForeignKey(BSTR* name) noexcept = 0;
  virtual HRESULT get_RelatesAttachments(VARIANT_BOOL* relatesAttachments) noexcept = 0;
  virtual HRESULT get_AttributeFields(IFields** fields) noexcept = 0;  // null if there are none
};

// Implemented by workspaces.
struct IWorkspaceDescribedDatasets : Unused<IUnknown, 3, 5> {
  static constexpr Guid iid{"6C2E20FF-BE34-4BDA-9C4F-858E13258755"};
  // Like IWorkspaceDatasetCreation::CreateRelationshipClass. The description must implement IRelationshipDescription
  // (E_INVALIDARG), and supplies the name if `name` is empty. A `featureDatasetId` of -1 means the top level. `folder`
  // is the id of a catalog folder; a workspace without a catalog ignores it.
  virtual HRESULT CreateDescribedRelationshipClass(IDataElement* description, BSTR name, int32_t featureDatasetId,
                                                   const Guid& folder,
                                                   IRelationshipClass** relationshipClass) noexcept = 0;
  // Returns the name of the dataset that a catalog item describes. Fails with error::InvalidDatasetType for other
  // items.
  virtual HRESULT CreateDatasetName(ICatalogItem* item, IDatasetName** name) noexcept = 0;
};

}  // namespace vorn
