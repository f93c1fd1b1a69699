/*
 * Keeps replicas as serialized records in vorn_Replicas and turns the rows back into objects. Both
 * listing methods go through readRecords, which loads the whole table in ID order before an
 * enumerator is made: one hands out the records as they are, the other builds a replica from each.
 * Adding works the other way, from the record's bytes to a row, then to the dataset rows that
 * refer to that row's ID.
 */
#include "storage/replicas/workspace_replicas.h"

#include "core/replicas/stored_datasets.h"
#include "framework/collections/enumerators.h"
#include "platform/or_throw.h"
#include "storage/schema/object_bytes.h"
#include "storage/schema/schema_tables.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

std::vector<Ref<IReplicaRecord>> readRecords(Connection& connection) {
  std::vector<Ref<IReplicaRecord>> records;
  Statement rows = connection.prepare("SELECT ID, Definition FROM vorn_Replicas ORDER BY ID");
  while (rows.step()) {
    records.push_back(objectOf<IReplicaRecord>(rows.blob(1), u"A stored replica is damaged."));
    // The ID column decides, not the deserialized record: AddReplicaRecord serializes a record
    // before its row has an ID.
    check(records.back()->put_ReplicaID(static_cast<int32_t>(rows.integer(0))));
  }
  return records;
}

// The rows of GDB_ReplicaDatasets only list the datasets for other readers. The record itself is in Definition.
void writeDatasets(Connection& connection, IReplicaRecord& record, int64_t id) {
  for (const auto& dataset : storedDatasetsOf(record))
    connection.run(
        "INSERT INTO vorn_ReplicaDatasets (ReplicaID, DatasetType, DatasetID, ParentOwner, ParentDB) "
        "VALUES (?, ?, ?, ?, ?)",
        id, int32_t{ask(*dataset, &IReplicaDatasetRecord::get_DatasetType)},
        ask(*dataset, &IReplicaDatasetRecord2::get_DatasetID), ask(*dataset, &IReplicaDatasetRecord2::get_Owner).view(),
        ask(*dataset, &IReplicaDatasetRecord2::get_Database).view());
}

}  // namespace

HRESULT WorkspaceReplicas::get_Replicas(IEnumReplica** replicas) noexcept {
  return produce<IWorkspaceReplicas>(replicas, [&] {
    std::vector<Ref<IReplica>> found;
    for (const auto& record : readRecords(connection())) {
      const auto replica = createOrThrow<IReplicaImpl>(CLSID_Replica);
      IUnknown* const owner = workspace().controlling();
      // The replica is initialized from its record before the workspace is attached, and one
      // failure ends the whole listing.
      check(replica->InitFromRecord(record.get(), owner, 0, VARIANT_TRUE));
      check(replica->putref_Workspace(owner));
      found.push_back(queryOrThrow<IReplica>(replica));
    }
    return make<SimpleEnumerator2<IEnumReplica>, IEnumReplica>(std::move(found));
  });
}

HRESULT WorkspaceReplicas::get_ReplicaRecords(IEnumReplicaRecord** records) noexcept {
  return produce<IWorkspaceReplicas>(records, [&] {
    return make<SimpleEnumerator2<IEnumReplicaRecord>, IEnumReplicaRecord>(readRecords(connection()));
  });
}

HRESULT WorkspaceReplicas::AddReplicaRecord(IReplicaRecord* record) noexcept {
  if (!record) return E_POINTER;
  return attempt<IWorkspaceReplicas>([&] {
    const auto bytes = bytesOf(Ref(record));
    // The replica row and its dataset rows form one change, committed only after both are written,
    // so a replica is not stored without its datasets.
    Connection::Change change(connection());
    Statement insert =
        connection().prepare("INSERT INTO vorn_Replicas (Name, Definition, ID) VALUES (?1, ?2, nullif(?3, 0))",
                             ask(*record, &IReplicaRecord::get_Name).view());
    // A reserved ID of 0 reaches the column as NULL through nullif. The ID in use is therefore
    // taken from the inserted rowid below, not from this value.
    insert.bind(3, reserveDatasetId(connection(), "vorn_Replicas"));
    bindBytes(insert, 2, *bytes);
    insert.run();
    const int64_t id = sqlite3_last_insert_rowid(connection().get());
    writeDatasets(connection(), *record, id);
    change.commit();
    static_cast<void>(record->put_ReplicaID(static_cast<int32_t>(id)));  // the record is stored, even if this fails
  });
}

}  // namespace vorn::storage
