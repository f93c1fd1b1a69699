/*
 * Turns a table of the server into fields, rows and cursors of the library. The constructor reads
 * the columns once and derives from them the list of fields and the subquery that searches select
 * from. Reading then goes in steps: a filter becomes a condition, the server returns matching rows
 * as text, valueOf converts each text, and makeRow tests the shape against the area and builds the
 * row object. The result columns of columnList, the entries of columns_ and the fields share one
 * order, so an index into one is valid for the others.
 */
#include "table.h"

#include <charconv>
#include <chrono>

#include <vorn/dataset_names.h>
#include <vorn/selections.h>
#include <vorn/streams.h>

#include "shapes.h"

namespace postgres {
namespace {

// Reads the number regardless of the locale, with a point as decimal sign. Text that does not
// begin with a number gives 0.
double numberOf(const std::string& text) {
  double number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

// Decodes the text form of a bytea. The buffer comes from libpq and must go back through
// PQfreemem, also if copying it throws. The size is passed on separately, because the bytes may
// contain zeros.
std::string bytesOf(const std::string& text) {
  size_t size = 0;
  const std::unique_ptr<unsigned char, decltype(&PQfreemem)> bytes(
      PQunescapeBytea(reinterpret_cast<const unsigned char*>(text.c_str()), &size), PQfreemem);
  if (!bytes) throw std::bad_alloc();
  return {reinterpret_cast<const char*>(bytes.get()), size};
}

}  // namespace

// --- Fields --------------------------------------------------------------------------------------

Table::Table(Ref<IWorkspace> workspace, std::shared_ptr<Connection> connection, const TableName& name)
    : workspace_(std::move(workspace)), connection_(std::move(connection)), name_(name.name), table_(name.quoted()) {
  const Rows found = columnsOf(*connection_, name);
  const auto fields = make<IFieldsEdit>(CLSID_Fields);
  std::string columns;
  for (int i = 0; i < found.count(); ++i) {
    const std::string column = *found.at(i, 0);
    const bool isBooleanOrEnum = found.at(i, 4) == "t";
    // The alias keeps the column's own name after the cast, so a clause such as old = 'true' finds
    // the boolean as text.
    columns += (i ? ", " : "") + quoteName(column) + (isBooleanOrEnum ? "::text AS " + quoteName(column) : "");
    // The bounds are already in the list for source_, so a condition can use them there. They get
    // neither a field nor an entry in columns_.
    if (column == "shape_box") continue;
    int32_t known = -1, valueType = 0;
    vornFieldType type{};
    check(fields->FindField(BString(utf16(column)), &known));
    if (known >= 0) throw Failure{error::FieldExists, "Two columns differ only in the case of their name, " + column};
    const Ref<IField> field = fieldOf(found, i);
    check(field->get_Type(&type));
    check(field->get_VarType(&valueType));
    check(fields->AddField(field.get()));
    // The size of columns_ is the index that this field is about to get. The counter i will not
    // do, since it also counts shape_box: if that is column 2, column 3 becomes field 2. ObjectIDs
    // are read as 64 bits, whatever type the field reports.
    if (type == vornFieldTypeOID) oidField_ = static_cast<int32_t>(columns_.size()), valueType = VT_I8;
    if (type == vornFieldTypeGeometry) {
      Ref<IGeometryDef> shapes;
      shapeField_ = static_cast<int32_t>(columns_.size());
      check(field->get_GeometryDef(shapes.out()));
      check(shapes->get_GeometryType(&shapeType_));
      static_cast<void>(shapes->get_SpatialReference(reference_.out()));  // fails if there is none
    }
    // Must come after the lines that use the size as an index, and once for each added field, or
    // the two lists would drift apart.
    columns_.push_back({column, type, static_cast<VARTYPE>(valueType), found.at(i, 6) == "t"});
  }
  // The subquery bears the table's own name, so that clauses may qualify a field with it, as in
  // trees.height.
  source_ = "(SELECT " + columns + " FROM " + table_ + ") AS " + quoteName(name_);
  if (oidField_ < 0) throw Failure{error::NoOidField, "The table " + name_ + " has no column objectid."};
  fields_ = fields;
}

// Joins look up the rows of a table one by one only if its key has an index. Those of several columns are left out.
HRESULT Table::get_Indexes(IIndexes** indexes) noexcept {
  return attempt([&] {
    // Partial indexes are left out through indpred, as they cover only some rows. An index on an
    // expression has 0 in indkey, which matches no attribute, so the join drops it. Columns that
    // an index merely includes do not count in indnkeyatts.
    const Rows found = connection_->run(
        "SELECT indexrelid::regclass, indisunique, attname FROM pg_index "
        "JOIN pg_attribute ON attrelid = indrelid AND attnum = indkey[0] "
        "WHERE indrelid = $1::regclass AND indnkeyatts = 1 AND indpred IS NULL",
        {{table_}});
    const auto all = make<IIndexesEdit>(CLSID_Indexes);
    for (int i = 0; i < found.count(); ++i) {
      int32_t column = -1;
      check(fields_->FindField(BString(utf16(*found.at(i, 2))), &column));
      // The bounds of the shapes are no field, and the ObjectID is always taken as indexed.
      if (column < 0 || column == oidField_) continue;
      Ref<IField> field;
      check(fields_->get_Field(column, field.out()));
      const auto fields = make<IFieldsEdit>(CLSID_Fields);
      check(fields->AddField(field.get()));
      const auto index = make<IIndexEdit>(CLSID_Index);
      check(index->put_Name(BString(utf16(*found.at(i, 0)))));
      check(index->put_IsUnique(flag(found.at(i, 1) == "t")));
      check(index->putref_Fields(fields.get()));
      check(all->AddIndex(index.get()));
    }
    check(answer(indexes, all));
  });
}

HRESULT Table::get_CLSID(IUID** clsid) noexcept {
  return attempt([&] {
    const auto uid = make<IUID>(CLSID_UID);
    check(query<IUIDGuid>(uid)->SetGuid(shapeField_ < 0 ? CLSID_Object : CLSID_Feature, 0));
    check(answer(clsid, uid));
  });
}

// --- Reading -------------------------------------------------------------------------------------

std::vector<int64_t> Table::find(const Condition& condition) const {
  // Fetches the ObjectIDs alone, in the order that the condition asks for. Given this list, read
  // returns the rows in the same order.
  const Rows found = connection_->run("SELECT objectid FROM " + source_ + " WHERE " + condition.where + condition.order,
                                      condition.parameters);
  std::vector<int64_t> ids;
  for (int i = 0; i < found.count(); ++i) ids.push_back(std::stoll(found.at(i, 0).value()));
  return ids;
}

// The rows must come from columnList, since the ObjectID is looked up by its field index.
int64_t Table::idAt(const Rows& rows, int at) const {
  const std::optional<std::string> id = rows.at(at, oidField_);
  if (!id) throw Failure{error::DatabaseError, "A row of " + name_ + " has no objectid."};
  return std::stoll(*id);
}

// Makes one expression for each field, in the order of columns_. What is left out becomes NULL
// instead of vanishing, so that the later columns keep their places. The server writes a GUID as
// 0f6e..., and the expression makes it {0F6E...}.
std::string Table::columnList(bool hasObjects) const {
  std::string list;
  for (const Field& field : columns_) {
    const std::string name = quoteName(field.column);
    const std::string text = name + "::text";  // without the blanks that fill up a value of type character
    const bool isLeftOut = !hasObjects && field.valueType == VT_UNKNOWN;
    list += (list.empty() ? "" : ", ") + (isLeftOut                         ? "NULL"
                                          : field.type == vornFieldTypeGUID ? "'{' || upper(" + text + ") || '}'"
                                          : field.valueType == VT_BSTR      ? text
                                                                            : name);
  }
  return list;
}

// With LIMIT alone, the server would look for the quickest way to the first rows. If there are few, it would then read
// the whole table instead of an index.
Rows Table::readFirst(const Condition& condition, int most) const {
  // A materialized query is planned without regard to the LIMIT outside it, so the server chooses
  // the plan that suits all matching rows. The sorting stands inside, so that the limit cuts off
  // the sorted rows.
  return connection_->run("WITH found AS MATERIALIZED (SELECT " + columnList() + " FROM " + source_ + " WHERE " +
                              condition.where + condition.order + ") SELECT * FROM found LIMIT " + std::to_string(most),
                          condition.parameters);
}

Rows Table::read(std::span<const int64_t> ids) const {
  // An ObjectID without a row is skipped, and one that is listed twice gives a single row at its
  // first place: 7, 3, 7 returns 7 and 3. So the position of a row in the result need not be its
  // position in the list; idAt tells which row it is.
  return connection_->run("SELECT " + columnList() + " FROM " + table_ +
                              " WHERE objectid = ANY($1::bigint[]) "
                              "ORDER BY array_position($1::bigint[], objectid::bigint)",
                          {{arrayText(ids)}});
}

Variant Table::valueOf(const Field& field, const std::optional<std::string>& text) const {
  if (!text) return Variant::null();
  if (field.type == vornFieldTypeGeometry) {
    const Ref<IGeometry> shape = fromWkb(bytesOf(*text));
    check(shape->putref_SpatialReference(reference_.get()));
    return shape;
  }
  if (field.type == vornFieldTypeBlob) {
    const auto blob = make<IByteBufferStream>(CLSID_MemoryStream);
    const std::string bytes = bytesOf(*text);
    check(blob->ImportFromMemory(bytes.data(), static_cast<uint32_t>(bytes.size())));
    return blob;
  }
  std::string known = *text;
  // In "08:30:00" the first colon is at 2. In "2024-05-01 08:30:00" it is at 13, and a date alone
  // has none, so both count as having a year.
  const bool hasYear = field.valueType == VT_DATE && known.find(':') != 2;  // unlike a time of day
  // The first and the last date that this library has stand for all dates before and after, which include infinity.
  if (hasYear && (known < "0100" || known.ends_with("BC")))
    known = "0100-01-01";
  else if (hasYear && known.find('-') != 4)
    known = "9999-12-31";
  else if (field.valueType != VT_BSTR && known.ends_with("Infinity"))
    known = known.front() == '-' ? "-INF" : "INF";
  const Variant given(utf16(known));
  Variant value;
  if (const HRESULT converted = VariantChangeTypeEx(&value, &given, kAnyLocale, 0, field.valueType); failed(converted))
    throw Failure{converted, "The column " + field.column + " has the value " + *text + ", which the library lacks."};
  return value;
}

Ref<IRow> Table::makeRow(const Rows& rows, int at, const Condition& condition) {
  std::vector<Variant> values;
  // The size of the growing list is the index of the column to read next.
  for (const Field& field : columns_) values.push_back(valueOf(field, rows.at(at, static_cast<int>(values.size()))));
  if (shapeField_ >= 0 && (condition.area || condition.reference)) {
    // A row without a shape holds null here rather than an object. It cannot lie in an area, so it
    // is dropped if there is one; otherwise it is kept, and there is nothing to project.
    const auto shape = values[shapeField_].vt == VT_UNKNOWN ? query<IGeometry>(values[shapeField_].punkVal) : nullptr;
    VARIANT_BOOL isInside = VARIANT_TRUE;
    if (condition.area && !shape) return nullptr;
    // The test comes before the projection, because the area is compared with the shape in the
    // table's own reference.
    if (condition.area) check(condition.area->Passes(shape.get(), &isInside));
    if (!isInside) return nullptr;
    if (condition.reference && shape) check(shape->Project(condition.reference.get()));
  }
  return newRow(std::move(values));
}

// A row object owns an array with its values.
Ref<IRow> Table::newRow(std::vector<Variant> values) {
  const auto row = make<IRowSetup>(shapeField_ < 0 ? CLSID_Object : CLSID_Feature);
  const auto stream = make<IByteBufferStream>(CLSID_MemoryStream);
  const size_t size = columns_.size() * sizeof(RowValueSlot);
  // A shorter list is filled up, so that each field has its slot.
  values.resize(columns_.size());
  auto* const slots = static_cast<RowValueSlot*>(CoTaskMemAlloc(size));
  if (!slots) throw std::bad_alloc();
  // Detaching hands the content over to the slot. Otherwise the Variants would free strings and
  // objects at the end of this method while the row still refers to them.
  for (size_t i = 0; i < values.size(); ++i) slots[i] = {values[i].detach(), 0, 0};
  check(stream->PutBuffer(slots, static_cast<uint32_t>(size), 0));
  check(row->Setup(this, oidField_, stream.get(), fields_.get()));
  if (shapeField_ >= 0) check(query<IFeatureSetup>(row)->SetShapeFieldIndex(shapeField_));
  return query<IRow>(row);
}

HRESULT Table::GetRow(int64_t oid, IRow** row) noexcept {
  return attempt([&] {
    // The single ObjectID is passed as a list of one. The empty condition has no area, so makeRow
    // does not leave the row out.
    const Rows found = read({&oid, 1});
    if (found.count() == 0) throw Failure{error::RowNotFound, "There is no row " + std::to_string(oid) + "."};
    check(answer(row, makeRow(found, 0, {})));
  });
}

HRESULT Table::RowCount(IQueryFilter* filter, int64_t* count) noexcept {
  return attempt([&] {
    int64_t found = 0;
    const Condition condition = readFilter(filter, *fields_, reference_);
    // The server knows only the bounds of the shapes. With an area, each candidate must therefore
    // go through makeRow, and the cursor is counted to its end. Without one, the server counts by
    // itself.
    if (condition.area) {
      const Ref<ICursor> rows = openCursor(this, condition, false);
      for (Ref<IRow> row; fetched(rows->NextRow(row.out()));) ++found;
    } else {
      // The order is left out on purpose: the server refuses to sort a count by a column that is
      // not grouped.
      const Rows rows =
          connection_->run("SELECT count(*) FROM " + source_ + " WHERE " + condition.where, condition.parameters);
      found = std::stoll(*rows.at(0, 0));
    }
    check(answer(count, found));
  });
}

Ref<ICursor> Table::open(IQueryFilter* filter, bool canWrite) {
  return openCursor(this, readFilter(filter, *fields_, reference_), canWrite);
}

HRESULT Table::Search(IQueryFilter* filter, VARIANT_BOOL, ICursor** cursor) noexcept {
  return attempt([&] { check(answer(cursor, open(filter, false))); });
}
HRESULT Table::Update(IQueryFilter* filter, VARIANT_BOOL, ICursor** cursor) noexcept {
  return attempt([&] { check(answer(cursor, open(filter, true))); });
}
HRESULT Table::Insert(VARIANT_BOOL buffered, ICursor** cursor) noexcept {
  return attempt([&] { check(answer(cursor, openInsertCursor(this, buffered != VARIANT_FALSE))); });
}

HRESULT Table::GetRows(VARIANT oids, VARIANT_BOOL, ICursor** cursor) noexcept {
  return attempt([&] {
    const bool isWide = oids.vt == (VT_ARRAY | VT_I8);
    if (!isWide && oids.vt != (VT_ARRAY | VT_I4)) throw Failure{E_INVALIDARG, "The ObjectIDs are no array."};
    std::vector<int64_t> ids;
    void* data = nullptr;
    // Both bounds are inclusive. An empty array has an upper bound one below the lower, so the
    // loop does not run. The data begin with the first element whatever the lower bound is: the
    // bounds 1 and 3 are read at 0, 1 and 2.
    int32_t first = 0, last = -1;
    check(SafeArrayGetLBound(oids.parray, 1, &first));
    check(SafeArrayGetUBound(oids.parray, 1, &last));
    check(SafeArrayAccessData(oids.parray, &data));
    for (int32_t i = 0; i <= last - first; ++i)
      ids.push_back(isWide ? static_cast<int64_t*>(data)[i] : static_cast<int32_t*>(data)[i]);
    check(SafeArrayUnaccessData(oids.parray));
    check(answer(cursor, openCursor(this, std::move(ids), {})));
  });
}

HRESULT Table::Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option, IWorkspace* container,
                      ISelectionSet** selection) noexcept {
  return attempt([&] {
    const auto made = make<ISelectionSetImpl>(CLSID_FIDSetSelection);  // keeps the ObjectIDs in memory
    check(made->Init(this, filter, type, option, container));
    check(answer(selection, query<ISelectionSet>(made)));
  });
}

// --- The dataset ---------------------------------------------------------------------------------

HRESULT Table::get_Extent(IEnvelope** extent) noexcept {
  return attempt([&] {
    const auto bounds = make<IEnvelope>(CLSID_Envelope);
    if (shapeField_ >= 0) {
      // Corner 0 of a box is the upper right and corner 1 the lower left; in a point, 0 is x and 1
      // is y. Boxes from (0, 0) to (10, 5) and from (20, -3) to (30, 2) give 0, -3, 30 and 5.
      const Rows found = connection_->run(
          "SELECT min((shape_box[1])[0]), min((shape_box[1])[1]), max((shape_box[0])[0]), max((shape_box[0])[1]) "
          "FROM " +
          table_);
      const auto side = [&](int column) { return numberOf(*found.at(0, column)); };
      if (found.at(0, 0)) {  // null if the table has no shapes yet
        const WKSEnvelope all{side(0), side(1), side(2), side(3)};
        check(bounds->PutWKSCoords(&all));
      }
    }
    check(answer(extent, bounds));
  });
}

// Other clients may write at any time, so the counts grow every second, and cursors then read the rest of their page
// again. They take the counts when a page has arrived, because over a slow line it would be outdated at once otherwise.
// So the rows that they return may be older than a second, by the time that their page took to arrive.
TableWriteCounts Table::writeCounts() {
  // A steady clock does not go back when the time of the system is set, so the count of seconds
  // can only grow.
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  const auto [all, rollbacks] = connection_->changes();
  const auto seconds = static_cast<uint64_t>(std::chrono::floor<std::chrono::seconds>(now).count());
  // The question costs a round trip, so it is asked only in a new second or after a rollback,
  // which may have taken back the creation of the table. Calls at 41.3 and 41.9 seconds share one
  // answer. The counts are stored last: if the statement fails, the next call asks again.
  if (rollbacks != counts_.rollbacks || seconds != counts_.others)
    connection_->run("SELECT $1::regclass", {{table_}});  // fails if the table was dropped
  return counts_ = {all, rollbacks, seconds};
}

// The name of a table consists of its own name and that of the workspace, so that it can be opened anywhere.
HRESULT Table::get_FullName(IName** name) noexcept {
  return attempt([&] {
    Ref<IName> workspace;
    check(query<IDataset>(workspace_)->get_FullName(workspace.out()));
    const auto made = make<IDatasetName>(hasShapes() ? CLSID_FeatureClassName : CLSID_TableName);
    check(made->put_Name(BString(utf16(name_))));
    check(made->putref_WorkspaceName(query<IWorkspaceName>(workspace).get()));
    check(answer(name, query<IName>(made)));
  });
}

}  // namespace postgres
