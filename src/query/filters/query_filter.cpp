#include "query/filters/query_filter.h"

#include <algorithm>

#include "framework/cloning/cloning.h"
#include "framework/text/delimited_list.h"
#include "framework/text/text.h"

namespace vorn {
namespace {

// Shares an object that cannot be cloned, because dropping it would change the results of the search.
template <class I>
Ref<I> copiedOrShared(const Ref<I>& source) {
  const Ref<I> copy = cloneOf(source);
  return copy ? copy : source;
}

}  // namespace

// --- Settings ------------------------------------------------------------------------------------------

HRESULT QueryFilter::put_SubFields(BSTR fields) noexcept {
  return guard([&] { subFields_ = view(fields).empty() ? u"*" : view(fields); });
}

HRESULT QueryFilter::AddField(BSTR name) noexcept {
  const std::u16string_view added = view(name);
  if (added.empty()) return S_FALSE;
  if (subFields_ == u"*") return S_OK;
  return guard([&] {
    const auto items = DelimitedList(subFields_);
    if (std::ranges::any_of(items, [&](auto item) { return MerivalUtil::CompareFoldCase(item, added) == 0; })) return;
    if (!subFields_.empty()) subFields_ += u", ";
    subFields_ += added;
  });
}

HRESULT QueryFilter::putref_OutputSpatialReference(BSTR fieldName, ISpatialReference* reference) noexcept {
  if (reference && view(fieldName).empty()) return E_INVALIDARG;
  RETURN_IF_FAILED(keep(spatialReferenceFieldName_, fieldName));
  return store(outputSpatialReference_, reference);
}

HRESULT QueryFilter::putref_FilterDefs(IFilterDefs* definitions) noexcept {
  return definitions ? store(filterDefs_, definitions) : create(CLSID_FilterDefs, filterDefs_);
}

HRESULT QueryFilter::GetOffsetAndLimit(int32_t* offset, int32_t* limit) noexcept {
  if (!offset || !limit) return E_POINTER;
  *offset = offset_;
  *limit = limit_;
  return S_OK;
}

HRESULT QueryFilter::SetOffsetAndLimit(int32_t offset, int32_t limit) noexcept {
  offset_ = offset;
  limit_ = limit;
  return S_OK;
}

// --- Copy and comparison -------------------------------------------------------------------------------

HRESULT QueryFilter::Clone(IClone** clone) noexcept {
  RETURN_IF_FAILED(clearOut(clone));
  Ref<IClone> copy;
  RETURN_IF_FAILED(create(classInfo().clsid, copy));
  QueryFilter* target = implementationOf<QueryFilter>(copy.get(), classInfo().clsid);
  if (!target) return E_FAIL;
  RETURN_IF_FAILED(copyTo(*target));
  return answer(clone, copy);
}

HRESULT QueryFilter::Assign(IClone* source) noexcept {
  if (!source) return E_INVALIDARG;
  QueryFilter* other = implementationOf<QueryFilter>(source, classInfo().clsid);
  return other ? other->copyTo(*this) : E_FAIL;
}

// The target keeps its own sub-fields, where clause, output spatial reference and time offset where this
// filter has none.
HRESULT QueryFilter::copyTo(QueryFilter& target) noexcept {
  return guard([&]() -> HRESULT {
    Ref<IFilterDefs> filterDefs;
    RETURN_IF_FAILED(copyFilterDefs(filterDefs));
    const bool projects = outputSpatialReference_ != nullptr;
    assignAll(Assignment{target.subFields_, subFields_.empty() ? target.subFields_ : subFields_},
              Assignment{target.whereClause_, whereClause_.empty() ? target.whereClause_ : whereClause_},
              Assignment{target.outputSpatialReference_,
                         projects ? copiedOrShared(outputSpatialReference_) : target.outputSpatialReference_},
              Assignment{target.spatialReferenceFieldName_,
                         projects ? spatialReferenceFieldName_ : target.spatialReferenceFieldName_},
              Assignment{target.fidSet_, copiedOrShared(fidSet_)}, Assignment{target.prefixClause_, prefixClause_},
              Assignment{target.postfixClause_, postfixClause_}, Assignment{target.filterDefs_, filterDefs},
              Assignment{target.options_, cloneOf(options_)},
              Assignment{target.outputTimeOffset_,
                         outputTimeOffset_ ? copiedOrShared(outputTimeOffset_) : target.outputTimeOffset_});
    target.internalFlag_ = internalFlag_;
    target.resolution_ = resolution_;
    target.offset_ = offset_;
    target.limit_ = limit_;
    target.timeLimit_ = timeLimit_;
    target.skippedIds_ = skippedIds_;
    return S_OK;
  });
}

// Clones each definition, because the list clones itself through a stream and not all definitions support that.
HRESULT QueryFilter::copyFilterDefs(Ref<IFilterDefs>& copies) noexcept {
  RETURN_IF_FAILED(create(CLSID_FilterDefs, copies));
  int32_t count = 0;
  if (filterDefs_) RETURN_IF_FAILED(filterDefs_->get_Count(&count));
  for (int32_t i = 0; i < count; ++i) {
    Ref<IFilterDef> definition, copy;
    RETURN_IF_FAILED(filterDefs_->get_Element(i, definition.out()));
    RETURN_IF_FAILED(guard([&] { copy = cloneOf(definition); }));
    if (!copy) return E_FAIL;
    RETURN_IF_FAILED(copies->Add(copy.get()));
  }
  return S_OK;
}

HRESULT QueryFilter::IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept {
  RETURN_IF_FAILED(clearOut(equal));
  QueryFilter* filter = implementationOf<QueryFilter>(other, classInfo().clsid);
  bool same = false;
  if (filter) RETURN_IF_FAILED(compare(*filter, same));
  *equal = flag(same);
  return same ? S_OK : S_FALSE;
}

// Ignores the prefix and postfix clauses, the filter definitions, the offset, the limit and the options.
HRESULT QueryFilter::compare(QueryFilter& other, bool& equal) noexcept {
  equal = subFields_ == other.subFields_ && whereClause_ == other.whereClause_ && resolution_ == other.resolution_;
  if (equal) RETURN_IF_FAILED(compareObjects(fidSet_.get(), other.fidSet_.get(), equal));
  if (equal)
    RETURN_IF_FAILED(compareObjects(outputSpatialReference_.get(), other.outputSpatialReference_.get(), equal));
  if (equal) RETURN_IF_FAILED(compareObjects(outputTimeOffset_.get(), other.outputTimeOffset_.get(), equal));
  return S_OK;
}

HRESULT QueryFilter::IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept {
  RETURN_IF_FAILED(answer(identical, other == static_cast<IClone*>(this)));
  return *identical ? S_OK : S_FALSE;
}

}  // namespace vorn
