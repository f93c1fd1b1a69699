// Tables and views that were created with SQL. The workspace's system tables do not describe them, so it knows
// neither the type nor the spatial reference of their shapes. A client can supply both. They are not stored: they
// last as long as the table object, which all clients of the workspace object share. The shapes have Z or M values if
// one of the first has them when the table is opened.
//
// Tables and views made with SQL are read as declared; columns without a type follow their first values. Clauses
// compare what is stored, as in all SQL. Write Seen < '2000-01-01' for a DATETIME column: Seen < '2000' finds nothing,
// because SQLite takes '2000' for a number.
//
// - Columns for numbers become BigInteger or Double fields, those for dates Date, DateOnly or TimeOnly fields. String
//   fields have no maximum length, because SQLite does not enforce the length that a column declares. A view shows the
//   columns of the library's own tables with their types. If it unites several tables, a field has the type that is
//   declared in one of them.
// - SQLite declares no types for the computed columns of views, and not all for those of CREATE TABLE AS SELECT. Their
//   fields hold strings, numbers (mostly Double), shapes or blobs. A column without any value becomes a String field,
//   which shows numbers as strings.
// - SQLite stores any value in any column. An empty string in a column for numbers or dates is read as null, and a date
//   in any form that SQLite's own date functions accept as the date in UTC. Any other value that does not fit its
//   field, such as text in a field for numbers or a time in a DateOnly field, fails with error::ValueTypeMismatch, and
//   the message names the row and the column. A cursor continues with the next row, unless it joins the rows of two
//   tables in memory: then it fails from now on. To read the others, exclude the field with
//   IQueryFilter::put_SubFields.
//
// In a table that is declared without AUTOINCREMENT, a new row takes the place and the ObjectID of the last one if that
// was deleted. Whoever still holds the deleted row then changes or deletes the new one, except the cursor that has
// deleted it. A row that CreateRow has made cannot be stored if another was inserted meanwhile. This also holds for the
// tables without an ObjectID that earlier releases have created.
//
// Rows of views and of tables WITHOUT ROWID cannot be changed or deleted one by one.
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
