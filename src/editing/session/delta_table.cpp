#include "editing/session/delta_table.h"

#include <fmt/format.h>

#include <vorn/field_checker.h>
#include <vorn/write_counts.h>

#include "core/errors.h"
#include "core/schema/delta_names.h"
#include "core/schema/field_lookup.h"
#include "core/schema/required_fields.h"
#include "core/schema/table_indexes.h"
#include "core/schema/values.h"
#include "core/sql/sql.h"
#include "core/tables/filters.h"
#include "core/tables/searches.h"
#include "core/tables/table_copy.h"
#include "core/workspace/atomic_change.h"
#include "core/workspace/workspaces.h"
#include "editing/session/changed_slots.h"
#include "framework/cloning/cloning.h"
#include "framework/text/utf8.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

constexpr int32_t kOwnFields = 3;

// The resource under which delta tables are locked, by the class ids of their edited tables.
constexpr Guid kEditsResource{"617A2FF9-5AA4-42DA-A747-D9325FE73017"};

// While the table's schema is locked, nobody else can change or drop it.
void lockSchema(ITable& table) {
  if (const auto lock = query<ISchemaLock>(&table)) check(lock->ChangeSchemaLock(vornExclusiveSchemaLock));
}

IWorkspace* companionOf(IWorkspace* workspace) {
  const auto companions = query<ICompanionWorkspace>(workspace);
  const auto companion = companions ? ask(*companions, &ICompanionWorkspace::get_CompanionWorkspace) : nullptr;
  return companion ? companion.get() : workspace;
}

Ref<IField> newFlagField(const char16_t* name) {
  const auto field = newField(name, vornFieldTypeSmallInteger);
  check(field->put_IsNullable(VARIANT_FALSE));
  return field;
}
Ref<IField> newFieldForChanges(int32_t fieldCount) {
  const auto field = newField(kDeltaChanged, vornFieldTypeString);
  check(field->put_Length(fieldCount));
  return field;
}

bool isField(IFields& fields, int32_t index, std::u16string_view name, vornFieldType type) {
  if (index < 0) return false;
  const Ref<IField> field = fieldAt(fields, index);
  return FoldCaseEqual()(ask(*field, &IField::get_Name).view(), name) && ask(*field, &IField::get_Type) == type;
}

// Returns false for a table that merely has the name of a delta table.
bool isDeltaTable(ITable& table) {
  const Ref<IFields> fields = ask(table, &ITable::get_Fields);
  const int32_t first = ask(*fields, &IFields::get_FieldCount) - kOwnFields;
  return isField(*fields, first, kDeltaIsNew, vornFieldTypeSmallInteger) &&
         isField(*fields, first + 1, kDeltaIsDeleted, vornFieldTypeSmallInteger) &&
         isField(*fields, first + 2, kDeltaChanged, vornFieldTypeString);
}

int64_t countRecords(ITable& delta) {
  int64_t count = 0;
  check(queryOrThrow<IStoredClassImpl>(&delta)->CountRows(nullptr, &count));
  return count;
}

bool existsIn(IWorkspace* workspace, BSTR table) {
  if (const std::optional<bool> known = hasTable(workspace, table)) return *known;
  return hasValue(keepingErrorInfo([&] { return guard([&] { openTableIn(workspace, table); }); }));
}

}  // namespace

DeltaTable::DeltaTable(const EditedTable& edited)
    : edited_(edited), workspace_(companionOf(edited.workspace)), name_(edited.name.str() + kDeltaSuffix) {}

// --- The table -----------------------------------------------------------------------------------

bool DeltaTable::exists() const { return existsIn(workspace_, name_); }

bool DeltaTable::isEdited(const std::u16string& table) const {
  const BString delta(table + kDeltaSuffix);
  const Ref<ITable> found = existsIn(workspace_, delta) ? openTableIn(workspace_, delta) : nullptr;
  return found && isDeltaTable(*found) && countRecords(*found);
}

Ref<ITable> DeltaTable::openTable() const { return openTableIn(workspace_, name_); }

