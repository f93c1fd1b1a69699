/*
 * Refuses schema changes with LockRefused while another user has locked a class that they affect,
 * or while edits that stand in the way are pending. The functions at the end are the entry points:
 * each works out the affected classes from the kind of change and passes them to requireUnlocked
 * one by one. Deletion reaches furthest, as it also covers dependent tables and the classes at the
 * other ends of relationships. A normal return means that nothing stood in the way.
 */
#include "storage/workspace/schema_guard.h"

#include <fmt/format.h>

#include <algorithm>

#include <vorn/errors.h>

#include "storage/schema/delta_tables.h"
#include "storage/schema/domains.h"
#include "storage/table/table.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

// The question goes to the SchemaLock of the table if it is open here, otherwise to a newly made
// one.
void requireUnlocked(Workspace& workspace, int32_t classId, std::u16string_view name) {
  const Table* table = workspace.findOpen(classId);
  const SchemaLock unheld;
  if ((table ? table->schemaLock() : unheld).isHeldElsewhere(workspace.connection().path(), classId))
    throw Failure(error::LockRefused, u"Another user has locked the schema of " + std::u16string(name) + u".");
}

// `classes` selects their ids and names.
void requireUnlocked(Workspace& workspace, Statement classes) {
  while (classes.step()) requireUnlocked(workspace, static_cast<int32_t>(classes.integer(0)), classes.text(1));
}

void requireNoPendingEdits(Connection& connection, int32_t classId, std::u16string_view name) {
  if (hasPendingEdits(connection, classId))
    throw Failure(error::LockRefused,
                  std::u16string(name) + u" has pending edits, which must be saved or discarded first.");
}

// Adds the class, and the tables that are dropped with it.
void addDropped(Connection& connection, int32_t classId, std::u16string_view name, std::vector<ListedClass>& dropped) {
  // Also ends the recursion when tables depend on each other, which works because a class is
  // listed before its dependents are visited.
  if (std::ranges::count(dropped, classId, &ListedClass::id)) return;
  dropped.push_back({.id = classId, .name = std::u16string(name)});
  for (const ListedClass& table : dependentTables(connection, classId))
    addDropped(connection, table.id, table.name, dropped);
}

// Collects all tables to be dropped before checking them. If a relationship class links class 5 to
// class 7, deleting 5 also requires that 7 is unlocked.
void requireDeletable(Workspace& workspace, int32_t classId, std::u16string_view name) {
  Connection& connection = workspace.connection();
  std::vector<ListedClass> dropped;
  addDropped(connection, classId, name, dropped);
  for (const ListedClass& table : dropped) {
    requireUnlocked(workspace, table.id, table.name);
    // During an edit session on tables, pending edits do not prevent the deletion.
    if (!workspace.isEditingTables()) requireNoPendingEdits(connection, table.id, table.name);
    // The relationship classes of the table are deleted too, and so change the classes at their other ends.
    requireUnlocked(
        workspace, connection.prepare("SELECT class.ID, class.Name FROM vorn_ObjectClasses AS class, "
                                      "vorn_RelationshipClasses AS link WHERE class.ID IN (OriginClassID, DestClassID) "
                                      "AND (?1 IN (OriginClassID, DestClassID) OR link.Name = ?2)",
                                      table.id, table.name));
  }
}

}  // namespace

void requireChangeable(Workspace& workspace, int32_t classId, std::u16string_view name, ClassChange change) {
  Connection& connection = workspace.connection();
  // A delta table must have no pending edits for any kind of change, other tables only for a
  // change of fields. A deletion gets its further checks in requireDeletable.
  if (change == ClassChange::Fields || isDeltaTable(connection, classId))
    requireNoPendingEdits(connection, classId, name);
  if (change == ClassChange::Deletion) return requireDeletable(workspace, classId, name);
  requireUnlocked(workspace, classId, name);
}

void requireChangeable(Workspace& workspace, const DatasetKind& kind, int32_t id) {
  // Returns a subquery for the ids of the affected classes, with ?1 standing for the dataset's id.
  const auto classesIn = [&]() -> std::string_view {
    switch (kind.type) {
      case vornDTTopology:
        return "SELECT ClassID FROM vorn_TopoClasses WHERE TopologyID = ?1";
      case vornDTGeometricNetwork:
        return "SELECT ObjectClassID FROM vorn_FeatureClasses WHERE GeomNetworkID = ?1";
      case vornDTRelationshipClass:
        // Both ends, and the class that has the same name as the relationship class. UNION drops
        // duplicates, as when a class is related to itself.
        return "SELECT OriginClassID FROM vorn_RelationshipClasses WHERE ID = ?1 UNION "
               "SELECT DestClassID FROM vorn_RelationshipClasses WHERE ID = ?1 UNION "
               "SELECT class.ID FROM vorn_ObjectClasses AS class JOIN vorn_RelationshipClasses AS link USING (Name) "
               "WHERE link.ID = ?1";
      default:  // a feature dataset, whose relationship classes may relate other classes too
        // If a relationship class in the dataset links its class 3 to class 9 outside it, both 3
        // and 9 are checked.
        return "SELECT ID FROM vorn_ObjectClasses WHERE DatasetID = ?1 UNION "
               "SELECT OriginClassID FROM vorn_RelationshipClasses WHERE DatasetID = ?1 UNION "
               "SELECT DestClassID FROM vorn_RelationshipClasses WHERE DatasetID = ?1";
    }
  };
  // Only the literals above are formatted into the statement; the id is bound once, however often
  // ?1 occurs. A dataset without classes passes.
  requireUnlocked(workspace,
                  workspace.connection().prepare(
                      fmt::format("SELECT ID, Name FROM vorn_ObjectClasses WHERE ID IN ({})", classesIn()), id));
}

void requireChangeableDomain(Workspace& workspace, std::u16string_view name) {
  // Stops at the first locked class; a domain that no class uses passes.
  for (const DomainUse& use : usesOfDomain(workspace.connection(), name))
    requireUnlocked(workspace, use.classId, use.className);
}

}  // namespace vorn::storage
