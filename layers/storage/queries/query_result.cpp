/*
 * Presents a query as a read-only table or feature class without storing any rows. The constructor
 * describes the query, and the methods that read rows first call currentSchema, which describes it
 * again only when the connection's schema mark has moved. Searches, counts and the extent then
 * turn that schema and a filter into a TableQuery, while GetRow and GetRows do so with ids.
 * Cursors share the schema object, so a change puts a new object in its place.
 */
#include "storage/queries/query_result.h"

#include <fmt/format.h>

#include <vorn/containers.h>
#include <vorn/dataset_names.h>
#include <vorn/query_definitions.h>
#include <vorn/selections.h>

#include "core/errors.h"
#include "core/tables/cursor_util.h"
#include "framework/text/text.h"
#include "storage/queries/query_cursor.h"
#include "storage/queries/query_definition.h"
#include "storage/schema/fields.h"
#include "storage/schema/sql_tables.h"
#include "storage/table/table_fields.h"

namespace vorn::storage {
namespace {

// Wraps a single table for callers that expect a container, so index 0 is the only valid one.
class QueryContainer final : public Implements<QueryContainer, IClassContainer> {
 public:
  static constexpr ClassInfo about{.name = u"QueryContainer"};
  explicit QueryContainer(Ref<ITable> result) noexcept : result_(std::move(result)) {}

  HRESULT get_Class(int32_t index, IClass** table) noexcept override {
    return index == 0 ? answer(table, result_) : refuse<IClassContainer>(table, E_INVALIDARG);
  }
  // The result of a query has no class id.
  HRESULT get_ClassByID(int32_t, IClass** table) noexcept override {
    return refuse<IClassContainer>(table, error::DatasetNotFound);
  }
  HRESULT get_ClassByName(BSTR name, IClass** table) noexcept override {
    return produce<IClassContainer>(table, [&] {
      // Case does not matter here: a result named Roads is also found as ROADS.
      if (!FoldCaseEqual()(view(name), ask(*query<IDataset>(result_), &IDataset::get_Name).view()))
        throw Failure(error::DatasetNotFound, std::u16string(view(name)));
      return result_;
    });
  }
  HRESULT get_ClassCount(int32_t* count) noexcept override { return answer(count, 1); }

