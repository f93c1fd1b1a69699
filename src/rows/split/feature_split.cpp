#include "rows/split/feature_split.h"

#include <algorithm>
#include <numeric>

#include <vorn/data_elements.h>
#include <vorn/errors.h>
#include <vorn/feature_edits.h>
#include <vorn/relationship_internals.h>

#include "core/names/dataset_name.h"
#include "core/relationships/relationship_ends.h"
#include "core/tables/changed_shape.h"
#include "core/workspace/workspaces.h"
#include "framework/collections/elements.h"
#include "rows/feature/feature.h"
#include "rows/split/geometry_alignment.h"
#include "rows/split/row_change.h"
#include "rows/split/shared_values.h"
#include "rows/split/split_relationships.h"

namespace vorn {
namespace {

using Features = std::vector<Ref<IFeature>>;

struct SplitOptions {
  bool keepsSource;  // otherwise every piece becomes a new feature
  SplitZs zs = SplitZs::Ignored;
};

Ref<ISet> newFeatureSet(const Features& features, IFeature* first = nullptr) {
  Ref<ISet> set;
  check(create(CLSID_Set, set));
  if (first) check(set->Add(first));
  for (const Ref<IFeature>& feature : features) check(set->Add(feature.get()));
  return set;
}

// Returns each piece's fraction of the whole. It must be measured before the pieces are given to features, which
// project and snap them. If the whole has no length or area, the kept piece stands for all of it.
std::vector<double> sharesOf(const SplitPieces& pieces, vornGeometryType kind) {
  std::vector<double> shares;
  for (const Ref<IGeometry>& piece : pieces.shapes) shares.push_back(SplitMeasure(piece.get(), kind));
  const double whole = std::accumulate(shares.begin(), shares.end(), 0.0);
  if (whole > 0)
    for (double& share : shares) share /= whole;
  else
    shares[pieces.kept] = 1;
  return shares;
}

// One split of one feature. Its methods throw Failure.
class FeatureSplit {
 public:
  FeatureSplit(Feature& source, IGeometry& splitter, SplitOptions options)
      : source_(source), row_(source), splitter_(splitter), options_(options), type_(splittableShapeType(source)) {}

  Ref<ISet> run() {
    AtomicRowChange change(source_);
    readAgain();
    requireStorableSource();
    const SplitPieces pieces = divideShape();
    const auto special = options_.keepsSource ? query<ISpecialDatasetSplit>(source_.owner()) : nullptr;
    if (special) check(special->InitLocationReferencing(&row_));
    try {
      detachRelationships(row_, options_.keepsSource ? SplitSource::Kept : SplitSource::Deleted, relationships_);
      check(queryOrThrow<IFeatureEvents>(&row_, error::FeatureInterfaceMissing)->OnSplit());
      storePieces(pieces);
      if (!options_.keepsSource) {
        relatePieces();
        check(row_.Delete());
      }
    } catch (...) {
      if (!change.isAtomic()) undoWithoutRollback(change);
      throw;
    }
    // This is outside the try block, because undoWithoutRollback cannot undo the Store of a kept source.
    if (options_.keepsSource) relatePieces();
    if (special) notifySpecialDatasets(*special);
    Ref<ISet> result = newFeatureSet(created_);
    change.commit();
    return result;
  }

 private:
  void readAgain() {
    Feature* const row = &source_;
    RowStore::readAgainForEdit({&row, 1});
  }

  void requireStorableSource() {
    if (source_.isDeleted()) throw Failure(error::FeatureDeleted);
    if (options_.keepsSource && source_.isRecycled() && MerivalUtil::isBeingEdited(source_.owner().get()))
      throw Failure(error::RecycledRow);
    // The values that were not fetched would be missing from the pieces.
    for (int32_t index = 0; index < source_.fieldCount(); ++index)
      if (!source_.slotOf(index)) throw Failure(E_FAIL, u"The feature was read without some of its fields.");
  }

