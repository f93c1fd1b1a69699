// The methods of the edit interfaces that split a feature.
#include "core/schema/shape_fitting.h"
#include "rows/feature/feature.h"
#include "rows/split/feature_split.h"
#include "rows/split/shared_values.h"
#include "rows/split/split_relationships.h"

namespace vorn {

// Hands the splitting to splitIntoNewFeatures, whereas the two SplitWithAttributes methods share
// SplitFeature and differ in nothing but whether Z values are compared.
HRESULT FeatureEdit::Split(IGeometry* splitter, ISet** newFeatures) noexcept {
  return splitIntoNewFeatures(entry<Feature>(), splitter, newFeatures);
}
HRESULT FeatureEdit::SplitWithAttributes(IGeometry* splitter, ISet** newFeatures) noexcept {
  return SplitFeature(entry<Feature>(), splitter, SplitZs::Ignored, newFeatures);
}
HRESULT FeatureEdit::SplitWithAttributes3D(IGeometry* splitter, ISet** newFeatures) noexcept {
  return SplitFeature(entry<Feature>(), splitter, SplitZs::Compared, newFeatures);
}

// Picks one of the three splits above. Mode 1 leads to an attribute split, with Z compared if the
// splitter is Z aware; another mode, say 0, leads to Split.
HRESULT FeatureEdit::SplitByClassMode(IGeometry* splitter, ISet** newFeatures) noexcept {
  if (!splitter) return E_INVALIDARG;
  constexpr int32_t kKeepSource = 1;
  // This default decides for an owner that doesn't implement IClassSplitMode: it is handled as
  // mode 1. A table that has the interface but fails to answer ends the call before anything is
  // split.
  int32_t mode = kKeepSource;
  if (const auto table = query<IClassSplitMode>(record().owner())) RETURN_IF_FAILED(table->get_SplitMode(&mode));
  if (mode != kKeepSource) return Split(splitter, newFeatures);
  return isZAware(splitter) ? SplitWithAttributes3D(splitter, newFeatures) : SplitWithAttributes(splitter, newFeatures);
}

// The target must already hold its part of the geometry, because a copy of its shape serves as the
// piece by which the values are divided.
HRESULT FeatureEdit::SplitAttributesInto(IFeature* target) noexcept {
  if (!target) return E_POINTER;
  Ref<IGeometry> piece;
  RETURN_IF_FAILED(target->get_ShapeCopy(piece.out()));
  return entry<FeatureEditSteps>().SplitAttributesToRow(piece.get(), target);
}

HRESULT FeatureEditSteps::SplitAttributesToRow(IGeometry* piece, IRowBuffer* target) noexcept {
  // The 0 is measureBefore: the piece is taken to begin where the source begins, with no length
  // ahead of it.
  return SplitAttributeValues(piece, 0, target);
}

HRESULT FeatureEditSteps::SplitAttributeValues(IGeometry* piece, double measureBefore, IRowBuffer* target) noexcept {
  return splitAttributeValues(entry<Feature>(), piece, measureBefore, target);
}
HRESULT FeatureEditSteps::CollectRelationships(ISet** records) noexcept {
  return collectRelationships(entry<Feature>(), records);
}
HRESULT FeatureEditSteps::RestoreRelationships(ISet* features, ISet* records) noexcept {
  return restoreRelationships(entry<Feature>(), features, records);
}

}  // namespace vorn
