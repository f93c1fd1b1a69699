/*
 * Works out which fields a query returns and from which SQL its rows are read later. describeQuery
 * holds a snapshot while a QueryDescriber expands stars, has SQLite prepare the statement and
 * makes one field for each result column. A column that shows a stored field takes over its
 * definition; any other gets its type from its declaration or, failing that, from the values. The
 * methods of QuerySchema work on the finished description: they find fields by name, check values
 * against inferred types and tell whether a newer description still agrees.
 */
#include "storage/queries/query_schema.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include <vorn/errors.h>

#include "core/schema/field_types.h"
#include "core/sql/sql.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "storage/queries/named_tables.h"
#include "storage/schema/attribute_rules.h"
#include "storage/schema/fields.h"
#include "storage/schema/sql_tables.h"

namespace vorn::storage {
namespace {

std::u16string columnName(const Statement& statement, int column) {
  const char* name = sqlite3_column_name(statement.get(), column);
  // The column is within range, so null means that SQLite ran out of memory.
  if (!name) throw std::bad_alloc();
  return toUtf16(name);
}

// Judges this one value, whatever the column declares: 5 gives an Integer, while 3000000000
// exceeds 32 bits and gives a BigInteger. A null would end up among the blobs, so callers must
// skip it.
vornFieldType narrowestType(sqlite3_stmt* row, int column) {
  switch (sqlite3_column_type(row, column)) {
    case SQLITE_INTEGER:
      return std::in_range<int32_t>(sqlite3_column_int64(row, column)) ? vornFieldTypeInteger : vornFieldTypeBigInteger;
    case SQLITE_FLOAT:
      return vornFieldTypeDouble;
    case SQLITE_TEXT:
      return vornFieldTypeString;
    default:
      return shapeIn(row, column) ? vornFieldTypeGeometry : vornFieldTypeBlob;
  }
}

// Returns the narrowest type that holds both the values of `type` and this value, which is not null. The first blob
// decides whether all are shapes.
vornFieldType widened(vornFieldType type, sqlite3_stmt* row, int column) {
  if (type == vornFieldTypeGeometry && sqlite3_column_type(row, column) == SQLITE_BLOB) return type;
  // The order of this list is the rule, as the later of the two types wins. An Integer column that
  // meets 2.5 becomes Double, and a text then makes it String. `type` must be in the list, since
  // the end of the array would be read otherwise.
  constexpr vornFieldType kByWidth[] = {vornFieldTypeInteger, vornFieldTypeBigInteger, vornFieldTypeDouble,
                                        vornFieldTypeString,  vornFieldTypeGeometry,   vornFieldTypeBlob};
  const auto width = [&](vornFieldType each) { return std::ranges::find(kByWidth, each); };
  return *std::max(width(type), width(narrowestType(row, column)));
}

// Whether the expression calls SUM, whose result outgrows the values that it adds.
bool hasSum(std::u16string_view expression) {
  // Only a name directly followed by a parenthesis is a call, so a column named Sum does not
  // count. The token after the name is kept for the next round, since it may itself be the SUM of
  // a call.
  SqlTokenizer tokenizer(expression);
  for (SqlToken token = tokenizer.next(); token.kind != SqlToken::End;) {
    const bool isName = token.isWord(u"SUM");
    token = tokenizer.next();
    if (isName && token.isSymbol(u'(')) return true;
  }
  return false;
}

// Makes an ObjectID or GlobalID field an ordinary one, like the function of that name in shared_fields.h.
void showForeignId(FieldSchema& field) {
  // Call this only for the two id types, since whatever is not a key becomes a GUID.
  field.type = field.isKey() ? vornFieldTypeBigInteger : vornFieldTypeGUID;
  field.required = false;
  field.editable = field.nullable = true;
}

// Returns the column of a field in a subquery. SQLite would rename one that is called True or False.
std::string columnOfSubquery(const std::u16string& field) {
  // A field named True is read from the column vorn$True. Only the SQL name differs; the field
  // keeps its own name.
  const bool isConstant = FoldCaseEqual()(field, u"True") || FoldCaseEqual()(field, u"False");
  return quotedName(isConstant ? u"vorn$" + field : field);
}

class QueryDescriber {
 public:
  // The members depend on each other in the order of their declaration: names_ spells the tables
  // from which clauses_ is made, and isCompound_ reads the FROM clause of clauses_.
  QueryDescriber(Connection& connection, const QueryText& text, const QuerySchema* earlier)
      : connection_(connection),
        names_(connection, u"FROM " + text.tables + u" WHERE " + text.whereClause + u' ' + text.postfix + u" SELECT " +
                               text.subFields),
        clauses_(withStoredNames(text)),
        isCompound_(readsCompound(connection, u"FROM " + clauses_.from + u" SELECT " + text.subFields)),
        earlier_(earlier) {
    // Needed before describe, because prepareReading applies it to every statement.
    schema_.timeLimit = text.timeLimit;
  }