// Another session may have dropped the table, and so may a rollback.
bool DeltaTable::isStillOpen() const {
  bool isSame = false;
  const auto compare = [&] {
    const bool countsWrites = rollbacks().has_value();  // this fails if the table was dropped
    // Without write counts, any rollback in the workspace may have dropped the table.
    isSame = (countsWrites || rollbacksOf(workspace_) == openedAt_) && ask(*table_, &ITable::get_Fields) == fields_;
  };
  return table_ && hasValue(keepingErrorInfo([&] { return guard(compare); })) && isSame;
}

bool DeltaTable::hasExpectedFields(ITable& table) {
  const Ref<IFields> fields = ask(table, &ITable::get_Fields);
  if (ask(*fields, &IFields::get_FieldCount) != edited_.fieldCount + kOwnFields) return false;
  for (int32_t i = 0; i < edited_.fieldCount; ++i) {
    const Ref<IField> expected = fieldAt(expectedFields(), i);
    if (!isField(*fields, i, ask(*expected, &IField::get_Name).view(), ask(*expected, &IField::get_Type))) return false;
  }
  return true;
}

// Returns copies of the edited table's fields, renamed where the delta table's workspace does not accept their names.
IFields& DeltaTable::expectedFields() {
  if (expected_) return *expected_;
  const auto checker = createOrThrow<IFieldChecker>(CLSID_FieldChecker);
  Ref<IEnumFieldError> errors;
  Ref<IFields> fixed;
  check(checker->putref_InputWorkspace(edited_.workspace));
  check(checker->putref_ValidateWorkspace(workspace_));
  check(checker->Validate(edited_.fields.get(), errors.out(), fixed.out()));
  for (int32_t i = 0; i < edited_.fieldCount; ++i)
    names_[ask(*fieldAt(*edited_.fields, i), &IField::get_Name).str()] =
        ask(*fieldAt(*fixed, i), &IField::get_Name).view();
  expected_ = fixed;
  return *expected_;
}

bool DeltaTable::open() {
  if (isStillOpen()) return true;
  close();
  openedAt_ = rollbacksOf(workspace_);
  if (!exists()) return false;
  const Ref<ITable> found = openTable();
  if (!isDeltaTable(*found))
    throw Failure(error::TableExists, name_.str() + u" is needed for the pending edits of " + edited_.name.str() +
                                          u", but holds other data.");
  const auto rows = queryOrThrow<IStoredClassImpl>(found);
  if (!hasExpectedFields(*found)) {
    if (!countRecords(*found)) return false;
    throw Failure(error::FieldError, u"The fields of " + edited_.name.str() + u" have changed since the edits in " +
                                         name_.str() + u" were made.");
  }
  if (isLocked_) lockSchema(*found);
  table_ = found;
  rows_ = rows;
  writing_ = queryOrThrow<IClassRowWrite>(found);
  fields_ = ask(*found, &ITable::get_Fields);
  return true;
}

void DeltaTable::openOrCreate() {
  if (open()) return;
  AtomicChange change(workspace_);
  if (!open()) {  // another session could create it until the change began
    if (exists()) check(queryOrThrow<IDataset>(openTable())->Delete());  // it is outdated and empty
    create();
    open();
  }
  change.commit();
}

// The domains are left out, so that the table does not keep them from being deleted.
void DeltaTable::create() {
  const auto fields = createOrThrow<IFieldsEdit>(CLSID_Fields);
  for (int32_t i = 0; i < edited_.fieldCount; ++i) {
    const auto field = queryOrThrow<IFieldEdit>(cloneOf(fieldAt(expectedFields(), i)));
    check(field->putref_Domain(nullptr));
    check(fields->AddField(field.get()));
  }
  for (const char16_t* flag : {kDeltaIsNew, kDeltaIsDeleted}) check(fields->AddField(newFlagField(flag).get()));
  check(fields->AddField(newFieldForChanges(edited_.fieldCount).get()));
  Ref<ITable> created;
  check(queryOrThrow<IWorkspaceOpen>(workspace_)
            ->CreateTable(name_, fields.get(), nullptr, nullptr, nullptr, created.out()));
  if (!isDeltaTable(*created) || !hasExpectedFields(*created)) refuseNewTable(*created, name_.view());
  copyIndexes(*created);
}

