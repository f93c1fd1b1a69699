/*
 * Keeps a table's cached schema in step with the database. Reloads run through readLatest, which
 * finds the present schema, and adopt, which swaps the pointer and invalidates cursors where
 * needed. The connection's schema mark lets the accessors skip this while it is unchanged.
 */
#include "storage/table/table.h"

#include <algorithm>

#include "storage/schema/fields.h"

namespace vorn::storage {
namespace {

// Whether open cursors can go on: no field has another position, name or type.
bool keepsCursors(const TableSchema& earlier, const TableSchema& now) noexcept {
  const auto isSame = [](const FieldSchema& a, const FieldSchema& b) { return a.name == b.name && a.type == b.type; };
  // The size test also keeps std::equal from reading past the end of now.fields. Going from A, B
  // to A, B, C passes; going to A, C, B fails.
  return earlier.name == now.name && earlier.fields.size() <= now.fields.size() &&
         std::equal(earlier.fields.begin(), earlier.fields.end(), now.fields.begin(), isSame);
}

}  // namespace

Table::Table(Workspace& workspace, Schema schema, SchemaMark mark)
    : Implements(workspace), schema_(std::move(schema)), schemaReadAt_(mark) {
  loadRelation();
}
Table::~Table() = default;

const Table::Schema& Table::currentSchema() {
  // The mark is taken before the reload, so a mark that moves meanwhile triggers another reload on
  // the next call.
  if (const auto mark = connection().history().schemaMark(); mark != schemaReadAt_) {
    refresh();
    schemaReadAt_ = mark;
  }
  return schema_;
}

const Table::Schema& Table::latestSchema() {
  if (const auto mark = connection().history().schemaMark(); mark != schemaReadAt_ && update()) schemaReadAt_ = mark;
  return schema_;
}

Table::Schema Table::readLatest() {
  const std::u16string name = currentName(connection(), *schema_);
  if (name.empty()) return nullptr;
  // Returning the same pointer makes adopt leave the schema and the cursors alone.
  return isCurrent(connection(), *schema_) && updateDomains(*schema_, workspace_->domains()) ? schema_ : load(name);
}

bool Table::update() { return adopt(readLatest()); }

Table::Schema Table::load(std::u16string_view name) { return withShapeSettings(workspace_->loadSchema(name)); }

bool Table::adopt(Schema latest) noexcept {
  const bool exists = latest != nullptr;
  if (latest == schema_) return exists;
  if (!exists || !keepsCursors(*schema_, *latest)) invalidateCursors();
  if (exists) schema_ = std::move(latest);
  return exists;
}

void Table::changeSchema(ClassChange kind, const std::function<void()>& action) {
  if (isEngineTable(schema_->name))
    throw Failure(error::NotSupported, u"The system table " + schema_->name + u" cannot be dropped or altered.");
  Connection::Change change(connection());  // keeps other clients from taking the schema lock meanwhile
  refresh();
  requireChangeable(*workspace_, schema_->id, schema_->name, kind);
  action();
  // Read before the commit, because this can throw and adopt cannot. After a drop it is null, and
  // adopt keeps the old schema.
  Schema changed = readLatest();
  change.commit();
  adopt(std::move(changed));
}

int Table::requireField(std::u16string_view name) const {
  const int field = schema_->find(name);
  if (field < 0) throw Failure(error::FieldNotFound, std::u16string(name));
  return field;
}

void Table::requireRow(bool exists, int64_t id) const {
  if (!exists) throwRowNotFound(schema_->name, id);
}

}  // namespace vorn::storage