  // Runs once for each object, because it moves the schema out at the end. The order is fixed: the
  // items make up the SELECT, the fields must exist before their types are inferred, and
  // placeFields needs their final names.
  QuerySchema describe() {
    schema_.hasRowNumbers = false;
    schema_.hasQualifiedNames = clauses_.sources.size() > 1;
    from_ = toUtf8(withFileFunctions(clauses_.from));
    condition_ = print(clauses_.condition);
    postfix_ = print(clauses_.postfix);
    for (const QueryItem& item : clauses_.items) addItem(item);
    // With DISTINCT, a postfix or a computed item, a search cannot simply add its own condition to
    // the tables, so the whole query becomes a subquery. This must be known before addField,
    // because addShape depends on it.
    isSubquery_ = clauses_.isDistinct || !postfix_.empty() ||
                  std::ranges::any_of(items_, [](const QueryItem& item) { return item.kind != QueryItem::Column; });

    // Invalid SQL fails here. The query is run only if an expression needs its type.
    const std::string select = selectSql();
    Statement rows = prepareReading(select);
    // Everything below pairs the item at an index with the result column at that index. An item
    // whose text SQLite reads as two columns would shift all that follow.
    if (sqlite3_column_count(rows.get()) != std::ssize(items_)) throw Failure(error::InvalidSql, toUtf16(select));
    for (int column = 0; column < std::ssize(items_); ++column) addField(rows, column);
    inferTypes(rows);
    placeFields(select);
    // addShape has found a stored shape by now. A computed one is known only once the types are
    // inferred.
    if (schema_.shape < 0) schema_.shape = schema_.findType(vornFieldTypeGeometry);
    // A shape without a stored definition is described by its values. They are read through the
    // SQL names, which placeFields has just set.
    if (schema_.shape >= 0 && !schema_.geometryDef)
      describeShapes(schema_, prepareReading(fmt::format("SELECT {} FROM {}", schema_.fields[schema_.shape].sqlName,
                                                         schema_.sqlName)));
    // A shape makes the rows features even if there is no key.
    schema_.rowClass = schema_.shape >= 0 ? CLSID_Feature : schema_.key >= 0 ? CLSID_Object : CLSID_Row;
    return std::move(schema_);
  }

 private:
  struct StoredField {
    const TableSchema* table = nullptr;
    int field = -1;
  };

  QueryText withStoredNames(QueryText text) const {
    text.tables = names_.spelled(text.tables);
    return text;
  }

  Statement prepareReading(const std::string& sql) {
    Statement statement = connection_.prepareForeign(sql);
    // The clauses are free text and could hold a statement that writes. It is refused here, before
    // its first step.
    if (!statement.isReadOnly()) throw Failure(error::InvalidSql, toUtf16(sql));
    statement.limitTime(schema_.timeLimit);
    return statement;
  }

  // Replaces a star by the columns that it stands for, so that a field added later does not shift the others.
  void addItem(const QueryItem& item) {
    if (item.kind != QueryItem::AllColumns) return addPrinted(item);
    // A bare star over Roads and Towns becomes the columns of Roads, then those of Towns. If a
    // source has no name to put before its columns, SQLite expands the star over the whole FROM
    // clause instead.
    const bool areNamed = std::ranges::none_of(clauses_.sources, &std::u16string::empty, &QuerySource::qualifier);
    if (!item.qualifier.empty() || !areNamed) return addColumnsOf(item.qualifier);
    for (const QuerySource& source : clauses_.sources) addColumnsOf(source.qualifier);
  }
  void addPrinted(QueryItem item) {
    // Both texts need the stored names and file functions, because addField prepares extremeOf in
    // a statement of its own.
    item.sql = print(SqlClause(toUtf16(item.sql)));
    if (!item.extremeOf.empty()) item.extremeOf = print(SqlClause(toUtf16(item.extremeOf)));
    items_.push_back(std::move(item));
  }
  void addColumnsOf(const std::u16string& written) {
    const auto source = std::ranges::find_if(clauses_.sources, [&](const QuerySource& each) {
      return !each.table.empty() && FoldCaseEqual()(each.qualifier, written);
    });
    // Prefers the source's spelling to that of the star, so that ROADS.* still gives fields of
    // Roads.
    const std::u16string& qualifier = source == clauses_.sources.end() ? written : source->qualifier;
    const std::string prefix = qualifier.empty() ? "" : quotedName(qualifier) + '.';
    // The table itself has the right names; see resultName.
    const Statement columns = source == clauses_.sources.end()
                                  ? prepareReading(fmt::format("SELECT {}* FROM {}", prefix, from_))
                                  : prepareReading("SELECT * FROM " + quotedName(source->table));
    // The names are known once the statement is prepared, so no row is read.
    for (int i = 0; i < sqlite3_column_count(columns.get()); ++i) {
      const std::u16string column = columnName(columns, i);
      if (isHiddenKey(column)) continue;
      // Added as plain columns, so that a star alone does not turn the query into a subquery.
      items_.push_back({QueryItem::Column, qualifier, column, prefix + quotedName(column), {}});
    }
  }