  SplitPieces divideShape() {
    const bool isLine = type_ == vornGeometryPolyline;
    if (!isLine && !query<IPolyline>(&splitter_)) throw Failure(error::PolygonNeedsPolylineSplitter);
    if (isLine && !query<IPoint>(&splitter_)) {
      if (options_.keepsSource) throw Failure(E_INVALIDARG, u"Splitting a polyline requires a point splitter.");
      throw Failure(error::PolylineNeedsPointSplitter);
    }
    const Ref<IGeometry> shape = ask(row_, &IFeature::get_ShapeCopy);
    if (shape && !ask(*shape, &IGeometry::get_IsEmpty)) {
      Ref<IGeometry> splitter(&splitter_);
      // Without a coordinate system, the splitter is in that of the row's shape.
      if (!ask(splitter_, &IGeometry::get_SpatialReference)) splitter = AlignToSpatialReference(*shape, splitter_);
      for (const Ref<IGeometry>& whole : {storedShape(*shape), shape}) {
        if (!whole) continue;
        whole_ = whole;
        const Ref<IGeometry> aligned = AlignToSpatialReference(*whole, *splitter);
        SplitPieces pieces =
            isLine ? divideLine(*queryOrThrow<IPoint>(aligned)) : cutPolygon(*whole, *queryOrThrow<IPolyline>(aligned));
        if (!pieces.shapes.empty()) return pieces;
      }
    }
    throw Failure(isLine ? error::SplitGivesZeroLength : error::CutGivesZeroArea);
  }

  // Returns the stored shape if the row's is a projected copy of it, as a search may have asked for. The copy's
  // vertices would not return exactly to where they were. Otherwise returns null, also if the row's shape has unsaved
  // changes.
  Ref<IGeometry> storedShape(IGeometry& shape) {
    if (hasChangedShape(row_)) return nullptr;
    VARIANT_BOOL isInSystemOfClass = VARIANT_FALSE;
    check(source_.SpatialReferenceMatches(&shape, &isInSystemOfClass));
    const auto stored = isInSystemOfClass ? nullptr : query<IFeature>(source_.readStored());
    return stored ? ask(*stored, &IFeature::get_ShapeCopy) : nullptr;
  }

  SplitPieces divideLine(IPoint& point) {
    if (options_.keepsSource)
      if (SplitPieces pieces = splitLineAtSharedEnd(*whole_, point, options_.zs); !pieces.shapes.empty()) return pieces;
    return splitLineAtPoint(*whole_, point, options_.zs);
  }

  // The source is written last, so that no part of its shape is lost if the workspace cannot roll back.
  void storePieces(const SplitPieces& pieces) {
    const std::vector<double> shares = sharesOf(pieces, type_);
    const SharedValues values(source_);
    const auto featureClass = queryOrThrow<IFeatureClass>(source_.owner());
    for (size_t index = 0; index < pieces.shapes.size(); ++index) {
      if (options_.keepsSource && index == pieces.kept) continue;
      const Ref<IFeature> feature = ask(*featureClass, &IFeatureClass::CreateFeature);
      putPiece(*feature, *pieces.shapes[index]);
      values.writeTo(*feature, shares[index]);
      check(feature->Store());
      created_.push_back(feature);
    }
    if (!options_.keepsSource) return;
    putPiece(row_, *pieces.shapes[pieces.kept]);
    values.writeToSource(shares[pieces.kept]);
    check(row_.Store());
  }

  void relatePieces() {
    std::vector<DetachedRelationship> kept = relationships_;
    dropDeletedRelationships(kept);
    Features all = created_;
    if (options_.keepsSource) all.emplace_back(&row_);
    distributeRelationships(kept, all, type_);
  }

  // The feature projects and snaps the piece, so it needs no further preparation.
  void putPiece(IFeature& feature, IGeometry& piece) {
    const HRESULT result = putOwnShape(feature, &piece);
    if (result != error::GeometryHasNullZ) return check(result);
    SetErrorInfo(0, nullptr);  // the failure is handled here
    fillMissingZs(piece, *whole_);
    check(putOwnShape(feature, &piece));
  }

