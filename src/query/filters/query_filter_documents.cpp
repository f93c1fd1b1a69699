// The stream and XML forms of a query filter.
#include "query/filters/query_filter.h"

namespace vorn {
namespace {

using Item = StreamForm<QueryFilter>::Item;
using Element = DocumentForm<QueryFilter>::Element;

// Stream versions below 1 are read as version 3.
bool afterFirst(int16_t version) { return version != 1; }
bool second(int16_t version) { return version == 2; }
bool withList(int16_t version) { return version != 1 && version != 2; }

template <int32_t Oldest>
bool since(const QueryFilter&, const DocumentPlace& place) {
  return place.documentVersion() >= Oldest;
}

}  // namespace

const StreamForm<QueryFilter> QueryFilter::streamForm(
    {{.fromDocument = 0, .version = 1},
     {.fromDocument = 2, .version = 3},
     {.fromDocument = 4, .version = 4},
     {.fromDocument = 6, .version = 5}},
    {
        Item(&QueryFilter::subFields_).reading([](QueryFilter& self, IStream* stream) {
          self.clearBeforeLoad();  // runs here, after the version was accepted
          return read(stream, self.subFields_);
        }),
        &QueryFilter::whereClause_,
        &QueryFilter::spatialReferenceFieldName_,
        &QueryFilter::outputSpatialReference_,
        &QueryFilter::resolution_,
        &QueryFilter::fidSet_,
        Item(&QueryFilter::postfixClause_).in(afterFirst),
        Item([](auto&, IStream*) { return E_UNEXPECTED; }, std::mem_fn(&QueryFilter::readSingleFilterDefs)).in(second),
        Item(&QueryFilter::filterDefs_).in(withList),
        Item(&QueryFilter::prefixClause_).since(4),
        Item(&QueryFilter::offset_).since(5),
        Item(&QueryFilter::limit_).since(5),
    },
    INT16_MIN);

// Keeps a truncated stream from leaving the old search mixed with parts of the new one.
void QueryFilter::clearBeforeLoad() noexcept {
  subFields_.clear();
  whereClause_.clear();
  spatialReferenceFieldName_.clear();
  outputSpatialReference_ = nullptr;
  resolution_ = 0;
  timeLimit_ = kLoadedClauseLimit;
}

HRESULT QueryFilter::loadWhereClause(BSTR clause) noexcept {
  timeLimit_ = kLoadedClauseLimit;
  return keep(whereClause_, clause);
}
HRESULT QueryFilter::loadPostfixClause(BSTR clause) noexcept {
  timeLimit_ = kLoadedClauseLimit;
  return keep(postfixClause_, clause);
}

// Stream version 2, which is never written, holds a count followed by the definitions.
HRESULT QueryFilter::readSingleFilterDefs(IStream* stream) noexcept {
  if (!filterDefs_) RETURN_IF_FAILED(putref_FilterDefs(nullptr));
  RETURN_IF_FAILED(filterDefs_->RemoveAll());
  int32_t count = 0;
  RETURN_IF_FAILED(read(stream, count));
  for (; count > 0; --count) {
    Ref<IFilterDef> definition;
    RETURN_IF_FAILED(read(stream, definition));
    if (definition) RETURN_IF_FAILED(filterDefs_->Add(definition.get()));
  }
  return S_OK;
}

const DocumentForm<QueryFilter> QueryFilter::documentForm = {
    {u"SubFields", nullptr, &QueryFilter::subFields_},
    {u"WhereClause", nullptr, &QueryFilter::whereClause_, &QueryFilter::loadWhereClause},
    {u"SpatialReferenceFieldName", nullptr, &QueryFilter::spatialReferenceFieldName_},
    {u"OutputSpatialReference", nullptr, u"SpatialReference", &QueryFilter::outputSpatialReference_},
    {u"Resolution", nullptr, &QueryFilter::resolution_},
    {u"FIDSet", nullptr, u"FIDSet", &QueryFilter::fidSet_},
    Element(u"PostfixClause", nullptr, &QueryFilter::postfixClause_, &QueryFilter::loadPostfixClause).when(since<2>),
    Element(u"FilterDefs", nullptr, u"ArrayOfFilterDef", &QueryFilter::filterDefs_).when(since<2>),
    Element(u"PrefixClause", nullptr, &QueryFilter::prefixClause_).when(since<4>),
    Element(u"Offset", nullptr, &QueryFilter::offset_).when(since<4>),
    Element(u"Limit", nullptr, &QueryFilter::limit_).when(since<4>),
    Element(u"OutputTimeOffset", nullptr, u"TimeOffset", &QueryFilter::outputTimeOffset_).when(since<4>),
};

}  // namespace vorn
