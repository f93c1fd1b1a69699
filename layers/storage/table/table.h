// A table or feature class of an open workspace. Clients compare table pointers, so there is at most one
// object for each table of a workspace.
//
// Table itself holds only the schema. Each interface is implemented by an entry with its own file and its
// own state; see table_entry.h.
#pragma once

#include <functional>
#include <memory>

#include "core/errors.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "storage/attachments/table_attachments.h"
#include "storage/relationships/table_relationships.h"
#include "storage/schema/schema.h"
#include "storage/services/dataset_metadata.h"
#include "storage/table/table_bulk_load.h"
#include "storage/table/table_capabilities.h"
#include "storage/table/table_dataset.h"
#include "storage/table/table_description.h"
#include "storage/table/table_edit_session.h"
#include "storage/table/table_events.h"
#include "storage/table/table_features.h"
#include "storage/table/table_membership.h"
#include "storage/table/table_model_info.h"
#include "storage/table/table_row_write.h"
#include "storage/table/table_schema_lock.h"
#include "storage/table/table_set_write.h"
#include "storage/table/table_shape_settings.h"
#include "storage/table/table_stored_class.h"
#include "storage/table/table_subtypes.h"
#include "storage/table/table_undo_report.h"
#include "storage/table/table_validation.h"
#include "storage/table/table_write_counter.h"
#include "storage/workspace/schema_guard.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {

// Owns the table's reference to its workspace. As the first base class it is destroyed last, so the
// connection outlives the prepared statements that the entries hold.
class WorkspaceMember : public Unknown {
 protected:
  explicit WorkspaceMember(Workspace& workspace) noexcept : workspace_(&workspace) {}
  const Ref<Workspace> workspace_;
};

