/*
 * Answers questions about the workspace from its kind and its connection, and runs the SQL
 * statements of clients. ExecuteSQL translates and prepares a statement, then runs a read-only one
 * at once. Any other statement runs inside a Connection::Change, with checks on both sides of the
 * run. A check that throws leaves the change uncommitted, which also undoes a statement that has
 * already run.
 */
#include "storage/workspace/workspace_basics.h"

#include <vorn/errors.h>

#include "framework/text/utf8.h"
#include "storage/datasets/listings.h"
#include "storage/schema/delta_tables.h"
#include "storage/workspace/client_sql.h"
#include "storage/workspace/schema_guard.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {

HRESULT WorkspaceBasics::get_ConnectionProperties(IPropertySet** properties) noexcept {
  RETURN_IF_FAILED(clearOut(properties));
  return attempt<IWorkspace>([&] {
    const auto factory = ask(*this, &IWorkspace::get_WorkspaceFactory);
    check(factory->ReadConnectionPropertiesFromFile(ask(*this, &IWorkspace::get_PathName), properties));
  });
}

HRESULT WorkspaceBasics::get_WorkspaceFactory(IWorkspaceFactory** factory) noexcept {
  return produce<IWorkspace>(factory, [&] {
    Ref<IWorkspaceFactory> created;
    check(create(workspace().kind().factory, created));
    return created;
  });
}

HRESULT WorkspaceBasics::get_PathName(BSTR* path) noexcept { return answer(path, connection().path()); }
HRESULT WorkspaceBasics::get_Type(vornWorkspaceType* type) noexcept { return answer(type, workspace().kind().type); }

HRESULT WorkspaceBasics::get_Datasets(vornDatasetType type, IEnumDataset** datasets) noexcept {
  return produce<IWorkspace>(datasets, [&] { return topLevelDatasets(workspace(), type); });
}

HRESULT WorkspaceBasics::get_DatasetNames(vornDatasetType type, IEnumDatasetName** names) noexcept {
  return produce<IWorkspace>(names, [&] { return topLevelNames(workspace(), type); });
}

HRESULT WorkspaceBasics::ExecuteSQL(BSTR statement) noexcept {
  return attempt<IWorkspace>([&] {
    // Preparing the statement fills this in, so the tables that it would index or write are known
    // before it runs.
    Connection::Foreign changes;
    Statement foreign = connection().prepareForeign(translateClientSql(view(statement)), &changes);
    if (foreign.isReadOnly()) return foreign.run();
    // Counted before the checks, so a statement that is refused or fails counts too.
    ++connection().history().clientWrites();
    Connection::Change change(connection());
    purgeDroppedTables(connection());  // the tables that another tool dropped are not this statement's doing
    const std::u16string indexed = toUtf16(changes.indexedTable);
    if (const int32_t id = idOfClass(connection(), indexed); id >= 0)
      requireChangeable(workspace(), id, indexed, ClassChange::Settings);
    // One delta table among the written tables is enough to refuse the whole statement.
    for (const std::string& written : changes.writtenTables)
      if (isDeltaTable(connection(), idOfClass(connection(), toUtf16(written))))
        throw Failure(error::LockRefused, toUtf16(written) + u" can be changed only by edit sessions.");
    // Compared after the run, so that the search for dropped tables is made only if the statement
    // has changed the schema.
    const auto before = connection().history().schemaMark();
    if (replacesRows(view(statement))) {
      // Otherwise the deleted rows would stay in the spatial index. Other statements must not do this: a trigger that
      // changes its own row would run without end.
      connection().run("PRAGMA recursive_triggers = ON");
      // Switches the setting off again even if the statement throws, since it belongs to the
      // connection and would affect later statements.
      const std::unique_ptr<Connection, void (*)(Connection*)> restore(&connection(), [](Connection* own) {
        static_cast<void>(guard([&] { own->run("PRAGMA recursive_triggers = OFF"); }));
      });
      foreign.run();
    } else {
      foreign.run();
    }
    if (connection().history().schemaMark() != before) {
      requireUniqueNames(connection());
      // Which tables were dropped is known only after the run, so permission is asked afterwards.
      // If a client drops a class's table while another workspace has its schema locked,
      // requireChangeable throws and the rollback brings the table back. The purge before the run
      // keeps older drops out of this loop, and the purge after it needs the ids that the loop has
      // finished with.
      for (const DroppedTable& table : findDroppedTables(connection())) {
        requireChangeable(workspace(), table.id, table.name, ClassChange::Deletion);
        requireDeletableClass(connection(), table.id);
        dropDependentTables(connection(), table.id);
      }
      purgeDroppedTables(connection());
    }
    change.commit();
    workspace().updateTables();
  });
}

}  // namespace vorn::storage