  // Undoes as much of the split as it can. Failures are ignored here, because the caller gets the original error.
  void undoWithoutRollback(AtomicRowChange& change) noexcept {
    change.restoreRowObject();
    for (const DetachedRelationship& relationship : relationships_)
      static_cast<void>(guard([&] { reattachRelationship(relationship, row_); }));
    // The new features go last, because any parts that still belonged to them would be deleted too.
    for (const Ref<IFeature>& feature : created_) static_cast<void>(feature->Delete());
  }

  void notifySpecialDatasets(ISpecialDatasetSplit& datasets) {
    check(datasets.SplitForUtilityNetwork(&splitter_, &row_, newFeatureSet(created_).get()));
    check(datasets.SplitCOGOAttributes(newFeatureSet(created_, &row_).get()));
    check(datasets.SplitForParcelDataset(newFeatureSet(created_, &row_).get()));
    check(datasets.SplitForLocationReferencingDataset(&splitter_, &row_, newFeatureSet(created_).get()));
  }

  Feature& source_;
  IFeature& row_;        // the source
  IGeometry& splitter_;  // as the caller gave it
  const SplitOptions options_;
  const vornGeometryType type_;
  Ref<IGeometry> whole_;  // the source's shape before the split
  std::vector<DetachedRelationship> relationships_;
  Features created_;  // the new features that have been stored
};

bool mustKeepIdentity(ITable* table) {
  const auto registration = query<IDatasetRegistration>(table);
  if (!registration) return false;
  const auto description = query<IClassElement>(ask(*registration, &IDatasetRegistration::get_Description));
  const auto memberships = description ? ask(*description, &IClassElement::get_ControllerMemberships) : nullptr;
  return memberships && std::ranges::any_of(elementsOf(*memberships), [](const Ref<IUnknown>& membership) {
           return query<IIdentityKeepingMembership>(membership) != nullptr;
         });
}

// The parts of a composite feature cannot be duplicated in a feature service.
bool IsServiceSplitAllowed(IFeature& feature) {
  for (const auto& each : relationshipClassesOf(*ask(feature, &IObject::get_Class), vornRelRoleOrigin))
    if (const auto withPolicy = query<IRelationshipClass4>(each);
        withPolicy && ask(*withPolicy, &IRelationshipClass4::get_SplitPolicy) == vornRSPDuplicateRelated &&
        ask(*each, &IRelationshipClass::get_IsComposite))
      return false;
  return true;
}

}  // namespace

HRESULT splitIntoNewFeatures(Feature& source, IGeometry* splitter, ISet** newFeatures) noexcept {
  RETURN_IF_FAILED(clearOut(newFeatures));
  if (!splitter) return E_INVALIDARG;
  return attempt<IFeatureEdit>([&] {
    IFeature& row = source;
    if (mustKeepIdentity(source.owner().get())) throw Failure(error::DatasetTypeUnsupported);
    if (const auto service = query<IFeatureServiceClass>(source.owner())) {
      if (ask(*service, &IFeatureServiceClass::get_SplitsFeatures)) return service->Split(&row, splitter, newFeatures);
      if (!IsServiceSplitAllowed(row)) throw Failure(error::NotOnFeatureServices);
    }
    return answer(newFeatures, FeatureSplit(source, *splitter, {.keepsSource = false}).run());
  });
}

HRESULT SplitFeature(Feature& source, IGeometry* splitter, SplitZs zs, ISet** newFeatures) noexcept {
  if (!splitter) return E_INVALIDARG;
  RETURN_IF_FAILED(clearOut(newFeatures));
  return attempt<IFeatureEdit>([&] {
    FeatureSplit split(source, *splitter, {.keepsSource = true, .zs = zs});
    const auto service = query<IFeatureServiceClass>(source.owner());
    if (service && ask(*service, &IFeatureServiceClass::get_SplitsFeatures))
      return service->SplitWithAttributes(&static_cast<IFeature&>(source), splitter, newFeatures);
    return answer(newFeatures, split.run());
  });
}

}  // namespace vorn