// Lets a search find its records as it finds the stored rows. Records may repeat values that are unique in the end.
void DeltaTable::copyIndexes(ITable& created) {
  int number = 0;
  for (const auto& index : indexesOf(edited_.table)) {
    const Ref<IFields> indexed = ask(*index, &IIndex::get_Fields);
    const auto fields = createOrThrow<IFieldsEdit>(CLSID_Fields);
    bool isPlain = true;
    for (int32_t j = 0; j < ask(*indexed, &IFields::get_FieldCount); ++j) {
      const int32_t field = fieldIndexOf(*edited_.fields, ask(*fieldAt(*indexed, j), &IField::get_Name).view());
      isPlain &= field >= 0 && field != edited_.oidField && field != edited_.shapeField;
      if (isPlain) check(fields->AddField(fieldAt(expectedFields(), field).get()));
    }
    if (!isPlain) continue;
    const auto copy = createOrThrow<IIndexEdit>(CLSID_Index);
    check(copy->put_Name(BString(toUtf16(fmt::format("Edits{}", number++)))));
    check(copy->put_IsAscending(ask(*index, &IIndex::get_IsAscending)));
    check(copy->putref_Fields(fields.get()));
    if (!isSupported(created.AddIndex(copy.get()))) return;
  }
}

bool DeltaTable::drop() {
  close();
  if (!exists()) return false;
  const Ref<ITable> table = openTable();
  if (!isDeltaTable(*table)) return false;
  AtomicChange change(workspace_);
  lockSchema(*table);
  check(table->DeleteSearchedRows(nullptr));  // a delta table with records cannot be deleted
  check(queryOrThrow<IDataset>(table)->Delete());
  change.commit();
  return true;
}

void DeltaTable::close() noexcept {
  if (const auto lock = isLocked_ ? query<ISchemaLock>(table_) : nullptr)
    static_cast<void>(lock->ChangeSchemaLock(vornSharedSchemaLock));
  recordSlots_.forget();
  buffer_ = nullptr;
  inserting_ = nullptr;
  fields_ = nullptr;
  writing_ = nullptr;
  rows_ = nullptr;
  table_ = nullptr;
}

// --- Locking -------------------------------------------------------------------------------------

bool DeltaTable::tryToLock() {
  if (isLocked_) return true;
  Ref<IApplockHolder> lock;
  std::unique_ptr<ProcessLock> processLock;
  if (const auto locks = query<IWorkspaceApplocks>(workspace_)) {
    check(locks->CreateApplockHolder(lock.out()));
    // A table that is renamed keeps its class id, and another one may get its old name.
    const auto registered = query<IObjectClass>(&edited_.table);
    int32_t id = registered ? ask(*registered, &IObjectClass::get_ObjectClassID) : -1;
    if (id < 0) id = static_cast<int32_t>(HashProc(edited_.name.view()));
    const HRESULT locked =
        keepingErrorInfo([&] { return lock->Lock({}, vornApplockExclusive, kEditsResource, id, VARIANT_FALSE); },
                         isCode<error::LockRefused>);
    if (locked == error::LockRefused) return false;
    check(locked);
  } else if (edited_.workspace) {
    processLock = ProcessLock::tryToLock(edited_);
    if (!processLock) return false;
  }
  if (table_) lockSchema(*table_);
  lock_ = lock;
  processLock_ = std::move(processLock);
  return isLocked_ = true;
}

void DeltaTable::unlock() noexcept {
  isLocked_ = false;
  lock_ = nullptr;
  processLock_ = nullptr;
}

void DeltaTable::continueFrom(DeltaTable& earlier) noexcept {
  earlier.close();
  isLocked_ = std::exchange(earlier.isLocked_, false);
  lock_ = std::exchange(earlier.lock_, nullptr);
  processLock_ = std::move(earlier.processLock_);
  if (edited_.fields != earlier.edited_.fields) return;
  expected_ = std::move(earlier.expected_);
  names_ = std::move(earlier.names_);
}

