/*
 * Defines the two narrower kinds of row and the row's destruction, and finds the implementation
 * behind a client's pointer. ObjectRow and PlainRow add no behaviour: they pass another RowKind to
 * Feature, whose offers() then hides the interfaces meant for features.
 */
#include "rows/feature/feature.h"

namespace vorn {

// A row of an object class.
class ObjectRow final : public Implements<ObjectRow, Extends<Feature>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Object,
                                   .name = Feature::about.name,
                                   .errorSource = Feature::about.errorSource,
                                   .helpFile = Feature::about.helpFile};
  ObjectRow() noexcept : Implements(RowKind::Object) {}
};

// A row of a plain table, which does not implement IObject.
class PlainRow final : public Implements<PlainRow, Refuse<IObject>, Extends<Feature>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Row,
                                   .name = Feature::about.name,
                                   .errorSource = Feature::about.errorSource,
                                   .helpFile = Feature::about.helpFile};
  PlainRow() noexcept : Implements(RowKind::Row) {}
};

// ClearValues frees what the slots hold, so the row leaves its pools before its values go.
Feature::~Feature() {
  leavePools();
  static_cast<void>(ClearValues());
}

// Tries the class IDs in turn, since one implementation serves several classes; the first match
// wins.
Feature* implementationOfRow(IUnknown* object) noexcept {
  for (const Guid& rowClass : {CLSID_Feature, CLSID_Object, CLSID_Row, CLSID_CoverageAnnotationFeature})
    if (Feature* const found = implementationOf<Feature>(object, rowClass)) return found;
  return nullptr;
}

// The shared flag is cleared after the put has succeeded. A host's row has no such flag, which is
// not an error.
HRESULT putOwnShape(IFeature& feature, IGeometry* shape) noexcept {
  RETURN_IF_FAILED(feature.putref_Shape(shape));
  if (Feature* const row = implementationOfRow(&feature)) row->setShapeShared(false);
  return S_OK;
}

}  // namespace vorn
