// A workspace with an open caching span, and helpers that print what its caches return.
#pragma once

#include <fmt/format.h>

#include <tuple>

#include <vorn/class_ids.h>
#include <vorn/streams.h>
#include <vorn/table_naming.h>

#include "core/workspace/schema_caching.h"
#include "platform/answer.h"
#include "storage/rows.h"

namespace vorn::stored {

// A stream is printed from its current position, and is left at its end.
inline std::string printed(const VARIANT& value) {
  if (value.vt == VT_NULL) return "null";
  if (value.vt == VT_UNKNOWN) {
    std::string bytes(4096, 0);
    uint32_t size = 0;
    EXPECT_GE(query<IStream>(value.punkVal)->Read(bytes.data(), 4096, &size), 0);
    return "<" + bytes.substr(0, size) + ">";
  }
  Variant text;
  EXPECT_EQ(VariantChangeTypeEx(text.out(), &value, 0x7F, 0, VT_BSTR), S_OK);
  return toUtf8(view(text.bstrVal));
}

// Prints one column of the remaining rows.
inline std::string printed(const Ref<ISchemaCacheCursorImpl>& cursor, const char16_t* column) {
  int32_t field = -1;
  std::string text;
  for (Ref<IRow> row; fetched(cursor->NextRow(row.out()));) {
    EXPECT_EQ(cursor->FindField(BString(column), &field), S_OK);
    text += (text.empty() ? "" : " ") + printed(valueOf(row, field));
  }
  return text;
}

// Receives an out parameter. A number that the call does not set is printed as 99.
template <class Pointer>
struct Out {
  std::remove_pointer_t<Pointer> value = 99;
  Pointer pointer() { return &value; }
  std::string text() const { return fmt::to_string(value); }
};
template <>
struct Out<BSTR*> {
  BString value;
  BSTR* pointer() { return value.out(); }
  std::string text() const { return value ? toUtf8(value.view()) : "null"; }
};
template <>
struct Out<VARIANT*> {
  Variant value = 99;
  VARIANT* pointer() { return &value; }
  std::string text() const { return printed(value); }
};
template <class I>
requires std::is_class_v<I>
struct Out<I**> {
  Ref<I> value;
  I** pointer() { return value.out(); }
  std::string text() const { return value ? "object" : "null"; }
};

class CacheFixture : public testing::Test {
 protected:
  explicit CacheFixture(const Guid& kind = CLSID_LocalWorkspaceFactory)
      : workspace(newOlderWorkspace(folder.file(), kind)) {
    EXPECT_EQ(span.Activate(u"test", caches.get()), S_OK);
  }

  void run(const std::string& sql) { EXPECT_EQ(workspace->ExecuteSQL(BString(toUtf16(sql))), S_OK) << lastError(); }

  template <class I = ISchemaCacheImpl>
  Ref<I> cacheOf(int32_t type) {
    Ref<ISchemaCacheImpl> cache;
    EXPECT_EQ(caches->GetSchemaCache(type, cache.out()), S_OK) << type << lastError();
    return query<I>(cache);
  }
  // Returns a cache that the workspace does not keep or refresh.
  template <class I = ISchemaCacheImpl>
  Ref<I> newCache(int32_t type) {
    Ref<ISchemaCacheImpl> cache;
    EXPECT_EQ(factory->CreateCache(workspace.get(), type, cache.out()), S_OK);
    return query<I>(cache);
  }
  static std::string column(const Ref<ISchemaCacheImpl>& cache, const char16_t* name) {
    return printed(ask(*cache, &ISchemaCacheImpl::GetCursor), name);
  }

  // Prints the out values of a lookup, after its result if that is not S_OK. Also calls it without out pointers.
  template <class I, class Key, class... Outs>
  std::string lookUp(int32_t type, HRESULT (I::*method)(Key, Outs...) noexcept, std::type_identity_t<Key> key) {
    const auto cache = cacheOf<I>(type);
    std::tuple<Out<Outs>...> outs;
    return std::apply(
        [&](auto&... out) {
          const HRESULT result = ((*cache).*method)(key, out.pointer()...);
          EXPECT_EQ(((*cache).*method)(key, Outs()...), result);
          const std::string prefix = result == S_OK      ? ""
                                     : result == S_FALSE ? "S_FALSE "
                                     : result == E_FAIL  ? "E_FAIL "
                                                         : "error ";
          return prefix + fmt::format("{}", fmt::join(std::vector<std::string>{out.text()...}, " "));
        },
        outs);
  }
  // Prints one column of the rows that a lookup selects.
  template <class I, class... Parameters, class... Keys>
  std::string select(const char16_t* name, int32_t type, HRESULT (I::*method)(Parameters...) noexcept,
                     const Keys&... keys) {
    Ref<ISchemaCacheCursorImpl> cursor;
    EXPECT_EQ(((*cacheOf<I>(type)).*method)(keys..., cursor.out()), S_OK);
    return cursor ? printed(cursor, name) : "no cursor";
  }

  const Folder folder;
  const Ref<IWorkspace> workspace;
  const Ref<IWorkspaceSchemaCacheImpl> caches = query<IWorkspaceSchemaCacheImpl>(workspace);
  const Ref<ISchemaCacheFactoryImpl> factory = create<ISchemaCacheFactoryImpl>(CLSID_SchemaCacheFactoryImpl);
  MerivalUtil::AutoWorkspaceSchemaCache span;
};

}  // namespace vorn::stored
