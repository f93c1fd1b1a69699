// Copies the rows of a record set elsewhere: into another record set, or into a table of a workspace.
#include <algorithm>

#include <vorn/bulk_load.h>
#include <vorn/dataset_names.h>
#include <vorn/errors.h>
#include <vorn/workspace_name.h>

#include "core/schema/required_fields.h"
#include "core/tables/held_row.h"
#include "core/tables/table_copy.h"
#include "core/workspace/atomic_change.h"
#include "core/workspace/workspaces.h"
#include "framework/cloning/cloning.h"
#include "records/set/generated_ids.h"
#include "records/set/new_table.h"
#include "records/set/record_fields.h"
#include "records/set/record_loader.h"
#include "records/set/record_set.h"

namespace vorn {
namespace {

// A copy has the fields that the record set's filter selects, with its output spatial reference. Returns null if there
// are none.
Ref<IFields> fieldsForCopy(IRecordSet& set, Subtypes subtypes) {
  Ref<IFields> fields = ask(set, &IRecordSet::get_Fields);
  const RecordSet* own = implementationOf<RecordSet>(&set);
  if (!fields || !own) return fields;
  const RecordSource& source = own->state().source;
  if (source.filter()) fields = planCopy(*fields, *fields, source.filter().get()).fields;
  if (const Ref<ITable> table = source.storedTable()) {
    fields = copyOfFields(*fields);
    removeSubtypeDomains(*table, *fields, mapFieldsByName(*ask(*table, &ITable::get_Fields), *fields), subtypes);
  }
  return fields;
}

// A search for copying. The rows are only read, so they may be recycled.
class CopiedRows {
 public:
  explicit CopiedRows(IRecordSet& set, Subtypes subtypes = Subtypes::Lost) {
    const RecordSet* own = implementationOf<RecordSet>(&set);
    if (own) own->state().source.addObjectIdToSubfields();
    check(set.Search(VARIANT_TRUE, cursor_.out()));
    fields_ = fieldsForCopy(set, subtypes);
    if (!fields_) throw Failure(E_FAIL);
    // A caller's cursor need not list its fields in the order of the collection that was given with it, nor name them
    // alike. Any other source has lost a field since the search.
    const Ref<IFields> ofCursor = ask(*cursor_, &ICursor::get_Fields);
    const bool hasAll = ofCursor && !std::ranges::count(mapFieldsByName(*fields_, *ofCursor), -1);
    if (!hasAll && own && !own->state().source.cursor()) throw Failure(error::CursorInvalidated);
    layout_ = hasAll ? ofCursor : ask(set, &IRecordSet::get_Fields);
  }

  IFields& fields() const { return *fields_; }  // of the copy
  IFields& layout() const { return *layout_; }  // of the rows
  ICursor& cursor() const { return *cursor_; }

