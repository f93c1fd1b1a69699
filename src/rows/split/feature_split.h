// Splits a line feature at a point, or a polygon feature along a line. A split is one atomic change: after a failure
// the stored rows, their relationships and the source's row object are as before.
#pragma once

#include <vorn/collections.h>

#include "rows/split/pieces.h"

namespace vorn {

class Feature;

// Each is the whole body of an interface method, and returns the new features.

// IFeatureEdit::Split: every piece becomes a new feature, and the source is deleted.
HRESULT splitIntoNewFeatures(Feature& source, IGeometry* splitter, ISet** newFeatures) noexcept;
// SplitWithAttributes and SplitWithAttributes3D: the source keeps one piece.
HRESULT SplitFeature(Feature& source, IGeometry* splitter, SplitZs zs, ISet** newFeatures) noexcept;

}  // namespace vorn
