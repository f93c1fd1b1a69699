// Editing, simplifying and drawing features.
//
// IFeatureEdit::MoveRowSet (by an ILine), RotateRowSet (about an IPoint; both in rows.h) and TransformRowSet change and
// store the features of a set, which may belong to several classes:
//
// - The feature that is called need not be in the set. The edited features are removed from the set; other rows stay.
// - If the line or point has a coordinate system, the shapes move or turn in that system. Otherwise each shape's own
//   system is used, and the parts of a composite feature follow in the system of its shape.
// - The edit starts from the stored rows, whatever others have written since the row objects were read. Unsaved values
//   are stored with it; an unsaved shape replaces the stored one. If a rollback or an undo then takes them back, set
//   them again before you repeat the edit. Splits have the same rules.
// - If a search has projected a feature (IQueryFilter::putref_OutputSpatialReference), storing projects its shape back
//   after a move or rotation, or after its vertices were edited in place. This may shift every vertex by a millimetre
//   or so. A split divides the stored shape instead, which leaves the vertices where they are. It projects the shape
//   back only if that has unsaved changes, or if the splitter misses the stored one, as it may on sides of a kilometre.
// - The edit is all or nothing: a failure leaves the tables, the row objects and the set as they were. A row that has
//   never been stored then gets another ObjectID.
// - The parts of a composite feature follow it if the relationship class notifies them. Each part is edited once,
//   whether or not it is in the set.
#pragma once

#include <vorn/rows.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IDisplay;
struct IRedrawArea;

namespace error {
// IFeatureEditImpl::ProjectAndSnap could not snap the geometry. The code has no message.
inline constexpr HRESULT SnapFailed = static_cast<HRESULT>(0x80041590);
}  // namespace error

// --- Implemented by features -----------------------------------------------------------------------

struct IFeatureEdit2 : IFeatureEdit {
  static constexpr Guid iid{"2892CE6B-96D6-45D6-9002-7A6CC91968AD"};
  // Gives `target` the share of this feature's values that is due to the target's shape, according to the split
  // policies of the fields' domains. Neither feature is stored.
  virtual HRESULT SplitAttributesInto(IFeature* target) noexcept = 0;
  // Splits a line at a point, or a polygon along a line. This feature keeps one piece; the others are returned. A line
  // of one part must pass within ten XY tolerances of the point. One of several parts is split at the nearest place, no
  // matter how far away that is. If a vertex of the line is within ten XY tolerances of the point, the line is split
  // there.
  virtual HRESULT SplitWithAttributes(IGeometry* splitter, ISet** newFeatures) noexcept = 0;
};
struct IFeatureEdit3 : IFeatureEdit2 {
  static constexpr Guid iid{"12B82666-E347-468F-9442-E4CF271A3F2D"};
  // Calls SplitWithAttributes, or SplitWithAttributes3D for a Z-aware splitter, unless the class asks for Split
  // through IClassSplitMode.
  virtual HRESULT SplitByClassMode(IGeometry* splitter, ISet** newFeatures) noexcept = 0;
};
struct IFeatureEdit3D : IUnknown {
  static constexpr Guid iid{"19EB1A16-3303-4758-9C85-CA351EB2671C"};
  // Like IFeatureEdit2::SplitWithAttributes, but takes Z values into account.
  virtual HRESULT SplitWithAttributes3D(IGeometry* splitter, ISet** newFeatures) noexcept = 0;
};

struct IFeatureEditExImpl : IUnknown {
  static constexpr Guid iid{"90A9BA2A-42D3-4269-9416-DAFDB0CD42EC"};
  // Like IFeatureEdit::MoveRowSet, for an IGeometryTransformation. The parts of composite features follow only an
  // origin that is a point, by its displacement.
  virtual HRESULT TransformRowSet(ISet* rows, IUnknown* transformation) noexcept = 0;
};

struct IFeatureSimplify : IUnknown {
  static constexpr Guid iid{"10E6443F-FECB-11D3-9FA5-00C04F6BDF0C"};
  // Projects a geometry to the class's spatial reference, fills in missing Z values and simplifies it, in place. Null
  // is accepted. E_NOINTERFACE for a type that cannot be simplified.
  virtual HRESULT SimplifyGeometry(IGeometry* geometry) noexcept = 0;
};
struct IFeatureSimplify2 : IFeatureSimplify {
  static constexpr Guid iid{"0A9035F6-9E34-473D-BDFB-35663EA162B7"};
  // Tests the geometry even if it is marked as simple. The reason is 0 for a simple or null geometry, and 9 if a
  // Z-aware geometry lacks a Z value.
  virtual HRESULT CheckSimple(IGeometry* geometry, int32_t* reason, VARIANT_BOOL* simple) noexcept = 0;
};

enum vornDrawPhase : int32_t { vornDPGeography = 1, vornDPAnnotation = 2, vornDPSelection = 4 };
enum vornDrawStyle : int32_t { vornDSNormal = 1 };

struct IFeatureDraw : IUnknown {
  static constexpr Guid iid{"B0E8D294-3A9C-11D1-9AA1-080009EC734B"};
  // Draws `geometry` or, if that is null, the feature's shape. `symbol` may be null. Returns E_UNEXPECTED without a
  // display, and E_NOTIMPL unless `phase` is a vornDrawPhase and `style` a vornDrawStyle. Failures of the display
  // are ignored.
  virtual HRESULT Draw(int32_t phase, IDisplay* display, IUnknown* symbol, VARIANT_BOOL isSymbolInstalled,
                       IGeometry* geometry, int32_t style) noexcept = 0;
  // The area belongs to the feature's class, and receives the old and new shapes of every edit in it. Setting it adds
  // this feature's shape. It may be null.
  virtual HRESULT putref_RedrawArea(IRedrawArea* area) noexcept = 0;
  virtual HRESULT get_RedrawArea(IRedrawArea** area) noexcept = 0;
};

// --- Implemented by feature classes; all are optional ----------------------------------------------

struct ITableTransformWrite : IUnknown {
  static constexpr Guid iid{"3CF15A42-484D-44DF-980E-14409C2DE3AD"};
  // Writes rows whose shapes the caller has transformed.
  virtual HRESULT TransformSet(ISet* rows, IUnknown* transformation) noexcept = 0;
};

struct IClassSplitMode : Unused<IUnknown, 3, 19> {
  static constexpr Guid iid{"3C259299-B90F-44FA-917A-0CC46E224121"};
  // 1 if a split feature keeps one piece. With any other value, it is replaced by new features.
  virtual HRESULT get_SplitMode(int32_t* mode) noexcept = 0;
};

// Implemented by a class in a dataset that has work of its own to do when a feature is split. SplitWithAttributes
// calls the methods in this order and stops at the first failure. Each call receives a set of its own.
struct ISpecialDatasetSplit : IUnknown {
  static constexpr Guid iid{"6B1F0D37-52A9-4C84-9E0B-A7D3418C25F6"};
  // Called before the feature is changed. The other methods are called once the pieces are stored.
  virtual HRESULT InitLocationReferencing(IFeature* source) noexcept = 0;
  virtual HRESULT SplitForUtilityNetwork(IGeometry* splitter, IFeature* source, ISet* newFeatures) noexcept = 0;
  // In these two, `features` holds the source, followed by the new features.
  virtual HRESULT SplitCOGOAttributes(ISet* features) noexcept = 0;
  virtual HRESULT SplitForParcelDataset(ISet* features) noexcept = 0;
  virtual HRESULT SplitForLocationReferencingDataset(IGeometry* splitter, IFeature* source,
                                                     ISet* newFeatures) noexcept = 0;
};

}  // namespace vorn