  // In a join in parentheses, SQLite adds a number to the reported name of a column if an earlier column has that name.
  std::u16string resultName(const Statement& rows, int column) const {
    // An alias always wins. For a plain column, a reported name that differs only in case is kept,
    // while ID:1 for the second ID of a join goes back to ID.
    std::u16string name = columnName(rows, column);
    const QueryItem& item = items_[column];
    if (!item.alias.empty()) return item.alias;
    // SQLite names an expression without an alias after its SQL, which has other functions than the client's.
    if (item.kind == QueryItem::Expression && name == toUtf16(item.sql)) return item.column;
    return item.kind == QueryItem::Column && !FoldCaseEqual()(name, item.column) ? item.column : name;
  }

  std::string selectSql() const {
    std::string sql = clauses_.isDistinct ? "SELECT DISTINCT " : "SELECT ";
    for (const QueryItem& item : items_) sql += (&item == items_.data() ? "" : ", ") + item.sql;
    sql += " FROM " + from_;
    if (!condition_.empty()) sql += " WHERE (" + condition_ + ')';
    return sql + ' ' + postfix_;
  }

  // Returns the field of a stored table that a result column shows, also through views and subqueries.
  StoredField storedField(const Statement& rows, int column) {
    // A common table expression that reads itself has no database.
    if (isCompound_ || !sqlite3_column_database_name(rows.get(), column)) return {};
    // A column that the table's schema does not list is treated like an expression, without a
    // stored field.
    const TableSchema& table = names_.schemaOf(toUtf16(sqlite3_column_table_name(rows.get(), column)));
    const int position = table.find(toUtf16(sqlite3_column_origin_name(rows.get(), column)));
    return position < 0 ? StoredField{} : StoredField{&table, position};
  }

  FieldSchema fieldOf(const StoredField& stored) {
    // A copy, since addField adapts the field to this result and the table's own schema must stay
    // as it is.
    FieldSchema field = stored.table->fields[stored.field];
    // The result has no subtypes, so the field's usual domain would misname their codes.
    if (!field.domain.empty() && hasOtherAttributeRule(connection_, stored.table->id, field.name, field.domain))
      field.domain.clear();
    return field;
  }

  // The clause has the same functions as that of a search.
  std::string print(const SqlClause& clause) const { return toUtf8(withFileFunctions(names_.spelled(clause.print()))); }

  // Returns the source through which the item reads the table directly, or null.
  const QuerySource* directSource(const QueryItem& item, const TableSchema& table) const {
    // An expression may change the value, so it never counts as reading the table directly.
    // Neither does a column that comes through a view, because the source then bears the name of
    // the view and not that of the table.
    if (item.kind == QueryItem::Expression) return nullptr;
    const auto found = std::ranges::find_if(clauses_.sources, [&](const QuerySource& source) {
      return FoldCaseEqual()(source.table, table.name) &&
             (item.qualifier.empty() || FoldCaseEqual()(source.qualifier, item.qualifier));
    });
    return found == clauses_.sources.end() ? nullptr : &*found;
  }

