// A copy in memory of the features in one rectangle, for repeated searches there.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct ICursor;
struct IEnvelope;
struct IFeature;
struct IFeatureClass;
struct IQueryFilter;
struct IRowBuffer;
struct ISpatialFilter;
struct ITrackCancel;

// Create CLSID_SpatialCache, then set the class, set the extent, fill, and search. The cache does not notice changes
// to the class: report them with AddFeature, UpdateFeature and RemoveFeature. But a feature that was deleted through
// the object in the cache is not found any more.
//
// If the setting LogSpatialCache under HKEY_CURRENT_USER\Software\VORN\Duzizidudod is not 0, each fill appends its
// times and memory use to CacheBuild.txt in the temporary directory.
struct ISpatialCache : IUnknown {
  static constexpr Guid iid{"6CCCFCF1-5139-11D3-8A8B-000000000000"};
  // Despite the name, the cache holds NO REFERENCE to the class. Keep the class alive while the cache is used.
  virtual HRESULT putref_FeatureClass(IFeatureClass* featureClass) noexcept = 0;
  virtual HRESULT get_IsFilled(VARIANT_BOOL* filled) noexcept = 0;
  virtual HRESULT QueryExtent(IEnvelope* extent) noexcept = 0;  // in the class's spatial reference
  // Both setters project a copy to the class's spatial reference, and return E_FAIL while the cache is filled. A null
  // filter, or one without a geometry, empties the extent.
  virtual HRESULT put_Extent(IEnvelope* extent) noexcept = 0;
  virtual HRESULT SetExtentFromFilter(ISpatialFilter* filter) noexcept = 0;
  // Returns true if the filter's geometry lies inside the extent, as Search requires.
  virtual HRESULT get_CoversFilter(ISpatialFilter* filter, VARIANT_BOOL* covers) noexcept = 0;
  virtual HRESULT EmptyCache() noexcept = 0;  // keeps the class and the extent
  // Reads the features whose bounds meet the extent; a filled cache is emptied first. `tracker` may be null. A
  // cancelled fill returns S_OK and leaves the cache empty and not filled, as does every failure. Fails with
  // error::CacheExtentEmpty, or with E_OUTOFMEMORY when less than a tenth of the memory is left.
  virtual HRESULT FillCache(ITrackCancel* tracker) noexcept = 0;
  // Keeps the caller's object, which must not be a recycled one, and projects it to the class's spatial reference.
  // Returns S_FALSE if the feature has no shape, lies outside the extent, or its ObjectID is in the cache already.
  virtual HRESULT AddFeature(IFeature* feature) noexcept = 0;
  // Replaces the feature with the same ObjectID, or acts as AddFeature if there is none. A feature that has left the
  // extent is removed; so is one without a shape, with S_FALSE.
  virtual HRESULT UpdateFeature(IFeature* feature) noexcept = 0;
  virtual HRESULT RemoveFeature(IFeature* feature) noexcept = 0;  // S_OK even if it is not in the cache
  // Opens a read-only feature cursor. The filter must be a spatial filter that the cache covers (E_FAIL). Also fails if
  // the class has lost or replaced a field since the cache was filled. The filter's FID set and output spatial
  // reference apply, and with `useWhereClause` its where clause, which may not have a subquery (error::InvalidSql,
  // error::ColumnNotFound). Sub-fields and ordering are ignored. The cursor returns the cache's own feature objects, or
  // copies if it has to project them. After changing the shape of one, call UpdateFeature: until then the cache looks
  // for it at its old place.
  virtual HRESULT Search(IQueryFilter* filter, VARIANT_BOOL useWhereClause, ICursor** cursor) noexcept = 0;
};

// Implemented by a feature class that has a faster way than Search to read many features for a cache.
struct IBatchedFeatures : IUnknown {
  static constexpr Guid iid{"929C27B3-5978-11D3-9F79-00C04F6BDF0C"};
  virtual HRESULT SearchBatch(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
  // Returns true if the class wants to be notified of the rows that an edit session's cursors write.
  virtual HRESULT get_WantsChanges(VARIANT_BOOL*) noexcept { return E_NOTIMPL; }
  virtual HRESULT OnRowsInserted(VARIANT) noexcept { return E_NOTIMPL; }  // an array of ObjectIDs, VT_ARRAY | VT_I8
  virtual HRESULT OnRowInserted(IRowBuffer*) noexcept { return E_NOTIMPL; }
  virtual HRESULT OnRowUpdated(IRowBuffer*) noexcept { return E_NOTIMPL; }
  virtual HRESULT OnRowDeleted(IRowBuffer*) noexcept { return E_NOTIMPL; }  // carries only the ObjectID
};

}  // namespace vorn
