#include "records/set/own_rows.h"

#include <vorn/workspace_connections.h>

#include "core/workspace/workspaces.h"
#include "framework/text/utf8.h"
#include "records/set/new_table.h"
#include "records/set/record_fields.h"

namespace vorn {
namespace {

Ref<IWorkspace> defaultScratchWorkspace() {
  Ref<IScratchWorkspaceSource> source;
  check(create(CLSID_ScratchWorkspaceSource, source));
  return ask(*source, &IScratchWorkspaceSource::get_DefaultScratchWorkspace);
}

// Appends 1, 2, 3 and so on to a name that is taken.
Ref<ITable> createWithFreeName(const ScratchSettings& settings, IFields& fields) {
  const Ref<IWorkspace> workspace = settings.workspace ? settings.workspace : defaultScratchWorkspace();
  const char16_t first = settings.tableName[0];
  const std::u16string stem = (first >= u'0' && first <= u'9' ? u"a" : u"") + settings.tableName;
  std::u16string name = stem;
  for (int64_t number = 1;; ++number) {
    Ref<ITable> table;
    const HRESULT result = createTableFor(*workspace, name, fields, table);
    if (result != error::TableExists) {
      check(result);
      return table;
    }
    static_cast<void>(SetErrorInfo(0, nullptr));
    name = stem + toUtf16(std::to_string(number));
  }
}

bool hasObjectId(IRow& row) {
  int64_t oid = -1;
  return succeeded(row.get_OID(&oid)) && oid != 0 && oid != -1;
}

FieldMap identityMap(IFields& fields) {
  FieldMap map;
  check(FdaCoreUtil::SetupIdentityFieldMap(&fields, map));
  return map;
}

}  // namespace

OwnRows::OwnRows(IFields& fields)
    : table_(make<MemTable, ITable>()), memory_(static_cast<MemTable*>(table_.get())), fields_(copyOfFields(fields)) {
  if (const auto slots = query<IFieldsInfo>(fields_)) check(slots->ResetFieldMap());
  memory_->setFields(fields_.get());
}

OwnRows::~OwnRows() {
  if (memory_) return;
  if (!isPublished_ || MerivalUtil::factoryClassOf(workspaceOf(*table_).get()) == CLSID_ScratchWorkspaceFactory)
    dropTable(*table_);
}

void OwnRows::setTransformers(const Transformers& transformers) noexcept {
  transformers_ = transformers;
  if (memory_) memory_->setTransformers(transformers);
}

void OwnRows::moveToTable(const ScratchSettings& settings) {
  if (!memory_) return;
  const std::vector<Ref<IRow>>& rows = memory_->rows();
  const bool keepsIds = rows.empty() || hasObjectId(*rows.front());
  NewTable stored(createWithFreeName(settings, *fields_));
  Ref<IFields> storedFields = ask(*stored, &ITable::get_Fields);
  {
    LoadMode loading(&*stored);
    RowPump pump(*fields_, *stored, keepsIds ? RowPump::Ids::Keep : RowPump::Ids::New);
    for (const Ref<IRow>& row : rows) pump.push(*row);
    pump.flush();
    loading.finish();
  }
  static_cast<void>(std::exchange(memory_, nullptr)->Clear());
  table_ = stored.keep();
  fields_ = std::move(storedFields);
  keepsIds_ = keepsIds;
}

// --- Inserting -----------------------------------------------------------------------------------

RowInserter::RowInserter(std::shared_ptr<OwnRows> rows, IFields& source, const ScratchSettings& settings)
    : RowInserter(rows, mapFieldsByName(source, *rows->fields()), settings) {}

RowInserter::RowInserter(std::shared_ptr<OwnRows> rows, const ScratchSettings& settings)
    : RowInserter(rows, identityMap(*rows->fields()), settings) {}

RowInserter::RowInserter(const std::shared_ptr<OwnRows>& rows, FieldMap map, const ScratchSettings& settings)
    : rows_(rows),
      settings_(settings),
      memoryLimit_(settings.memoryLimit),
      map_(std::move(map)),
      intoMemory_(*rows->fields(), map_) {}

int64_t RowInserter::insert(IRowBuffer& values, RowId id) { return insertValues(values, id); }
int64_t RowInserter::insert(std::span<const Variant> values, RowId id) { return insertValues(values, id); }

template <class Values>
int64_t RowInserter::insertValues(Values& values, RowId id) {
  if (MemTable* memory = rows_->memory(); memory && memory->rows().size() < memoryLimit_) {
    Ref<IRow> row = memory->newRow();
    intoMemory_.copy(values, *row);
    return memory->append(std::move(row), id);
  }
  rows_->moveToTable(settings_);
  RowPump& pump = pumpFor(id);
  pump.fill(values);
  if (!rows_->transformers_.empty()) rows_->transformers_.apply(query<IRow>(&pump.buffer()).get());
  return pump.insert();
}

RowPump& RowInserter::pumpFor(RowId id) {
  const bool keeps = id == RowId::Kept && rows_->keepsIds_;
  std::optional<RowPump>& pump = keeps ? keeping_ : renumbering_;
  if (pump) return *pump;
  ITable& table = *rows_->table();
  if (!cursor_ && failed(table.Insert(VARIANT_TRUE, cursor_.out())))
    throw Failure(E_FAIL, u"The table of the record set does not accept rows.");
  return pump.emplace(map_, *cursor_, *ask(table, &ITable::CreateRowBuffer),
                      keeps ? RowPump::Ids::Keep : RowPump::Ids::New);
}

void RowInserter::flush() {
  if (cursor_) check(cursor_->Flush());
}

}  // namespace vorn