  // Appends one field and one origin for each column, so that both have the index of the item.
  void addField(const Statement& rows, int column) {
    const QueryItem& item = items_[column];
    // SQLite reports no origin for a computed column. If extremeOf is set, it is selected on its
    // own, and the result takes over the definition of the stored field that it shows.
    const StoredField stored =
        item.extremeOf.empty()
            ? storedField(rows, column)
            : storedField(prepareReading(fmt::format("SELECT {} FROM {}", item.extremeOf, from_)), 0);
    const TableSchema* const table = stored.table;
    FieldSchema field = table ? fieldOf(stored) : FieldSchema();
    if (!table) {
      // Null for an expression. Its type then stays open until inferTypes, which goes through the
      // columns in `inferred`.
      const char* const declared = sqlite3_column_decltype(rows.get(), column);
      const auto type = typeOfDeclared(declared ? declared : "");
      field.type = type.value_or(field.type);
      if (!type) schema_.inferred.push_back(column);
    }
    const QuerySource* source = table ? directSource(item, *table) : nullptr;
    const bool isOfOwnRow = source && !schema_.hasQualifiedNames;
    // An id identifies the rows only if it comes straight from the only source, and only the first
    // time. In a join of Roads and Towns a road may appear in several rows, so its ObjectID is
    // shown as an ordinary big integer.
    if (isIdType(field.type) && (!isOfOwnRow || schema_.findType(field.type) >= 0)) showForeignId(field);
    if (field.isKey() && isOfOwnRow) schema_.key = column;
    if (field.type == vornFieldTypeGlobalID) schema_.globalId = column;
    if (field.type == vornFieldTypeGeometry && table) addShape(field, *table, source);
    // An outer join or an aggregate may give null for any column.
    if (!field.isKey() && !isOfOwnRow) field.nullable = true;

    // Keeps the qualifier and the column apart for resolve, before the name gets a prefix or a
    // number.
    QuerySchema::Origin& origin = schema_.origins.emplace_back();
    std::u16string name = resultName(rows, column);
    if (item.kind == QueryItem::Column) {
      if (!source && !schema_.hasQualifiedNames) source = &clauses_.sources.front();
      origin = {source ? source->qualifier : item.qualifier, name};
      if (schema_.hasQualifiedNames && !origin.qualifier.empty()) name = origin.qualifier + u'.' + name;
    } else {
      // The alias describes the stored field, not a value computed from it.
      field.alias.clear();
    }
    field.name = name;
    // A second Name becomes Name_1 and a third Name_2. The field itself is not in the list yet, so
    // it cannot clash with itself.
    for (int number = 1; schema_.find(field.name) >= 0; ++number)
      field.name = name + toUtf16(fmt::format("_{}", number));
    schema_.fields.push_back(std::move(field));
  }

  void addShape(FieldSchema& field, const TableSchema& table, const QuerySource* source) {
    // Only the first stored shape becomes the shape of the result. Later ones merely keep their
    // own definition and reference.
    if (schema_.shape >= 0) {
      field.geometryDef = table.geometryDef;
      field.reference = table.reference;
      return;
    }
    // The index that the field is about to get, so addShape must run before the field is appended.
    schema_.shape = static_cast<int>(schema_.fields.size());
    schema_.featureType = table.featureType;
    schema_.geometryType = table.geometryType;
    schema_.geometryDef = table.geometryDef;
    schema_.reference = table.reference;
    // The class and the row id are recorded only if a result row leads back to its stored row.
    // That takes a direct source, a key and no subquery, which would hide the key column.
    if (!source || isSubquery_ || table.key < 0) return;
    schema_.shapeClassId = table.id;
    // Not kRowId, which SQLite does not find in a join in parentheses.
    schema_.shapeRowId = quotedName(source->qualifier) + '.' + table.fields[table.key].sqlName;
  }

  // SQLite has no types for expressions, only for values. A column without any value becomes a string field.
  void inferTypes(Statement& rows) {
    std::vector<int> unknown;
    for (const int column : schema_.inferred) {
      // A type that was inferred before is kept. A change of the schema then neither runs the
      // query again nor alters a field just because its values have changed.
      const int same = earlier_ ? earlier_->find(schema_.fields[column].name) : -1;
      if (same >= 0 && std::ranges::count(earlier_->inferred, same))
        schema_.fields[column].type = earlier_->fields[same].type;
      else
        unknown.push_back(column);
    }
    if (unknown.empty()) return;
    std::vector<bool> hasValue(items_.size());
    // Reads to the last row, because any row may widen a type. One pass serves all unknown
    // columns.
    while (rows.step())
      for (const int column : unknown) {
        if (rows.isNull(column)) continue;
        hasValue[column] = true;
        schema_.fields[column].type = widened(schema_.fields[column].type, rows.get(), column);
      }
    for (const int column : unknown) {
      vornFieldType& type = schema_.fields[column].type;
      if (!hasValue[column]) type = vornFieldTypeString;
      // The sum fits in 32 bits now but may outgrow them as rows are added, and
      // requireInferredType would then reject it.
      if (type == vornFieldTypeInteger && hasSum(toUtf16(items_[column].sql))) type = vornFieldTypeBigInteger;
    }
  }

