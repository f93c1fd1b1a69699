/*
 * Turns the stored relationship classes in which a table is origin or destination into that
 * table's delete and notify rules. rulesOf answers from its map; on a miss, loadRules goes through
 * those classes in the order of their IDs and addRules appends what each one demands to a single
 * CascadeRules. A table with nothing to enforce is remembered as null, so it is not queried again
 * under the same schema mark.
 */
#include "storage/relationships/cascade_rules.h"

#include <vorn/class_ids.h>
#include <vorn/errors.h>

#include "storage/relationships/relationship_properties.h"

namespace vorn::storage {
namespace {

using SharedSchema = std::shared_ptr<const TableSchema>;

// Returns null if another tool has dropped the table. Such a table must not keep related rows from being written.
SharedSchema loadIfPresent(Connection& connection, std::u16string_view name) {
  try {
    return std::make_shared<const TableSchema>(loadTable(connection, name));
  } catch (const Failure& failure) {
    // Any other failure goes on to the caller, so a table that cannot be read is not taken for one
    // that is gone.
    if (failure.result != error::TableNotFound) throw;
    return nullptr;
  }
}

SharedSchema loadIfPresent(Connection& connection, int32_t classId) {
  const auto listed = findClass(connection, classId);
  return listed ? loadIfPresent(connection, listed->name) : nullptr;
}

KeyColumn keyColumnOf(const SharedSchema& table, const std::u16string& field) {
  const int index = table->find(field);
  if (index < 0) throw Failure(error::FieldNotFound, table->name + u"." + field);
  return {table, index};
}

// Of the library's own rows, only the features that are parts of a composite object react to a notification. The
// others, such as attachments, are not worth reading. A host's row class may react to anything.
bool mayReact(const TableSchema& notified, bool arePartsOfSource) {
  if (notified.rowClass == CLSID_Feature) return arePartsOfSource;
  return notified.rowClass != CLSID_Object && notified.rowClass != CLSID_Row;
}

void addRules(Connection& connection, const DatasetRow& row, int32_t classId, CascadeRules& rules) {
  using enum DeleteRule::Action;
  const auto stored = RelationshipProperties::load(connection, row);
  const bool hasLinks = stored.hasTable();
  const SharedSchema origin = loadIfPresent(connection, stored.origin);
  const SharedSchema destination = loadIfPresent(connection, stored.destination);
  const SharedSchema holders = hasLinks ? loadIfPresent(connection, row.name) : destination;
  // One absent table drops the whole relationship class: it adds no rule and does not set
  // holdsParts either.
  if (!origin || !destination || !holders) return;

  std::optional<KeyReference> destinationLinks;
  if (hasLinks)
    destinationLinks = {keyColumnOf(destination, stored.destinationPrimaryKey),
                        keyColumnOf(holders, stored.destinationForeignKey)};
  const auto notifies = [&](vornRelNotification direction) {
    return stored.notification == direction || stored.notification == vornRelNotificationBoth;
  };

  if (classId == stored.origin) {
    // Links, and parts that hold the key themselves, go with the origin. In a simple class that is
    // not composite, the holder stays and loses only its key: deleting the origin with key 7
    // clears the foreign key of the destinations that hold 7.
    DeleteRule rule{{keyColumnOf(origin, stored.originPrimaryKey), keyColumnOf(holders, stored.originForeignKey)},
                    hasLinks || stored.isComposite ? DeleteHolders : ClearKey};
    // The same two columns with their roles swapped: here the link's value is the key, and the
    // destination row whose primary key equals it is the holder. A deleted link with 20 in that
    // column leads to the part with key 20.
    if (hasLinks && stored.isComposite) rule.parts = {destinationLinks->holder, destinationLinks->key};
    rules.onDelete.push_back(std::move(rule));
    if (notifies(vornRelNotificationForward) && mayReact(*destination, stored.isComposite))
      rules.onChange.push_back({row, vornRelRoleOrigin, stored.destination});
  }
  if (classId == stored.destination) {
    // Several relationship classes feed the same rules, so a later one that is not composite must
    // not reset the flag.
    rules.holdsParts |= stored.isComposite;
    if (hasLinks) rules.onDelete.push_back({*destinationLinks, DeleteHolders});
    if (notifies(vornRelNotificationBackward) && mayReact(*origin, false))
      rules.onChange.push_back({row, vornRelRoleDestination, stored.origin});
  }
}

std::shared_ptr<const CascadeRules> loadRules(Connection& connection, int32_t classId) {
  CascadeRules rules;
  Statement ids = connection.prepare(
      "SELECT ID FROM vorn_RelationshipClasses WHERE ? IN (OriginClassID, DestClassID) ORDER BY ID", classId);
  while (ids.step()) {
    const auto row = findDataset(connection, kRelationshipClasses, static_cast<int32_t>(ids.integer(0)));
    addRules(connection, row.value(), classId, rules);
  }
  // A part in a simple class without backward notification has no rule of its own. The flag alone
  // must then keep the result from being null.
  if (rules.onDelete.empty() && rules.onChange.empty() && !rules.holdsParts) return nullptr;
  return std::make_shared<const CascadeRules>(std::move(rules));
}

}  // namespace

std::shared_ptr<const CascadeRules> CascadeRuleCache::rulesOf(Connection& connection, SchemaMark mark,
                                                              int32_t classId) {
  if (classId < 0) return nullptr;
  // The exchange stores the new mark and yields the old one, so the map is emptied exactly when
  // the two differ. Callers that still hold rules keep them alive through their shared pointer.
  if (std::exchange(mark_, mark) != mark) byClass_.clear();
  if (const auto known = byClass_.find(classId); known != byClass_.end()) return known->second;
  // The rules are loaded before anything is inserted. If loading throws, no entry is left behind
  // and the next call tries again.
  return byClass_.emplace(classId, loadRules(connection, classId)).first->second;
}

}  // namespace vorn::storage
