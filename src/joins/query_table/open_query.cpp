/*
 * Opens the query of a name and decides where the ObjectIDs of its rows come from. The definition
 * is first put on single lines and completed with the key fields, because the result must contain
 * them before a key can be examined. Then the result's own ids, an integer key, numbered keys or a
 * scratch copy are considered in this order. Each step stores its outcome in the OpenQuery, which
 * later steps read, so their order matters. `updateFields` later repeats just the description of
 * the fields.
 */
#include "joins/query_table/open_query.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include <vorn/errors.h>
#include <vorn/field_checker.h>
#include <vorn/workspace_connections.h>

#include "core/errors.h"
#include "core/names/dataset_name.h"
#include "core/schema/field_lookup.h"
#include "core/schema/required_fields.h"
#include "core/schema/shape_measures.h"
#include "core/schema/shared_fields.h"
#include "core/sql/sql.h"
#include "core/tables/row_pump.h"
#include "framework/cloning/cloning.h"
#include "joins/join/joined_fields.h"
#include "records/set/new_table.h"
#include "resources/texts.h"

namespace vorn {
namespace {

using Names = std::vector<std::u16string>;

// Quotes and the case of letters make no difference, so that the same field is not requested twice
// in two spellings.
bool hasName(const Names& names, std::u16string_view name) {
  return std::ranges::any_of(names, [&](const std::u16string& each) {
    return FoldCaseEqual()(withoutSqlQuotes(each), withoutSqlQuotes(name));
  });
}

// Whether the items select a field of this name. Unless it is qualified, "Table.Name" and "... AS Name" do so too.
bool selectsField(const Names& items, std::u16string_view name) {
  // Only the last two tokens of an item count. "Trees.Height AS H" ends in AS and H, so it selects
  // H but not Height, whereas "Trees.Height" ends in a point and Height.
  const auto selects = [&](const std::u16string& item) {
    SqlTokenizer tokens(item);
    SqlToken last, beforeLast;
    for (SqlToken token = tokens.next(); token.kind != SqlToken::End; token = tokens.next())
      beforeLast = std::exchange(last, token);
    return (beforeLast.text == u"." || FoldCaseEqual()(beforeLast.text, u"AS")) &&
           FoldCaseEqual()(withoutSqlQuotes(last.text), withoutSqlQuotes(name));
  };
  return hasName(items, name) || std::ranges::any_of(items, selects);
}

std::u16string listOf(const Names& names) {
  std::u16string list;
  for (const std::u16string& name : names) addToSqlList(list, name);
  return list;
}

// --- The definition --------------------------------------------------------------------------------------

// Replaces line breaks by blanks, except in quotes.
std::u16string onOneLine(std::u16string text) {
  // Everything before `gap` is done. The tokens are views of `text` itself, so characters may be
  // replaced in place, but the length must not change: a CR LF pair becomes two blanks.
  char16_t* gap = text.data();
  const auto closeGap = [&](const char16_t* end) {
    for (; gap != end; ++gap)
      if (*gap == u'\r' || *gap == u'\n') *gap = u' ';
  };
  SqlTokenizer tokens(text);
  for (SqlToken token = tokens.next(); token.kind != SqlToken::End; token = tokens.next()) {
    // Only the characters between two tokens are changed. `gap` then skips the token, which leaves
    // a line break within a quoted text as it is.
    closeGap(token.text.data());
    gap += token.text.size();
  }
  closeGap(text.data() + text.size());
  return text;
}

void putOnOneLine(IQueryDefinition& definition) {
  check(definition.put_SubFields(BString(onOneLine(ask(definition, &IQueryDefinition::get_SubFields).str()))));
  check(definition.put_Tables(BString(onOneLine(ask(definition, &IQueryDefinition::get_Tables).str()))));
  check(definition.put_WhereClause(BString(onOneLine(ask(definition, &IQueryDefinition::get_WhereClause).str()))));
}

// Returns the SQL of a field's name. In a query over several tables, that is Table.Column.
std::u16string sqlOfField(std::u16string_view name, bool isQualified) {
  // Each side of the first point goes through `sqlName` on its own. Quoting "Trees.Height" as a
  // whole would make it the name of a single column.
  const size_t point = isQualified ? name.find(u'.') : name.npos;
  if (point == name.npos) return sqlName(name);
  return sqlName(name.substr(0, point)) + u'.' + sqlName(name.substr(point + 1));
}

// Returns the fields that an item such as "*" or "Trees.*" stands for, without those that the workspace computes from
// the shape.
Names fieldsOfStar(IWorkspaceQueryTable& workspace, IQueryDefinition& definition, std::u16string_view star) {
  // Works on a clone, because the caller is still going through the items of the definition and
  // needs its other parts unchanged.
  const auto part = queryOrThrow<IQueryDefinition>(cloneObject(&definition), E_FAIL);
  check(part->put_SubFields(BString(star)));
  Ref<ITable> result;
  check(workspace.OpenQueryTable(nullptr, part.get(), result.out()));
  // The list is cloned too, since fields are removed from it, and the result's own list must stay
  // complete.
  const auto fields = queryOrThrow<IFields>(cloneObject(ask(*result, &ITable::get_Fields).get()));
  if (const auto features = query<IFeatureClass>(result))
    check(MerivalUtil::DropGeometryAttributes(fields.get(), ask(*features, &IFeatureClass::get_ShapeFieldName).view()));
  const auto indexes = query<IClassFieldIndexes>(result);
  const bool areQualified = indexes && ask(*indexes, &IClassFieldIndexes::get_HasQualifiedNames);
  Names names;
  for (int32_t i = 0, count = ask(*fields, &IFields::get_FieldCount); i < count; ++i)
    names.push_back(sqlOfField(ask(*fieldAt(*fields, i), &IField::get_Name).view(), areQualified));
  return names;
}

// Builds the list in the order of first mention. If "*" stands for Height and Species, the items
// "*, Height" with the key TreeId become Height, Species, TreeId.
void completeFields(IWorkspaceQueryTable& workspace, IQueryDefinition& definition, const Names& key) {
  Names fields;
  const auto add = [&](const Names& items) {
    for (const std::u16string& item : items)
      if (!hasName(fields, item)) fields.push_back(item);
  };
  Names items = splitSqlList(ask(definition, &IQueryDefinition::get_SubFields).view());
  // An empty list requests all fields, and must be written out like a star. Otherwise the list
  // would hold only the key.
  if (items.empty()) items = {u"*"};
  for (const std::u16string& item : items)
    add(isAllFields(item) ? fieldsOfStar(workspace, definition, item) : Names{item});
  // A key field may be selected under a qualified name or an alias, which `hasName` alone would
  // miss, and would then be requested twice.
  for (const std::u16string& name : key)
    if (!selectsField(fields, name)) fields.push_back(name);
  check(definition.put_SubFields(BString(listOf(fields))));
}

// Returns the names in the primary key. In a query over one table they lose their qualifiers, like its fields.
Names keyOf(IQueryName2& queryName, IWorkspace& workspace, IQueryDefinition& definition) {
  Names key = splitSqlList(ask(queryName, &IQueryName2::get_PrimaryKey).view());
  const auto syntax = query<ISQLSyntax>(&workspace);
  // The key also stays as it is if the workspace cannot take column names apart.
  if (!syntax || SqlParse::ParseTableList(ask(definition, &IQueryDefinition::get_Tables).view()).size() > 1) return key;
  for (std::u16string& name : key) {
    BString database, owner, table, column;
    check(syntax->ParseColumnName(BString(name), database.out(), owner.out(), table.out(), column.out()));
    // "Trees.TreeId" becomes TreeId, the name by which `completeFields` and `keyField` look for
    // it.
    name = sqlName(column.view());
  }
  return key;
}

// --- The fields ------------------------------------------------------------------------------------------

// The result's own ObjectID becomes an ordinary field if the rows get other ObjectIDs.
Ref<IField> fieldFor(IField& given, bool keepsId) {
  // The field is changed below, and the given one belongs to the result, so a clone is needed.
  const auto field = queryOrThrow<IFieldEdit>(cloneObject(&given));
  if (!keepsId && ask(*field, &IField::get_Type) == vornFieldTypeOID) showForeignId(*field);
  check(queryOrThrow<IFieldImpl>(field)->put_EditableInternal(VARIANT_TRUE));
  return field;
}

// Sets the fields of the query table. With new ObjectIDs, it also gives them a field, which comes first.
void setFields(OpenQuery& open, bool hasNewIds) {
  // Expects `open.result` to be set. It can run again for the same query, since it builds a new
  // list each time.
  const Ref<IFields> given = ask(*open.result, &ITable::get_Fields);
  const int32_t count = ask(*given, &IFields::get_FieldCount);
  if (count == 0) throw Failure(E_INVALIDARG, u"The query has no fields.");
  const auto fields = createOrThrow<IFieldsEdit>(CLSID_Fields);
  if (hasNewIds) {
    // The name must differ from those of the result's fields, or a search by name could find the
    // wrong one.
    open.oidField = joins::numberedName(std::u16string(loadString(text::ObjectIdField)),
                                        [&](const auto& name) { return fieldIndexOf(*given, name) >= 0; });
    // The new field takes index 0, so field i of the result becomes field i + 1 here. `copyRows`
    // and the query table's own field indexes rely on this shift.
    check(fields->AddField(newField(open.oidField, vornFieldTypeOID).get()));
  }
  for (int32_t i = 0; i < count; ++i) check(fields->AddField(fieldFor(*fieldAt(*given, i), !hasNewIds).get()));
  open.fields = fields;
  // Keeps the very object that the result returned, because `updateFields` recognizes a change by
  // comparing the pointers.
  open.fieldsOfResult = given;
}

// Each comparison that holds adds 1, so a query without a shape passes as well as one with a
// single shape.
void requireOneShape(ITable& result) {
  const Ref<IFields> fields = ask(result, &ITable::get_Fields);
  int32_t shapes = 0;
  for (int32_t i = 0, count = ask(*fields, &IFields::get_FieldCount); i < count; ++i)
    shapes += ask(*fieldAt(*fields, i), &IField::get_Type) == vornFieldTypeGeometry;
  if (shapes > 1) throw Failure(error::SeveralGeometryFields);
}

// --- The copy --------------------------------------------------------------------------------------------

// Corrects the field names that the scratch workspace does not accept, and gives the shape its usual name. The alias
// keeps the former name.
void repairNames(OpenQuery& open, IFieldChecker& checker) {
  Ref<IEnumFieldError> errors;
  Ref<IFields> repaired;
  check(checker.Validate(open.fields.get(), errors.out(), repaired.out()));
  // Starts at 1, since field 0 is the generated ObjectID, which has no former name in the query to
  // keep.
  for (int32_t i = 1, count = ask(*repaired, &IFields::get_FieldCount); i < count; ++i) {
    const BString name = ask(*fieldAt(*open.fields, i), &IField::get_Name);
    check(queryOrThrow<IFieldEdit>(fieldAt(*repaired, i))->put_AliasName(name));
  }
  // The shape is renamed only while no field has the usual name, as there would otherwise be two
  // of them. The alias has been set before, so it still shows the query's name.
  const int32_t shape = firstIndexOfType(*repaired, vornFieldTypeGeometry);
  if (shape >= 0 && fieldIndexOf(*repaired, kDefaultShapeField) < 0)
    check(queryOrThrow<IFieldEdit>(fieldAt(*repaired, shape))->put_Name(BString(kDefaultShapeField)));
  open.fields = std::move(repaired);
  // The checker may have changed the name of the ObjectID field as well, and `oidField` must match
  // the list that is now in use.
  open.oidField = ask(*fieldAt(*open.fields, 0), &IField::get_Name).str();
}

// Returns the columns of the scratch table. They have no domains, because other tables in the workspace may use the
// same names for other domains, and no GlobalIDs, because the table would fill in those that are null.
Ref<IFields> columnsFor(IFields& fields) {
  // The clone leaves `open.fields` with its domains, which the query table goes on presenting.
  // Field 0 is skipped, because it has to remain the ObjectID of the new table.
  const auto columns = queryOrThrow<IFields>(cloneObject(&fields));
  for (int32_t i = 1, count = ask(*columns, &IFields::get_FieldCount); i < count; ++i) {
    const auto column = queryOrThrow<IFieldEdit>(fieldAt(*columns, i));
    check(column->putref_Domain(nullptr));
    showForeignId(*column);
  }
  return columns;
}

// Returns null if there is no scratch workspace, or if it does not accept the fields.
Ref<ITable> createScratchTable(OpenQuery& open) {
  Ref<ITable> table;
  // A failure in here is not passed on, since the query can still be used without ObjectIDs. By
  // then `repairNames` may already have replaced the fields, so the caller has to set them again.
  const HRESULT created = guard([&] {
    const auto source = createOrThrow<IScratchWorkspaceSource>(CLSID_ScratchWorkspaceSource);
    const Ref<IWorkspace> scratch = ask(*source, &IScratchWorkspaceSource::get_DefaultScratchWorkspace);
    const auto checker = createOrThrow<IFieldChecker>(CLSID_FieldChecker);
    check(checker->putref_ValidateWorkspace(scratch.get()));
    repairNames(open, *checker);
    std::u16string name = open.name;
    std::erase(name, u' ');
    BString validName;
    uint32_t errors = 0;
    check(checker->ValidateTableName(BString(name), validName.out(), &errors));
    // If the checker suggests no name, the one without blanks is tried.
    table = createWithFreeName(*scratch, validName.empty() ? name : validName.str(), *columnsFor(*open.fields));
  });
  // Running out of memory says nothing about the workspace, and is the one failure that is
  // reported.
  if (created == E_OUTOFMEMORY) throw std::bad_alloc();
  // Clears the error information of the thread, so that a failure that has been dealt with is not
  // taken for that of a later call.
  if (failed(created)) static_cast<void>(SetErrorInfo(0, nullptr));
  return table;
}

void copyRows(ITable& result, ITable& copy) {
  // The copy begins with its ObjectID.
  FieldMap map(ask(*ask(result, &ITable::get_Fields), &IFields::get_FieldCount));
  // For three fields the map is 1, 2, 3: each value goes one column further to the right in the
  // copy.
  std::iota(map.begin(), map.end(), 1);
  Ref<ICursor> rows, inserting;
  check(result.Search(nullptr, VARIANT_TRUE, rows.out()));
  LoadMode loading(&copy);
  check(copy.Insert(VARIANT_TRUE, inserting.out()));
  RowPump pump(map, *inserting, *ask(copy, &ITable::CreateRowBuffer), RowPump::Ids::New);
  pump.pushAll(*rows);
  // The last rows have to be written before the load mode ends.
  pump.flush();
  loading.finish();
}

// --- The ObjectIDs ---------------------------------------------------------------------------------------

bool canBeId(vornFieldType type) {
  // The values of these types are whole numbers, and can serve as 64-bit ids directly.
  return type == vornFieldTypeSmallInteger || type == vornFieldTypeInteger || type == vornFieldTypeOID ||
         type == vornFieldTypeBigInteger;
}

// Looks the name up in the result itself, since `open.fields` has not been set at this point.
// Types outside those listed, such as shapes, are refused.
KeyField keyField(ITable& result, std::u16string_view name) {
  int32_t index = -1;
  check(result.FindField(BString(name), &index));
  if (index < 0) throw Failure(E_INVALIDARG, u"The query has no field " + std::u16string(name) + u".");
  const vornFieldType type = ask(*fieldAt(*ask(result, &ITable::get_Fields), index), &IField::get_Type);
  const bool canBeKey =
      canBeId(type) || type == vornFieldTypeSingle || type == vornFieldTypeDouble || type == vornFieldTypeString;
  // Any key field of another type makes the whole query fail, rather than fall back to a copy.
  if (!canBeKey) throw Failure(E_INVALIDARG, u"The field " + std::u16string(name) + u" cannot be part of a key.");
  return KeyField(result, index);
}

// Describes the table in the result's own name, so that the name opens an equal table.
void updateName(OpenQuery& open, std::u16string_view primaryKey) {
  Ref<IName> name;
  const auto dataset = query<IDataset>(open.result);
  // A result that has no name of its own leaves `fullName` null, which is a valid state.
  if (!dataset || !isSupported(dataset->get_FullName(name.out()))) return;
  open.fullName = query<IQueryName2>(name);
  if (!open.fullName) return;
  // Records whether a copy was made, not whether one was requested. Therefore `isCopy` must be
  // final before this call.
  check(open.fullName->put_CopyLocally(flag(open.isCopy)));
  if (!open.isCopy) check(open.fullName->put_PrimaryKey(BString(primaryKey)));
}

// The fields come first, because the scratch table is created from them, including the new
// ObjectID.
void useCopy(OpenQuery& open) {
  setFields(open, true);
  Ref<ITable> created = createScratchTable(open);
  open.isCopy = created != nullptr;
  if (!created) {
    // Without a table nothing generates ids. The name must be cleared here, as `setFields` sets it
    // only for new ids, and the rows would otherwise seem to have some.
    open.oidField.clear();
    setFields(open, false);
    return updateName(open, {});
  }
  NewTable copy(std::move(created));
  copyRows(*open.result, *copy);
  // The name is taken from the query's result, so this has to happen before the copy replaces it.
  // If copying the rows throws, `open.result` is still the original.
  updateName(open, {});
  open.result = copy.keep();
}

}  // namespace

OpenQuery openQuery(std::u16string_view name, IQueryName2& queryName) {
  OpenQuery open{.name = std::u16string(name.empty() ? loadString(text::QueryTableName) : name)};
  const auto datasetName = queryOrThrow<IDatasetName>(&queryName, E_FAIL);
  open.workspace =
      queryOrThrow<IWorkspace>(openNamed(ask(*datasetName, &IDatasetName::get_WorkspaceName), E_FAIL), E_FAIL);
  const auto opener = queryOrThrow<IWorkspaceQueryTable>(open.workspace);
  const Ref<IQueryDefinition> definition = ask(queryName, &IQueryName2::get_QueryDef);
  if (!definition) throw Failure(E_FAIL, u"The name has no query.");
  putOnOneLine(*definition);
  const Names key = keyOf(queryName, *open.workspace, *definition);
  // Must precede the opening of the query, so that the result includes each key field.
  completeFields(*opener, *definition, key);
  check(opener->OpenQueryTable(BString(open.name), definition.get(), open.result.out()));
  requireOneShape(*open.result);

  const bool hasOwnIds = ask(*open.result, &ITable::get_HasOID) == VARIANT_TRUE;
  std::vector<KeyField> keyFields;
  // If the result has its own ObjectIDs, the key is neither looked up nor checked.
  if (!hasOwnIds)
    for (const std::u16string& each : key) keyFields.push_back(keyField(*open.result, each));
  if (hasOwnIds) {
    open.oidField = ask(*open.result, &ITable::get_OIDFieldName).str();
  } else if (keyFields.size() == 1 && canBeId(keyFields.front().type())) {
    // The field's value is the id: a row with 17 in it has ObjectID 17, and nothing has to be
    // stored for it.
    open.oidField = keyFields.front().name();
    open.ids = KeyIds(keyFields.front());
    // A result that can be told its id field evaluates FID sets itself. For others, the ids go
    // into the where clause or are tested row by row.
    if (const auto result = query<IQueryIDField>(open.result)) {
      check(result->put_IDField(keyFields.front().index()));
      open.findsIds = true;
    }
  } else if (!keyFields.empty()) {
    // This reads all rows of the query. It yields nothing if two rows share a key, which leads to
    // the copy below.
    open.ids = KeyIds::numbered(*open.result, std::move(keyFields));
  }
  // A key that was given but could not be used calls for a copy even if the name does not ask for
  // one. With neither a key nor that request, the rows stay without ids.
  const bool needsCopy = !hasOwnIds && !open.ids && (!key.empty() || ask(queryName, &IQueryName2::get_CopyLocally));
  if (needsCopy) {
    useCopy(open);
  } else {
    // Only numbers need an additional field. An integer key is already among the result's fields.
    setFields(open, open.hasNumbers());
    updateName(open, open.hasNumbers() ? listOf(key) : open.oidField);
  }
  withFixedList(open.fields);
  return open;
}

void updateFields(OpenQuery& open) {
  // A copy is left alone: `fieldsOfResult` came from the query, while `result` is now the scratch
  // table, so the two would always differ.
  if (open.isCopy || ask(*open.result, &ITable::get_Fields) == open.fieldsOfResult) return;
  // The key fields come from the former list, and have to be made anew along with the others.
  if (open.ids) open.ids->updateKey();
  setFields(open, open.hasNumbers());
  withFixedList(open.fields);
}

}  // namespace vorn
