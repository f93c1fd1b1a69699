// The class behind every schema cache: it loads one system table, keeps it up to date, and looks rows up.
//
// The interface of each table is an adapter in cache_types.cpp. A lookup passes its out parameters in the order of
// the table's column list, without the key:
//
//   HRESULT GetRangeDomain(int32_t id, VARIANT* min, VARIANT* max) noexcept override { return byKey(id, min, max); }
#pragma once

#include <vorn/table_naming.h>

#include "names/caches/cached_rows.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn::caches {

class SchemaCache;

// What distinguishes a cache, besides the table and the columns that cachedTableOf gives for its type.
struct CacheDescriptor {
  vornSchemaCacheType type;
  SchemaCache* (*create)();
  const char16_t* key = nullptr;  // the column that byKey looks up
  HRESULT ifAbsent = S_FALSE;     // the result of a lookup that finds no row
  std::u16string_view optionalColumn;
  bool isTableOptional = false;  // if the table cannot be queried, Refresh returns S_FALSE
};

// Out parameters that are not filled in the usual way for their type. Any pointer may be null.
namespace out {

struct IsOne {  // true only for the value 1
  VARIANT_BOOL* flag;
};
struct IfString {  // left unchanged unless the value is a string
  BSTR* text;
};
struct MayStayUnwound {  // a failure to rewind the stream is ignored
  VARIANT* value;
};
struct LoadedInto {  // the caller's object, which is loaded from the stream
  IUnknown* definition;
};

}  // namespace out

class SchemaCache : public Implements<SchemaCache, ISchemaCacheImpl, ISchemaCacheTimestampImpl> {
 public:
  static constexpr ClassInfo about{.name = u"SchemaCacheImpl"};

  // Reads no rows. Throws E_POINTER if the workspace lacks an interface that caches need.
  void init(const CacheDescriptor& descriptor, IWorkspace& workspace);

  HRESULT GetCursor(ISchemaCacheCursorImpl** cursor) noexcept override;
  HRESULT get_CacheType(int32_t* type) noexcept override { return answer(type, descriptor_->type); }

  HRESULT Refresh() noexcept override;
  HRESULT put_Timestamp(int32_t timestamp) noexcept override;
  HRESULT get_Timestamp(int32_t* timestamp) noexcept override { return answer(timestamp, timestamp_); }
  HRESULT get_TableName(BSTR* name) noexcept override { return answer(name, tableName_); }

 protected:
  using Selection = CachedRows::Selection;

  // Returns the rows. Refreshes them first if the last refresh failed, or if timestamp checks are on and the table
  // has changed.
  CachedRows& currentRows();

  // Returns a cursor over the rows that `select` picks from a CachedRows.
  template <class Select>
  HRESULT cursorBy(ISchemaCacheCursorImpl** cursor, Select&& select) noexcept {
    return produce(cursor, [&] { return cursorOver(select(currentRows())); });
  }
  template <class Key>
  HRESULT cursorWhere(const char16_t* column, Key key, ISchemaCacheCursorImpl** cursor) noexcept {
    return cursorBy(cursor, [&](CachedRows& rows) -> const Selection& { return rows.select(column, key); });
  }

  template <class... Outs>
  HRESULT byKey(int32_t key, Outs... outs) noexcept {
    return guard([&] {
      const auto row = currentRows().findKey(key);
      return row ? fillFrom(*row, 0, outs...) : descriptor_->ifAbsent;
    });
  }

  // The rest is for tables of named objects. The out parameters start after the name columns.
  HRESULT storedName(BSTR name, BSTR* qualifiedName) noexcept;
  HRESULT nameOfId(int32_t id, BSTR* qualifiedName) noexcept;
  template <class... Outs>
  HRESULT byName(BSTR name, int32_t* id, Outs... outs) noexcept {
    return guard([&] {
      const auto row = findByName(name);
      if (!row) return descriptor_->ifAbsent;
      fill(*row, CachedRows::kId, id);
      return fillFrom(*row, CachedRows::kNameColumnCount, outs...);
    });
  }
  template <class... Outs>
  HRESULT byId(int32_t id, BSTR* name, Outs... outs) noexcept {
    return guard([&] {
      const auto row = currentRows().findKey(id);
      if (!row) return descriptor_->ifAbsent;
      // If a later row has the same name, this one counts as missing where that is an error, and otherwise has no name.
      const bool hasName = rows_.ownsName(*row);
      if (!hasName && failed(descriptor_->ifAbsent)) return descriptor_->ifAbsent;
      if (name) *name = nullptr;
      if (name && hasName) check(answer(name, rows_.qualifiedName(*row)));
      return fillFrom(*row, CachedRows::kNameColumnCount, outs...);
    });
  }

 private:
  virtual bool isNamed() const noexcept { return false; }
  Ref<ICursor> queryTable();
  Ref<ISchemaCacheCursorImpl> cursorOver(const Selection& selection);
  // Throws E_FAIL if the table has not been loaded.
  CachedRows& loadedRows();
  std::optional<uint32_t> findByName(BSTR name);
  void loadDefinition(IUnknown* definition, IStream& stream);

  template <class... Outs>
  HRESULT fillFrom(uint32_t row, size_t column, Outs... outs) {
    const auto next = [&] {
      if (column == keyColumn_) ++column;
      return column++;
    };
    (fill(row, next(), outs), ...);
    return S_OK;
  }
  void fill(uint32_t row, size_t column, int32_t* number);
  void fill(uint32_t row, size_t column, double* number);
  void fill(uint32_t row, size_t column, VARIANT_BOOL* isSet);
  void fill(uint32_t row, size_t column, BSTR* text);
  void fill(uint32_t row, size_t column, VARIANT* value);
  void fill(uint32_t row, size_t column, IPolygon** topologyExtent);
  void fill(uint32_t row, size_t column, INetworkDatasetDefinition** definition);
  void fill(uint32_t row, size_t column, out::IsOne out);
  void fill(uint32_t row, size_t column, out::IfString out);
  void fill(uint32_t row, size_t column, out::MayStayUnwound out);
  void fill(uint32_t row, size_t column, out::LoadedInto out);

  const CacheDescriptor* descriptor_ = nullptr;
  // Non-owning, because the workspace owns its caches.
  IWorkspaceOpen* workspace_ = nullptr;
  IWorkspaceTableNaming* naming_ = nullptr;
  IWorkspaceSchemaCacheImpl* owner_ = nullptr;

  std::u16string_view tableName_;
  BString sqlName_;
  BString whereClause_;
  std::optional<size_t> keyColumn_;
  std::optional<size_t> streamColumn_;

  CachedRows rows_;
  int32_t timestamp_ = -2;  // less than any timestamp that a workspace reports
  bool checksTimestamp_ = false;
  bool hasRefreshFailed_ = false;  // the rows are then missing, whatever the timestamp says
};

}  // namespace vorn::caches
