// The methods of the edit interfaces that split a feature.
#include "rows/feature/feature.h"

namespace vorn {

HRESULT FeatureEdit::Split(IGeometry*, ISet** newFeatures) noexcept {
  return refuse<IFeatureEdit>(newFeatures, E_NOTIMPL);
}
HRESULT FeatureEdit::SplitWithAttributes(IGeometry*, ISet** newFeatures) noexcept {
  return refuse<IFeatureEdit>(newFeatures, E_NOTIMPL);
}
HRESULT FeatureEdit::SplitWithAttributes3D(IGeometry*, ISet** newFeatures) noexcept {
  return refuse<IFeatureEdit>(newFeatures, E_NOTIMPL);
}

HRESULT FeatureEdit::SplitByClassMode(IGeometry* splitter, ISet** newFeatures) noexcept {
  if (!splitter) return E_INVALIDARG;
  constexpr int32_t kKeepSource = 1;
  int32_t mode = kKeepSource;
  if (const auto table = query<IClassSplitMode>(record().owner())) RETURN_IF_FAILED(table->get_SplitMode(&mode));
  if (mode != kKeepSource) return Split(splitter, newFeatures);
  return isZAware(splitter) ? SplitWithAttributes3D(splitter, newFeatures) : SplitWithAttributes(splitter, newFeatures);
}

HRESULT FeatureEdit::SplitAttributesInto(IFeature* target) noexcept {
  if (!target) return E_POINTER;
  Ref<IGeometry> piece;
  RETURN_IF_FAILED(target->get_Shape(piece.out()));
  return entry<FeatureEditSteps>().SplitAttributesToRow(piece.get(), target);
}

HRESULT FeatureEditSteps::SplitAttributesToRow(IGeometry* piece, IRowBuffer* target) noexcept {
  return SplitAttributeValues(piece, 0, target);
}

HRESULT FeatureEditSteps::SplitAttributeValues(IGeometry*, double, IRowBuffer*) noexcept {
  return refuse<IFeatureEditImpl>(E_NOTIMPL);
}
HRESULT FeatureEditSteps::CollectRelationships(ISet** records) noexcept {
  return refuse<IFeatureEditImpl>(records, E_NOTIMPL);
}
HRESULT FeatureEditSteps::RestoreRelationships(ISet*, ISet*) noexcept { return refuse<IFeatureEditImpl>(E_NOTIMPL); }

}  // namespace vorn
