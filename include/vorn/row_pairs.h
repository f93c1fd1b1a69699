// The implementations of IRelClassEnumRowPairs that relationship classes return.
#pragma once

#include <vorn/relationships.h>

namespace vorn {

// Makes the pairs of a simple relationship class with one search, and holds the related rows in memory.
//
// `originKey` is the index of the key field in the origin class, and `destinationKey` that in the destination class.
// The two spare indexes are ignored, and so is the FID set of the filter. The other arguments are those of
// EnumRelatedPairsEx. No sources give E_FAIL.
struct ISimpleRelationshipClassEnumRowPairsFactoryImpl : IUnknown {
  static constexpr Guid iid{"22C1A1BA-10FA-4249-89D2-E7C0E0555D95"};
  virtual HRESULT CreateFromArray(IRelationshipClass* relationshipClass, IArray* sources, int32_t originKey,
                                  int32_t originSpare, int32_t destinationKey, int32_t destinationSpare,
                                  VARIANT_BOOL allRelated, IQueryFilter* filter,
                                  IRelClassEnumRowPairs** pairs) noexcept = 0;
  virtual HRESULT CreateFromSet(IRelationshipClass* relationshipClass, ISet* sources, int32_t originKey,
                                int32_t originSpare, int32_t destinationKey, int32_t destinationSpare,
                                VARIANT_BOOL allRelated, IQueryFilter* filter,
                                IRelClassEnumRowPairs** pairs) noexcept = 0;
};

// Implemented by the enumerators of that factory. Neither method searches again. The enumerators also implement
// IObjectClassEvents: if they are connected to the related class, they follow its created and deleted rows.
struct ISimpleRelClassEnumRowPairsImpl : IUnknown {
  static constexpr Guid iid{"2B025725-460D-41B0-8F8D-75971029A22C"};
  // Replaces the sources and resets. Returns S_FALSE and changes nothing unless the array starts with a row.
  virtual HRESULT SetSourceObjects(IArray* sources) noexcept = 0;
  // Returns S_FALSE and null if no row is related to this source.
  virtual HRESULT GetRelatedRows(IUnknown* source, ISet** related) noexcept = 0;
};

// Like the factory, but searches once for each 100 sources, as the enumeration reaches them. If the filter has an
// offset, a limit or a grouping, all sources form one batch. No sources give E_INVALIDARG. The key indexes are
// resolved at once, so the classes may gain and lose other fields during the enumeration.
struct IBatchedSimpleRelClassEnumRowPairsImpl : IUnknown {
  static constexpr Guid iid{"DBD6654D-C00E-4E45-9D38-14D08AED15CA"};
  virtual HRESULT InitFromArray(IRelationshipClass* relationshipClass, IArray* sources, int32_t originKey,
                                int32_t originSpare, int32_t destinationKey, int32_t destinationSpare,
                                VARIANT_BOOL allRelated, IQueryFilter* filter) noexcept = 0;
  virtual HRESULT InitFromSet(IRelationshipClass* relationshipClass, ISet* sources, int32_t originKey,
                              int32_t originSpare, int32_t destinationKey, int32_t destinationSpare,
                              VARIANT_BOOL allRelated, IQueryFilter* filter) noexcept = 0;
};

// Fills a list of pairs that is read through IRelClassEnumRowPairs.
struct IAttributedRelClassEnumRowPairsImpl : IUnknown {
  static constexpr Guid iid{"0BE6DD68-7801-467D-964C-361E3EC6EEEB"};
  virtual HRESULT AddPair(IRow* source, IRow* related) noexcept = 0;  // either may be null
};

// A list of pairs that is filled and read through one interface.
struct IEnumRowPairsImpl : IUnknown {
  static constexpr Guid iid{"288328BA-F1D2-4100-8059-139B27EABEFC"};
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT Next(IRow** first, IRow** second) noexcept = 0;   // S_FALSE at the end
  virtual HRESULT AddPair(IRow* first, IRow* second) noexcept = 0;  // E_POINTER for a null row
};

}  // namespace vorn
