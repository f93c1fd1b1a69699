// Helpers that create workspaces, tables and fields in tests.
#pragma once

#include <gtest/gtest.h>
#include <sqlite3.h>

#include <algorithm>
#include <filesystem>
#include <functional>
#include <initializer_list>
#include <span>
#include <string>
#include <vector>

#include <vorn/collections.h>
#include <vorn/errors.h>
#include <vorn/geometry.h>
#include <vorn/ref.h>
#include <vorn/workspace.h>

#include "framework/text/utf8.h"
#include "support/enumerated.h"
#include "support/persisted.h"

namespace vorn::stored {

// A temporary directory, deleted with its contents by the destructor.
class Folder {
 public:
  Folder() {
    // mkdtemp replaces the six X characters in place, so this has to be a writable array and not a
    // pointer to a literal.
    char name[] = "/tmp/workspaceXXXXXX";
    path_ = mkdtemp(name);
  }
  // Declare a Folder before the workspaces that use it: objects are destroyed in reverse order, so
  // the files are then closed before they are removed.
  ~Folder() { std::filesystem::remove_all(path_); }
  Folder(const Folder&) = delete;
  Folder& operator=(const Folder&) = delete;

  // Builds the path only. Nothing is created, so tests can also use it to name a file that does
  // not exist.
  std::string file(const char* name = "test.db") const { return path_ / name; }

 private:
  std::filesystem::path path_;
};

// Converts through std::filesystem, which decodes the narrow path to UTF-16.
inline BString wide(const std::string& path) { return std::filesystem::path(path).u16string(); }

// A failure is recorded but does not end the test, so check the result before relying on it. The
// error text is taken only when the check fails, which means that a success does not clear the
// thread's error information.
inline Ref<IWorkspace> openWorkspace(const std::string& path, const Guid& kind = CLSID_LocalWorkspaceFactory) {
  Ref<IWorkspace> workspace;
  EXPECT_EQ(create<IWorkspaceFactory>(kind)->OpenFromFile(wide(path), 0, workspace.out()), S_OK)
      << toUtf8(takeErrorText());
  return workspace;
}
inline Ref<IWorkspace> newWorkspace(const std::string& path, const Guid& kind = CLSID_LocalWorkspaceFactory,
                                    const Ref<IPropertySet>& properties = {}) {
  // Create takes the directory and the file name separately, so "/tmp/x/test.db" is split into
  // "/tmp/x" and "test.db". The workspace returned comes from opening the new file with the same
  // kind of factory.
  const std::filesystem::path whole(path);
  EXPECT_EQ(create<IWorkspaceFactory>(kind)->Create(wide(whole.parent_path()), wide(whole.filename()), properties.get(),
                                                    0, nullptr),
            S_OK)
      << toUtf8(takeErrorText());
  return openWorkspace(path, kind);
}
inline Ref<IPropertySet> withoutCatalog() {
  const auto properties = create<IPropertySet>(CLSID_PropertySet);
  // The property is given as text, not as a boolean.
  const Variant no(u"false");
  EXPECT_EQ(properties->SetProperty(BString(u"CATALOG"), &no), S_OK);
  return properties;
}
// A workspace without a catalog, which has system tables instead.
inline Ref<IWorkspace> newOlderWorkspace(const std::string& path, const Guid& kind = CLSID_LocalWorkspaceFactory) {
  return newWorkspace(path, kind, withoutCatalog());
}

// Runs SQL as another tool would, without the library. `take` gets the values of each row.
using TakeRow = std::function<void(std::span<char* const> values)>;
// The values are pointers owned by SQLite that last only for the call, so `take` must copy what it
// wants to keep. A NULL column arrives as a null pointer.
inline void runAsOtherTool(
    const std::string& path, const std::string& sql, TakeRow take = [](auto) {}) {
  sqlite3* database = nullptr;
  EXPECT_EQ(sqlite3_open(path.c_str(), &database), SQLITE_OK);
  // sqlite3_exec accepts a plain function pointer, so this lambda captures nothing and receives
  // `take` through the untyped argument instead.
  const auto onRow = [](void* taking, int count, char** values, char**) {
    (*static_cast<TakeRow*>(taking))({values, static_cast<size_t>(count)});
    // Any other value would make SQLite stop after this row and report an aborted query.
    return 0;
  };
  EXPECT_EQ(sqlite3_exec(database, sql.c_str(), onRow, &take, nullptr), SQLITE_OK) << sqlite3_errmsg(database) << sql;
  sqlite3_close(database);
}
// Returns one string for each row, sorted.
inline std::vector<std::string> rowsIn(const std::string& path, const std::string& sql) {
  std::vector<std::string> rows;
  runAsOtherTool(path, sql, [&](auto values) {
    std::string& row = rows.emplace_back();
    // The values 1, NULL and x become "1|NULL|x". A text that itself reads NULL looks the same as
    // a missing value.
    for (size_t i = 0; i < values.size(); ++i) row.append(i ? "|" : "").append(values[i] ? values[i] : "NULL");
  });
  // Makes comparisons independent of the order in which SQLite returns the rows. The order is that
  // of text, so "10" comes before "9".
  std::ranges::sort(rows);
  return rows;
}

// Returns the description in the thread's error information, and clears that information.
inline std::string lastError() { return toUtf8(takeErrorText()); }

inline Ref<IFieldEdit> newField(const char16_t* name, vornFieldType type, int32_t length = 0) {
  const auto field = create<IFieldEdit>(CLSID_Field);
  EXPECT_EQ(field->put_Name(BString(name)), S_OK);
  EXPECT_EQ(field->put_Type(type), S_OK);
  // A length of 0 stands for "not given" and leaves the field's own default alone.
  EXPECT_EQ(length ? field->put_Length(length) : S_OK, S_OK);
  return field;
}
inline Ref<IFieldEdit> newShapeField(const char16_t* name, vornGeometryType type,
                                     const Ref<ISpatialReference>& reference = {}) {
  const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
  EXPECT_EQ(definition->put_GeometryType(type), S_OK);
  // Without a reference the definition is left as it was created, rather than being given a null
  // one.
  if (reference) {
    EXPECT_EQ(definition->putref_SpatialReference(reference.get()), S_OK);
  }
  const auto field = newField(name, vornFieldTypeGeometry);
  EXPECT_EQ(field->putref_GeometryDef(definition.get()), S_OK);
  return field;
}
// The type is not derived from the limits, so a caller whose limits are not integers must pass the
// matching type as well.
inline Ref<IDomain> newRange(const char16_t* name, const Variant& min, const Variant& max,
                             vornFieldType type = vornFieldTypeInteger) {
  const auto domain = create<IDomain>(CLSID_RangeDomain);
  EXPECT_EQ(domain->put_Name(BString(name)), S_OK);
  EXPECT_EQ(domain->put_FieldType(type), S_OK);
  EXPECT_EQ(query<IRangeDomain>(domain)->put_MinValue(&min), S_OK);
  EXPECT_EQ(query<IRangeDomain>(domain)->put_MaxValue(&max), S_OK);
  return domain;
}
// The codes are named A, B and so on.
inline Ref<IDomain> newCodes(const char16_t* name, std::initializer_list<Variant> codes,
                             vornFieldType type = vornFieldTypeString) {
  const auto domain = create<IDomain>(CLSID_CodedValueDomain);
  EXPECT_EQ(domain->put_Name(BString(name)), S_OK);
  EXPECT_EQ(domain->put_FieldType(type), S_OK);
  // An array, because the letter is advanced in place: three codes are named A, B and C. More than
  // 26 would run past Z into other characters.
  char16_t called[] = u"A";
  for (const Variant& code : codes) {
    EXPECT_EQ(query<ICodedValueDomain>(domain)->AddCode(&code, BString(called)), S_OK);
    ++called[0];
  }
  return domain;
}
// Returns the domain's id.
inline int32_t addDomain(const Ref<IWorkspace>& workspace, const Ref<IDomain>& domain) {
  int32_t id = 0;
  EXPECT_EQ(query<IWorkspaceDomains>(workspace)->AddDomain(domain.get(), &id), S_OK) << lastError();
  return id;
}
// The order of the members becomes the order of the fields, on which tests rely when they use
// fixed field indexes.
inline Ref<IFields> newFields(std::initializer_list<Ref<IFieldEdit>> members) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  for (const auto& field : members) EXPECT_EQ(fields->AddField(field.get()), S_OK);
  return fields;
}

