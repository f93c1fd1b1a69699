/*
 * Stores a network as one row in a feature dataset and writes that row's id into its member
 * classes, which is how isMember recognizes them later.
 */
#include "storage/datasets/geometric_network.h"

namespace vorn::storage {

DatasetRow GeometricNetwork::store(FeatureDataset& container, std::u16string_view name,
                                   std::span<const ListedClass> members) {
  Connection& connection = container.connection();
  DatasetRow row = insertDataset(connection, kNetworks, name, container.currentRow().id);
  for (const ListedClass& member : members) {
    // Checked member by member, after the row and earlier members are written, so a refusal relies
    // on the caller's Change to undo them.
    if (member.geometryType != vornGeometryPoint && member.geometryType != vornGeometryPolyline)
      throw Failure(E_INVALIDARG, member.name + u" holds neither points nor polylines.");
    connection.run("UPDATE vorn_FeatureClasses SET GeomNetworkID = ? WHERE ObjectClassID = ?", row.id, member.id);
  }
  return row;
}

}  // namespace vorn::storage
