/*
 * Translates between field definitions and the columns of a PostgreSQL table, in both directions.
 * To create a table, each field becomes a piece of SQL, and all statements run in one changeAll;
 * to read one, the system catalogue is queried and each row of the answer becomes a field again.
 * What a bytea column cannot tell about its shapes travels in the column's comment, so the code
 * that writes this text and the code that parses it must change together.
 */
#include "schema.h"

#include <algorithm>
#include <regex>

#include <vorn/geometry.h>

namespace postgres {
namespace {

// typeOf searches this by field and fieldOf by column, and both take the first match, so the order
// matters: a new double field becomes double precision, while an existing numeric column is still
// read as a double.
constexpr struct {
  vornFieldType field;
  const char* column;
} kTypes[] = {
    {vornFieldTypeSmallInteger, "smallint"},
    {vornFieldTypeInteger, "integer"},
    {vornFieldTypeBigInteger, "bigint"},
    {vornFieldTypeSingle, "real"},
    {vornFieldTypeDouble, "double precision"},
    {vornFieldTypeDouble, "numeric"},
    {vornFieldTypeString, "character varying"},
    {vornFieldTypeDate, "timestamp without time zone"},
    {vornFieldTypeDateOnly, "date"},
    {vornFieldTypeTimeOnly, "time without time zone"},
    {vornFieldTypeGUID, "uuid"},
    {vornFieldTypeGlobalID, "uuid DEFAULT gen_random_uuid()"},  // read as a GUID
    {vornFieldTypeBlob, "bytea"},
};
// The names are stored in column comments. If one changed here, the geometry type of existing
// tables would no longer be recognized.
constexpr struct {
  vornGeometryType type;
  const char* name;
} kShapeTypes[] = {
    {vornGeometryPoint, "point"},
    {vornGeometryPolyline, "polyline"},
    {vornGeometryPolygon, "polygon"},
};

// Returns the name as the server reads it without quotes. A longer one would be shortened, and not found again.
std::string newName(const std::string& name, HRESULT tooLong) {
  // Counts bytes, not letters: 32 letters of two bytes each make 64 and are refused.
  if (name.size() > 63) throw Failure{tooLong, "The name has more than 63 bytes: " + name};
  std::string text = name;
  // Changes only A to Z; the bytes of other letters stay as they are.
  for (char& c : text)
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  return text;
}

// Makes an SQL literal, doubling each single quote: it's becomes 'it''s'. COMMENT ON needs this
// because it takes no parameters.
std::string quoteText(std::string_view text) {
  std::string quoted = "'";
  for (const char c : text) quoted.append(c == '\'' ? 2 : 1, c);
  return quoted + '\'';
}

// --- The comment of a shape column ---------------------------------------------------------------

std::string commentOf(IField& field) {
  Ref<IGeometryDef> shapes;
  check(field.get_GeometryDef(shapes.out()));
  if (!shapes) throw Failure{error::NoGeometryDef, "The shape field has no geometry definition."};
  vornGeometryType type{};
  VARIANT_BOOL hasZ = VARIANT_FALSE, hasM = VARIANT_FALSE;
  check(shapes->get_GeometryType(&type));
  check(shapes->get_HasZ(&hasZ));
  check(shapes->get_HasM(&hasM));
  const auto known = std::ranges::find(kShapeTypes, type, [](const auto& each) { return each.type; });
  if (known == std::end(kShapeTypes))
    throw Failure{error::GeometryTypeUnsupported, "Only points, polylines and polygons can be stored."};
  const std::string comment = std::string(known->name) + (hasZ ? " z" : "") + (hasM ? " m" : "");
  Ref<ISpatialReference> reference;
  // A missing coordinate system is no failure: the comment then ends after the type and flags. Any
  // other error is thrown.
  const HRESULT result = shapes->get_SpatialReference(reference.out());
  if (result == error::NoSpatialReference) return comment;
  check(result);
  BString text;
  check(query<ISpatialReferenceText>(reference)->ExportToText(text.out(), nullptr));
  return comment + " " + utf8(text.view());
}

Ref<IGeometryDef> shapesOf(const std::string& comment) {
  const auto shapes = make<IGeometryDefEdit>(CLSID_GeometryDef);
  // In 'polygon z m EPSG:25832', the groups are 'polygon', ' z', ' m' and the space, which leaves
  // 'EPSG:25832' as the suffix. The z must come before the m, as commentOf writes them. A comment
  // that does not match gives a definition with nothing set.
  static const std::regex form("^(\\w+)( z)?( m)?( |$)");
  std::smatch found;
  if (!std::regex_search(comment, found, form)) return shapes;
  for (const auto& known : kShapeTypes)
    if (found[1] == known.name) check(shapes->put_GeometryType(known.type));
  check(shapes->put_HasZ(flag(found[2].matched)));
  check(shapes->put_HasM(flag(found[3].matched)));
  Ref<ISpatialReference> reference;
  const std::string system = found.suffix();
  if (system.empty()) return shapes;
  check(make<ISpatialReferenceMaker>(CLSID_SpatialReferenceFactory)
            ->CreateFromText(BString(utf16(system)), reference.out()));
  check(shapes->putref_SpatialReference(reference.get()));
  return shapes;
}

// The definition of a column, without its name.
std::string typeOf(IField& field, vornFieldType type, const std::string& name) {
  int32_t length = 0;
  VARIANT_BOOL isNullable = VARIANT_TRUE;
  check(field.get_Length(&length));
  check(field.get_IsNullable(&isNullable));
  const auto known = std::ranges::find(kTypes, type, [](const auto& each) { return each.field; });
  if (known == std::end(kTypes))
    throw Failure{error::NotSupported, "PostgreSQL has no type for the field " + name + "."};
  std::string text = known->column;
  // A length of 40 gives character varying(40), and 0 gives text. The latter is not in kTypes, but
  // fieldOf reads unknown types as strings.
  if (type == vornFieldTypeString) text = length > 0 ? text + "(" + std::to_string(length) + ")" : "text";
  return text + (isNullable ? "" : " NOT NULL");
}

}  // namespace

std::optional<TableName> findTable(Connection& connection, const std::string& name) {
  // False sorts before true, so a name with exactly the same case comes first, then the schema
  // that is earlier in the search path. If both roads and Roads are visible, asking for Roads
  // finds Roads.
  const Rows found = connection.run(
      "SELECT nspname, relname FROM pg_class JOIN pg_namespace ON pg_namespace.oid = relnamespace "
      "WHERE lower(relname) = lower($1) AND relkind IN ('r', 'p', 'v', 'm', 'f') AND pg_table_is_visible(pg_class.oid) "
      "ORDER BY relname <> $1, array_position(current_schemas(true), nspname), relname LIMIT 1",
      {{name}});
  if (found.count() == 0) return std::nullopt;
  return TableName{*found.at(0, 0), *found.at(0, 1)};
}

TableName createTable(Connection& connection, const std::string& name, IFields& fields, bool needsShapes) {
  const std::string tableName = newName(name, error::InvalidName), table = quoteName(tableName);
  std::string key, columns, comment;
  int32_t count = 0;
  check(fields.get_FieldCount(&count));
  for (int32_t i = 0; i < count; ++i) {
    Ref<IField> field;
    BString given;
    vornFieldType type{};
    check(fields.get_Field(i, field.out()));
    check(field->get_Name(given.out()));
    check(field->get_Type(&type));
    const std::string column = newName(utf8(given.view()), error::InvalidFieldName);
    // The ObjectID and the shape get fixed column names, whatever the fields are called, because
    // fieldOf recognizes them by name.
    if (type == vornFieldTypeOID) {
      key = "objectid bigserial PRIMARY KEY";
    } else if (type == vornFieldTypeGeometry) {
      comment = commentOf(*field);
      columns += ", shape bytea, shape_box box";
    } else if (column == "objectid" || column == "shape" || column == "shape_box" || column.find('.') != column.npos) {
      // A plain field called objectid or shape would be read back as the key or the geometry.
      throw Failure{error::InvalidFieldName, "A field cannot have the name " + column + "."};
    } else {
      // Each piece starts with a comma because the key always precedes it in CREATE TABLE.
      columns += ", " + quoteName(column) + " " + typeOf(*field, type, column);
    }
  }
  if (key.empty()) throw Failure{error::NoOidField, "The table needs an ObjectID field."};
  if (needsShapes && comment.empty()) throw Failure{error::FieldNotFound, "A feature class needs a shape field."};
  std::optional<TableName> created;
  connection.changeAll([&] {
    // Other clients that create a table of this name wait here until this one is committed.
    connection.run("SELECT pg_advisory_xact_lock(hashtext($1))", {{tableName}});
    // Must follow the lock: otherwise two clients could both find no table and both go on to
    // create it. Since findTable ignores case, an existing Roads also prevents roads.
    if (const auto known = findTable(connection, tableName))
      throw Failure{error::TableExists, "The table " + known->quoted() + " exists already."};
    connection.run("CREATE TABLE " + table + " (" + key + columns + ")");
    // CREATE TABLE names no schema, so this asks where the server put the table.
    created = findTable(connection, tableName);
    // Leaves only the lambda; a table without shapes needs neither comment nor index.
    if (comment.empty()) return;
    connection.run("COMMENT ON COLUMN " + table + ".shape IS " + quoteText(comment));
    // Serves the && condition on shape_box that readFilter adds for an area.
    connection.run("CREATE INDEX ON " + table + " USING gist (shape_box)");
  });
  return *created;
}

Rows columnsOf(Connection& connection, const TableName& table) {
  // fieldOf reads these columns by position, so their order is fixed. System columns have an
  // attnum below 1, and dropped ones stay in the catalogue, so both are filtered out. For strings,
  // atttypmod is the length plus 4: varchar(40) has 44, which gives 40, and an unlimited one has
  // -1, which gives 0.
  return connection.run(
      "SELECT attname, atttypid::regtype, attnotnull, col_description(attrelid, attnum), typcategory IN ('B', 'E'), "
      "CASE WHEN typcategory = 'S' AND atttypmod > 4 THEN atttypmod - 4 ELSE 0 END, "
      "attidentity = 'a' OR attgenerated <> '' "
      "FROM pg_attribute JOIN pg_type ON pg_type.oid = atttypid "
      "WHERE attrelid = $1::regclass AND attnum > 0 AND NOT attisdropped ORDER BY attnum",
      {{table.quoted()}});
}

Ref<IField> fieldOf(const Rows& columns, int column) {
  const std::string name = *columns.at(column, 0), type = *columns.at(column, 1);
  const auto field = make<IFieldEdit>(CLSID_Field);
  check(field->put_Name(BString(utf16(name))));
  // Booleans arrive as the text t or f; f here means that clients may write the column.
  check(field->put_Editable(flag(columns.at(column, 6) == "f")));
  if (name == "objectid") {
    check(field->put_Type(vornFieldTypeOID));
  } else if (name == "shape") {
    check(field->put_Type(vornFieldTypeGeometry));
    // Without a comment, shapesOf gets an empty text and returns a definition with no geometry
    // type set.
    check(field->putref_GeometryDef(shapesOf(columns.at(column, 3).value_or("")).get()));
  } else {
    // Compares text, not pointers, because type is a std::string. A uuid column matches the GUID
    // entry, since the GlobalID entry also contains a default.
    const auto known = std::ranges::find(kTypes, type, [](const auto& each) { return each.column; });
    check(field->put_Type(known == std::end(kTypes) ? vornFieldTypeString : known->field));
    check(field->put_IsNullable(flag(columns.at(column, 2) == "f")));
    if (const int32_t length = std::stoi(*columns.at(column, 5)); length > 0) check(field->put_Length(length));
  }
  return field;
}

}  // namespace postgres
