// A workspace with two related classes, and helpers that run queries on it.
#pragma once

#include <string>
#include <vector>

#include <vorn/dataset_names.h>
#include <vorn/query_definitions.h>
#include <vorn/spatial_reference.h>
#include <vorn/workspace_name.h>

#include "geometry/shapes.h"
#include "platform/answer.h"
#include "storage/rows.h"

namespace vorn::stored {

// Holds bare pointers, so the strings must live as long as the object. The defaults select all
// fields and rows of the tables.
struct Texts {
  const char16_t* tables;
  const char16_t* fields = u"*";
  const char16_t* where = u"";
  const char16_t* prefix = u"";
  const char16_t* postfix = u"";
};

// The outer join keeps Oak, which has no land, with nulls in the fields of Lands.
inline constexpr char16_t kTownsWithLands[] = u"Towns LEFT OUTER JOIN Lands ON Towns.Land = Lands.OID";

inline Ref<IPoint> pointAt(double x, double y) {
  const auto point = create<IPoint>(CLSID_Point);
  EXPECT_EQ(point->PutCoords(x, y), S_OK);
  return point;
}

// Null and empty stay distinct, because a field that was not fetched is empty while a missing
// value is null. Objects are written as "shape" without a look at their content.
inline std::string textOf(const Variant& value) {
  if (value.vt == VT_NULL || value.vt == VT_EMPTY || value.vt == VT_UNKNOWN)
    return value.vt == VT_NULL ? "null" : value.vt == VT_EMPTY ? "-" : "shape";
  Variant string;
  // The fixed locale keeps the text independent of the machine's settings, so 2.75 has a point
  // everywhere. A value that cannot be converted gives an empty text.
  return succeeded(VariantChangeTypeEx(&string, &value, 0x409, 0, VT_BSTR)) ? toUtf8(view(string.bstrVal)) : "";
}

// Returns the names of the fields, as in "OID,Name".
inline std::string fieldNamesOf(const Ref<IFields>& fields) {
  std::string text;
  for (const std::u16string& name : namesOf(fields)) text += (text.empty() ? "" : ",") + toUtf8(name);
  return text;
}

// Returns the remaining rows, as in "1,Ash;2,null".
inline std::string rowsOf(const Ref<ICursor>& cursor) {
  // Reads to the end, so a second call with the same cursor gives an empty text.
  std::string text;
  const int32_t count = ask(*ask(*cursor, &ICursor::get_Fields), &IFields::get_FieldCount);
  while (const auto row = next(cursor)) {
    if (!text.empty()) text += ';';
    for (int32_t i = 0; i < count; ++i) text += (i ? "," : "") + textOf(valueOf(row, i));
  }
  return text;
}

// GoogleTest creates a new fixture for each test, so changes to the data do not reach the next
// one. Tests rely on the rows below: the lands are 1 North and 2 South, the towns 1 Ash, 2 Elm, 3
// Fir and 4 Oak.
struct Towns : testing::Test {
  Towns() {
    newTable(workspace, u"Lands",
             newFields({newField(u"OID", vornFieldTypeOID), newField(u"Name", vornFieldTypeString, 20),
                        newField(u"Rank", vornFieldTypeSmallInteger)}));
    const auto towns =
        newTable(workspace, u"Towns",
                 newFields({newField(u"OID", vornFieldTypeOID), newField(u"Name", vornFieldTypeString, 30),
                            newField(u"Land", vornFieldTypeInteger), newShapeField(u"Shape", vornGeometryPoint)}));
    // Leaves out the OID, so SQLite assigns 1 and 2, the numbers that the towns refer to in Land.
    execute(u"INSERT INTO Lands (Name, Rank) VALUES ('North', 7), ('South', 9)");
    insert(towns, {{}, Variant(u"Ash"), Variant(2), pointAt(1, 1)});
    insert(towns, {{}, Variant(u"Elm"), Variant(1), pointAt(5, 6)});
    insert(towns, {{}, Variant(u"Fir"), Variant(2), pointAt(9, 8)});
    // Oak gets just a name. Its null land and shape are the edge case for joins, spatial filters
    // and extents.
    insert(towns, {{}, Variant(u"Oak")});
  }

  // A failing statement is recorded together with the last error, but the test goes on.
  void execute(const char16_t* sql) { EXPECT_EQ(workspace->ExecuteSQL(BString(sql)), S_OK) << lastError(); }

  // Stores the texts without running them, so mistakes in them show up when the definition is
  // evaluated or opened.
  Ref<IQueryDefinition2> define(const Texts& texts) {
    const auto definition = query<IQueryDefinition2>(ask(*opener, &IWorkspaceOpen::CreateQueryDefinition));
    check(definition->put_Tables(BString(texts.tables)));
    check(definition->put_SubFields(BString(texts.fields)));
    check(definition->put_WhereClause(BString(texts.where)));
    check(definition->put_PrefixClause(BString(texts.prefix)));
    check(definition->put_PostfixClause(BString(texts.postfix)));
    return definition;
  }
  Ref<ICursor> evaluate(const Texts& texts) {
    Ref<ICursor> cursor;
    const HRESULT result = define(texts)->Evaluate(cursor.out());
    // Records the error text before check handles the failure. ASSERT_EQ is no option here, since
    // it needs a function that returns void.
    EXPECT_EQ(result, S_OK) << lastError();
    check(result);
    return cursor;
  }
  Ref<ITable> openQuery(const Texts& texts) {
    Ref<ITable> table;
    check(query<IWorkspaceQueryTable>(workspace)->OpenQueryTable(BString(u"Found"), define(texts).get(), table.out()));
    return table;
  }

  Ref<IWorkspaceName> workspaceName() {
    return query<IWorkspaceName>(ask(*query<IDataset>(workspace), &IDataset::get_FullName));
  }

  // The order of these members matters: the workspace needs the folder and the opener needs the
  // workspace. They are destroyed in reverse, so the folder outlives the references to the
  // workspace in it.
  Folder folder;
  Ref<IWorkspace> workspace = newWorkspace(folder.file());
  Ref<IWorkspaceOpen> opener = query<IWorkspaceOpen>(workspace);
};

}  // namespace vorn::stored
