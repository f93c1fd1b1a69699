#include "storage/relationships/relationship_properties.h"

#include <fmt/format.h>

#include <vorn/errors.h>

namespace vorn::storage {

RelationshipProperties RelationshipProperties::load(Connection& connection, const DatasetRow& row) {
  Statement found = connection.prepare(
      "SELECT OriginClassID, DestClassID, OriginPrimaryKey, DestPrimaryKey, OriginForeignKey, DestForeignKey, "
      "ForwardLabel, BackwardLabel, Cardinality, Notification, IsComposite, IsAttributed "
      "FROM vorn_RelationshipClasses WHERE ID = ?",
      row.id);
  if (!found.step()) throw Failure(error::DatasetNotFound, row.name);
  const auto number = [&](int column) { return static_cast<int32_t>(found.integer(column)); };
  return {.origin = number(0),
          .destination = number(1),
          .originPrimaryKey = found.text(2),
          .destinationPrimaryKey = found.text(3),
          .originForeignKey = found.text(4),
          .destinationForeignKey = found.text(5),
          .forwardLabel = found.text(6),
          .backwardLabel = found.text(7),
          .cardinality = number(8),
          .notification = number(9),
          .isComposite = number(10) != 0,
          .isAttributed = number(11) != 0};
}

// If the table lacks the column, the name refers to the null of the outer query.
int32_t readRelationshipSetting(Connection& connection, int32_t id, const char* column) {
  const std::string sql =
      fmt::format("SELECT (SELECT {0} FROM vorn_RelationshipClasses WHERE ID = ?) FROM (SELECT NULL AS {0})", column);
  return static_cast<int32_t>(connection.prepare(sql, id).number());
}

void writeRelationshipSetting(Connection& connection, int32_t id, const char* column, int32_t value) {
  const std::string_view name = column;
  if (!connection.prepare("SELECT 1 FROM pragma_table_info('vorn_RelationshipClasses') WHERE name = ?", name).number())
    connection.run(fmt::format("ALTER TABLE vorn_RelationshipClasses ADD COLUMN {} INTEGER", name));
  connection.run(fmt::format("UPDATE vorn_RelationshipClasses SET {} = ? WHERE ID = ?", name), value, id);
}

}  // namespace vorn::storage