 private:
  Ref<IFields> fields_;
  Ref<ICursor> cursor_;
  Ref<IFields> layout_;
};

// Returns the number of rows. Field `numbered` of `fields` receives 1, 2, 3 and so on, unless it is -1. So does an
// ObjectID field that the rows lack.
int64_t loadCopy(RecordSet& target, IFields& fields, const CopiedRows& rows, int32_t numbered) {
  checkNamingRules(fields);
  RecordLoader loader(target, fields, {.names = LoadedNames::Keep});
  const FieldMap indexInRow = mapFieldsByName(fields, rows.layout());
  std::vector<Variant> values(indexInRow.size());
  int32_t newId = objectIdIndexOf(fields);
  if (newId != -1 && indexInRow[newId] != -1) newId = -1;
  int64_t count = 0;
  for (Ref<IRow> row; fetchRow(rows.cursor(), row);) {
    const RowPeek source(*row);
    for (size_t i = 0; i < values.size(); ++i)
      if (indexInRow[i] != -1) values[i] = source.value(indexInRow[i]);
    ++count;
    for (const int32_t field : {numbered, newId})
      if (field != -1) values[field] = count;
    loader.add(values);
  }
  loader.commit();
  return count;
}

// Returns the index of the field, which is added unless it exists.
int32_t ensureSequenceField(IFields& fields, BSTR name) {
  if (const int32_t index = fieldIndexOf(fields, view(name)); index != -1) return index;
  const auto field = newField(view(name), vornFieldTypeInteger);
  check(field->put_IsNullable(VARIANT_FALSE));
  check(field->put_Required(VARIANT_TRUE));
  check(queryOrThrow<IFieldsEdit>(&fields)->AddField(field.get()));
  return fieldIndexOf(fields, view(name));
}

bool allowsObjectIds(IWorkspace* workspace) {
  constexpr int32_t kGroup = 1, kKeepsObjectIds = 7;
  const Variant value = workspacePropertyValue(workspace, kGroup, kKeepsObjectIds);
  return value.vt == VT_BOOL && value.boolVal;
}

// The ids of a folder workspace are only positions in a file, so they are not worth keeping.
RowPump::Ids idsToSave(const RecordSource& source) {
  const Ref<IWorkspace> workspace = workspaceOfTable(source.storedTable().get());
  if (source.roles().oid == -1 || MerivalUtil::factoryClassOf(workspace.get()) == CLSID_FolderWorkspaceFactory)
    return RowPump::Ids::New;
  return allowsObjectIds(workspace.get()) ? RowPump::Ids::Keep : RowPump::Ids::KeepIfFirstRowHasOne;
}

void pumpRows(const CopiedRows& rows, ITable& table, const FieldMap& map, RowPump::Ids ids) {
  Ref<ICursor> insert;
  check(queryOrThrow<IClassRowWrite>(&table)->CreateInsertCursor(VARIANT_TRUE, insert.out()));
  RowPump pump(map, *insert, *ask(table, &ITable::CreateRowBuffer), ids);
  pump.pushAll(rows.cursor());
  pump.flush();
}

// `fields` have the names of the source, and `inCopy` their indexes in the copy. Fields are matched by name, because
// the copy may have fewer or additional ones.
void copySettings(const RecordSet& set, ITable& copy, IFields& fields, const FieldMap& inCopy) {
  const Ref<ITable> source = set.state().source.storedTable();
  if (!source) return;
  const FieldMap copied = mapFieldsByName(*ask(*source, &ITable::get_Fields), fields);
  copySubtypesAndIndexes(*source, copy, composed(copied, inCopy));
}

Ref<ITable> createAndFill(RecordSet& set, IWorkspace& workspace, std::u16string_view name) {
  AtomicChange change(&workspace);
  const CopiedRows rows(set, Subtypes::Copied);
  checkNamingRules(rows.fields());
  const Ref<IFields> fields = OwnRows(rows.fields()).fields();  // with length and area fields
  // A scratch workspace stores any result as it is.
  const Guid kind = MerivalUtil::factoryClassOf(&workspace);
  if (kind != CLSID_ScratchWorkspaceFactory) ensureObjectId(*queryOrThrow<IFieldsEdit>(fields));
  renameTakenDomains(*fields, workspace);
  const Ref<IFields> columns = copyOfFields(*fields);  // which may get other names
  NewTable table(createWithCorrectNames(*columns, workspace, [&] {
    Ref<ITable> created;
    check(createTableFor(workspace, name, *columns, created));
    return created;
  }));
  const FieldMap inTable = locateInNewTable(*columns, *table);
  const FieldMap map = composed(mapFieldsByName(rows.layout(), *fields), inTable);
  if (kind == CLSID_ServerWorkspaceFactory) {
    SuspendedIdGeneration suspended(*table);
    pumpRows(rows, *table, map, RowPump::Ids::Keep);
    suspended.resume();
  } else {
    pumpRows(rows, *table, map, idsToSave(set.state().source));
  }
  copySettings(set, *table, *fields, inTable);
  change.commit();
  return table.keep();
}

Ref<ITable> convertTable(RecordSet& set, IWorkspace& workspace, BSTR name) {
  const Ref<ITable> source = ask(set, &IRecordSet2::get_Table);
  const auto dataset = queryOrThrow<IDataset>(source);
  const vornDatasetType type = ask(*dataset, &IDataset::get_Type);
  if (type != vornDTTable && type != vornDTFeatureClass) throw Failure(E_INVALIDARG);
  const auto sourceName = ask(*dataset, &IDataset::get_FullName);
  const auto workspaceName = ask(*queryOrThrow<IDataset>(&workspace), &IDataset::get_FullName);
  Ref<IDatasetName> target;
  check(create(type == vornDTTable ? CLSID_TableName : CLSID_FeatureClassName, target));
  check(target->put_Name(name));
  check(target->putref_WorkspaceName(queryOrThrow<IWorkspaceName>(workspaceName).get()));

  // The scratch workspace may have given other names to the domains of the record set's own fields.
  const std::shared_ptr<OwnRows>& own = set.state().source.ownRows();
  const Ref<IFields> fields = copyOfFields(own ? *own->fields() : *ask(*source, &ITable::get_Fields));
  Ref<IDataConverter> converter;
  check(create(CLSID_DataConverter, converter));
  return createWithCorrectNames(*fields, workspace, [&] {
    if (type == vornDTTable)
      check(converter->ConvertTable(sourceName.get(), nullptr, target.get(), fields.get(), nullptr, 0, 0, nullptr));
    else
      check(converter->ConvertFeatureClass(sourceName.get(), nullptr, nullptr, target.get(), nullptr, fields.get(),
                                           BString(u""), 0, 0, nullptr));
    return queryOrThrow<ITable>(ask(*queryOrThrow<IName>(target), &IName::Open));
  });
}

// The converter copies a whole table. A record set that shows only part of its table, or changes the values, is
// copied to a table of its own first.
Ref<ITable> saveThroughConverter(RecordSet& set, IWorkspace& workspace, BSTR name) {
  RecordSetState& state = set.state();
  if (!state.source.anyTable()) throw Failure(E_FAIL);
  const bool isWholeTable = !state.source.filter() && state.recordLimit < 0 &&
                            (state.transformers.empty() || !state.source.isTransformedOnReading());
  if (isWholeTable) return convertTable(set, workspace, name);
  const auto part = make<RecordSet, IRecordSet>();
  RecordSet& partOfSet = *implementationOf<RecordSet>(part.get());
  {
    const CopiedRows rows(set, Subtypes::Copied);
    loadCopy(partOfSet, rows.fields(), rows, -1);
  }
  AtomicChange change(&workspace);
  NewTable table(convertTable(partOfSet, workspace, name));
  const Ref<IFields> fields = ask(*part, &IRecordSet::get_Fields);
  FieldMap inOrder;  // folder workspaces keep the order of the fields, but may change their names and types
  check(FdaCoreUtil::SetupIdentityFieldMap(fields.get(), inOrder));
  copySettings(set, *table, *fields, inOrder);
  change.commit();
  return table.keep();
}

}  // namespace

HRESULT RecordSetAccess::SaveAsTable(IWorkspace* workspace, BSTR name, ITable** table) noexcept {
  RETURN_IF_FAILED(clearOut(table));
  if (!workspace) return E_POINTER;
  if (view(name).empty()) return E_INVALIDARG;
  return produce(table, [&] {
    const Guid kind = MerivalUtil::factoryClassOf(workspace);
    if (kind == CLSID_FolderWorkspaceFactory) return saveThroughConverter(recordSet(), *workspace, name);
    if (kind != CLSID_ScratchWorkspaceFactory && !allowsObjectIds(workspace))
      throw Failure(E_INVALIDARG,
                    u"Record sets can be saved only in a workspace whose IWorkspaceProperties report property 7 of "
                    u"group 1 as true.");
    return createAndFill(recordSet(), *workspace, view(name));
  });
}

HRESULT RecordSetSettings::CopyToTable(VARIANT_BOOL keepInMemory, int32_t maxRows, IWorkspace* workspace,
                                       BSTR tableName, BSTR sequenceField, ITable** table, int32_t* count) noexcept {
  RETURN_IF_FAILED(clearOut(table));
  if (!workspace) return E_POINTER;
  const bool staysInMemory = keepInMemory == VARIANT_TRUE;
  // A scratch table would be deleted together with the record set that is made here.
  if (view(tableName).empty() || MerivalUtil::factoryClassOf(workspace) == CLSID_ScratchWorkspaceFactory ||
      (staysInMemory && maxRows < 1))
    return E_INVALIDARG;
  return produce(table, [&] {
    const CopiedRows rows(recordSet());
    const Ref<IFields> fields = copyOfFields(rows.fields());
    ensureObjectId(*queryOrThrow<IFieldsEdit>(fields));
    const int32_t numbered = view(sequenceField).empty() ? -1 : ensureSequenceField(*fields, sequenceField);
    const auto copy = make<RecordSet, RecordSet>();
    RecordSetState& target = copy->state();
    target.scratch.workspace = workspace;
    target.scratch.tableName = view(tableName);
    if (maxRows >= 1) target.scratch.memoryLimit = maxRows;
    const int64_t copied = loadCopy(*copy, *fields, rows, numbered);
    if (!staysInMemory) target.source.moveOwnRowsToTable(target.scratch);
    if (count) *count = static_cast<int32_t>(copied);
    return target.source.releaseOwnTable();
  });
}

// --- IClone --------------------------------------------------------------------------------------

HRESULT RecordSetClone::Clone(IClone** clone) noexcept {
  return produce(clone, [&] {
    auto copy = make<RecordSet, IClone>();
    check(copy->Assign(this));
    return copy;
  });
}

HRESULT RecordSetClone::Assign(IClone* source) noexcept {
  const auto other = query<IRecordSet>(source);
  if (!other) return source ? E_FAIL : E_POINTER;
  if (sameObject(source, static_cast<IClone*>(this))) return S_OK;
  return guard([&] {
    if (!ask(*other, &IRecordSet::get_Fields)) throw Failure(E_POINTER);
    const CopiedRows rows(*other);
    loadCopy(recordSet(), rows.fields(), rows, -1);
  });
}

HRESULT RecordSetClone::IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept {
  RETURN_IF_FAILED(clearOut(equal));
  if (!other) return E_POINTER;
  return produce(equal, [&] {
    const auto set = query<IRecordSet>(other);
    return set &&
           equalObjects(fieldsForCopy(*set, Subtypes::Lost).get(), fieldsForCopy(recordSet(), Subtypes::Lost).get());
  });
}

HRESULT RecordSetClone::IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept {
  RETURN_IF_FAILED(answer(identical, sameObject(other, static_cast<IClone*>(this))));
  return other ? S_OK : E_POINTER;
}

}  // namespace vorn