// --- Searching -----------------------------------------------------------------------------------

// Returns the part after the edited table's name in names like main.Trees.Height, and an empty string for any other.
std::u16string_view DeltaTable::withoutTable(std::u16string_view name) const {
  const std::u16string_view table = MerivalUtil::GetUnQualifiedNameForServer(edited_.name.view());
  for (size_t start = 0, point; (point = name.find(u'.', start)) != name.npos; start = point + 1)
    if (FoldCaseEqual()(name.substr(start, point - start), table)) return name.substr(point + 1);
  return {};
}

// Replaces the names of the edited table and its fields. A subquery may have fields of the same names, so there the
// delta table's name is needed too.
std::u16string DeltaTable::translate(std::u16string_view clause) const {
  const auto isField = [&](std::u16string_view name) { return names_.contains(std::u16string(name)); };
  const auto isQualified = [&](std::u16string_view name) { return !withoutTable(withoutSqlQuotes(name)).empty(); };
  const SqlClause read(clause, isField, isQualified);
  return read.print([&](size_t column) -> std::u16string {
    const std::u16string name = withoutSqlQuotes(read.columns()[column]);
    const std::u16string_view bare = isField(name) ? std::u16string_view() : withoutTable(name);
    const auto field = names_.find(bare.empty() ? name : std::u16string(bare));
    if (bare.empty() && field == names_.end()) return {};
    const std::u16string translated = columnInClause(*table_, field == names_.end() ? bare : field->second);
    return bare.empty() || !read.hasSubquery() ? translated : tableInClause(*table_) + u'.' + translated;
  });
}

// Writes the names of the delta table's own fields for its database.
std::u16string DeltaTable::inDialect(std::u16string_view condition) const {
  const SqlClause read(condition);
  return read.print([&](size_t column) { return columnInClause(*table_, read.columns()[column]); });
}

Ref<IQueryFilter> DeltaTable::filterFor(IQueryFilter* filter, std::u16string_view condition) const {
  const Ref<IQueryFilter> copy = selections::copyOfFilter(filter);
  check(copy->put_SubFields(BString(u"*")));
  const std::u16string where = translate(ask(*copy, &IQueryFilter::get_WhereClause).view());
  check(copy->put_WhereClause(BString(bothClauses(where, inDialect(condition)))));
  if (const auto definition = query<IQueryFilterDefinition>(copy))
    check(definition->put_PostfixClause(
        BString(translate(ask(*definition, &IQueryFilterDefinition::get_PostfixClause).view()))));
  if (const auto definition = query<IQueryFilterDefinition2>(copy)) check(definition->put_PrefixClause(nullptr));
  if (const auto spatial = query<ISpatialFilter>(copy)) check(spatial->put_GeometryField(nullptr));
  return copy;
}

void DeltaTable::requireOpen() const {
  if (!table_) throw Failure(error::CursorInvalidated, name_.str());
}

Ref<ICursor> DeltaTable::search(IQueryFilter* filter) const {
  requireOpen();
  Ref<ICursor> cursor;
  check(rows_->SearchRows(filter, VARIANT_TRUE, cursor.out()));
  return cursor;
}

bool DeltaTable::fetchShown(ICursor& records, Ref<IRow>& record) {
  while (fetchRow(records, record))
    if (!isDeleted(*record)) return true;
  return false;
}

int64_t DeltaTable::count(IQueryFilter* filter) const {
  requireOpen();
  int64_t count = 0;
  check(rows_->CountRows(filter, &count));
  return count;
}

IdSet DeltaTable::findIds(std::u16string_view condition) const {
  requireOpen();
  const BString oidName = ask(*table_, &ITable::get_OIDFieldName);
  const Ref<ICursor> records = search(newFilter(sqlName(oidName.view()), inDialect(condition)).get());
  IdSet ids;
  for (Ref<IRow> row; fetchRow(*records, row);) ids.add(ask(*row, &IRow::get_OID));
  return ids;
}

