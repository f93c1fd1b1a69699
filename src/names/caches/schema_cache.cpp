#include "names/caches/schema_cache.h"

#include <algorithm>

#include <vorn/query.h>
#include <vorn/workspace_name.h>

#include "core/names/dataset_name.h"
#include "core/workspace/schema_caching.h"
#include "core/workspace/schema_readers.h"
#include "core/workspace/topology_properties.h"
#include "core/workspace/workspaces.h"
#include "platform/values/variant.h"

namespace vorn::caches {
namespace {

// Returns null if the value is not a byte stream.
Ref<IByteBufferStream> rewoundStream(const VARIANT& value) {
  const HRESULT result = rewind(value);
  check(result);
  return result == S_OK ? query<IByteBufferStream>(value.punkVal) : nullptr;
}

bool listsNetworkDatasetsAsExtensions(IWorkspaceOpen* workspace) {
  constexpr int32_t kGroup = 1, kProperty = 11;
  Ref<IWorkspaceProperty> property;
  if (const auto properties = query<IWorkspaceProperties>(workspace))
    check(properties->GetProperty(kGroup, kProperty, property.out()));
  Variant value = property ? ask(*property, &IWorkspaceProperty::get_PropertyValue) : Variant();
  return !value.isNull() && hasValue(convertValue(&value, &value, VT_BOOL)) && value.boolVal;
}

}  // namespace

// --- Loading -------------------------------------------------------------------------------------

void SchemaCache::init(const CacheDescriptor& descriptor, IWorkspace& workspace) {
  descriptor_ = &descriptor;
  workspace_ = queryOrThrow<IWorkspaceOpen>(&workspace, E_POINTER).get();
  naming_ = queryOrThrow<IWorkspaceTableNaming>(&workspace, E_POINTER).get();
  owner_ = queryOrThrow<IWorkspaceSchemaCacheImpl>(&workspace, E_POINTER).get();
  checksTimestamp_ = MerivalUtil::factoryClassOf(&workspace) == CLSID_LocalWorkspaceFactory;

  const auto& [constant, columns] = *cachedTableOf(descriptor.type);
  rows_ = CachedRows(columns);
  if (descriptor.key) keyColumn_ = rows_.column(descriptor.key);
  const auto blob = std::ranges::find(columns, system_columns::Blob, &system_columns::Column::type);
  if (isNamed() && blob != columns.end()) streamColumn_ = blob - columns.begin();

  const bool isNetworkDatasets = descriptor.type == vornSCNetworkDatasets;
  const bool isFiltered = isNetworkDatasets && listsNetworkDatasetsAsExtensions(workspace_);
  tableName_ = isNetworkDatasets && !isFiltered ? c_tnNetDatasets : constant;
  sqlName_ = schema_readers::systemTableName(*naming_, tableName_);
  if (isFiltered) {
    BString type;
    check(queryOrThrow<ISQLSyntax>(workspace_)
              ->QualifyColumnName(sqlName_, BString(c_fnExtensionDatasetsDatasetType), type.out()));
    whereClause_ = type.str() + u" = 19";  // the dataset type of network datasets
  }
}

Ref<ICursor> SchemaCache::queryTable() {
  const auto definition = ask(*workspace_, &IWorkspaceOpen::CreateQueryDefinition);
  check(definition->put_Tables(sqlName_));
  check(definition->put_SubFields(BString(u"*")));
  check(definition->put_WhereClause(whereClause_));
  auto cursor = ask(*definition, &IQueryDefinition::Evaluate);
  if (!cursor) throw Failure(E_FAIL);
  return cursor;
}

HRESULT SchemaCache::Refresh() noexcept {
  rows_ = CachedRows(rows_.columns());
  const HRESULT result = guard([&] {
    Ref<ICursor> cursor;
    const HRESULT queried = guard([&] { cursor = queryTable(); });
    if (!hasValue(queried)) return descriptor_->isTableOptional ? S_FALSE : queried;

    CachedRows loaded(rows_.columns());
    loaded.locateColumns(*cursor, descriptor_->optionalColumn);
    loaded.readRows(*cursor);
    if (isNamed()) loaded.copyIntegers();
    if (keyColumn_) loaded.indexKeys(*keyColumn_);
    if (isNamed()) loaded.indexNames(query<ISQLSyntax>(workspace_).get());
    rows_ = std::move(loaded);
    return S_OK;
  });
  hasRefreshFailed_ = result != S_OK;  // the query of an optional table may have failed only temporarily
  return result;
}

HRESULT SchemaCache::put_Timestamp(int32_t timestamp) noexcept {
  timestamp_ = std::max(timestamp, -1);
  return S_OK;
}

CachedRows& SchemaCache::currentRows() {
  int32_t current = timestamp_;
  if (checksTimestamp_) check(owner_->GetTimestamp(descriptor_->type, &current));
  if (current > timestamp_ || hasRefreshFailed_) {
    check(Refresh());
    timestamp_ = std::max(current, timestamp_);
  }
  return rows_;
}

CachedRows& SchemaCache::loadedRows() {
  if (!currentRows().isLoaded()) throw Failure(E_FAIL);
  return rows_;
}

// --- Lookups -------------------------------------------------------------------------------------

HRESULT SchemaCache::GetCursor(ISchemaCacheCursorImpl** cursor) noexcept {
  return produce(cursor, [&] {
    const CachedRows& rows = currentRows();
    return rows.cursorOver(rows.all(), streamColumn_);
  });
}

Ref<ISchemaCacheCursorImpl> SchemaCache::cursorOver(const Selection& selection) {
  // The cursor ignores a stream that cannot be rewound, so that is reported here.
  if (streamColumn_)
    for (const uint32_t row : selection) check(rewind(rows_.value(row, *streamColumn_)));
  return rows_.cursorOver(selection, streamColumn_);
}

std::optional<uint32_t> SchemaCache::findByName(BSTR name) {
  // A name that is stored as it stands is fully qualified already.
  if (const auto row = loadedRows().findName(view(name))) return row;
  BString qualified;
  check(naming_->QualifyDatasetName(name, qualified.out()));
  return qualified.empty() ? std::nullopt : rows_.findNameInAnyCase(qualified.view());
}

HRESULT SchemaCache::storedName(BSTR name, BSTR* qualifiedName) noexcept {
  return produce(qualifiedName, [&]() -> std::optional<std::u16string_view> {
    const auto row = findByName(name);
    if (!row) return std::nullopt;
    return rows_.qualifiedName(*row);
  });
}

HRESULT SchemaCache::nameOfId(int32_t id, BSTR* qualifiedName) noexcept {
  return produce(qualifiedName, [&]() -> std::optional<std::u16string_view> {
    const auto row = loadedRows().findKey(id);
    if (!row || !rows_.ownsName(*row)) return std::nullopt;
    return rows_.qualifiedName(*row);
  });
}

// --- Out parameters ------------------------------------------------------------------------------

void SchemaCache::fill(uint32_t row, size_t column, int32_t* number) {
  if (number) *number = rows_.integer(row, column, rows_.columns()[column].type == system_columns::Optional ? -1 : 0);
}

void SchemaCache::fill(uint32_t row, size_t column, double* number) {
  if (!number) return;
  Variant value = rows_.value(row, column);
  if (!value.isNull()) check(convertValue(&value, &value, VT_R8));
  *number = value.isNull() ? 0 : value.dblVal;
}

void SchemaCache::fill(uint32_t row, size_t column, VARIANT_BOOL* isSet) {
  if (isSet) *isSet = flag(rows_.integer(row, column) != 0);
}
void SchemaCache::fill(uint32_t row, size_t column, out::IsOne out) {
  if (out.flag) *out.flag = flag(rows_.integer(row, column) == 1);
}

void SchemaCache::fill(uint32_t row, size_t column, BSTR* text) {
  if (text) *text = nullptr;
  fill(row, column, out::IfString{text});
}
void SchemaCache::fill(uint32_t row, size_t column, out::IfString out) {
  if (!out.text) return;
  if (Variant value = rows_.value(row, column); value.vt == VT_BSTR) *out.text = value.detach().bstrVal;
}

void SchemaCache::fill(uint32_t row, size_t column, VARIANT* value) {
  if (!value) return;
  *value = rows_.value(row, column).detach();
  check(rewind(*value));
}
void SchemaCache::fill(uint32_t row, size_t column, out::MayStayUnwound out) {
  if (!out.value) return;
  *out.value = rows_.value(row, column).detach();
  static_cast<void>(rewind(*out.value));
}

void SchemaCache::fill(uint32_t row, size_t column, IPolygon** topologyExtent) {
  if (!topologyExtent) return;
  const auto stream = rewoundStream(rows_.value(row, column));
  if (!stream) return;
  TopologyProperties properties;
  check(MerivalUtil::DecodeTopologyPropertiesInfo(Variant(stream), properties));
  *topologyExtent = properties.extent.detach();
}

void SchemaCache::fill(uint32_t row, size_t column, INetworkDatasetDefinition** definition) {
  if (!definition) return;
  *definition = nullptr;
  const auto stream = rewoundStream(rows_.value(row, column));
  if (!stream) return;
  Ref<INetworkDatasetDefinition> created;
  check(create(CLSID_NetworkDatasetDefinition, created));
  loadDefinition(created.get(), *stream);
  *definition = created.detach();
}

void SchemaCache::fill(uint32_t row, size_t column, out::LoadedInto out) {
  if (!out.definition) return;
  if (const auto stream = rewoundStream(rows_.value(row, column))) loadDefinition(out.definition, *stream);
}

void SchemaCache::loadDefinition(IUnknown* definition, IStream& stream) {
  check(queryOrThrow<IPersistStream>(definition)->Load(&stream));
  const auto link = query<IDefinitionWorkspace>(definition);
  if (!link) return;
  const auto name = ask(*queryOrThrow<IDataset>(workspace_), &IDataset::get_FullName);
  check(link->putref_WorkspaceName(queryOrThrow<IWorkspaceName>(name).get()));
}

}  // namespace vorn::caches
