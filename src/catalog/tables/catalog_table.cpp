/*
 * Reads and writes the rows of one catalog table. A TableForm supplies what differs between
 * tables: the definition, the default fields, and the conversion between a row and a value object.
 * The index of a column in that definition is the common key. locateFields maps it to a field
 * position in the open table, and reading values and writing rows both rely on that map, so it has
 * to run first for the table at hand.
 */
#include "catalog/tables/catalog_table.h"

#include <fmt/format.h>

#include <algorithm>

#include <vorn/errors.h>
#include <vorn/spatial_reference.h>

#include "core/catalog/catalog_tables.h"
#include "core/schema/field_lookup.h"
#include "core/sql/sql.h"
#include "core/tables/filters.h"
#include "core/tables/searches.h"
#include "core/workspace/workspaces.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/values/guid_text.h"
#include "platform/values/variant.h"

namespace vorn::catalog {
namespace {

constexpr size_t kUuidColumn = 1;  // in all four definitions, after the ObjectID

std::optional<int64_t> numberIn(IRow& row, int32_t field) { return wholeNumberOf(valueAt(row, field)); }

}  // namespace

std::u16string equals(const char16_t* column, const Guid& value) {
  return std::u16string(column) + u" = '" + FormatGuidString(value) + u'\'';
}

std::u16string equals(const char16_t* column, int32_t value) {
  return std::u16string(column) + u" = " + toUtf16(fmt::to_string(value));
}

// The values must not be empty: the result would end in "IN ()", which standard SQL does not
// accept.
std::u16string isIn(const char16_t* column, const std::vector<Guid>& values) {
  std::u16string list;
  for (const Guid& value : values) addToSqlList(list, sqlText(FormatGuidString(value)));
  return std::u16string(column) + u" IN (" + list + u')';
}

// The last batch may be shorter: of 250 values, start 200 and size 100 give min(100, 50), so the
// last 50. The start must not lie beyond the end, where the unsigned subtraction would wrap round.
std::vector<Guid> batchAt(const std::vector<Guid>& values, size_t start, size_t size) {
  const auto first = values.begin() + static_cast<ptrdiff_t>(start);
  return {first, first + static_cast<ptrdiff_t>(std::min(size, values.size() - start))};
}

// Keeps the address of the form, which therefore has to outlive this object.
CatalogTableBase::CatalogTableBase(const TableForm& form, std::u16string_view catalog)
    : form_(&form),
      name_(std::u16string(catalog) + u'_' + form.suffix),
      origin_{.workspace = nullptr, .catalog = std::u16string(catalog)} {}

void CatalogTableBase::define(IWorkspace& workspace) const {
  check(MerivalUtil::DefineTable(&workspace, form_->definition, name_));
}

Ref<ITable> CatalogTableBase::open(IWorkspace& workspace) const { return openTableIn(&workspace, BString(name_)); }

// Maps each column of the definition to its position in the table, which is negative if the table
// lacks the column. The work is skipped while the table returns the same fields object.
void CatalogTableBase::locateFields(ITable& table) const {
  const Ref<IFields> fields = ask(table, &ITable::get_Fields);
  if (fields == fields_) return;
  std::vector<int32_t> positions;
  for (const ColumnDef& column : form_->definition.columns) positions.push_back(fieldIndexOf(*fields, column.name));
  // Only the UUID is indispensable; changeOf drops other columns that are missing. The throw comes
  // before the members are set, so an earlier map stays whole.
  if (positions[kUuidColumn] < 0) throw Failure(error::FieldNotFound, name_ + u'.' + c_fnCatalogItemsUUID);
  positions_ = std::move(positions);
  fields_ = fields;
}

// --- Reading ---------------------------------------------------------------------------------------

Ref<ICursor> CatalogTableBase::search(ITable& table, IQueryFilter& filter) const {
  locateFields(table);
  Ref<ICursor> rows;
  check(table.Search(&filter, VARIANT_TRUE, rows.out()));
  return rows;
}

void CatalogTableBase::read(IWorkspace& workspace, std::u16string_view where, std::u16string_view fields,
                            const std::function<void(IRow&)>& use) const {
  const auto filter = newFilter(fields.empty() ? form_->fields : fields, where);
  // Without this clause, the order of the rows would be left to the workspace.
  check(queryOrThrow<IQueryFilterDefinition>(filter)->put_PostfixClause(BString(u"ORDER BY ObjectID")));
  const auto rows = search(*open(workspace), *filter);
  for (Ref<IRow> row; fetchRow(*rows, row);) use(*row);
}

void CatalogTableBase::read(IWorkspace& workspace, IQueryFilter* filter, const std::function<void(IRow&)>& use) const {
  // The field list is changed below, and the caller's filter should not change with it.
  const auto own = selections::copyOfFilter(filter);
  const BString fields = ask(*own, &IQueryFilter::get_SubFields);
  if (fields.empty() || fields.view() == u"*") check(own->put_SubFields(BString(form_->fields)));
  // The values stand for their rows, so they need the ids. With DISTINCT, other fields would change the result.
  const auto definition = query<IQueryFilterDefinition2>(own);
  if (!definition || ask(*definition, &IQueryFilterDefinition2::get_PrefixClause).empty())
    for (const ColumnDef& column : form_->definition.columns)
      if (const std::u16string_view name = column.name;
          name == c_fnCatalogItemsObjectID || name == c_fnCatalogItemsUUID || name == c_fnCatalogItemsProperties)
        check(own->AddField(BString(name)));
  const auto rows = search(*open(workspace), *own);
  for (Ref<IRow> row; fetchRow(*rows, row);) use(*row);
}

// The workspace name is fetched at the first call and then kept, so one object should serve only
// one workspace.
const StoredRow::Origin& CatalogTableBase::origin(IWorkspace& workspace) const {
  if (!origin_.workspace) origin_.workspace = ask(*queryOrThrow<IDataset>(&workspace), &IDataset::get_FullName);
  return origin_;
}

// The row has to come from search, which sets the positions by which StoredRow finds its fields.
Ref<IUnknown> CatalogTableBase::valueOf(IWorkspace& workspace, IRow& row) const {
  return form_->read(StoredRow(row, positions_, origin(workspace)));
}

// Returns null if no row matches. No order is requested, so of several matches any may be the one
// returned.
Ref<IUnknown> CatalogTableBase::firstValue(IWorkspace& workspace, std::u16string_view where) const {
  const auto rows = search(*open(workspace), *newFilter(form_->fields, where));
  Ref<IRow> row;
  return fetchRow(*rows, row) ? valueOf(workspace, *row) : nullptr;
}

// --- Writing ---------------------------------------------------------------------------------------

RowChange CatalogTableBase::changeOf(ITable& table, IUnknown& value, bool isNew) const {
  RowChange change{.isNew = isNew};
  if (const auto shapes = query<IGeoDataset>(&table))
    change.reference = ask(*shapes, &IGeoDataset::get_SpatialReference);
  form_->write(value, change);
  // Leaves only columns that the table has, so that insertRow and update can use their positions
  // as they are.
  std::erase_if(change.values, [&](const auto& each) { return positions_[each.first] < 0; });
  return change;
}

StoredIds CatalogTableBase::insertRow(ITable& table, ICursor& rows, IUnknown& value, StoredIds ids) const {
  const RowChange change = changeOf(table, value, true);
  // A UUID from the caller comes first, then the one found in the value, then a new one.
  if (ids.uuid == Guid()) ids.uuid = change.uuid;
  if (ids.uuid == Guid()) check(CoCreateGuid(&ids.uuid));

  Ref<IRowBuffer> buffer;
  check(table.CreateRowBuffer(buffer.out()));
  for (const auto& [column, written] : change.values) check(buffer->put_Value(positions_[column], &written));
  const auto details = queryOrThrow<IRowBufferImpl>(buffer);
  // Put after the values, so that the chosen UUID stands even if they include this column.
  check(details->PutGuidValue(positions_[kUuidColumn], BString(FormatGuidString(ids.uuid))));
  const auto keeping = queryOrThrow<ICursorImpl>(Ref(&rows));
  if (ids.objectId >= 0) {
    check(details->PutOID64(ids.objectId));
    check(keeping->InsertRowWithIDs(buffer.get()));
  } else {
    Variant id;
    check(keeping->InsertRowWithGlobalID(buffer.get(), id.out()));
    ids.objectId = shortId(wholeNumberOf(id).value());
  }
  // Comes after the insertion, so a value whose row could not be inserted gets no ids.
  form_->putIds(value, ids);
  return ids;
}

StoredIds CatalogTableBase::insert(IWorkspace& workspace, IUnknown& value, StoredIds ids) const {
  if (ids.uuid != Guid() && firstValue(workspace, equals(c_fnCatalogItemsUUID, ids.uuid)))
    throw Failure(E_INVALIDARG, u"The UUID is in use.");
  const Ref<ITable> table = open(workspace);
  locateFields(*table);
  Ref<ICursor> rows;
  check(table->Insert(VARIANT_FALSE, rows.out()));
  return insertRow(*table, *rows, value, ids);
}

void CatalogTableBase::insertValues(IWorkspace& workspace, const std::vector<IUnknown*>& values) const {
  const Ref<ITable> table = open(workspace);
  locateFields(*table);
  Ref<ICursor> rows;
  check(table->Insert(VARIANT_TRUE, rows.out()));
  for (IUnknown* value : values) insertRow(*table, *rows, *value, {});
  check(rows->Flush());
}

// Returns false if no row has the UUID.
bool CatalogTableBase::update(IWorkspace& workspace, const Guid& uuid, IUnknown& value) const {
  const Ref<ITable> table = open(workspace);
  locateFields(*table);
  const RowChange change = changeOf(*table, value, false);
  // The filter names just the id and the columns to be written: a change of Name and Path gives
  // "ObjectID,Name,Path".
  std::u16string fields = c_fnCatalogItemsObjectID;
  for (const auto& [column, written] : change.values)
    fields.append(u",").append(form_->definition.columns[column].name);

  Ref<ICursor> rows;
  Ref<IRow> row;
  check(table->Update(newFilterForChange(fields, equals(c_fnCatalogItemsUUID, uuid)).get(), VARIANT_TRUE, rows.out()));
  if (!fetchRow(*rows, row)) return false;
  for (const auto& [column, written] : change.values) {
    const int32_t field = positions_[column];
    if (column == form_->fixedColumn)
      if (const auto stored = numberIn(*row, field)) {
        // Only the lowest bit is compared. Stored 1 and written 0 throw; stored 3 and written 1
        // agree, and the 3 stays. A row with no number in this column takes the written value. The
        // throw leaves the stored row as it was, because UpdateRow comes after the loop.
        if ((*stored & 1) != (written.lVal & 1)) throw Failure(error::ItemVisibilityFixed);
        continue;
      }
    check(row->put_Value(field, &written));
  }
  check(rows->UpdateRow(row.get()));
  return true;
}

void CatalogTableBase::remove(IWorkspace& workspace, std::u16string_view where) const {
  check(open(workspace)->DeleteSearchedRows(newFilterForChange({}, where).get()));
}

void CatalogTableBase::truncate(IWorkspace& workspace) const {
  check(queryOrThrow<ITableWrite2>(open(workspace))->DeleteAllRows());
}

}  // namespace vorn::catalog
