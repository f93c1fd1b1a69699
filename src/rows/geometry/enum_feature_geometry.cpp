// Enumerates the shapes of a feature class or a selection set.
#include <utility>

#include <vorn/feature_geometries.h>
#include <vorn/geometry.h>
#include <vorn/selections.h>
#include <vorn/tables.h>

#include "core/errors.h"
#include "framework/cloning/cloning.h"
#include "framework/events/event_log.h"

namespace vorn {

// Needs BindGeometrySource before Next can return shapes. Binding already opens the first cursor,
// and needsSearch_ lets Reset skip the search until something has been read from it.
class EnumFeatureGeometry final : public Implements<EnumFeatureGeometry, IEnumGeometry, IEnumGeometryBind, IClone> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_EnumFeatureGeometry,
                                   .name = u"EnumFeatureGeometry",
                                   .errorSource = u"\"vorn.EnumFeatureGeometry\"",
                                   .helpFile = u"\"VovidezIR.hlp\""};

  HRESULT Next(IGeometry** shape) noexcept override {
    RETURN_IF_FAILED(clearOut(shape));
    if (!cursor_) return E_FAIL;
    // Set before the fetch, so that Reset searches again even if the fetch fails or finds the end.
    needsSearch_ = true;
    Ref<IFeature> feature;
    if (const HRESULT result = cursor_->NextFeature(feature.out()); result != S_OK) return result;
    return feature ? feature->get_Shape(shape) : E_FAIL;
  }
  // Right after a successful bind, Reset does nothing; after one call of Next, it runs the search
  // anew. It also retries a search that failed.
  HRESULT Reset() noexcept override { return needsSearch_ ? search() : S_OK; }
  HRESULT get_Count(int32_t* count) noexcept override {
    RETURN_IF_FAILED(clearOut(count));
    int64_t total = 0;
    if (const auto table = query<ITable>(featureClass_))
      RETURN_IF_FAILED(table->RowCount(nullptr, &total));
    else
      RETURN_IF_FAILED(selection_ ? selection_->get_Count(&total) : E_FAIL);
    // The interface can return at most 2147483647 rows. A total of 2147483648 is logged and
    // refused instead of being wrapped to a negative number.
    if (std::in_range<int32_t>(total)) return answer(count, total);
    LogCountConversionError(total);
    return refuse<IEnumGeometry>(error::ValueTooWide);
  }

  // Replaces the old binding even if the search then fails, so get_GeometrySource shows the new
  // source and Reset can try it again. A source that is neither a feature class nor a selection
  // set leaves the enumerator unbound and gives E_FAIL.
  HRESULT BindGeometrySource(IQueryFilter* filter, IUnknown* source) noexcept override {
    featureClass_ = query<IFeatureClass>(source);
    selection_ = query<ISelectionSet>(source);
    filter_ = Ref<IQueryFilter>(filter);
    return search();
  }
  HRESULT get_GeometrySource(IUnknown** source) noexcept override { return answer(source, boundSource()); }
  HRESULT get_Filter(IQueryFilter** filter) noexcept override { return answer(filter, filter_); }

  HRESULT Clone(IClone** clone) noexcept override {
    return produce<IClone>(clone, [&] {
      auto copy = make<EnumFeatureGeometry, IClone>();
      // Assign runs a search of its own, so the copy starts at the first shape, wherever this
      // enumerator stands.
      check(copy->Assign(this));
      return copy;
    });
  }
  HRESULT Assign(IClone* source) noexcept override {
    const auto other = query<IEnumGeometryBind>(source);
    if (!other) return E_INVALIDARG;
    return attempt<IClone>([&] {
      const auto otherSource = ask(*other, &IEnumGeometryBind::get_GeometrySource);
      const HRESULT bound = BindGeometrySource(ask(*other, &IEnumGeometryBind::get_Filter).get(), otherSource.get());
      // Binding to no source returns E_FAIL, which is the expected outcome when the other
      // enumerator is unbound: this one is then unbound too.
      if (otherSource) check(bound);
    });
  }
  // Unbound enumerators are never equal.
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept override {
    if (!other) return E_POINTER;
    RETURN_IF_FAILED(clearOut(equal));
    const auto binding = query<IEnumGeometryBind>(other);
    if (!binding) return S_FALSE;
    return attempt<IClone>([&] {
      const auto source = ask(*binding, &IEnumGeometryBind::get_GeometrySource);
      const auto filter = ask(*binding, &IEnumGeometryBind::get_Filter);
      *equal = flag(source && isSameOrEqual(boundSource().get(), source.get()) &&
                    isSameOrEqual(filter.get(), filter_.get()));
    });
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
    return answer(identical, sameObject(other, controlling()));
  }

 private:
  // Tables do not implement IClone, so they can be compared only by identity.
  static bool isSameOrEqual(IUnknown* a, IUnknown* b) {
    bool equal = sameObject(a, b);
    if (!equal) check(compareObjects(a, b, equal));
    return equal;
  }
  Ref<IUnknown> boundSource() const noexcept {
    return featureClass_ ? query<IUnknown>(featureClass_) : query<IUnknown>(selection_);
  }
  HRESULT search() noexcept {
    cursor_ = nullptr;
    // Once a source is bound, this stays true until a cursor is ready, so that Reset repeats a
    // failed search.
    needsSearch_ = featureClass_ || selection_;
    if (!needsSearch_) return E_FAIL;
    if (selection_) {
      Ref<ICursor> rows;
      RETURN_IF_FAILED(selection_->Search(filter_.get(), VARIANT_FALSE, rows.out()));
      // The cursor of a selection set is typed for rows; the query gives null if they are not
      // features, which is refused below.
      cursor_ = query<IFeatureCursor>(rows);
    } else {
      RETURN_IF_FAILED(featureClass_->Search(filter_.get(), VARIANT_FALSE, cursor_.out()));
    }
    if (!cursor_) return refuse<IEnumGeometryBind>(E_NOINTERFACE, u"The rows of the source are not features.");
    needsSearch_ = false;
    return S_OK;
  }

  Ref<IFeatureClass> featureClass_;
  Ref<ISelectionSet> selection_;  // is searched in preference to the class, if the source is both
  Ref<IQueryFilter> filter_;
  Ref<IFeatureCursor> cursor_;
  bool needsSearch_ = false;  // the cursor has advanced, or the last search failed
};

}  // namespace vorn
