#include "names/topology/topology_list.h"

#include <algorithm>

#include <vorn/system_tables.h>

namespace vorn::topologies {
namespace {

using namespace schema_readers;

std::vector<Topology> topologiesInTable(IWorkspaceOpen& workspace, IWorkspaceTableNaming& naming, Read what) {
  const bool withNames = what == Read::IdsAndNames;
  std::vector<BString> columns{c_fnTopologiesID};
  if (withNames) columns.emplace_back(c_fnTopologiesName);
  std::vector<Topology> found;
  for (const SchemaRow& row : queryRows(workspace, systemTableName(naming, c_tnTopologies).view(), columns, {}))
    found.push_back({row.number(0), withNames ? BString(view(row.text(1))) : BString()});
  std::ranges::sort(found, {}, &Topology::id);  // otherwise the order depends on the index that the database picks
  return found;
}

// The catalog stores a topology's id as its first subtype. A host's link to a topology elsewhere may have none.
std::vector<Topology> topologiesInCatalog(IUnknown* workspace, Read what) {
  std::vector<Topology> found;
  for (const auto& item : itemsOfType(*openCatalog(workspace), kTopologyItemType)) {
    const int32_t id = ask(*item, &ICatalogItem::get_DatasetSubtype1);
    if (id < 0 || ask(*item, &ICatalogItem::get_IsLink)) continue;
    found.push_back({id, what == Read::IdsAndNames ? ask(*item, &ICatalogItem::get_CasedPhysicalName) : BString()});
  }
  return found;
}

}  // namespace

std::vector<Topology> readTopologies(IUnknown* workspace, Read what) {
  const auto naming = queryOrThrow<IWorkspaceTableNaming>(workspace);
  const auto open = queryOrThrow<IWorkspaceOpen>(workspace);
  return usesCatalog(workspace) ? topologiesInCatalog(workspace, what) : topologiesInTable(*open, *naming, what);
}

std::vector<std::u16string> privateTableNames(int32_t topologyId) {
  std::vector<std::u16string> names;
  for (const TopologyTable& table : kPrivateTables) names.push_back(table.nameFor(topologyId));
  return names;
}

std::vector<std::u16string> qualifiedTableNames(ISQLSyntax& syntax, const Topology& topology, Tables tables) {
  const TableNameParts parts(syntax, topology.name);
  std::vector<std::u16string> names;
  for (const TopologyTable& table : tables)
    names.push_back(qualifiedTableName(syntax, parts.database, parts.owner, BString(table.nameFor(topology.id))).str());
  return names;
}

}  // namespace vorn::topologies
