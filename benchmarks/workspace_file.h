// The temporary workspace that benchmarks share, and direct access to its file through SQLite.
#pragma once

#include <sqlite3.h>
#include <unistd.h>

#include <filesystem>
#include <memory>
#include <string>

#include <vorn/ref.h>
#include <vorn/workspace.h>

namespace vorn::bench {

// Every call must succeed, or the timings are meaningless.
inline void must(HRESULT result) {
  if (failed(result)) std::abort();
}
inline void mustBe(int result, int expected = SQLITE_OK) {
  if (result != expected) std::abort();
}

// Returns true for a row and false at the end. An error must not end a loop early and shorten the timing.
inline bool stepped(sqlite3_stmt* statement) {
  const int result = sqlite3_step(statement);
  if (result == SQLITE_ROW) return true;
  mustBe(result, SQLITE_DONE);
  return false;
}

class Folder {
 public:
  Folder() { std::filesystem::create_directories(path_); }
  ~Folder() { std::filesystem::remove_all(path_); }
  std::string file() const { return path_ / "bench.db"; }

 private:
  std::filesystem::path path_ = std::filesystem::temp_directory_path() / ("bench" + std::to_string(getpid()));
};

inline Ref<IWorkspace> openWorkspace() {
  static const Folder folder;
  const auto factory = create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory);
  const std::filesystem::path path(folder.file());
  if (!exists(path))
    must(factory->Create(BString(path.parent_path().u16string()), BString(path.filename().u16string()), nullptr, 0,
                         nullptr));
  Ref<IWorkspace> workspace;
  must(factory->OpenFromFile(BString(path.u16string()), 0, workspace.out()));
  return workspace;
}
// Creates another workspace in the same folder, which is deleted at the end.
inline Ref<IWorkspace> newWorkspace(const char16_t* name, const Guid& kind = CLSID_LocalWorkspaceFactory,
                                    IPropertySet* properties = nullptr) {
  BString shared;
  must(openWorkspace()->get_PathName(shared.out()));
  const std::filesystem::path folder = std::filesystem::path(shared.str()).parent_path();
  const auto factory = create<IWorkspaceFactory>(kind);
  Ref<IWorkspace> workspace;
  must(factory->Create(BString(folder.u16string()), BString(name), properties, 0, nullptr));
  must(factory->OpenFromFile(BString((folder / name).u16string()), 0, workspace.out()));
  return workspace;
}
inline sqlite3* openDatabase() {
  sqlite3* database = nullptr;
  BString path;
  must(openWorkspace()->get_PathName(path.out()));
  // Open without mutexes, as the workspace does.
  mustBe(sqlite3_open_v2(std::filesystem::path(path.str()).c_str(), &database,
                         SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr));
  return database;
}

using Statement = std::unique_ptr<sqlite3_stmt, decltype(&sqlite3_finalize)>;
using Database = std::unique_ptr<sqlite3, decltype(&sqlite3_close)>;

inline Statement prepared(const Database& database, const char* sql) {
  sqlite3_stmt* statement = nullptr;
  mustBe(sqlite3_prepare_v2(database.get(), sql, -1, &statement, nullptr));
  return {statement, sqlite3_finalize};
}

inline Ref<IFieldEdit> newField(const char16_t* name, vornFieldType type) {
  auto field = create<IFieldEdit>(CLSID_Field);
  must(field->put_Name(BString(name)));
  must(field->put_Type(type));
  return field;
}
inline Ref<ITable> newTable(const char16_t* name, std::initializer_list<Ref<IFieldEdit>> members,
                            const Ref<IWorkspace>& workspace = openWorkspace()) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  for (const auto& field : members) must(fields->AddField(field.get()));
  Ref<ITable> table;
  must(query<IWorkspaceOpen>(workspace)->CreateTable(BString(name), fields.get(), nullptr, nullptr, nullptr,
                                                     table.out()));
  return table;
}

// Inserts `count` rows. `valuesOf(i)` returns the values of a row's fields after the first, which is the ObjectID.
template <class ValuesOf>
void insertRows(ITable& table, size_t count, ValuesOf&& valuesOf) {
  Ref<ICursor> cursor;
  Ref<IRowBuffer> buffer;
  must(table.Insert(VARIANT_TRUE, cursor.out()));
  must(table.CreateRowBuffer(buffer.out()));
  for (int32_t i = 0; i < static_cast<int32_t>(count); ++i) {
    for (int32_t field = 0; const Variant& value : valuesOf(i)) must(buffer->put_Value(++field, &value));
    must(cursor->InsertRow(buffer.get(), nullptr));
  }
  must(cursor->Flush());
}

inline std::string text(sqlite3_stmt* statement, int column) {
  const auto* characters = reinterpret_cast<const char*>(sqlite3_column_text(statement, column));
  return {characters, static_cast<size_t>(sqlite3_column_bytes(statement, column))};
}

}  // namespace vorn::bench
