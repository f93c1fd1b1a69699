// Relationship classes, which relate the rows of one class to those of another.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct IFeatureDataset;
struct IObject;
struct IObjectClass;
struct IQueryFilter;
struct IArray;
struct ISet;

struct IRelationshipClass : IUnknown {
  static constexpr Guid iid{"22B00693-8895-11D2-8A0D-006097AFF44E"};
  virtual HRESULT get_OriginPrimaryKey(BSTR* name) noexcept = 0;
  virtual HRESULT get_DestinationPrimaryKey(BSTR* name) noexcept = 0;
  virtual HRESULT get_OriginForeignKey(BSTR* name) noexcept = 0;
  virtual HRESULT get_DestinationForeignKey(BSTR* name) noexcept = 0;
  virtual HRESULT get_RelationshipClassID(int32_t* id) noexcept = 0;
  virtual HRESULT get_OriginClass(IObjectClass** objectClass) noexcept = 0;
  virtual HRESULT get_DestinationClass(IObjectClass** objectClass) noexcept = 0;
  virtual HRESULT get_FeatureDataset(IFeatureDataset** dataset) noexcept = 0;
  virtual HRESULT get_ForwardPathLabel(BSTR* label) noexcept = 0;
  virtual HRESULT get_BackwardPathLabel(BSTR* label) noexcept = 0;
  virtual HRESULT get_Cardinality(int32_t* cardinality) noexcept = 0;
  virtual HRESULT get_Notification(int32_t* notification) noexcept = 0;
  virtual HRESULT get_IsAttributed(VARIANT_BOOL* attributed) noexcept = 0;
  virtual HRESULT get_IsComposite(VARIANT_BOOL* composite) noexcept = 0;  // destinations are parts of their origin
};

struct IEnumRelationshipClass : IUnknown {
  static constexpr Guid iid{"22B00697-8895-11D2-8A0D-006097AFF44E"};
  virtual HRESULT Next(IRelationshipClass** relationshipClass) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};

}  // namespace vorn
