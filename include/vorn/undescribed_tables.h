// Tables and views that were created with SQL. The workspace's system tables do not describe them, so it knows
// neither the type nor the spatial reference of their shapes. A client can supply both. They are not stored: they
// last as long as the table object, which all clients of the workspace object share. The shapes have Z or M values if
// one of the first has them when the table is opened.
//
// A field's type follows from the declared type of its column. Columns for numbers become BigInteger or Double fields.
// A DATE column becomes a DateOnly field if its first values are days when the table is opened, otherwise a Date field.
// A TIME column becomes a TimeOnly field, or a Date field if one of its first values has a day. If a view unites
// several tables, its fields have the types that they have in one of them, but a mixture of dates becomes a Date field.
// SQLite declares no types for the computed columns of views, and not all for those of CREATE TABLE AS SELECT. Their
// fields have the type of the first values: strings, numbers (mostly Double), shapes or blobs. A column without any
// value becomes a String field, which shows numbers as strings. If it later holds a blob, reading the row fails with
// error::ValueTypeMismatch until all clients have released the table object and it is opened again.
//
// String fields have no maximum length, because SQLite does not enforce the length that a column declares.
//
// SQLite stores any value in any column, so a value is read as what it plainly stands for:
//
// - An empty string in a column for numbers or dates is null. In a where clause, one in a column for numbers is larger
//   than every number, as in all SQL.
// - A date may have any form that SQLite's own date functions accept: a string with or without an offset from UTC, a
//   Julian day, or the seconds since 1970. It is read as the date in UTC, and compared in where clauses like the string
//   2024-05-31 12:00:00, or 2024-05-31 if the column holds only the day. If a later row of a DateOnly field holds a
//   time, the time stays in the file, but rows, clauses and queries show only the day. TimeOnly fields ignore days. A
//   search for dates reads every row, even if the column has an index.
// - IWorkspace::ExecuteSQL converts nothing: its statements compare and change the values as they are stored.
//
// Any other value that does not fit its field fails with error::ValueTypeMismatch, and the message names the row and
// the column. A cursor continues with the next row, unless it joins the rows of two tables in memory: then it fails
// from now on. To read the others, exclude the field with IQueryFilter::put_SubFields.
//
// The ObjectID of a deleted row is not given to a new one. A table that is declared without AUTOINCREMENT has three
// exceptions: SQL has deleted the last row, a rollback has removed it, or SQL inserts the new row. A row object that
// is still held then changes or deletes the new row.
//
// Rows of views and of tables WITHOUT ROWID cannot be changed or deleted one by one. Copies of a table accept the nulls
// in its fields that are not nullable.
//
// Declare columns for strings with a type that contains CHAR or TEXT. SQLite treats any other, such as STRING, as
// numeric, and would store "01067" as 1067. Writing such a string fails with error::FieldError.
#pragma once

#include <vorn/schema.h>
#include <vorn/spatial_reference.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IShapeTypeEdit : Unused<IUnknown, 3, 6> {
  static constexpr Guid iid{"3BBB5833-CBDA-4F8D-9570-3CD12FEE3DA3"};
  // Returns E_INVALIDARG for a type that no feature class can have.
  virtual HRESULT AlterShapeType(vornGeometryType type) noexcept = 0;
};

struct IGeoDatasetSchemaEdit : IUnknown {
  static constexpr Guid iid{"6B267C02-28CC-11D3-9F67-00C04F6BDF0C"};
  virtual HRESULT get_CanAlterSpatialReference(VARIANT_BOOL* can) noexcept = 0;
  // Says which spatial reference the stored coordinates are in; it does not project them. Keeps a clone.
  virtual HRESULT AlterSpatialReference(ISpatialReference* reference) noexcept = 0;
};

}  // namespace vorn
