/*
 * Loads and saves the properties of a relationship class as one row of vorn_RelationshipClasses. A
 * single table, kMembers, pairs fields with columns, and both directions take their column list
 * and value order from it, so they cannot drift apart. Neither direction creates the row: `load`
 * throws if it is absent, and `save` updates one that must already exist.
 */
#include "storage/relationships/relationship_properties.h"

#include <fmt/format.h>

#include <vorn/errors.h>

#include "storage/schema/stored_members.h"

namespace vorn::storage {
namespace {

// A new entry takes part in both `load` and `save` at once, so its column must exist in the
// database before either runs.
constexpr StoredMember<RelationshipProperties> kMembers[] = {
    storedMember<&RelationshipProperties::origin>("OriginClassID"),
    storedMember<&RelationshipProperties::destination>("DestClassID"),
    storedMember<&RelationshipProperties::originPrimaryKey>("OriginPrimaryKey"),
    storedMember<&RelationshipProperties::destinationPrimaryKey>("DestPrimaryKey"),
    storedMember<&RelationshipProperties::originForeignKey>("OriginForeignKey"),
    storedMember<&RelationshipProperties::destinationForeignKey>("DestForeignKey"),
    storedMember<&RelationshipProperties::forwardLabel>("ForwardLabel"),
    storedMember<&RelationshipProperties::backwardLabel>("BackwardLabel"),
    storedMember<&RelationshipProperties::cardinality>("Cardinality"),
    storedMember<&RelationshipProperties::notification>("Notification"),
    storedMember<&RelationshipProperties::isComposite>("IsComposite"),
    storedMember<&RelationshipProperties::isAttributed>("IsAttributed"),
    storedMember<&RelationshipProperties::relatesAttachments>("RelatesAttachments"),
};

}  // namespace

RelationshipProperties RelationshipProperties::load(Connection& connection, const DatasetRow& row) {
  Statement found = connection.prepare(
      fmt::format("SELECT {} FROM vorn_RelationshipClasses WHERE ID = ?", columnsOf(kMembers)), row.id);
  // The step also moves the statement onto the row that readMembers reads next.
  if (!found.step()) throw Failure(error::DatasetNotFound, row.name);
  RelationshipProperties properties{};
  readMembers(found, kMembers, properties);
  return properties;
}

void RelationshipProperties::save(Connection& connection, int32_t id) const {
  // The row-value form `SET (a, b) = (?, ?)` lets the UPDATE use the same column list as the
  // SELECT.
  Statement update = connection.prepare(fmt::format("UPDATE vorn_RelationshipClasses SET ({}) = ({}) WHERE ID = ?",
                                                    columnsOf(kMembers), parametersFor(kMembers)));
  bindMembers(update, kMembers, *this);
  // SQLite numbers parameters from 1. The 13 members take 1 to 13, so the id is parameter 14.
  update.bind(std::size(kMembers) + 1, id);
  update.run();
}

}  // namespace vorn::storage