 private:
  const Ref<ITable> result_;
};

}  // namespace

// The order of the members matters, since describe reads the workspace, the text and the
// description. The mark is taken before the query is described. If the schema changes in between,
// the mark is merely too old and the next currentSchema compares again.
QueryResult::QueryResult(Workspace& workspace, std::u16string_view name, const QueryText& text,
                         ISqlQueryDescription* description)
    : workspace_(&workspace),
      name_(name),
      alias_(name),
      text_(text),
      description_(description),
      schemaMark_(workspace.connection().history().schemaMark()),
      schema_(std::make_shared<const QuerySchema>(describe(nullptr))) {}

QuerySchema QueryResult::describe(const QuerySchema* earlier) const {
  QuerySchema schema = describeQuery(connection(), workspace_->domains(), text_, earlier);
  // The field set by put_IDField is carried over by name, because its position may have moved. If
  // it is gone, the index becomes negative and the result has no such field.
  if (earlier && earlier->idField >= 0) schema.idField = schema.find(earlier->fields[earlier->idField].name);
  // The description is asked only if there is a shape column and the query leaves its type open. A
  // type that is already known wins.
  if (!description_ || schema.shape < 0 || schema.geometryType != vornGeometryAny) return schema;
  const vornGeometryType type = ask(*description_, &ISqlQueryDescription::get_ShapeType);
  if (type == vornGeometryNull) return schema;
  requireShapeType(type);
  assumeShapes(schema, type, schema.reference);
  // describeQuery made its field objects before the type was assumed, so they are made again.
  schema.fieldObjects = makeFields(schema, workspace_->domains());
  return schema;
}

// Keeps the present schema where it can. If the mark moved because an unrelated table was created,
// the fields still match and the domains are up to date, so only the mark is renewed and callers
// get the same object as before.
const std::shared_ptr<const QuerySchema>& QueryResult::currentSchema() {
  if (const auto mark = connection().history().schemaMark(); mark != schemaMark_) {
    const QuerySchema latest = describe(schema_.get());
    const bool isCurrent = schema_->isCurrent(latest);
    // A schema that is about to be replaced needs no update, because the latest one was just made
    // with the present domains.
    const bool hasDomains = !isCurrent || updateDomains(*schema_, workspace_->domains());
    if (!isCurrent || !hasDomains) {
      QuerySchema next = isCurrent ? *schema_ : latest;
      if (!hasDomains) next.fieldObjects = makeFields(next, workspace_->domains());
      schema_ = std::make_shared<const QuerySchema>(std::move(next));
      // The lookup was made for the schema that is now replaced.
      lookup_ = nullptr;
    }
    // Stored last, so that if describe throws, the next call tries again instead of returning the
    // outdated schema.
    schemaMark_ = mark;
  }
  return schema_;
}

Ref<ICursor> QueryResult::search(IQueryFilter* filter, bool recycling) {
  return connection().withCurrentSchema([&] {
    const auto schema = currentSchema();
    // The cursor must get the same schema from which its TableQuery was made, or its columns and
    // fields could differ.
    return make<QueryCursor, ICursor>(*this, schema, TableQuery(*schema, filter, connection()), recycling);
  });
}

Ref<ICursor> QueryResult::rowsById(std::vector<int64_t> ids, bool recycling) {
  return connection().withCurrentSchema([&] {
    const auto schema = currentSchema();
    return make<QueryCursor, ICursor>(*this, schema, TableQuery(*schema, ids, connection()), recycling);
  });
}

HRESULT QueryResult::get_WriteCounts(TableWriteCounts* counts) noexcept {
  RETURN_IF_FAILED(clearOut(counts));
  return attempt<ITableWriteCounts>([&] {
    const auto mark = connection().history().readContentMark();
    // Several writes between two calls count as one. Without a mark nothing proves that the
    // content is the same, so the call counts as a change. Calls that see the marks A, A and B
    // report 1, 1 and 2, since the first has nothing to compare with.
    if (!mark || mark != countedAt_) ++writes_;
    countedAt_ = mark;
    *counts = {.rollbacks = connection().history().reversals(), .others = writes_};
  });
}

HRESULT QueryResult::FindField(BSTR name, int32_t* index) noexcept {
  return produce<IClass>(index, [&] { return currentSchema()->resolve(view(name)); });
}

HRESULT QueryResult::get_Indexes(IIndexes** indexes) noexcept {
  return produce<IClass>(indexes, [] {
    Ref<IIndexes> none;
    check(create(CLSID_Indexes, none));
    return none;
  });
}

HRESULT QueryResult::get_CLSID(IUID** clsid) noexcept {
  return produce<IClass>(clsid, [&] { return uidOrNull(schema_->rowClass); });
}

HRESULT QueryResult::GetRow(int64_t oid, IRow** row) noexcept {
  return produce<ITable>(row, [&] {
    Ref<IRow> found;
    // Does not recycle, because the row outlives this temporary cursor.
    if (!fetchRow(*rowsById({oid}, false), found)) throwRowNotFound(name_, oid);
    return found;
  });
}

HRESULT QueryResult::FindRow(int32_t fieldCount, const int32_t* fields, const VARIANT* values, IRow** row) noexcept {
  if (fieldCount <= 0 || !fields || !values) return refuse<IRowKeyLookup>(row, E_INVALIDARG);
  return produce<IRowKeyLookup>(row, [&] {
    const std::span key(fields, fieldCount);
    const auto schema = currentSchema();
    // The lookup is reused while callers ask for the same fields, and replaced when they ask for
    // others. currentSchema has to run first, because it may discard the lookup.
    if (!lookup_ || !lookup_->isFor(key)) lookup_ = std::make_unique<KeyLookup>(connection(), *this, schema, key);
    Ref<IRow> found = lookup_->find(values);
    if (!found) throw Failure(error::RowNotFound, name_);
    return found;
  });
}

HRESULT QueryResult::put_IDField(int32_t field) noexcept {
  return attempt<IQueryIDField>([&] {
    // Works on a copy, because open cursors may share the present schema.
    QuerySchema schema = *currentSchema();
    if (field < 0 || field >= std::ssize(schema.fields)) throw Failure(E_INVALIDARG);
    schema.idField = field;
    schema_ = std::make_shared<const QuerySchema>(std::move(schema));
  });
}

HRESULT QueryResult::GetRows(VARIANT oids, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  return produce<ITable>(cursor, [&] { return rowsById(objectIdsIn(oids), recycling != VARIANT_FALSE); });
}

HRESULT QueryResult::RowCount(IQueryFilter* filter, int64_t* count) noexcept {
  return produce<ITable>(count, [&] {
    return connection().withCurrentSchema([&] {
      const auto schema = currentSchema();
      return TableQuery(*schema, filter, connection()).count();
    });
  });
}

HRESULT QueryResult::Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  return produce<ITable>(cursor, [&] { return search(filter, recycling != VARIANT_FALSE); });
}

