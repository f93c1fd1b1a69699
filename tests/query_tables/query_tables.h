// Opens query tables over a workspace with two classes.
#pragma once

#include <vorn/names.h>
#include <vorn/query_definitions.h>
#include <vorn/selections.h>
#include <vorn/workspace_connections.h>

#include "datasets/listed.h"
#include "platform/values/variant.h"
#include "queries/towns.h"
#include "workspaces/scratch.h"

namespace vorn::stored {

// Building a name and opening it are separate steps, so a test can open the same name again or
// expect the opening to fail.
struct QueryTables : Towns {
  Ref<IQueryName2> nameOf(const Texts& texts, const char16_t* key = u"", bool copiesLocally = false,
                          const char16_t* called = u"Found") {
    const auto name = create<IQueryName2>(CLSID_TableQueryName);
    check(query<IDatasetName>(name)->put_Name(BString(called)));
    check(query<IDatasetName>(name)->putref_WorkspaceName(workspaceName().get()));
    check(name->putref_QueryDef(define(texts).get()));
    check(name->put_PrimaryKey(BString(key)));
    check(name->put_CopyLocally(flag(copiesLocally)));
    return name;
  }
  // Opens a table through the factory, even if the workspace could open the query itself.
  static HRESULT open(const Ref<IQueryName2>& name, Ref<ITable>& table) {
    Ref<IQueryTableFactory> factory;
    Ref<IUnknown> opened;
    RETURN_IF_FAILED(create(CLSID_QueryTableFactory, factory));
    const HRESULT result = factory->Open(name.get(), opened.out());
    // Assigned before the result is returned, so a failed Open does not leave an earlier table in
    // the caller's reference. If the factory cannot be created, that reference stays as it was.
    table = query<ITable>(opened);
    return result;
  }
  static Ref<ITable> openNamed(const Ref<IQueryName2>& name) {
    Ref<ITable> table;
    // A failure is recorded but does not end the test, so the caller may get a null table.
    EXPECT_EQ(open(name, table), S_OK) << lastError();
    return table;
  }
  Ref<ITable> openTable(const Texts& texts, const char16_t* key = u"", bool copiesLocally = false) {
    return openNamed(nameOf(texts, key, copiesLocally));
  }
};

inline std::string oidFieldOf(const Ref<ITable>& table) {
  return toUtf8(ask(*table, &ITable::get_OIDFieldName).view());
}

// T is the type in which the ids are passed.
template <class T = int64_t>
Ref<ICursor> rowsWithIds(const Ref<ITable>& table, const std::vector<int64_t>& oids) {
  // The default value of T gives the array its element type, which has to match the T of
  // elementsOf below. With int32_t the copy narrows the ids, so they must fit into 32 bits.
  Variant array = makeArray(Variant(T()).vt, oids.size());
  std::ranges::copy(oids, elementsOf<T>(array).begin());
  Ref<ICursor> cursor;
  EXPECT_EQ(table->GetRows(array, VARIANT_TRUE, cursor.out()), S_OK) << lastError();
  return cursor;
}

// Copies of queries show up in this count, so a test can tell when one is made or dropped.
inline int64_t scratchTables() { return std::ssize(datasetsOf(scratchWorkspace())); }

}  // namespace vorn::stored
