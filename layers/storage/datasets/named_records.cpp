/*
 * Carries a rename or deletion of a dataset into the records that know it by name: metadata, the
 * selection tables if present, and the serialized replicas. Both entry points run several
 * statements and open no Change themselves, so a failure midway is undone only by the caller's
 * Change.
 */
#include "storage/datasets/named_records.h"

#include <utility>
#include <vector>

#include <vorn/replicas.h>

#include "core/replicas/stored_datasets.h"
#include "framework/text/text.h"
#include "platform/answer.h"
#include "storage/schema/metadata.h"
#include "storage/schema/object_bytes.h"
#include "storage/schema/schema.h"
#include "storage/schema/schema_tables.h"

namespace vorn::storage {
namespace {

// CLSID_Selection creates these tables. A user's own tables may have the same names, but hardly the same fields.
bool hasSelections(Connection& connection) {
  // For a missing table group_concat gives NULL, and IS turns the comparison into 0 where = would
  // give NULL. The order of the columns counts as well, and the hidden key is left out of the
  // second list.
  return connection
      .prepare(
          "SELECT (SELECT group_concat(name) FROM pragma_table_info('Selections')) IS 'SelectionID,TargetName' AND "
          "(SELECT group_concat(name) FROM pragma_table_info('SelectedObjects') WHERE name <> ?) IS "
          "'SelectionID,ObjectID'",
          std::u16string_view(kHiddenKey))
      .number();
}

void renameInReplicas(Connection& connection, std::u16string_view dataset, std::u16string_view newName) {
  // Changes are collected first and written after the loop, because updating the table while the
  // SELECT still steps through it could disturb the rows it returns.
  std::vector<std::pair<int64_t, Ref<IByteBufferStream>>> changed;
  Statement rows = connection.prepare("SELECT ID, Definition FROM vorn_Replicas");
  while (rows.step()) {
    Ref<IReplicaRecord> record;
    try {
      record = objectOf<IReplicaRecord>(rows.blob(1), u"A stored replica is damaged.");
    } catch (const DamagedObject&) {
      continue;  // it must not keep classes from being renamed
    }
    bool isChanged = false;
    // Goes through all items, as one replica may list several that match. Names are compared
    // without regard to case, and replicas with no match are not written again.
    for (const auto& item : storedDatasetsOf(*record)) {
      if (!FoldCaseEqual()(ask(*item, &IReplicaDatasetRecord::get_Name).view(), dataset)) continue;
      check(item->put_Name(BString(newName)));
      isChanged = true;
    }
    if (isChanged) changed.emplace_back(rows.integer(0), bytesOf(record));
  }
  for (const auto& [id, bytes] : changed) {
    Statement update = connection.prepare("UPDATE vorn_Replicas SET Definition = ?2 WHERE ID = ?1", id);
    bindBytes(update, 2, *bytes);
    update.run();
  }
}

}  // namespace

void renameInRecords(Connection& connection, std::u16string_view dataset, std::u16string_view newName) {
  renameMetadata(connection, dataset, newName);
  if (hasSelections(connection))
    connection.run("UPDATE Selections SET TargetName = ? WHERE TargetName = ?", newName, dataset);
  renameInReplicas(connection, dataset, newName);
}

void deleteRecordsOf(Connection& connection, std::u16string_view dataset) {
  deleteMetadata(connection, dataset);
  if (!hasSelections(connection)) return;
  // Must run before the selections are deleted, because the subquery finds their ids through them.
  // The other way round, the selected objects would stay behind.
  connection.run(
      "DELETE FROM SelectedObjects WHERE SelectionID IN (SELECT SelectionID FROM Selections WHERE TargetName = ?)",
      dataset);
  connection.run("DELETE FROM Selections WHERE TargetName = ?", dataset);
}

}  // namespace vorn::storage
