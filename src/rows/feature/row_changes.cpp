#include "rows/feature/row_changes.h"

#include <vorn/write_counts.h>

#include "framework/cloning/cloning.h"
#include "platform/values/variant.h"
#include "rows/feature/feature.h"

namespace vorn {

void resetChangeMark(IGeometry* shape) noexcept {
  if (const auto mark = query<IChangeMark>(shape)) static_cast<void>(mark->put_IsModified(VARIANT_FALSE));
}

Variant shapeLike(Variant stored, const VARIANT& replaced) {
  const auto shape = objectIn<IGeometry>(stored), old = objectIn<IGeometry>(replaced);
  const auto system = shape && old ? ask(*old, &IGeometry::get_SpatialReference) : nullptr;
  const auto own = system ? ask(*shape, &IGeometry::get_SpatialReference) : nullptr;
  if (own && own != system && !equalObjects(own.get(), system.get())) {
    check(shape->Project(system.get()));
    resetChangeMark(shape.get());
  }
  return stored;
}

HRESULT RowChanges::get_ValueChanged(int32_t index, VARIANT_BOOL* changed) noexcept {
  if (!changed) return E_POINTER;
  if (!record().hasField(index)) return E_INVALIDARG;
  return answer(changed, editOriginals_.contains(index));
}

HRESULT RowChanges::get_OriginalValue(int32_t index, VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  if (!record().hasField(index)) return E_INVALIDARG;
  const auto original = editOriginals_.find(index);
  return original == editOriginals_.end() ? row()->get_Value(index, value) : answer(value, original->second);
}

HRESULT RowChanges::put_ValueChanged(uint32_t index, VARIANT_BOOL changed) noexcept {
  const int32_t field = static_cast<int32_t>(index);
  const RowValueSlot* slot = record().slotOf(field);
  if (!slot) return S_OK;
  if (!changed) {
    editOriginals_.erase(field);
    return S_OK;
  }
  if (editOriginals_.contains(field)) return S_OK;
  Variant current;
  RETURN_IF_FAILED(VariantCopy(&current, &slot->value));
  return guard([&] { editOriginals_.emplace(field, std::move(current)); });
}

HRESULT RowChanges::put_AllChanged(VARIANT_BOOL changed) noexcept {
  if (!changed) mergeOriginalValues();
  for (int32_t index = 0; changed && index < record().fieldCount(); ++index)
    RETURN_IF_FAILED(put_ValueChanged(index, changed));
  return S_OK;
}

HRESULT RowChanges::get_ReadOriginalValue(int32_t index, VARIANT* value) noexcept {
  for (const Values* originals : {&readOriginals_, &editOriginals_})
    if (const auto original = originals->find(index); original != originals->end())
      return answer(value, original->second);
  const RowValueSlot* slot = record().slotOf(index);
  return answer(value, slot ? slot->value : VARIANT{});
}

HRESULT RowChanges::get_OriginalShape(IGeometry** shape) noexcept {
  RETURN_IF_FAILED(clearOut(shape));
  if (entry<FeatureShape>().fieldIndex() == -1) return S_FALSE;
  Variant original;
  RETURN_IF_FAILED(get_ReadOriginalValue(entry<FeatureShape>().fieldIndex(), &original));
  *shape = objectIn<IGeometry>(original).detach();
  return *shape ? S_OK : S_FALSE;
}

void RowChanges::onWritten(int64_t number) {
  for (const auto& [index, original] : editOriginals_) {
    const Write write{index, number};
    const auto known = std::ranges::find(writes_, index, &Write::field);
    if (known == writes_.end())
      writes_.push_back(write);
    else
      *known = write;
  }
}

bool RowChanges::wasTakenBack(int32_t index, ITableWriteHistory& history) const noexcept {
  const auto write = std::ranges::find(writes_, index, &Write::field);
  VARIANT_BOOL was = VARIANT_FALSE;
  return write != writes_.end() && succeeded(history.WasTakenBack(write->number, &was)) && was;
}

bool RowChanges::forgetTakenBack(int32_t index, ITableWriteHistory* history) noexcept {
  const auto write = std::ranges::find(writes_, index, &Write::field);
  if (write == writes_.end()) return false;
  const bool canBeRepeated = !write->isComputed;
  if (!history) return canBeRepeated;
  if (!wasTakenBack(index, *history)) return false;
  writes_.erase(write);
  return canBeRepeated;
}

void RowChanges::revertUnsaved() noexcept {
  for (auto& [index, original] : editOriginals_)
    if (RowValueSlot* const slot = record().slotOf(index)) {
      std::swap(slot->value, static_cast<VARIANT&>(original));
      slot->changed = 0;
    }
  editOriginals_.clear();
}

HRESULT ShapeChanges::get_HasShapeChanged(VARIANT_BOOL* changed) noexcept {
  RETURN_IF_FAILED(entry<RowChanges>().get_ValueChanged(entry<FeatureShape>().fieldIndex(), changed));
  if (!*changed) static_cast<void>(ShapeGeometryChanged(changed));
  return S_OK;
}

HRESULT ShapeChanges::ShapeGeometryChanged(VARIANT_BOOL* changed) noexcept {
  RETURN_IF_FAILED(answer(changed, false));
  if (const auto mark = query<IChangeMark>(entry<FeatureShape>().heldShape()))
    static_cast<void>(mark->get_IsModified(changed));
  return S_OK;
}

HRESULT ShapeChanges::get_ShapeBeforeChange(IGeometry** shape) noexcept {
  RETURN_IF_FAILED(clearOut(shape));
  Variant original;
  RETURN_IF_FAILED(entry<RowChanges>().get_OriginalValue(entry<FeatureShape>().fieldIndex(), &original));
  *shape = objectIn<IGeometry>(original).detach();
  return S_OK;
}

HRESULT ShapeChanges::TrackShapeChange(VARIANT_BOOL on) noexcept {
  return entry<RowChanges>().put_ValueChanged(static_cast<uint32_t>(entry<FeatureShape>().fieldIndex()), on);
}

HRESULT ShapeChanges::get_CachedExtent(WKSEnvelope* extent) noexcept {
  if (!extent) return E_POINTER;
  *extent = extent_;
  return S_OK;
}

HRESULT ShapeChanges::put_CachedExtent(WKSEnvelope* extent) noexcept {
  if (!extent) return E_POINTER;
  extent_ = *extent;
  return S_OK;
}

HRESULT ShapeChanges::PutShapeBeforeChange(IGeometry* stored) noexcept {
  return guard([&] {
    const int32_t field = entry<FeatureShape>().fieldIndex();
    const RowValueSlot* const slot = record().slotOf(field);
    if (!slot) return;
    Variant before = shapeLike(stored ? Variant(Ref<IGeometry>(stored)) : Variant::null(), slot->value);
    entry<RowChanges>().markChanged(field);
    entry<RowChanges>().replaceOriginal(field, std::move(before));
  });
}

bool ShapeChanges::assignOwn(const VARIANT& stored) noexcept {
  const auto held = entry<FeatureShape>().heldShape();
  const auto target = state_.isOwn && held.get() == state_.watched ? query<IClone>(held) : nullptr;
  const auto source = query<IClone>(objectIn<IGeometry>(stored));
  if (!target || !source || failed(keepingErrorInfo([&] { return target->Assign(source.get()); }))) return false;
  resetChangeMark(held.get());
  extent_ = {};
  state_.storedExtent.reset();
  return true;
}

HRESULT ShapeChanges::readExtent(IGeometry* shape, WKSEnvelope& extent) noexcept {
  Ref<ISpatialReference> own, ofTable;
  static_cast<void>(shape->get_SpatialReference(own.out()));
  if (const auto dataset = query<IGeoDataset>(record().owner()))
    static_cast<void>(dataset->get_SpatialReference(ofTable.out()));
  Ref<IGeometry> projected(shape);
  if (own && ofTable && own != ofTable && !equalObjects(own.get(), ofTable.get())) {
    RETURN_IF_FAILED(copyObject(shape, projected));
    const HRESULT result = projected->Project(ofTable.get());
    if (failed(result)) return result == E_OUTOFMEMORY ? result : S_OK;  // the table's system cannot represent it
  }
  if (const auto bounds = query<IEnvelopeQuery>(projected)) static_cast<void>(bounds->QueryWKSEnvelope(&extent));
  return S_OK;
}

}  // namespace vorn
