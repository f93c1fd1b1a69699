// What describes a search: which rows, which columns, in which form.
#pragma once

#include "interfaces/class_ids.h"
#include "interfaces/unknown.h"

namespace vorn {

// These interfaces only declare what a search can be told; none of them has a method that runs it.
// IQueryFilter carries the columns and the where clause, and its numbered successors and
// ISpatialFilter derive from it, so a pointer to one of them serves wherever an IQueryFilter is
// wanted. The id set, the prefix and postfix clauses and the options derive from IUnknown instead,
// so an object has to be asked for them with QueryInterface, which may fail.
struct IFIDSet;
struct IFilterDefs;
struct IGeometry;
struct IPropertySet;
struct ISpatialReference;
struct ITimeOffset;

struct IQueryFilter : IUnknown {
  static constexpr Guid iid{"FDFEBD93-ED75-11D0-9A95-080009EC734B"};
  virtual HRESULT get_SubFields(BSTR* fields) noexcept = 0;
  virtual HRESULT put_SubFields(BSTR fields) noexcept = 0;
  virtual HRESULT AddField(BSTR name) noexcept = 0;
  virtual HRESULT get_WhereClause(BSTR* clause) noexcept = 0;
  virtual HRESULT put_WhereClause(BSTR clause) noexcept = 0;
  // The reference is read and set by field name, so output for two fields takes two calls.
  virtual HRESULT get_OutputSpatialReference(BSTR fieldName, ISpatialReference** reference) noexcept = 0;
  virtual HRESULT putref_OutputSpatialReference(BSTR fieldName, ISpatialReference* reference) noexcept = 0;
};
// An iid promises callers one exact order of methods. Additions therefore go into a further
// derived interface with its own iid, as here, and the inherited slots stay where they are.
struct IQueryFilter2 : IQueryFilter {
  static constexpr Guid iid{"E5B21410-17A6-11D4-9F4B-00C04F79927C"};
  virtual HRESULT get_Resolution(double* resolution) noexcept = 0;
  virtual HRESULT put_Resolution(double resolution) noexcept = 0;
};
struct IQueryFilter3 : IQueryFilter2 {
  static constexpr Guid iid{"F0326ED2-17D1-4D04-A4C2-FD7B22C2836F"};
  virtual HRESULT get_OutputTimeOffset(ITimeOffset** offset) noexcept = 0;
  virtual HRESULT putref_OutputTimeOffset(ITimeOffset* offset) noexcept = 0;
};

// Only rows whose object id is in the set.
struct IQueryFilterFIDSet : IUnknown {
  static constexpr Guid iid{"4430BBBE-47B7-11D4-9F52-00C04F79927C"};
  virtual HRESULT get_FIDSet(IFIDSet** ids) noexcept = 0;
  virtual HRESULT putref_FIDSet(IFIDSet* ids) noexcept = 0;
};

struct IQueryFilterDefinition : IUnknown {
  static constexpr Guid iid{"90F3C7CA-30D5-454B-AB33-FB869991EDFE"};
  virtual HRESULT get_PostfixClause(BSTR* clause) noexcept = 0;
  virtual HRESULT put_PostfixClause(BSTR clause) noexcept = 0;
  virtual HRESULT get_FilterDefs(IFilterDefs** definitions) noexcept = 0;
  virtual HRESULT putref_FilterDefs(IFilterDefs* definitions) noexcept = 0;
};
struct IQueryFilterDefinition2 : IQueryFilterDefinition {
  static constexpr Guid iid{"45096447-06FF-4E5E-A260-9213E009AF29"};
  virtual HRESULT get_PrefixClause(BSTR* clause) noexcept = 0;
  virtual HRESULT put_PrefixClause(BSTR clause) noexcept = 0;
};
struct IQueryFilterDefinition3 : IQueryFilterDefinition2 {
  static constexpr Guid iid{"ADFE656B-A187-4CD2-ADD3-4F067F61D986"};
  // The offset is a number of rows that are skipped; -1 means unset for both.
  virtual HRESULT GetOffsetAndLimit(int32_t* offset, int32_t* limit) noexcept = 0;
  // Both numbers are set by the same call, so to change one, read the pair first and hand the
  // other back. For example, (20, -1) skips 20 rows and leaves the limit unset.
  virtual HRESULT SetOffsetAndLimit(int32_t offset, int32_t limit) noexcept = 0;
};

struct IQueryFilterOptions : IUnknown {
  static constexpr Guid iid{"4A04EFE3-7383-48C4-AF08-E0A359A327CD"};
  virtual HRESULT get_Options(IPropertySet** options) noexcept = 0;
  virtual HRESULT putref_Options(IPropertySet* options) noexcept = 0;
};

// The values are written out and the width is fixed at 32 bits because they cross the interface as
// plain numbers; renumbering would change what compiled callers ask for.
enum vornSpatialRelEnum : int32_t {
  vornSpatialRelUndefined = 0,  // no spatial condition
  vornSpatialRelIntersects = 1,
  vornSpatialRelEnvelopeIntersects = 2,
  vornSpatialRelIndexIntersects = 3,
  vornSpatialRelTouches = 4,
  vornSpatialRelOverlaps = 5,
  vornSpatialRelCrosses = 6,
  // Direction matters in this pair: with a country as the filter's geometry, a city's shape is
  // found by Within, not by Contains.
  vornSpatialRelWithin = 7,    // the shape lies within the filter's geometry
  vornSpatialRelContains = 8,  // the shape contains the filter's geometry
  vornSpatialRelRelation = 9,  // the description's pattern holds
};
enum vornSearchOrder : int32_t { vornSearchOrderSpatial = 0, vornSearchOrderAttribute = 1 };

// This branches off IQueryFilter itself, not off IQueryFilter2 or 3, so the resolution and the
// time offset can't be called through an ISpatialFilter pointer.
struct ISpatialFilter : IQueryFilter {
  static constexpr Guid iid{"FDFEBD94-ED75-11D0-9A95-080009EC734B"};
  virtual HRESULT get_SearchOrder(vornSearchOrder* order) noexcept = 0;
  virtual HRESULT put_SearchOrder(vornSearchOrder order) noexcept = 0;
  virtual HRESULT get_SpatialRel(vornSpatialRelEnum* relation) noexcept = 0;
  virtual HRESULT put_SpatialRel(vornSpatialRelEnum relation) noexcept = 0;
  virtual HRESULT get_Geometry(IGeometry** geometry) noexcept = 0;
  virtual HRESULT putref_Geometry(IGeometry* geometry) noexcept = 0;
  // Geometry and ownership flag arrive together here, while putref_Geometry takes no flag. The
  // flag has a getter below but no setter of its own.
  virtual HRESULT SetGeometryEx(IGeometry* geometry, VARIANT_BOOL owns) noexcept = 0;
  virtual HRESULT get_FilterOwnsGeometry(VARIANT_BOOL* owns) noexcept = 0;
  virtual HRESULT get_GeometryField(BSTR* name) noexcept = 0;
  virtual HRESULT put_GeometryField(BSTR name) noexcept = 0;
  virtual HRESULT get_SpatialRelDescription(BSTR* description) noexcept = 0;
  virtual HRESULT put_SpatialRelDescription(BSTR description) noexcept = 0;
};

}  // namespace vorn