class Table final
    : public Implements<
          Table, Also<IClass, ITable>, TableEditSession, Also<IObjectClass, IFeatureClass>, When<TableFeatureClass>,
          TableDataset, When<TableGeoDataset>, Also<IDatasetEdit, IDatasetEditImpl>, TableDatasetEdit,
          When<TableSessionChanges>, When<TableRowCreation>, TableSubtypes, TableSchemaLock, TableFieldIndexes,
          TableGlobalId, TableIdSetFilter, When<TableRowLookups>, When<TableFeatureClassImpl>, TableRowWrite,
          Also<ITableWrite, ITableWrite2>, TableSetWrite, TableStoredClass, TableEvents, TableUndoReport,
          TableWriteCounter, TableModelInfo, When<TableShapeSettings>, When<TableReferenceEdit>, TableRegistration,
          TableRelationshipClasses, When<TableAsRelationshipClass>, When<Also<IRelationshipClass, RelationshipMethods>>,
          When<Also<IRelationshipClass2, RelationshipMethods>>, When<Also<IRelationshipClass3, RelationshipMethods>>,
          When<RelationshipMethods>, When<RelationshipRowMethods>, When<RelatedRowSearchMethods>,
          When<RelatedObjectIdMethods>, TableGlobalIdEdit, TableAttachments, AttachmentTableFields,
          AttachmentTableRemoval, TableTransformWrite, TableRedrawArea, TableLoadMode, When<TableObjectIdGeneration>,
          When<TableGlobalIdGeneration>, Also<IValidation, IValidation2>, TableValidation, TableRowValidation,
          TableDescription, DatasetMetadata, When<TableTopologyMember>, When<TableTopologyParticipation>,
          When<TableNetworkMember>, TableReplacedRows, Extends<WorkspaceMember>> {
 public:
  static constexpr ClassInfo about{
      .clsid = Guid("0C7A4E52-9B1D-4F6A-8E33-5D2B7C90A1F4"), .name = u"StoredTable", .isCreatable = false};

  using Schema = std::shared_ptr<const TableSchema>;

  // `mark` was read before the schema.
  Table(Workspace& workspace, Schema schema, SchemaMark mark);
  ~Table() override;
  void FinalRelease() noexcept override {
    static_cast<void>(guard([&] { endLoad(); }));
    workspace_->releaseSession(*this);
    workspace_->forget(*this);
  }

  bool offers(const IFeatureClass*) const noexcept { return schema_->shape >= 0; }
  bool offers(const IGeoDataset*) const noexcept { return schema_->shape >= 0; }
  bool offers(const IFeatureClassImpl*) const noexcept { return schema_->shape >= 0; }
  bool offers(const IRowLookupFactory*) const noexcept {
    return schema_->key >= 0 && workspace_->kind().type != vornFileSystemWorkspace;
  }
  bool offers(const IClassStoreNoticeFilter*) const noexcept { return schema_->shape >= 0 && schema_->container >= 0; }
  bool offers(const ITopologyParticipation*) const noexcept { return schema_->shape >= 0 && schema_->container >= 0; }
  bool offers(const INetworkClass*) const noexcept { return isNetworkMember(*this); }
  bool offers(const IShapeTypeEdit*) const noexcept { return schema_->shape >= 0 && schema_->id < 0; }
  bool offers(const IGeoDatasetSchemaEdit*) const noexcept { return schema_->shape >= 0 && schema_->id < 0; }
  bool offers(const IEditSessionChanges*) const noexcept { return isInFolder(); }
  bool offers(const ICreateRowWithIDs*) const noexcept { return isInFolder(); }
  bool offers(const IObjectIdGeneration*) const noexcept { return isOnServer(); }
  bool offers(const IGlobalIdGeneration*) const noexcept { return isOnServer(); }
  bool offers(const IRelationshipClass*) const noexcept { return isRelationshipClass(); }
  bool offers(const IRelationshipClassImpl*) const noexcept { return isRelationshipClass(); }
  bool offers(const IAttributedRelationshipClassImpl*) const noexcept { return isRelationshipClass(); }
  bool offers(const IRelatedRowSearch*) const noexcept { return isRelationshipClass(); }
  bool offers(const IRelationshipClassObjectIds*) const noexcept { return isRelationshipClass(); }

  // Whether this is the table of an attributed or many-to-many relationship class, and so that class itself.
  bool isRelationshipClass() const noexcept { return schema_->relationshipClass >= 0; }

  Workspace& workspace() const noexcept { return *workspace_; }
  Connection& connection() const noexcept { return workspace_->connection(); }

  // The schema as it was last loaded. Copy the pointer to keep using it across a reload.
  const Schema& schema() const noexcept { return schema_; }
  SchemaMark schemaReadAt() const noexcept { return schemaReadAt_; }
  // The schema as it is now, including changes by other processes. Throws TableNotFound.
  const Schema& currentSchema();
  // The same, but a dropped table keeps the schema that it had.
  const Schema& latestSchema();

  // Reloads the schema if it has changed. Returns false if the table has been dropped.
  bool update();
  // Like update, but throws TableNotFound.
  void refresh() {
    if (!update()) throw Failure(error::TableNotFound, schema_->name);
  }
  // Returns the schema that is stored under this name.
  Schema load(std::u16string_view name);
  // Replaces the schema. Invalidates the open cursors if the table was renamed, or a field has another position, name
  // or type. Null stands for a dropped table, which keeps the schema that it had. Returns false for null.
  bool adopt(Schema latest) noexcept;
  // Puts changed shape settings into the schema. No field moves, so the open cursors stay valid.
  void applyShapeSettings() { schema_ = withShapeSettings(schema_); }

  // Runs `action` as one atomic change, on a refreshed schema. Throws LockRefused if the table may not change now; see
  // schema_guard.h. Throws NotSupported for an engine table.
  void changeSchema(ClassChange change, const std::function<void()>& action);

  bool canChangeSchema() const noexcept { return !connection().isReadOnly() && !isEngineTable(schema_->name); }

  // Returns an empty string for the index -1.
  std::u16string_view fieldName(int field) const noexcept { return schema_->nameOf(field); }
  // Returns the field's index, or throws FieldNotFound.
  int requireField(std::u16string_view name) const;
  // Throws RowNotFound unless `exists`.
  void requireRow(bool exists, int64_t id) const;

 private:
  // Returns schema() if it is still current, and null if the table has been dropped.
  Schema readLatest();
  bool isOnServer() const noexcept { return workspace_->kind().type == vornRemoteDatabaseWorkspace; }
  bool isInFolder() const noexcept { return workspace_->kind().type == vornFileSystemWorkspace; }
  Relation& relation() noexcept override { return loadedRelation(); }

  // Never null. A schema is immutable: a reload replaces the pointer, so whatever is derived from a schema
  // is up to date as long as the pointers are equal.
  Schema schema_;
  // The connection's mark when currentSchema last verified schema_.
  SchemaMark schemaReadAt_;
};

template <class Entry, class I, class Base>
const Table::Schema& TableEntry<Entry, I, Base>::schema() noexcept {
  return table().schema();
}
template <class Entry, class I, class Base>
Connection& TableEntry<Entry, I, Base>::connection() noexcept {
  return table().connection();
}
template <class Entry, class I, class Base>
template <class T, class Fact>
HRESULT TableEntry<Entry, I, Base>::answerLatest(T* out, Fact&& fact) noexcept {
  return produce<I>(out, [&] { return std::invoke(fact, *table().latestSchema()); });
}

}  // namespace vorn::storage
