// The geometry column of a feature class: its geometry type, its spatial reference and the grid
// of the spatial index.
#pragma once

#include <array>
#include <vector>

#include <vorn/names.h>
#include <vorn/schema.h>
#include <vorn/spatial_reference.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"

namespace vorn {

// Keeps two separate groups of state. The column properties are plain members that the inline
// accessors read and write directly. The native index settings sit in native_ and are reached
// through getSetting and putSetting, which call native() first so that a pending settings source
// is loaded before a value is used.
class GeometryDef final : public Implements<GeometryDef, Also<IGeometryDef, IGeometryDefEdit>, IGeometryDefEdit,
                                            IGeometryDefImpl, ISqlServerSpatialIndex, Cloned, Streamed,
                                            Also<IPersist, IPersistStream>, XmlDocumented, JsonDocumented> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_GeometryDef, .name = u"GeometryDef", .xmlType = u"GeometryDef"};
  static const StreamForm<GeometryDef> streamForm;
  static const DocumentForm<GeometryDef> documentForm;
  HRESULT copyTo(GeometryDef& target);
  bool isEqual(GeometryDef& other);
  HRESULT Assign(IClone* source) noexcept override;
  HRESULT Load(IStream* stream) noexcept override;
  HRESULT Save(IStream* stream, int32_t clearDirty) noexcept override;

  HRESULT get_AvgNumPoints(int32_t* count) noexcept override { return answer(count, avgNumPoints_); }
  HRESULT get_GeometryType(vornGeometryType* type) noexcept override { return answer(type, type_); }
  HRESULT get_GridSize(int32_t level, double* size) noexcept override;
  // The count is the length of gridSizes_ itself, so there is no second counter that would have to
  // be kept in step with the sizes.
  HRESULT get_GridCount(int32_t* count) noexcept override { return answer(count, gridSizes_.size()); }
  HRESULT get_SpatialReference(ISpatialReference** reference) noexcept override;
  HRESULT get_HasZ(VARIANT_BOOL* hasZ) noexcept override { return answer(hasZ, hasZ_); }
  HRESULT get_HasM(VARIANT_BOOL* hasM) noexcept override { return answer(hasM, hasM_); }

  // A negative count is stored as 0, so putting -5 reads back as 0.
  HRESULT put_AvgNumPoints(int32_t count) noexcept override { return set(avgNumPoints_, std::max(count, 0)); }
  HRESULT put_GeometryType(vornGeometryType type) noexcept override { return set(type_, type); }
  HRESULT put_GridSize(int32_t level, double size) noexcept override;
  HRESULT put_GridCount(int32_t count) noexcept override;
  HRESULT putref_SpatialReference(ISpatialReference* reference) noexcept override {
    return set(spatialReference_, reference);
  }
  HRESULT put_HasZ(VARIANT_BOOL hasZ) noexcept override { return set(hasZ_, hasZ); }
  HRESULT put_HasM(VARIANT_BOOL hasM) noexcept override { return set(hasM_, hasM); }

  HRESULT get_InternalFlag(VARIANT_BOOL* value) noexcept override { return answer(value, internalFlag_); }
  HRESULT put_InternalFlag(VARIANT_BOOL value) noexcept override;

  HRESULT put_HasIndexSettings(VARIANT_BOOL has) noexcept override;
  // Although this is a getter, it can trigger the deferred load, as can the other getters that use
  // getSetting.
  HRESULT get_HasIndexSettings(VARIANT_BOOL* has) noexcept override { return getSetting(has, &NativeIndex::used); }
  HRESULT put_GridDensity(int32_t level, int32_t density) noexcept override;
  HRESULT get_GridDensity(int32_t level, int32_t* density) noexcept override;
  HRESULT put_CellsPerObject(int32_t cells) noexcept override;
  HRESULT get_CellsPerObject(int32_t* cells) noexcept override {
    return getSetting(cells, &NativeIndex::cellsPerObject);
  }
  HRESULT put_HasBoundingBox(VARIANT_BOOL has) noexcept override;
  HRESULT get_HasBoundingBox(VARIANT_BOOL* has) noexcept override {
    return getSetting(has, &NativeIndex::hasBoundingBox);
  }
  HRESULT putref_BoundingBox(IUnknown* box) noexcept override;
  HRESULT get_BoundingBox(IUnknown** box) noexcept override { return getSetting(box, &NativeIndex::boundingBox); }
  HRESULT putref_SettingsSource(IName* source) noexcept override;

 private:
  // The settings of a database's native grid index. They are read from the database, not persisted.
  struct NativeIndex {
    VARIANT_BOOL used = VARIANT_FALSE;
    // The number of levels is fixed at four here, whereas gridSizes_ can vary in length.
    std::array<int32_t, 4> densities{1, 1, 1, 1};
    int32_t cellsPerObject = 16;
    // This starts as true while boundingBox starts as null, so the flag alone does not prove that
    // a box is there.
    VARIANT_BOOL hasBoundingBox = VARIANT_TRUE;
    Ref<IUnknown> boundingBox;
    bool operator==(const NativeIndex& other) const noexcept;
  };
  // Returns the settings, first loading them from the settings source if one is pending. Throws if memory runs out.
  NativeIndex& native();
  // native() can throw, and an exception leaving a noexcept function would end the program. The
  // call is therefore made inside the function passed to produce, not before it.
  template <class Out, class T>
  HRESULT getSetting(Out* out, T NativeIndex::*setting) noexcept {
    return produce(out, [&] { return native().*setting; });
  }
  // The assignment goes through native(), so a pending source is loaded before the new value is
  // written. Writing to native_ directly would let that later load replace the value.
  template <class T>
  HRESULT putSetting(T NativeIndex::*setting, const T& value) noexcept {
    return guard([&] { native().*setting = value; });
  }
  // This part of the copy may throw, unlike copyIndexTo. The latter is noexcept and relies on its
  // caller to have loaded the settings, because the load itself can throw.
  void copyColumnTo(GeometryDef& target);
  void copyIndexTo(GeometryDef& target) noexcept;  // the settings must have been loaded

  HRESULT writeGridSizes(const DocumentPlace& place) const noexcept;
  HRESULT readGridSizes(const DocumentPlace& place) noexcept;

  int32_t avgNumPoints_ = 0;
  std::vector<double> gridSizes_;  // one for each level
  // A new definition has the null geometry type until one is put or loaded.
  vornGeometryType type_ = vornGeometryNull;
  Ref<ISpatialReference> spatialReference_;
  VARIANT_BOOL hasZ_ = VARIANT_FALSE, hasM_ = VARIANT_FALSE;
  VARIANT_BOOL internalFlag_ = VARIANT_TRUE;
  // Read this through native() unless the settings are known to be loaded. Until then it may still
  // hold the defaults above.
  NativeIndex native_;
  // Where native() gets the settings from. The load waits until a setting is needed, so putting a
  // source and reading its settings are separate steps that can fail separately.
  Ref<IName> settingsSource_;
};

}  // namespace vorn