HRESULT QueryResult::Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option,
                            IWorkspace* container, ISelectionSet** selection) noexcept {
  return produce<ITable>(selection, [&] {
    // A selection consists of ids, so a result without a key column is refused before anything is
    // created.
    if (schema_->key < 0) throw Failure(error::NoOidField, name_);
    Ref<ISelectionSetImpl> inMemory;
    check(create(CLSID_FIDSetSelection, inMemory));
    check(inMemory->Init(this, filter, type, option, container));
    return query<ISelectionSet>(inMemory);
  });
}

HRESULT QueryResult::get_Extent(IEnvelope** extent) noexcept {
  return produce<IGeoDataset>(extent, [&] {
    return connection().withCurrentSchema([&] {
      const auto schema = currentSchema();
      Ref<IEnvelope> envelope;
      check(create(CLSID_Envelope, envelope));
      // Set before any early return, so that an empty envelope has the right reference too.
      check(envelope->putref_SpatialReference(schema->reference.get()));
      if (schema->shape < 0) return envelope;  // another program has dropped the column
      const TableQuery whole(*schema, nullptr, connection());
      Statement bounds = connection().prepareForeign(whole.from(fmt::format(
          "min(vorn_bound({0}, 0)), min(vorn_bound({0}, 1)), max(vorn_bound({0}, 2)), max(vorn_bound({0}, 3))",
          schema->fields[schema->shape].sqlName)));
      whole.bind(bounds);
      // Without any shape, the aggregates still return one row, but of nulls, and the envelope
      // stays empty. Two shapes that reach from 1 to 4 and from 3 to 9 in x give an XMin of 1 and
      // an XMax of 9.
      if (bounds.step() && !bounds.isNull(0)) {
        const WKSEnvelope box{
            .XMin = bounds.real(0), .YMin = bounds.real(1), .XMax = bounds.real(2), .YMax = bounds.real(3)};
        check(envelope->PutWKSCoords(&box));
      }
      return envelope;
    });
  });
}

HRESULT QueryResult::get_FullName(IName** name) noexcept {
  return produce<IDataset>(name, [&] {
    Ref<IDatasetName> made;
    check(create(description_ ? CLSID_QueryTableName
                 : hasShape() ? CLSID_FeatureQueryName
                              : CLSID_TableQueryName,
                 made));
    check(made->put_Name(BString(name_)));
    check(made->put_Category(BString(categoryName())));
    IDataset& workspace = *workspace_;
    check(made->putref_WorkspaceName(query<IWorkspaceName>(ask(workspace, &IDataset::get_FullName)).get()));
    // A query class is identified by its description and needs no definition, so it returns here.
    if (description_) {
      check(query<IQueryTableName>(made)->putref_QueryDescription(description_.get()));
      return query<IName>(made);
    }
    // The definition is a new one, so a caller who edits it does not change this result.
    check(query<IQueryName>(made)->putref_QueryDef(makeQueryDefinition(*workspace_, text_).get()));
    if (const auto features = query<IFeatureClassName>(made)) {
      check(features->put_ShapeFieldName(BString(schema_->nameOf(schema_->shape))));
      check(features->put_ShapeType(schema_->geometryType));
      check(features->put_FeatureType(schema_->featureType));
    }
    return query<IName>(made);
  });
}

// No transformation is needed, because IGeometry::Project chooses one itself.
HRESULT QueryResult::FindTransformation(ISpatialReference*, ISpatialReference*, int32_t* direction,
                                        IUnknown** transformation, int32_t* kind) noexcept {
  RETURN_IF_FAILED(clearOut(direction, transformation, kind));
  return S_FALSE;
}

Ref<ITable> openQueryTable(Workspace& workspace, std::u16string_view name, IQueryDefinition& definition) {
  return make<QueryResult, ITable>(workspace, name, queryTextOf(definition));
}
// The class in the container has the given name, under which get_ClassByName finds it.
Ref<IUnknown> openQuery(Workspace& workspace, std::u16string_view name, IQueryDefinition& definition) {
  return make<QueryContainer, IClassContainer>(openQueryTable(workspace, name, definition));
}

}  // namespace vorn::storage