Ref<IRow> DeltaTable::find(int64_t id) const {
  requireOpen();
  Ref<IRow> row;
  const HRESULT found = keepingErrorInfo([&] { return table_->GetRow(id, row.out()); }, isCode<error::RowNotFound>);
  if (found == error::RowNotFound) return nullptr;
  check(found);
  return row;
}

// --- Records -------------------------------------------------------------------------------------

std::optional<uint64_t> DeltaTable::rollbacks() const {
  requireOpen();
  const auto counter = query<ITableWriteCounts>(table_);
  if (!counter) return std::nullopt;
  return ask(*counter, &ITableWriteCounts::get_WriteCounts).rollbacks;
}

DeltaRecord DeltaTable::recordOf(IRow& row) {
  const std::span<RowValueSlot> slots = recordSlots_.of(row);
  const auto count = static_cast<size_t>(edited_.fieldCount);
  if (slots.size() != count + kOwnFields) throw Failure(error::CursorInvalidated, name_.str());
  return {.values = slots.first(count),
          .isNew = slots[count].value.iVal != 0,
          .isDeleted = slots[count + 1].value.iVal != 0,
          .changed = slots[count + 2].value};
}

void DeltaTable::write(IRow& row, FieldValues&& values, bool isDeleted, const ChangedFields& changed) {
  requireOpen();
  const std::span<RowValueSlot> slots = recordSlots_.of(row);
  const auto count = static_cast<size_t>(edited_.fieldCount);
  if (slots.size() != count + kOwnFields) throw Failure(error::CursorInvalidated, name_.str());
  values.insert_or_assign(edited_.fieldCount + 1, Variant(int16_t{isDeleted}));
  values.insert_or_assign(edited_.fieldCount + 2, changed.toStore());
  ChangedSlots changes(row, slots);
  for (const auto& entry : values) changes.add(entry.first);
  const auto swapValues = [&] {
    for (auto& [field, value] : values) std::swap(slots[field].value, static_cast<VARIANT&>(value));
  };
  swapValues();
  if (const HRESULT written = writing_->WriteRowUnnoticed(&row); failed(written)) {
    swapValues();
    throwCalleeFailure(written);
  }
}

void DeltaTable::insert(std::span<RowValueSlot> values, const Kind& kind, ICursor* cursor) {
  requireOpen();
  if (!inserting_) {
    Ref<ICursor> inserting;
    check(rows_->CreateInsertCursor(VARIANT_FALSE, inserting.out()));
    check(table_->CreateRowBuffer(buffer_.out()));
    bufferSlots_ = SlotAccess().of(*queryOrThrow<IRowSetup>(buffer_));
    inserting_ = queryOrThrow<ICursorImpl>(inserting);
  }
  const size_t count = values.size();
  if (bufferSlots_.size() != count + kOwnFields) throw Failure(error::CursorInvalidated, name_.str());
  Variant changed = kind.changed.toStore();
  bufferSlots_[count].value = Variant(int16_t{kind.isNew}).detach();
  bufferSlots_[count + 1].value = Variant(int16_t{0}).detach();
  // The buffer borrows the values, so that nothing is copied.
  const auto swapValues = [&] {
    for (size_t i = 0; i < count; ++i) std::swap(bufferSlots_[i].value, values[i].value);
    std::swap(bufferSlots_[count + 2].value, static_cast<VARIANT&>(changed));
  };
  const Ref<ICursorImpl> insert = cursor ? queryOrThrow<ICursorImpl>(cursor) : inserting_;
  swapValues();
  const HRESULT inserted = insert->InsertRowWithIDs(buffer_.get());
  swapValues();
  if (edited_.shapeField >= 0) values[edited_.shapeField].checksum = bufferSlots_[edited_.shapeField].checksum;
  check(inserted);
}

void DeltaTable::remove(IFIDSet* ids) const {
  requireOpen();
  check(table_->DeleteSearchedRows(ids ? newFilterForChange(u"*", {}, ids).get() : nullptr));
}

}  // namespace vorn
