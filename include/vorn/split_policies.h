// What a class, its description and its extension can do to influence the split of a feature.
#pragma once

#include <vorn/unknown.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IArray;
struct IFeature;
struct IGeometry;
struct IRelationshipClass;
struct IRow;
struct ISet;

// Decides which pieces of a split feature keep its relationships. Pieces are compared by length or area, and the first
// of equal ones is taken. If the feature itself holds a foreign key that cannot be null, every piece keeps that key.
enum vornRelationshipSplitPolicy : int32_t {
  // vornRSPIgnore for a composite class, otherwise vornRSPLargest. So IFeatureEdit::Split, which deletes the feature,
  // also deletes its parts. Its attachments are an exception: they go to the largest piece.
  vornRSPUseDefault = 1,
  vornRSPLargest = 2,
  vornRSPSmallest = 3,
  vornRSPAll = 4,  // only the largest piece if the cardinality allows no more
  vornRSPDelete = 5,
  // The relationships are not touched. If the split deletes the feature, that has its usual effects on them.
  vornRSPIgnore = 6,
  // The largest piece keeps the related object. Every other piece of an origin is related to a copy of that object.
  vornRSPDuplicateRelated = 7,
};

// Implemented by a class extension that chooses the policies for its class, at either end of a relationship. Without
// one, an origin follows IRelationshipClass4::get_SplitPolicy and a destination follows vornRSPUseDefault.
struct IRelationshipSplitPolicyProvider : Unused<IUnknown, 3, 3> {
  static constexpr Guid iid{"A5D5E364-FEA9-11D3-A052-00C04F6BDD84"};
  virtual HRESULT get_IsActive(VARIANT_BOOL* active) noexcept = 0;
  // Returns a vornRelationshipSplitPolicy. `related` is the first row that is related to the feature.
  virtual HRESULT GetSplitPolicy(IRow* related, IRelationshipClass* relationshipClass, int32_t* policy) noexcept = 0;
};

// Implemented by a feature class whose rows are held by a feature service.
struct IFeatureServiceClass : IUnknown {
  static constexpr Guid iid{"10DA29DE-A91A-4F46-B4A8-86011145B394"};
  // If true, every split is passed to one of the next two methods.
  virtual HRESULT get_SplitsFeatures(VARIANT_BOOL* splits) noexcept = 0;
  virtual HRESULT SplitWithAttributes(IFeature* feature, IGeometry* splitter, ISet** newFeatures) noexcept = 0;
  virtual HRESULT Split(IFeature* feature, IGeometry* splitter, ISet** newFeatures) noexcept = 0;
  // Returns false if an edit session must refuse to change the shape of an existing feature.
  virtual HRESULT get_CanEditShapes(VARIANT_BOOL*) noexcept { return E_NOTIMPL; }
};

// Marks the membership (see IClassElement) in a dataset whose features must keep their identity, so that
// IFeatureEdit::Split is refused.
struct IIdentityKeepingMembership : IUnknown {
  static constexpr Guid iid{"EC451FE1-192F-4487-92B7-83B7EBCC3DB2"};
};

}  // namespace vorn