// Reports a failure with the library's own description. A table made here from fields that include
// a shape is a feature class too, and can be queried for that interface.
inline Ref<ITable> newTable(const Ref<IWorkspace>& workspace, const char16_t* name, const Ref<IFields>& fields,
                            const Ref<IUID>& rowClass = {}) {
  Ref<ITable> table;
  EXPECT_EQ(query<IWorkspaceOpen>(workspace)->CreateTable(BString(name), fields.get(), rowClass.get(), nullptr, nullptr,
                                                          table.out()),
            S_OK)
      << lastError();
  return table;
}
inline Ref<IFeatureClass> newFeatureClass(const Ref<IWorkspace>& workspace, const char16_t* name,
                                          const Ref<IFields>& fields) {
  Ref<IFeatureClass> featureClass;
  EXPECT_EQ(
      query<IWorkspaceOpen>(workspace)->CreateFeatureClass(BString(name), fields.get(), nullptr, nullptr,
                                                           kSimpleFeatureType, nullptr, nullptr, featureClass.out()),
      S_OK)
      << lastError();
  return featureClass;
}
// Expects the table to exist. Tests that look for a missing one call IWorkspaceOpen::OpenTable
// themselves and check its error.
inline Ref<ITable> openTable(const Ref<IWorkspace>& workspace, const char16_t* name) {
  Ref<ITable> table;
  EXPECT_EQ(query<IWorkspaceOpen>(workspace)->OpenTable(BString(name), table.out()), S_OK);
  return table;
}

inline Ref<IFields> fieldsOf(const Ref<ITable>& table) {
  Ref<IFields> fields;
  EXPECT_EQ(table->get_Fields(fields.out()), S_OK);
  return fields;
}
inline std::vector<std::u16string> namesOf(const Ref<IFields>& fields) {
  std::vector<std::u16string> names;
  for (const auto& field : elementsOf(fields)) names.push_back(ask(*field, &IField::get_Name).str());
  return names;
}
// Returns null if the table has no such field. FindField must still succeed then and give a
// negative index.
inline Ref<IField> fieldOf(const Ref<ITable>& table, const char16_t* name) {
  Ref<IField> field;
  int32_t index = -1;
  EXPECT_EQ(table->FindField(BString(name), &index), S_OK);
  // For a negative index S_OK is compared with itself, so get_Field is not called and a missing
  // field is no failure here.
  EXPECT_EQ(index < 0 ? S_OK : fieldsOf(table)->get_Field(index, field.out()), S_OK);
  return field;
}

}  // namespace vorn::stored
