// The results of joins and queries, saved as tables.
#include <vorn/query_definitions.h>
#include <vorn/record_sets.h>

#include "joined_tables/joins.h"

namespace vorn::stored {
namespace {

// Sets each field that a client can set, and returns the names of the others.
std::string fillNewRow(const Ref<ITable>& table) {
  Ref<IRow> row;
  check(table->CreateRow(row.out()));
  const auto fields = fieldsOf(table);
  std::string readOnly;
  for (int32_t i = 0, count = ask(*fields, &IFields::get_FieldCount); i < count; ++i) {
    Ref<IField> field;
    check(fields->get_Field(i, field.out()));
    const vornFieldType type = ask(*field, &IField::get_Type);
    const Variant value = type == vornFieldTypeGUID     ? Variant(u"{2D0398F9-F7EE-4ABF-A48C-5E4FA05F3E45}")
                          : type == vornFieldTypeString ? Variant(u"x")
                                                        : Variant(7);
    if (!ask(*field, &IField::get_Editable))
      readOnly += toUtf8(ask(*field, &IField::get_Name).view()) + ' ';
    else
      EXPECT_EQ(row->put_Value(i, &value), S_OK) << lastError();
  }
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  Ref<IRow> empty;
  check(table->CreateRow(empty.out()));
  EXPECT_EQ(empty->Store(), S_OK) << lastError();
  return readOnly;
}

// In the copy, the ObjectIDs and GlobalIDs of the joined table are ordinary values.
TEST(SavedResults, KeepTheIdsOfOtherTablesAndTakeNewRows) {
  Folder folder;
  const auto source = newWorkspace(folder.file("source.db"));
  const auto newTableOf = [&](const char16_t* name, std::initializer_list<const char16_t*> values) {
    const auto table =
        newTable(source, name,
                 newFields({newField(u"ID", vornFieldTypeOID), newField(u"Name", vornFieldTypeString, 10),
                            newField(u"GlobalID", vornFieldTypeGlobalID)}));
    for (const char16_t* value : values) insert(table, {{}, value});
    return table;
  };
  const auto customers = newTableOf(u"Customers", {u"Ann", u"Bob"});
  const auto orders = newTableOf(u"Orders", {u"Ann", u"Ann", u"Eve"});
  const auto related = relate(customers, orders, u"Name", u"Name");
  const auto select = [&](const char16_t* fields, const char16_t* tables, const char16_t* where = u"") {
    const auto definition = ask(*query<IWorkspaceOpen>(source), &IWorkspaceOpen::CreateQueryDefinition);
    check(definition->put_Tables(BString(tables)));
    check(definition->put_SubFields(BString(fields)));
    check(definition->put_WhereClause(BString(where)));
    Ref<ITable> result;
    EXPECT_EQ(query<IWorkspaceQueryTable>(source)->OpenQueryTable(BString(u"Result"), definition.get(), result.out()),
              S_OK)
        << lastError();
    return result;
  };
  constexpr char16_t kOuter[] = u"Orders LEFT JOIN Customers ON Orders.Name = Customers.Name";
  const struct {
    const char* what;
    Ref<ITable> table;
    std::string readOnly;
  } results[] = {
      {"outer query", select(u"*", kOuter), "Orders_ID "},
      {"query with one GlobalID", select(u"Orders.ID, Customers.GlobalID", kOuter), "Orders_ID "},
      {"inner query", select(u"*", u"Orders, Customers", u"Orders.Name = Customers.Name"), "Orders_ID "},
      {"aggregates", select(u"ID, GlobalID, MAX(GlobalID) AS Latest, MAX(ID) AS Last", u"Orders"), "ID GlobalID "},
      {"outer join", openJoin(related, {.isLeftOuter = true}), "Orders_ID Orders_GlobalID "},
      {"inner join", openJoin(related), "Orders_ID Orders_GlobalID "},
      {"inner join in memory", openJoin(related, {.staysInMemory = true}), "Orders_ID Orders_GlobalID "},
  };
  int number = 0;
  for (const Guid& kind : {CLSID_LocalWorkspaceFactory, CLSID_ServerWorkspaceFactory}) {
    const auto target = newWorkspace(folder.file(("target" + std::to_string(number) + ".db").c_str()), kind);
    for (const auto& [what, table, readOnly] : results) {
      SCOPED_TRACE(what);
      const auto set = create<IRecordSetInit>(CLSID_RecordSet);
      check(set->SetSourceTable(table.get(), nullptr));
      Ref<ITable> copy;
      const BString name(u"Copy" + toUtf16(std::to_string(++number)));
      ASSERT_EQ(query<IRecordSet2>(set)->SaveAsTable(target.get(), name, copy.out()), S_OK) << lastError();
      EXPECT_EQ(rowsOf(search(copy)), rowsOf(search(table)));
      EXPECT_EQ(fillNewRow(copy), readOnly);
    }
  }
}

}  // namespace
}  // namespace vorn::stored
