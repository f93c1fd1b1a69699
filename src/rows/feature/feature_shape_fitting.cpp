// Checks a new shape against its field, and adapts its spatial reference and its M values.
#include <vorn/geometry_editing.h>
#include <vorn/row_owner.h>
#include <vorn/workspace.h>

#include "core/errors.h"
#include "core/schema/shape_fitting.h"
#include "core/workspace/workspaces.h"
#include "rows/feature/feature.h"

namespace vorn {
namespace {

// A database workspace below release 2.4 cannot store vertical segments.
HRESULT supportsVerticalSegments(ITable* table, bool& supports) noexcept {
  // Support is the default answer. A table that isn't a dataset, a missing workspace, a type that
  // can't be read, a file system workspace and a workspace without a release all leave it at true,
  // so they never cause a refusal.
  supports = true;
  const auto dataset = query<IDataset>(table);
  if (!dataset) return S_OK;
  Ref<IWorkspace> workspace;
  RETURN_IF_FAILED(dataset->get_Workspace(workspace.out()));
  vornWorkspaceType type = vornFileSystemWorkspace;
  if (!workspace || failed(workspace->get_Type(&type)) || type == vornFileSystemWorkspace) return S_OK;
  if (query<IWorkspaceWithoutRelease>(workspace)) return S_OK;
  return MerivalUtil::IsAtOrAboveRelease(workspace.get(), 2, 4, -1, supports);
}

}  // namespace

// Fits the geometry to the class's reference in place, then looks for vertical segments. What the
// fitting did stays in the caller's geometry even if the second step refuses it. No geometry, no
// dataset or no reference of the class means there is nothing to fit to, which is S_OK.
HRESULT FeatureShape::PrepareGeometry(IGeometry* geometry) noexcept {
  const auto dataset = query<IGeoDataset>(record().owner());
  if (!geometry || !dataset) return S_OK;
  Ref<ISpatialReference> wanted;
  RETURN_IF_FAILED(dataset->get_SpatialReference(wanted.out()));
  if (!wanted) return S_OK;
  RETURN_IF_FAILED(fitToReference(*geometry, wanted.get()));
  VARIANT_BOOL snaps = VARIANT_FALSE;
  RETURN_IF_FAILED(wanted->get_HasXYPrecision(&snaps));
  // Without an XY precision in the wanted reference the vertical segments aren't looked at,
  // whatever the workspace.
  if (!snaps) return S_OK;

  vornGeometryType type{};
  RETURN_IF_FAILED(geometry->get_GeometryType(&type));
  // These two tests need only the geometry, so they come before the question to the workspace.
  if (type != vornGeometryPolyline || !isZAware(geometry)) return S_OK;
  bool supportsVertical = true;
  RETURN_IF_FAILED(supportsVerticalSegments(record().owner().get(), supportsVertical));
  if (supportsVertical) return S_OK;
  VARIANT_BOOL hasVertical = VARIANT_FALSE;
  if (const auto z = query<IZValues>(geometry)) RETURN_IF_FAILED(z->get_HasVerticalSegments(&hasVertical));
  return hasVertical ? refuse<IFeatureEditImpl>(error::VerticalSegments) : S_OK;
}

HRESULT FeatureShape::Project(ISpatialReference* reference) noexcept {
  const Ref<IGeometry> shape = heldShape();
  if (!shape) return S_OK;
  if (!reference) return E_POINTER;
  // The extent has to be cached while the shape still has its old coordinates. If that fails, the
  // shape is left unprojected.
  RETURN_IF_FAILED(entry<ShapeChanges>().cacheExtent(shape.get()));
  VARIANT_BOOL hasChanged = VARIANT_FALSE;
  static_cast<void>(entry<ShapeChanges>().ShapeGeometryChanged(&hasChanged));
  const HRESULT result = projectShape(*shape, reference);
  // The mark is read before projecting and taken back afterwards, also when projecting failed. A
  // shape that was already edited keeps its mark, or the edit would be lost from sight.
  if (!hasChanged) resetChangeMark(shape.get());  // projecting is not an edit
  return result;
}

// Uses the class's transformation between the two coordinate systems, if it has one.
HRESULT FeatureShape::projectShape(IGeometry& shape, ISpatialReference* reference) noexcept {
  // A shape without a reference of its own is taken to be in that of its class, and is given it,
  // so that the projection has a system to start from.
  Ref<ISpatialReference> own;
  RETURN_IF_FAILED(shape.get_SpatialReference(own.out()));
  if (const auto dataset = query<IGeoDataset>(record().owner()); !own && dataset) {
    RETURN_IF_FAILED(dataset->get_SpatialReference(own.out()));
    if (own) RETURN_IF_FAILED(shape.putref_SpatialReference(own.get()));
  }
  if (sameObject(own.get(), reference)) return S_OK;
  const auto featureClass = query<IFeatureClassImpl>(record().owner());
  const auto transformed = query<ITransformedProjection>(&shape);
  if (own && featureClass && transformed) {
    int32_t direction = 0, kind = 0;
    Ref<IUnknown> transformation;
    const HRESULT found =
        featureClass->FindTransformation(own.get(), reference, &direction, transformation.out(), &kind);
    // Running out of memory is the one failure of the search that ends the call. After others, or
    // when no transformation is found, the shape is projected without one.
    if (found == E_OUTOFMEMORY) return found;
    if (succeeded(found) && transformation)
      return transformed->ProjectEx(reference, direction, transformation.get(), VARIANT_FALSE, nullptr, nullptr, 0);
  }
  return shape.Project(reference);
}

// The lambda reports failures by exception, and attempt turns them into the HRESULT that this
// noexcept method returns. An owner that isn't a feature class can only have the Z values checked.
HRESULT FeatureShape::checkShapeForField(IGeometry* geometry) noexcept {
  return attempt<IFeature>([&] {
    Ref<IGeometryDef> definition;
    check(findDefinition(definition));
    const bool hasZ = ask(*definition, &IGeometryDef::get_HasZ) != VARIANT_FALSE;
    const auto featureClass = query<IFeatureClass>(record().owner());
    featureClass ? requireFits(*geometry, *featureClass, hasZ) : requireZs(*geometry, hasZ);
  });
}

// The geometry is dereferenced without a test, so callers must not pass null.
HRESULT FeatureShape::prepareShapeMeasures(IGeometry* geometry) noexcept {
  Ref<IGeometryDef> definition;
  RETURN_IF_FAILED(findDefinition(definition));
  return fitMeasures(*geometry, *definition);
}

HRESULT FeatureShape::findDefinition(Ref<IGeometryDef>& definition) noexcept {
  Ref<IField> field;
  RETURN_IF_FAILED(record().findField(field_, field));
  RETURN_IF_FAILED(field->get_GeometryDef(definition.out()));
  // A field without a geometry definition is a failure here, because both callers dereference the
  // definition after a success.
  return definition ? S_OK : E_UNEXPECTED;
}

}  // namespace vorn
