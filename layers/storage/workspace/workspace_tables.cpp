/*
 * Gives each table one object, however often and by whichever name it is opened. openTable looks
 * among the open tables first, then among the schemas of recently closed ones, and only then reads
 * the file. The create methods turn their arguments into a schema and pass it to addTable, which
 * stores and opens the table in one change. On its final release a table calls forget, which
 * removes the pointer and may keep the schema for the next opening.
 */
#include "storage/workspace/workspace_tables.h"

#include <algorithm>

#include <vorn/errors.h>

#include "core/errors.h"
#include "framework/classes/uid_of.h"
#include "framework/text/text.h"
#include "storage/datasets/feature_dataset.h"
#include "storage/queries/query_definition.h"
#include "storage/queries/query_result.h"
#include "storage/schema/fields.h"
#include "storage/table/table.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

// A null pointer means that the caller leaves the choice to the default.
Guid idOf(IUID* uid, const Guid& otherwise = {}) { return uid ? guidOf(uid, E_INVALIDARG) : otherwise; }

Ref<IFeatureClass> asFeatureClass(const Ref<Table>& table, std::u16string_view name) {
  // The cast picks the ITable base for the query. A table without a shape has no IFeatureClass and
  // is reported as a dataset that was not found.
  auto featureClass = query<IFeatureClass>(static_cast<ITable*>(table.get()));
  if (!featureClass) throw Failure(error::DatasetNotFound, std::u16string(name));
  return featureClass;
}

}  // namespace

TableSchema describeFeatureClass(std::u16string_view name, IFields& fields, IUID* clsid, IUID* extensionClsid,
                                 int32_t featureType, std::u16string_view shapeField) {
  TableSchema schema;
  schema.name = name;
  schema.featureType = featureType;
  describeFields(fields, schema);
  const int shape = schema.findType(vornFieldTypeGeometry);
  if (shape < 0) throw Failure(error::FieldNotFound, u"A feature class needs a shape field.");
  // The named field must be the very geometry field found above. If that is field 2, a name that
  // belongs to field 3, or to none, is refused.
  if (!shapeField.empty() && schema.find(shapeField) != shape)
    throw Failure(error::FieldNotFound, u"The shape field " + std::u16string(shapeField));
  schema.rowClass = idOf(clsid, CLSID_Feature);
  schema.extension = idOf(extensionClsid);
  return schema;
}

TableSchema describeTable(std::u16string_view name, IFields& fields, IUID* clsid, IUID* extensionClsid) {
  TableSchema schema;
  schema.name = name;
  describeFields(fields, schema);
  // This sets the positions of the shape and key fields, which the next lines test.
  schema.locateFields();
  // Without a class from the caller, a shape field makes the rows features, a key field alone
  // makes them objects, and with neither they are plain rows.
  schema.rowClass = idOf(clsid, schema.shape >= 0 ? CLSID_Feature : schema.key >= 0 ? CLSID_Object : CLSID_Row);
  if (schema.shape >= 0) schema.featureType = kSimpleFeatureType;
  schema.extension = idOf(extensionClsid);
  return schema;
}

Ref<Table> WorkspaceTables::openTable(std::u16string_view name) {
  const auto isNamed = [&](const Table& table) { return FoldCaseEqual()(table.schema()->name, name); };
  for (size_t i = 0; i < tables_.size(); ++i) {  // an update may open and release tables
    if (!isNamed(*tables_[i])) continue;
    // The reference keeps the table alive during its update, since tables_ does not own it.
    const Ref<Table> table = tables_[i];
    // The update may show that the table is gone or has a new name, so the name is compared again.
    // If it no longer fits, the search goes on.
    if (table->update() && isNamed(*table)) return table;
  }
  const auto mark = connection().history().schemaMark();  // read first, so that a later change is noticed
  auto schema = schemaOfClosed(name, mark);
  if (!schema) schema = loadSchema(name);
  // The name is new but the id belongs to an open table, so that table was renamed. Its object is
  // refreshed and returned, because a second one would break the identity that clients compare.
  if (const Ref<Table> renamed = findOpen(schema->id)) {
    renamed->refresh();
    return renamed;
  }
  // adopt takes over the reference that the new object starts with, and tables_ gets only the
  // plain pointer.
  const auto table = Ref<Table>::adopt(new Table(workspace(), schema, mark));
  tables_.push_back(table.get());
  return table;
}

