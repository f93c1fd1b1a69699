// IFeatureClass and IFeatureCursor. Their methods are those of ITable and ICursor, but return features in place of
// rows.
#pragma once

#include <vorn/tables.h>

#include "component.h"

namespace postgres {

// A class that derives from this supplies the ITable methods, and the feature methods here forward
// to them. Where an object comes back, the table's method fills a pointer of the row type and
// answerAs hands it on under the feature type, so rows, buffers and cursors must offer both
// interfaces.
struct FeatureClassBase : ITable, IFeatureClass {
  // Hides any iid of the bases, because a name found in both would be ambiguous here.
  static constexpr Guid iid = ITable::iid;
  using ITable::Insert, ITable::Search, ITable::Update;

  HRESULT CreateFeature(IFeature** feature) noexcept override {
    return answerAs<IRow>(feature, [&](IRow** row) { return CreateRow(row); });
  }
  HRESULT GetFeature(int64_t oid, IFeature** feature) noexcept override {
    return answerAs<IRow>(feature, [&](IRow** row) { return GetRow(oid, row); });
  }
  HRESULT GetFeatures(VARIANT oids, VARIANT_BOOL recycling, IFeatureCursor** cursor) noexcept override {
    return answerAs<ICursor>(cursor, [&](ICursor** rows) { return GetRows(oids, recycling, rows); });
  }
  HRESULT CreateFeatureBuffer(IFeatureBuffer** buffer) noexcept override {
    return answerAs<IRowBuffer>(buffer, [&](IRowBuffer** row) { return CreateRowBuffer(row); });
  }
  HRESULT FeatureCount(IQueryFilter* filter, int64_t* count) noexcept override { return RowCount(filter, count); }
  // The type of rows, ICursor**, selects ITable's overload, so this does not call itself. The
  // overrides here would hide that overload without the using-declaration above.
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) noexcept override {
    return answerAs<ICursor>(cursor, [&](ICursor** rows) { return Search(filter, recycling, rows); });
  }
  HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) noexcept override {
    return answerAs<ICursor>(cursor, [&](ICursor** rows) { return Update(filter, recycling, rows); });
  }
  HRESULT Insert(VARIANT_BOOL buffered, IFeatureCursor** cursor) noexcept override {
    return answerAs<ICursor>(cursor, [&](ICursor** rows) { return Insert(buffered, rows); });
  }
  HRESULT get_FeatureType(int32_t* type) noexcept override { return answer(type, kSimpleFeatureType); }
  // Must stay the column name that fieldOf in schema.cpp turns into the geometry field.
  HRESULT get_ShapeFieldName(BSTR* name) noexcept override { return answerText(name, u"shape"); }
  HRESULT get_FeatureClassID(int32_t* id) noexcept override { return get_ObjectClassID(id); }
};

// The row methods do the work, so a cursor has one position, whichever of its two interfaces moves
// it.
struct FeatureCursorBase : ICursor, IFeatureCursor {
  static constexpr Guid iid = ICursor::iid;

  HRESULT NextFeature(IFeature** feature) noexcept override {
    return answerAs<IRow>(feature, [&](IRow** row) { return NextRow(row); });
  }
  HRESULT UpdateFeature(IFeature* feature) noexcept override { return UpdateRow(feature); }
  HRESULT DeleteFeature() noexcept override { return DeleteRow(); }
  HRESULT InsertFeature(IFeatureBuffer* buffer, VARIANT* oid) noexcept override { return InsertRow(buffer, oid); }
};

}  // namespace postgres
