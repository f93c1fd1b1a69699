// Describes one search of one table: which rows, which columns, in which form. It holds settings
// only; tables and cursors turn them into SQL.
#pragma once

#include <string>

#include <vorn/collection_classes.h>
#include <vorn/collections.h>
#include <vorn/id_sets.h>
#include <vorn/query.h>
#include <vorn/spatial_reference.h>
#include <vorn/time_values.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "core/sql/time_limit.h"
#include "core/tables/skipped_ids.h"

namespace vorn {

class QueryFilter
    : public Implements<QueryFilter, Also<IQueryFilter, IQueryFilter3>, Also<IQueryFilter2, IQueryFilter3>,
                        IQueryFilter3, IQueryFilterFIDSet, IQueryFilterOptions, IClone, IPersistStream,
                        Also<IPersist, IPersistStream>, Also<IQueryFilterDefinition, IQueryFilterDefinition3>,
                        Also<IQueryFilterDefinition2, IQueryFilterDefinition3>, IQueryFilterDefinition3, XmlDocumented,
                        SinceDocumentVersion<0>, IQueryFilterText, IQueryFilterImpl, IClauseTimeLimit, ISkippedIds> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_QueryFilter,
                                   .name = u"QueryFilter",
                                   .errorSource = u"\"vorn.QueryFilter\"",
                                   .helpFile = u"\"ZavOdururovAdovuz.hlp\"",
                                   .xmlType = u"QueryFilter"};
  static constexpr bool usesDocumentNamespace = true;
  static const StreamForm<QueryFilter> streamForm;
  static const DocumentForm<QueryFilter> documentForm;
  QueryFilter() { check(putref_FilterDefs(nullptr)); }

  // A subclass with more settings extends these two. The argument is of the same class as this filter.
  virtual HRESULT copyTo(QueryFilter& target) noexcept;
  virtual HRESULT compare(QueryFilter& other, bool& equal) noexcept;

  HRESULT get_SubFields(BSTR* fields) noexcept override { return answer(fields, subFields_); }
  HRESULT put_SubFields(BSTR fields) noexcept override;
  HRESULT AddField(BSTR name) noexcept override;
  HRESULT get_WhereClause(BSTR* clause) noexcept override { return answer(clause, whereClause_); }
  HRESULT put_WhereClause(BSTR clause) noexcept override { return keep(whereClause_, clause); }
  HRESULT get_OutputSpatialReference(BSTR, ISpatialReference** reference) noexcept override {
    return answer(reference, outputSpatialReference_);
  }
  HRESULT putref_OutputSpatialReference(BSTR fieldName, ISpatialReference* reference) noexcept override;
  HRESULT get_Resolution(double* resolution) noexcept override { return answer(resolution, resolution_); }
  HRESULT put_Resolution(double resolution) noexcept override { return store(resolution_, resolution); }
  HRESULT get_OutputTimeOffset(ITimeOffset** offset) noexcept override { return answer(offset, outputTimeOffset_); }
  HRESULT putref_OutputTimeOffset(ITimeOffset* offset) noexcept override { return store(outputTimeOffset_, offset); }

  HRESULT get_FIDSet(IFIDSet** ids) noexcept override { return answer(ids, fidSet_); }
  HRESULT putref_FIDSet(IFIDSet* ids) noexcept override { return store(fidSet_, ids); }

  HRESULT get_PostfixClause(BSTR* clause) noexcept override { return answer(clause, postfixClause_); }
  HRESULT put_PostfixClause(BSTR clause) noexcept override { return keep(postfixClause_, clause); }
  HRESULT get_FilterDefs(IFilterDefs** definitions) noexcept override { return answer(definitions, filterDefs_); }
  HRESULT putref_FilterDefs(IFilterDefs* definitions) noexcept override;
  HRESULT get_PrefixClause(BSTR* clause) noexcept override { return answer(clause, prefixClause_); }
  HRESULT put_PrefixClause(BSTR clause) noexcept override { return keep(prefixClause_, clause); }
  HRESULT GetOffsetAndLimit(int32_t* offset, int32_t* limit) noexcept override;
  HRESULT SetOffsetAndLimit(int32_t offset, int32_t limit) noexcept override;

  HRESULT get_Options(IPropertySet** options) noexcept override { return answer(options, options_); }
  HRESULT putref_Options(IPropertySet* options) noexcept override { return store(options_, options); }
  HRESULT get_InternalFlag(VARIANT_BOOL* value) noexcept override { return answer(value, internalFlag_); }
  HRESULT put_InternalFlag(VARIANT_BOOL value) noexcept override { return store(internalFlag_, value); }

  HRESULT get_TimeLimit(int32_t* milliseconds) noexcept override { return answer(milliseconds, timeLimit_); }
  HRESULT put_TimeLimit(int32_t milliseconds) noexcept override { return store(timeLimit_, milliseconds); }

  HRESULT get_SkippedIDs(SharedIds* ids) noexcept override {
    if (!ids) return E_POINTER;
    *ids = skippedIds_;
    return S_OK;
  }
  HRESULT put_SkippedIDs(const SharedIds& ids) noexcept override { return store(skippedIds_, ids); }

  HRESULT Clone(IClone** clone) noexcept override;
  HRESULT Assign(IClone* source) noexcept override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept override;
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override;

  HRESULT GetClassID(Guid* clsid) noexcept override { return answer(clsid, classInfo().clsid); }
  HRESULT IsDirty() noexcept override { return S_OK; }
  HRESULT Load(IStream* stream) noexcept override { return stream ? streamForm.load(*this, stream) : E_POINTER; }
  HRESULT Save(IStream* stream, int32_t) noexcept override {
    return stream ? streamForm.save(*this, stream) : E_POINTER;
  }
  HRESULT GetSizeMax(uint64_t* size) noexcept override { return answer(size, 0); }

  std::u16string GetDisplayText(std::u16string_view tables, std::u16string_view subFields,
                                std::u16string_view whereClause) noexcept override;
  std::u16string GetQueryDefDisplayText(IQueryDefinition* definition) noexcept override;

 private:
  HRESULT copyFilterDefs(Ref<IFilterDefs>& copies) noexcept;
  void clearBeforeLoad() noexcept;
  HRESULT loadWhereClause(BSTR clause) noexcept;
  HRESULT loadPostfixClause(BSTR clause) noexcept;
  HRESULT readSingleFilterDefs(IStream* stream) noexcept;
  void appendSearch(std::u16string& text, std::u16string_view tables, std::u16string_view subFields,
                    std::u16string_view whereClause) const;
  void appendFIDSet(std::u16string& text) const;
  void appendFilterDefs(std::u16string& text) const;

  std::u16string subFields_ = u"*", whereClause_;
  std::u16string spatialReferenceFieldName_;  // the shape field that outputSpatialReference_ applies to
  Ref<ISpatialReference> outputSpatialReference_;
  double resolution_ = 0;
  Ref<IFIDSet> fidSet_;
  std::u16string prefixClause_, postfixClause_;
  Ref<IFilterDefs> filterDefs_;
  int32_t offset_ = -1, limit_ = -1;  // -1: unset
  Ref<IPropertySet> options_;
  VARIANT_BOOL internalFlag_ = VARIANT_FALSE;
  Ref<ITimeOffset> outputTimeOffset_;
  int32_t timeLimit_ = 0;  // of clauses that were loaded
  SharedIds skippedIds_;
};

}  // namespace vorn