std::vector<Ref<Table>> WorkspaceTables::heldTables() const { return {tables_.begin(), tables_.end()}; }

Table* WorkspaceTables::findOpen(int32_t classId) const noexcept {
  const auto found = std::ranges::find(tables_, classId, [](const Table* table) { return table->schema()->id; });
  // A negative id never matches, even if an open table's schema has one.
  return classId < 0 || found == tables_.end() ? nullptr : *found;
}

std::shared_ptr<const CascadeRules> WorkspaceTables::cascadeRules(SchemaMark mark, int32_t classId) {
  return cascadeRules_.rulesOf(connection(), mark, classId);
}

std::shared_ptr<const TableSchema> WorkspaceTables::loadSchema(std::u16string_view name) {
  // The snapshot lives until the return, so that the table and its domains are read from the same
  // state of the file.
  const Statement snapshot = connection().readSnapshot();
  TableSchema schema = loadTable(connection(), name);
  schema.fieldObjects = makeFields(schema, workspace().domains());
  return std::make_shared<const TableSchema>(std::move(schema));
}

std::shared_ptr<const TableSchema> WorkspaceTables::schemaOfClosed(std::u16string_view name, SchemaMark mark) {
  const auto closed = std::ranges::find_if(
      closed_, [&](const ClosedTable& table) { return FoldCaseEqual()(table.schema->name, name); });
  if (closed == closed_.end()) return nullptr;
  // A client's SQL may have changed the schema without moving the mark, so one such write since
  // the entry was stored is enough to discard it.
  const bool isUntouched = closed->clientWrites == connection().history().clientWrites();
  // With an equal mark, nothing is read from the file. With a different one, isCurrent decides,
  // since the change may have concerned another table.
  if (!isUntouched || (closed->mark != mark && !isCurrent(connection(), *closed->schema))) {
    closed_.erase(closed);
    return nullptr;
  }
  // The schema was just found current, so the next opening at this mark skips the check.
  closed->mark = mark;
  return closed->schema;
}

// A schema with domains is not kept, because their objects are brought up to date when the schema is loaded.
void WorkspaceTables::forget(Table& table) noexcept {
  constexpr size_t kMostClosed = 8;
  // The pointer goes first, before any early return, because the table is about to be destroyed.
  std::erase(tables_, &table);
  const auto& schema = table.schema();
  if (schema->id < 0 || !std::ranges::all_of(schema->fields, &std::u16string::empty, &FieldSchema::domain)) return;
  const auto known = std::ranges::find(closed_, schema, &ClosedTable::schema);
  // A table that was opened from a stored schema shares that schema, so its entry is already here.
  if (known != closed_.end()) return;
  // An older schema of the same table must go, or a search by name could find it.
  std::erase_if(closed_, [&](const ClosedTable& closed) { return closed.schema->id == schema->id; });
  // The oldest entry is at the front, so a ninth schema pushes out the first.
  if (closed_.size() == kMostClosed) closed_.erase(closed_.begin());
  // Storing may fail for lack of memory. That only makes the next opening slower, so the failure
  // is dropped.
  static_cast<void>(guard([&] {
    closed_.push_back({schema, table.schemaReadAt(), connection().history().clientWrites()});
  }));
}

void WorkspaceTables::updateTables() noexcept {
  static_cast<void>(keepingErrorInfo([&] {
    return guard([&] {
      const Statement snapshot = connection().readSnapshot();  // or each table would lock the file for itself
      for (const auto& table : heldTables()) table->update();
    });
  }));
}

void WorkspaceTables::updateRelationshipClasses() noexcept {
  static_cast<void>(keepingErrorInfo([&] {
    return guard([&] {
      for (const auto& table : heldTables())
        if (table->isRelationshipClass()) table->update();
    });
  }));
}