  void placeFields(const std::string& select) {
    std::string names;
    for (size_t i = 0; i < items_.size(); ++i) {
      FieldSchema& field = schema_.fields[i];
      field.sqlName = isSubquery_ ? columnOfSubquery(field.name) : items_[i].sql;
      names += (i ? ", " : "") + field.sqlName;
    }
    if (isSubquery_) {
      // The column list names the results, so an outer statement can refer to each field. Fields A
      // and B give, quotes aside, (WITH vorn_query(A, B) AS (...) SELECT A, B FROM vorn_query).
      // The condition is already inside, so schema_.condition stays empty.
      schema_.sqlName = fmt::format("(WITH vorn_query({0}) AS ({1}) SELECT {0} FROM vorn_query)", names, select);
    } else {
      schema_.sqlName = from_;
      // Kept apart from the tables, because sqlName holds only the FROM clause here and would lose
      // it.
      schema_.condition = condition_;
    }
  }

  Connection& connection_;
  NamedTables names_;
  QueryClauses clauses_;
  const bool isCompound_;
  const QuerySchema* const earlier_;
  std::string from_, condition_, postfix_;
  std::vector<QueryItem> items_;  // one for each field
  bool isSubquery_ = false;
  QuerySchema schema_;
};

}  // namespace

void QuerySchema::requireInferredType(int field, sqlite3_stmt* row, int column) const {
  // A value fits if it would not widen the type. A BigInteger field accepts 7, an Integer field
  // rejects 2.5, and null fits everywhere.
  if (sqlite3_column_type(row, column) != SQLITE_NULL && widened(fields[field].type, row, column) != fields[field].type)
    throw Failure(error::ValueTypeMismatch, u"A value no longer fits the field " + fields[field].name + u".");
}

// Tries the name as written, then without quotes, and last the column alone. In a join, Name finds
// Roads.Name if only Roads has such a column, but gives -1 if Towns has one too.
int QuerySchema::resolve(std::u16string_view field) const {
  if (const int exact = find(field); exact >= 0) return exact;
  const std::u16string bare = withoutSqlQuotes(field);
  if (const int unquoted = find(bare); unquoted >= 0) return unquoted;
  const size_t point = bare.rfind(u'.');
  // Without a point, rfind returns npos, and adding 1 wraps around to 0, so the whole name is the
  // column.
  const std::u16string_view column = std::u16string_view(bare).substr(point + 1);
  int found = -1;
  // Expressions have an empty origin, which the empty column of a name like "Roads." would match,
  // so such a name finds nothing.
  for (int i = 0; i < std::ssize(origins) && !column.empty(); ++i) {
    if (!FoldCaseEqual()(origins[i].column, column)) continue;
    if (point != bare.npos && !FoldCaseEqual()(origins[i].qualifier, std::u16string_view(bare).substr(0, point)))
      continue;
    if (found < 0) found = i;
    // Two matches from different sources are ambiguous. If one source shows the column twice, the
    // first is taken.
    if (!FoldCaseEqual()(origins[i].qualifier, origins[found].qualifier)) return -1;
  }
  return found;
}

// Looks in one direction only: added or reordered columns do no harm, while a missing or retyped
// field does. Inferred types agree if `latest` was described with this schema as the earlier one.
bool QuerySchema::isCurrent(const QuerySchema& latest) const {
  return shapeClassId == latest.shapeClassId && std::ranges::all_of(fields, [&](const FieldSchema& field) {
           const int same = latest.find(field.name);
           return same >= 0 && latest.fields[same].type == field.type;
         });
}

QuerySchema describeQuery(Connection& connection, Domains& domains, const QueryText& text, const QuerySchema* earlier) {
  // Held until the fields are made, because the describer prepares several statements that must
  // all see the same state of the database.
  const Statement snapshot = connection.readSnapshot();
  QuerySchema schema = QueryDescriber(connection, text, earlier).describe();
  schema.fieldObjects = makeFields(schema, domains);
  return schema;
}

}  // namespace vorn::storage
