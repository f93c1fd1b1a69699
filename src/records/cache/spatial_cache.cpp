// The spatial cache: its extent, filling it, and keeping it up to date.
#include <vorn/class_ids.h>
#include <vorn/errors.h>
#include <vorn/spatial_cache.h>

#include "core/schema/shared_fields.h"
#include "core/tables/held_row.h"
#include "core/workspace/cancellation.h"
#include "framework/cloning/cloning.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/system/memory_status.h"
#include "records/cache/build_log.h"
#include "records/cache/cache_search.h"
#include "records/cache/feature_index.h"

namespace vorn {
namespace {

// Only geometries that offer IEnvelopeQuery can be measured, so one of another make is refused as
// an invalid argument.
WKSEnvelope boundsOfShape(IGeometry& shape) {
  const auto own = query<IEnvelopeQuery>(&shape);
  if (!own) throw Failure(E_INVALIDARG, u"The geometry was not created by this library.");
  return ask(*own, &IEnvelopeQuery::QueryWKSEnvelope);
}

int64_t oidOfFeature(IFeature& feature) {
  int64_t oid = 0;
  if (failed(feature.get_OID(&oid))) throw Failure(E_FAIL, u"The feature has no ObjectID.");
  return oid;
}

}  // namespace

// Holds the features of one extent of a feature class. The extent must be set before FillCache and
// cannot change while the cache is filled. AddFeature, UpdateFeature and RemoveFeature work on the
// index whether or not it was filled, and Search answers only for windows inside the extent.
// Bounds are compared in the class's spatial reference, so incoming geometries are converted
// first.
class SpatialCache final : public Implements<SpatialCache, ISpatialCache> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_SpatialCache, .name = u"SpatialCache"};

  ~SpatialCache() override {
    // An exception must not leave a destructor, so guard turns it into a result, which is dropped.
    static_cast<void>(guard([&] { empty(); }));
  }

  HRESULT putref_FeatureClass(IFeatureClass* featureClass) noexcept override {
    if (!featureClass) return E_POINTER;
    // The class must outlive its use here, because no reference to it is held. Its shape field and
    // spatial reference are read once, for the later fill and projections.
    class_ = featureClass;
    const auto dataset = query<IGeoDataset>(featureClass);
    if (!dataset) return E_FAIL;
    RETURN_IF_FAILED(withoutReason(featureClass->get_ShapeFieldName(shapeField_.out())));
    return withoutReason(dataset->get_SpatialReference(reference_.out()));
  }
  HRESULT get_IsFilled(VARIANT_BOOL* filled) noexcept override { return answer(filled, isFilled_); }

  HRESULT QueryExtent(IEnvelope* extent) noexcept override {
    if (!extent) return E_POINTER;
    const auto target = query<IClone>(extent);
    // The caller's envelope is overwritten in place with a temporary one that carries the class's
    // spatial reference.
    return target ? guard([&] { return target->Assign(query<IClone>(extentAsGeometry()).get()); }) : S_OK;
  }
  HRESULT put_Extent(IEnvelope* extent) noexcept override {
    // The index is laid out for the extent, and the features were fetched for it, so a filled
    // cache must be emptied first.
    if (isFilled_) return E_FAIL;
    if (!extent) return E_POINTER;
    return guard([&] { extent_ = boundsInClassSystem(*extent, nullptr); });
  }
  HRESULT SetExtentFromFilter(ISpatialFilter* filter) noexcept override {
    if (isFilled_) return E_FAIL;
    // Clearing first means that a null filter, or one whose bounds cannot be found, leaves no old
    // extent behind. FillCache then refuses to run until a new one is set.
    extent_ = {};
    if (!filter) return S_OK;
    return succeeded(filter->get_GeometryField(shapeField_.out())) ? FilterEnvelope(*filter, extent_) : E_FAIL;
  }
  HRESULT get_CoversFilter(ISpatialFilter* filter, VARIANT_BOOL* covers) noexcept override {
    RETURN_IF_FAILED(clearOut(covers));
    // Without an extent nothing is covered, so the answer is false even for a null filter.
    if (extent_.IsEmpty()) return S_OK;
    if (!filter) return E_POINTER;
    WKSEnvelope bounds;
    RETURN_IF_FAILED(FilterEnvelope(*filter, bounds));
    return answer(covers, extent_.Contains(bounds));
  }

  HRESULT EmptyCache() noexcept override {
    return guard([&] { empty(); });
  }
  HRESULT FillCache(ITrackCancel* tracker) noexcept override {
    return attempt<ISpatialCache>([&] {
      const auto dataset = query<IDataset>(&boundClass());
      // Features added by hand before the first fill are not dropped here. fill indexes them again
      // and keeps them in preference to the rows it reads with the same ObjectIDs.
      if (isFilled_) empty();
      log_.started(dataset ? ask(*dataset, &IDataset::get_Name).str() : u"");
      if (extent_.IsEmpty()) throw Failure(error::CacheExtentEmpty);
      try {
        // The flag is set only once fill has returned, so it is still false if fill throws.
        // Cancelling is not a failure: the cache is emptied and the call succeeds.
        isFilled_ = !isCancelled(tracker) && fill(tracker);
      } catch (...) {
        // A partly filled cache would give incomplete answers, so everything goes before the
        // failure is passed on.
        empty();
        throw;
      }
      if (!isFilled_) empty();
    });
  }

  HRESULT AddFeature(IFeature* feature) noexcept override {
    if (!feature) return E_POINTER;
    return guard([&] {
      const int64_t oid = oidOfFeature(*feature);
      // This test comes before the projection, so a feature whose ObjectID is already cached is
      // left unchanged.
      if (features_.contains(oid)) return S_FALSE;
      const std::optional<WKSEnvelope> bounds = projectToClass(*feature);
      // The result is S_FALSE for a feature without a shape or outside the extent. The latter has
      // been projected in place all the same.
      if (!bounds || !extent_.Intersects(*bounds)) return S_FALSE;
      features_.add(oid, feature, *bounds);
      return S_OK;
    });
  }
  HRESULT UpdateFeature(IFeature* feature) noexcept override {
    if (!feature) return E_POINTER;
    return guard([&] {
      const int64_t oid = oidOfFeature(*feature);
      if (!features_.contains(oid)) return AddFeature(feature);
      // The projection comes before the removal, so if it fails the old entry stays in the index.
      const std::optional<WKSEnvelope> bounds = projectToClass(*feature);
      const Ref<IFeature> kept(feature);  // the caller's pointer may be the one that the cache owns
      features_.remove(oid);
      // The feature gets a new number, so it now follows the others with the same first cell. If
      // it has moved out of the extent it is dropped with S_OK; if it has lost its shape, with
      // S_FALSE.
      if (bounds && extent_.Intersects(*bounds)) features_.add(oid, kept, *bounds);
      return bounds ? S_OK : S_FALSE;
    });
  }
  HRESULT RemoveFeature(IFeature* feature) noexcept override {
    if (!feature) return E_POINTER;
    // The match is by ObjectID, so another object for the same row will do. An ObjectID that is
    // not cached is no error.
    return guard([&] { features_.remove(oidOfFeature(*feature)); });
  }

  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL useWhereClause, ICursor** cursor) noexcept override {
    return produce<ITable>(cursor, [&] {
      const auto spatial = query<ISpatialFilter>(filter);
      // A filter that is null or not spatial gives empty bounds. The extent test below has to
      // reject these, because spatial is dereferenced after it.
      const WKSEnvelope window = spatial ? filterBounds(*spatial) : WKSEnvelope();
      if (!extent_.Contains(window)) throw Failure(E_FAIL, u"The filter needs a geometry inside the cache's extent.");
      // fields_ is null until the cache is filled, so a cache with only features added by hand
      // skips this comparison.
      if (fields_ && !areKept(*fields_, *ask(boundClass(), &IClass::get_Fields)))
        throw Failure(E_FAIL, u"The class has lost or replaced a field. The cache must be filled again.");
      return searchCache(features_, boundClass(), *spatial, window,
                         useWhereClause ? WhereClause::Applied : WhereClause::Ignored);
    });
  }

 private:
  // Memory is checked after 10240 features, after 20480, and so on. If less than a tenth is
  // available, the fill fails and FillCache empties the cache.
  static constexpr int32_t kFeaturesPerMemoryCheck = 10240;
  static constexpr double kLeastMemoryShare = 0.1;

  IFeatureClass& boundClass() const {
    if (!class_) throw Failure(E_FAIL, u"The cache has no feature class.");
    return *class_;
  }

  // The extent is kept, so the cache can be filled again without setting it.
  void empty() {
    features_.clear();
    fields_ = nullptr;
    isFilled_ = false;
    log_.emptied();
  }

  // Returns false if the tracker cancelled.
  bool fill(ITrackCancel* tracker) {
    // The index must have its extent before features arrive; otherwise they would all be placed in
    // one cell.
    features_.cover(extent_);
    fields_ = ask(boundClass(), &IClass::get_Fields);
    const Ref<IFeatureCursor> cursor = searchExtent();
    for (int32_t count = 0;;) {
      Ref<IFeature> feature;
      const HRESULT result = cursor->NextFeature(feature.out());
      if (failed(result)) log_.failed(result);
      if (!fetched(result) || !feature) {
        log_.finished(count);
        return true;
      }
      // The tracker is asked after a feature has arrived, so a cancellation that comes once the
      // rows have run out does not discard a complete cache.
      if (isCancelled(tracker)) {
        log_.cancelled();
        return false;
      }
      const int64_t oid = oidOfFeature(*feature);
      // A feature without a shape has no place in the index. It is left out, but still counts
      // towards the memory check and the log.
      if (const Ref<IGeometry> shape = ask(*feature, &IFeature::get_Shape))
        features_.add(oid, std::move(feature), boundsOfShape(*shape));
      if (++count % kFeaturesPerMemoryCheck) continue;
      if (QueryMemoryStatus().usable.shareAvailable() < kLeastMemoryShare)
        throw Failure(E_OUTOFMEMORY, u"Out of memory");
      log_.progressed(count);
    }
  }

  // fill keeps the features that this cursor returns, so each must be an object of its own and not
  // one that the cursor reuses.
  Ref<IFeatureCursor> searchExtent() const {
    Ref<ISpatialFilter> filter;
    check(create(CLSID_SpatialFilter, filter));
    check(filter->putref_Geometry(extentAsGeometry().get()));
    check(filter->put_SpatialRel(vornSpatialRelEnvelopeIntersects));
    check(filter->put_GeometryField(shapeField_));
    Ref<IFeatureCursor> features;
    // A class that offers batches is read that way. Its cursor is a plain ICursor, so it must also
    // support IFeatureCursor, or the fill fails below.
    if (const auto batched = query<IBatchedFeatures>(class_)) {
      Ref<ICursor> rows;
      check(batched->SearchBatch(filter.get(), VARIANT_FALSE, rows.out()));
      features = query<IFeatureCursor>(rows);
    } else {
      check(class_->Search(filter.get(), VARIANT_FALSE, features.out()));
    }
    if (!features) throw Failure(E_NOINTERFACE);
    return features;
  }

  Ref<IEnvelope> extentAsGeometry() const {
    Ref<IEnvelope> envelope;
    check(create(CLSID_Envelope, envelope));
    check(envelope->putref_SpatialReference(reference_.get()));
    // An unset extent leaves the new envelope without coordinates.
    if (!extent_.IsEmpty()) check(envelope->PutWKSCoords(&extent_));
    return envelope;
  }

  // Projects the feature in place, and returns its bounds; nothing if it has no shape.
  std::optional<WKSEnvelope> projectToClass(IFeature& feature) const {
    // This must be the feature's own shape and not a copy, because its bounds are read after the
    // feature has been projected.
    const Ref<IGeometry> shape = RowPeek(feature).shape();
    if (!shape) return std::nullopt;
    const auto projected = query<IFeatureProject>(&feature);
    // A feature that cannot project itself has its shape projected directly. If the class has no
    // spatial reference, the coordinates are used as they are.
    if (reference_) check(projected ? projected->Project(reference_.get()) : shape->Project(reference_.get()));
    return boundsOfShape(*shape);
  }

  // `assumed` is the spatial reference of a geometry that has none; null means the class's.
  WKSEnvelope boundsInClassSystem(IGeometry& geometry, const Ref<ISpatialReference>& assumed) const {
    Ref<ISpatialReference> own = ask(geometry, &IGeometry::get_SpatialReference);
    if (!own) own = assumed;
    // The geometry is measured as it stands if no reference is known for it or if it is already in
    // the class's. Otherwise a copy is projected, so the caller's geometry does not change.
    if (!own || sameObject(own.get(), reference_.get())) return boundsOfShape(geometry);
    Ref<IGeometry> copy;
    check(copyObject(&geometry, copy));
    // This matters when the reference was only assumed: the copy has none yet, and projecting
    // needs a starting point.
    check(copy->putref_SpatialReference(own.get()));
    check(copy->Project(reference_.get()));
    return boundsOfShape(*copy);
  }

  // Returns empty bounds if the filter has no geometry.
  WKSEnvelope filterBounds(ISpatialFilter& filter) const {
    const Ref<IGeometry> geometry = ask(filter, &ISpatialFilter::get_Geometry);
    if (!geometry) return {};
    Ref<ISpatialReference> output;
    // A filter geometry without a spatial reference is taken to be in the filter's output
    // reference for that geometry field.
    check(filter.get_OutputSpatialReference(ask(filter, &ISpatialFilter::get_GeometryField), output.out()));
    return boundsInClassSystem(*geometry, output);
  }
  HRESULT FilterEnvelope(ISpatialFilter& filter, WKSEnvelope& bounds) const noexcept {
    // bounds is assigned only on success, so after a failure it still has its former value.
    return withoutReason(guard([&] { bounds = filterBounds(filter); }));
  }

  IFeatureClass* class_ = nullptr;  // non-owning
  BString shapeField_;
  Ref<ISpatialReference> reference_;  // of the class, the extent and the cached shapes
  // Empty until it is set, which makes FillCache fail and get_CoversFilter answer false.
  WKSEnvelope extent_;
  // True only after a complete fill; adding single features does not set it.
  bool isFilled_ = false;
  Ref<IFields> fields_;  // of the class when the cache was last filled
  FeatureIndex features_;
  BuildLog log_;
};

}  // namespace vorn
