/*
 * Holds the properties of a geometry column and the settings of its native spatial index. The
 * settings can come from a settings source, which is opened when they are first needed: native()
 * fills them in and drops the source, so code that needs current settings must go through it
 * rather than read native_. A clone takes over a pending source unopened, while Assign and the
 * comparison may load it. The stream and document forms contain the column properties but neither
 * the index settings nor the internal flag.
 */
#include "schema/fields/geometry_def.h"

#include <utility>

#include <vorn/workspace.h>

#include "core/schema/geometry_types.h"
#include "framework/collections/list_size.h"
#include "framework/streams/stream.h"

namespace vorn {

HRESULT GeometryDef::get_GridSize(int32_t level, double* size) noexcept {
  // Grid levels count from 0, unlike the density levels below, which count from 1.
  if (level < 0 || level >= std::ssize(gridSizes_)) return E_INVALIDARG;
  return answer(size, gridSizes_[level]);
}

HRESULT GeometryDef::put_GridSize(int32_t level, double size) noexcept {
  if (level < 0 || level >= std::ssize(gridSizes_)) return E_INVALIDARG;
  return set(gridSizes_[level], size);
}

HRESULT GeometryDef::put_GridCount(int32_t count) noexcept {
  RETURN_IF_FAILED(resetList(gridSizes_, count));
  dirty_ = true;
  return S_OK;
}

HRESULT GeometryDef::get_SpatialReference(ISpatialReference** reference) noexcept {
  // The caller's pointer is written even when there is no reference, and the error follows.
  RETURN_IF_FAILED(answer(reference, spatialReference_));
  return spatialReference_ ? S_OK : refuse<IWorkspaceOpen>(error::NoSpatialReference);  // callers expect this IID
}

HRESULT GeometryDef::put_InternalFlag(VARIANT_BOOL value) noexcept {
  // The flag is in neither persisted form, and setting it leaves dirty_ alone.
  internalFlag_ = value;
  return S_OK;
}

// --- The native spatial index --------------------------------------------------------------------------

GeometryDef::NativeIndex& GeometryDef::native() {
  Ref<IUnknown> object;
  // If the source cannot be opened, it is kept. The current settings are returned, and the next
  // call tries to open it again.
  if (!settingsSource_ || !hasValue(settingsSource_->Open(object.out()))) return native_;
  const Ref<IName> source = std::exchange(settingsSource_, nullptr);  // Fill calls the setters, which call native()
  const auto filler = query<ISpatialIndexFiller>(object);
  // An object that is no filler counts as success and leaves the settings as they are. The source
  // is then gone, as it is after a failure other than lack of memory.
  const HRESULT filled = filler ? filler->Fill(this) : S_OK;
  if (filled == E_OUTOFMEMORY) settingsSource_ = source;  // the next call tries again
  tolerate(filled);
  return native_;
}

HRESULT GeometryDef::put_HasIndexSettings(VARIANT_BOOL has) noexcept {
  // The setting comes first, so a failure leaves the internal flag unchanged. Switching the
  // settings off does not restore the flag.
  RETURN_IF_FAILED(putSetting(&NativeIndex::used, has));
  if (has) internalFlag_ = VARIANT_FALSE;
  return S_OK;
}

HRESULT GeometryDef::put_GridDensity(int32_t level, int32_t density) noexcept {
  // Level 1 is stored at index 0. The check reads native_ directly, so an invalid level does not
  // load the settings.
  if (level < 1 || level > std::ssize(native_.densities)) return E_INVALIDARG;
  return guard([&] { native().densities[level - 1] = density; });
}

HRESULT GeometryDef::get_GridDensity(int32_t level, int32_t* density) noexcept {
  if (level < 1 || level > std::ssize(native_.densities)) return E_INVALIDARG;
  // Even this getter can open the settings source and change the object.
  return produce(density, [&] { return native().densities[level - 1]; });
}

HRESULT GeometryDef::put_CellsPerObject(int32_t cells) noexcept {
  return putSetting(&NativeIndex::cellsPerObject, cells);
}

HRESULT GeometryDef::put_HasBoundingBox(VARIANT_BOOL has) noexcept {
  return putSetting(&NativeIndex::hasBoundingBox, has);
}

HRESULT GeometryDef::putref_BoundingBox(IUnknown* box) noexcept {
  // A null box is refused. Whether the box applies is a separate setting, put_HasBoundingBox.
  return box ? putSetting(&NativeIndex::boundingBox, Ref(box)) : E_POINTER;
}

HRESULT GeometryDef::putref_SettingsSource(IName* source) noexcept {
  // Nothing is opened yet, so a bad source goes unnoticed until the settings are needed.
  settingsSource_ = source;
  return S_OK;
}

bool GeometryDef::NativeIndex::operator==(const NativeIndex& other) const noexcept {
  if (used != other.used) return false;
  // Two unused indexes are equal whatever their other members contain. In the same way, the boxes
  // are compared only if they apply.
  if (!used) return true;
  if (cellsPerObject != other.cellsPerObject || densities != other.densities || hasBoundingBox != other.hasBoundingBox)
    return false;
  return !hasBoundingBox || equalObjects(boundingBox.get(), other.boundingBox.get());
}

// --- Copy and comparison -------------------------------------------------------------------------------

// If the point count or the grid was never set, the target keeps its own. Only the grid can fail to be copied.
void GeometryDef::copyColumnTo(GeometryDef& target) {
  // This copy can throw, so it comes first: a failure leaves the target unchanged.
  if (!gridSizes_.empty()) target.gridSizes_ = gridSizes_;
  if (avgNumPoints_ != 0) target.avgNumPoints_ = avgNumPoints_;
  target.hasZ_ = hasZ_;
  target.hasM_ = hasM_;
  target.type_ = type_;
  // Both objects then share one spatial reference object.
  target.spatialReference_ = spatialReference_;
  target.dirty_ = true;
}

void GeometryDef::copyIndexTo(GeometryDef& target) noexcept {
  if (native_.used) {
    target.native_ = native_;
    target.internalFlag_ = VARIANT_FALSE;
  } else {
    // The other settings of the target remain, but the comparison ignores them while the index is
    // unused.
    target.native_.used = VARIANT_FALSE;
  }
}

HRESULT GeometryDef::copyTo(GeometryDef& target) {
  copyColumnTo(target);
  // Must precede copyIndexTo, which clears the target's flag if the index settings are used.
  target.internalFlag_ = internalFlag_;
  target.settingsSource_ = settingsSource_;  // the copy loads its settings on first use
  // While a source is pending, native_ does not hold its settings yet, so there is nothing useful
  // to copy.
  if (!settingsSource_) copyIndexTo(target);
  return S_OK;
}

// Unlike a clone, this object keeps its settings source, and the internal flag is not copied.
HRESULT GeometryDef::Assign(IClone* source) noexcept {
  if (!source) return E_POINTER;
  // The source must be of this class, because its members are read directly.
  GeometryDef* other = implementationOf<GeometryDef>(source);
  if (!other) return E_FAIL;
  return guard([&] {
    // If this object has a pending source, that source will supply the index settings. Those of
    // the other object are then neither loaded nor copied.
    if (!settingsSource_) other->native();  // loading the settings can fail, so it comes first
    other->copyColumnTo(*this);
    if (!settingsSource_) other->copyIndexTo(*this);
  });
}

bool GeometryDef::isEqual(GeometryDef& other) {
  if (avgNumPoints_ != other.avgNumPoints_ || hasZ_ != other.hasZ_ || hasM_ != other.hasM_ || type_ != other.type_ ||
      gridSizes_ != other.gridSizes_)
    return false;
  if (spatialReference_ || other.spatialReference_)
    return equalObjects(spatialReference_.get(), other.spatialReference_.get());
  // Loads pending settings on both sides, so an object that has not opened its source can equal
  // one that has. Loading can throw.
  return native() == other.native();
}

// --- Persisted forms -----------------------------------------------------------------------------------

namespace {

// Documents hold the first three levels only.
const ElementName kGridSizeNames[] = {
    {u"GridSize0", u"gridSize0"}, {u"GridSize1", u"gridSize1"}, {u"GridSize2", u"gridSize2"}};

}  // namespace

// The stream holds every grid level, while documents stop after three.
const StreamForm<GeometryDef> GeometryDef::streamForm({1}, {
                                                               &GeometryDef::avgNumPoints_,
                                                               &GeometryDef::gridSizes_,
                                                               &GeometryDef::type_,
                                                               &GeometryDef::spatialReference_,
                                                               &GeometryDef::hasZ_,
                                                               &GeometryDef::hasM_,
                                                           });

// Load and Save do not report why the stream failed.
HRESULT GeometryDef::Load(IStream* stream) noexcept {
  // A null stream is reported as such, before the reason for other failures is removed.
  if (!stream) return E_POINTER;
  return withoutReason(Streamed::Body<GeometryDef>::Load(stream));
}
HRESULT GeometryDef::Save(IStream* stream, int32_t clearDirty) noexcept {
  if (!stream) return E_POINTER;
  return withoutReason(Streamed::Body<GeometryDef>::Save(stream, clearDirty));
}

// The single entry for GridSize0 handles all three levels. Its functions ignore the name they are
// given and go through kGridSizeNames.
const DocumentForm<GeometryDef> GeometryDef::documentForm = {
    {u"AvgNumPoints", u"avgNumPoints", &GeometryDef::avgNumPoints_, &GeometryDef::put_AvgNumPoints},
    {u"GeometryType", u"geometryType", kDefinedGeometryTypeNames, &GeometryDef::type_, &GeometryDef::put_GeometryType},
    {u"HasM", u"hasM", &GeometryDef::hasM_, &GeometryDef::put_HasM},
    {u"HasZ", u"hasZ", &GeometryDef::hasZ_, &GeometryDef::put_HasZ},
    {u"SpatialReference", u"spatialReference", u"SpatialReference", &GeometryDef::spatialReference_,
     &GeometryDef::putref_SpatialReference},
    {u"GridSize0", u"gridSize0",
     [](const GeometryDef& self, const DocumentPlace& place, const ElementName&) { return self.writeGridSizes(place); },
     [](GeometryDef& self, const DocumentPlace& place, const ElementName&) { return self.readGridSizes(place); }},
};

HRESULT GeometryDef::writeGridSizes(const DocumentPlace& place) const noexcept {
  // A grid with five levels is written as its first three, and one with a single level as
  // GridSize0 alone.
  for (size_t level = 0; level < std::min(gridSizes_.size(), std::size(kGridSizeNames)); ++level)
    RETURN_IF_FAILED(place.put(kGridSizeNames[level], gridSizes_[level]));
  return S_OK;
}

HRESULT GeometryDef::readGridSizes(const DocumentPlace& place) noexcept {
  return guard([&]() -> HRESULT {
    std::vector<double> sizes;
    for (const ElementName& name : kGridSizeNames) {
      double size = 0;
      bool found = false;
      RETURN_IF_FAILED(place.get(name, size, found));
      // The levels must be contiguous. If GridSize1 is missing, GridSize2 is not read and the grid
      // has one level.
      if (!found) break;
      sizes.push_back(size);
    }
    // A document without grid sizes keeps the current grid. Otherwise the whole list is replaced,
    // so two sizes in the document turn a grid of five levels into one of two.
    return sizes.empty() ? S_OK : set(gridSizes_, sizes);
  });
}

}  // namespace vorn
