// The topologies of a workspace, and the names of their private tables.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "core/names/topology_tables.h"
#include "core/workspace/schema_readers.h"

namespace vorn::topologies {

struct Topology {
  int32_t id;
  BString name;  // null unless names were requested
};

enum class Read : uint8_t { Ids, IdsAndNames };
// Reads the catalog if the workspace has one, otherwise the system table. Throws on a failure.
std::vector<Topology> readTopologies(IUnknown* workspace, Read what);

// The private tables, in the order in which the extension lists them.
using Tables = std::span<const TopologyTable>;
inline constexpr TopologyTable kPrivateTables[] = {c_topoMetadataTables[0], c_topoMetadataTables[3],
                                                   c_topoMetadataTables[2], c_topoMetadataTables[1]};
inline constexpr Tables kDirtyAreaTables = Tables(kPrivateTables).first(1);
inline constexpr Tables kErrorTables = Tables(kPrivateTables).subspan(1);

// Returns the unqualified names of all four tables.
std::vector<std::u16string> privateTableNames(int32_t topologyId);
// Returns the names of the tables, qualified with the database and the owner of the topology.
std::vector<std::u16string> qualifiedTableNames(ISQLSyntax& syntax, const Topology& topology, Tables tables);

}  // namespace vorn::topologies