HRESULT WorkspaceTables::OpenTable(BSTR name, ITable** table) noexcept {
  return produce<IWorkspaceOpen>(table, [&] { return openTable(view(name)); });
}

Ref<Table> WorkspaceTables::addTable(const TableSchema& schema, IFields& fields) {
  // The domains, the table and its opening belong to one change. If one of them throws, the commit
  // is not reached.
  Connection::Change change(connection());
  workspace().domains().addFrom(fields);
  // A scratch workspace accepts fields under the looser rules, while others apply the strict ones.
  createTable(connection(), schema, workspace().isScratch() ? FieldRules::AnyResult : FieldRules::Strict);
  Ref<Table> added = openTable(schema.name);
  change.commit();
  return added;
}

HRESULT WorkspaceTables::CreateTable(BSTR name, IFields* fields, IUID* clsid, IUID* extensionClsid, BSTR,
                                     ITable** table) noexcept {
  // The fields are passed on as a reference, so null has to be refused here.
  if (!fields) return E_POINTER;
  return produce<IWorkspaceOpen>(
      table, [&] { return addTable(describeTable(view(name), *fields, clsid, extensionClsid), *fields); });
}

HRESULT WorkspaceTables::OpenFeatureClass(BSTR name, IFeatureClass** featureClass) noexcept {
  return produce<IWorkspaceOpen>(featureClass, [&] { return asFeatureClass(openTable(view(name)), view(name)); });
}

HRESULT WorkspaceTables::CreateFeatureClass(BSTR name, IFields* fields, IUID* clsid, IUID* extensionClsid,
                                            int32_t featureType, BSTR shapeFieldName, BSTR,
                                            IFeatureClass** featureClass) noexcept {
  if (!fields) return E_POINTER;
  return produce<IWorkspaceOpen>(featureClass, [&] {
    const auto schema =
        describeFeatureClass(view(name), *fields, clsid, extensionClsid, featureType, view(shapeFieldName));
    // describeFeatureClass has already required a shape field, so the conversion fails only if the
    // opened table does not offer the interface.
    return asFeatureClass(addTable(schema, *fields), schema.name);
  });
}

HRESULT WorkspaceTables::OpenFeatureDataset(BSTR name, IFeatureDataset** dataset) noexcept {
  return produce<IWorkspaceOpen>(dataset, [&] {
    const DatasetRow row = requireDataset(connection(), kFeatureDatasets, view(name));
    return query<IFeatureDataset>(workspace().openDataset(kFeatureDatasets, row));
  });
}

HRESULT WorkspaceTables::CreateFeatureDataset(BSTR name, ISpatialReference* reference,
                                              IFeatureDataset** dataset) noexcept {
  return produce<IWorkspaceOpen>(dataset, [&] {
    Connection::Change change(connection());
    // The dataset is opened by the id it was just stored under, before the commit, so a failed
    // opening does not leave it committed.
    auto created = workspace().openFeatureDataset(FeatureDataset::store(connection(), view(name), reference).id);
    change.commit();
    return created;
  });
}

HRESULT WorkspaceTables::CreateQueryDefinition(IQueryDefinition** definition) noexcept {
  return produce<IWorkspaceOpen>(definition, [&] { return makeQueryDefinition(workspace()); });
}
HRESULT WorkspaceTables::OpenQuery(BSTR name, IQueryDefinition* definition, IUnknown** container) noexcept {
  // The definition is dereferenced below, so null is refused first.
  if (!definition) return refuse<IWorkspaceOpen>(container, E_POINTER);
  return produce<IWorkspaceOpen>(container, [&] { return openQuery(workspace(), view(name), *definition); });
}
HRESULT WorkspaceTables::OpenRelationshipClass(BSTR name, IUnknown** relationshipClass) noexcept {
  // The pointer is the IRelationshipClass, for callers that use it without a query.
  return produce<IWorkspaceOpen>(relationshipClass, [&] {
    // The name is looked up only among relationship classes, so a table of the same name is not
    // found here.
    const DatasetRow row = requireDataset(connection(), kRelationshipClasses, view(name));
    return query<IRelationshipClass>(workspace().openDataset(kRelationshipClasses, row));
  });
}

}  // namespace vorn::storage
