// Writes the rows of a table.
//
// The caller must first prepare the connection for writing, with beforeWrite or a Change. The length and area fields
// are computed from the shape that is written; a buffer's own values for them are ignored.
//
// All rows of clients are written here, with two exceptions: a cascade clears the keys of related rows itself, and
// ExecuteSQL runs whatever the client has written.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "storage/cursors/table_query.h"
#include "storage/rows/row_values.h"
#include "storage/schema/measure_fields.h"

namespace vorn::storage {

// Reports that a trigger has kept a row from being written.
[[noreturn]] void throwLeftOut(const TableSchema& table);

class RowWriter {
 public:
  // Who writes a row. Edit sessions do it in several steps, so fields that are not nullable may be null. They have
  // checked and fitted the shape before.
  enum class Source : uint8_t { Client, EditSession };

  struct ShapeDimensions {
    bool hasZ, hasM;
  };

  RowWriter(Connection& connection, std::shared_ptr<const TableSchema> table, bool isScratch = false);

  // Each function throws if a field cannot store its value. All but those that take a query also throw if a trigger
  // keeps a row from being written.

  // Returns the new rowid: `id`, or one that the database assigns if there is none.
  int64_t insert(const RowValues& values, std::optional<int64_t> id, std::u16string_view globalId,
                 Source source = Source::Client);
  // Writes the changed values. Returns false if the row does not exist.
  bool update(const RowValues& values, int64_t id, Source source = Source::Client);
  // Writes the changed values to all rows that match the query. Each row keeps its GlobalID.
  void updateAll(const RowValues& values, const TableQuery& query);
  // Of the shape that the last insert or update has written, or 0 if it has written none.
  uint32_t shapeChecksum() const noexcept { return shapeChecksum_; }
  // Returns false if the row does not exist.
  bool remove(int64_t id);
  void removeAll(const TableQuery& query);
  void removeAll(const IdList& ids);  // all of them must exist

 private:
  void requireStorable(const FieldSchema& field, const VARIANT& value, Source source) const;
  // Throws error::FieldError if the column would store the string as a number that is read back as another string.
  void requireKept(const FieldSchema& field, std::u16string_view text) const;
  void bind(Statement& statement, int parameter, int field, const RowValues& values, Source source);
  void bindShape(Statement& statement, int parameter, int field, const VARIANT& value, Source source);
  void checkShapeType(IGeometry& shape) const;
  void bindMeasure(Statement& statement, int parameter, int field);
  std::vector<int> fieldsToWrite(const RowValues& values, int except = -1) const;
  // Throws NotSupported if SQL can only change all rows of the table at once.
  void requireRowNumbers() const;
  std::string updateSql(const std::vector<int>& fields, std::string_view rows) const;
  void bindUpdate(Statement& update, const std::vector<int>& fields, const RowValues& values,
                  Source source = Source::Client);
  // Runs a statement, and returns how many rows it has written.
  int64_t write(Statement& statement);
  // Runs a statement that writes an existing row. Returns false if there is no such row.
  bool writeOne(Statement& statement, int64_t id);

  Connection& connection_;
  const std::shared_ptr<const TableSchema> table_;
  const bool holdsCopies_;
  const std::optional<ShapeDimensions> dimensions_;  // of new shapes; empty if the table takes any
  uint64_t& rowWrites_;
  Statement insert_;
  std::vector<int> fieldsLeftToSql_;  // which that statement does not write
  // The last statement that update has used, and its fields: most callers write the same fields of many rows.
  Statement update_;
  std::vector<int> updatedFields_;
  ShapeMeasures measures_;  // of the shape that was bound last
  uint32_t shapeChecksum_ = 0;
  std::vector<std::string> memory_;  // one buffer per field, for bound strings and blobs
};

}  // namespace vorn::storage
