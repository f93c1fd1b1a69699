// Helpers that turn listings into strings.
#pragma once

#include <string>
#include <vector>

#include "platform/answer.h"
#include "storage/roads.h"
#include "support/enumerated.h"

namespace vorn::stored {

// Turns the datasets of a workspace, held as objects or as names, into short strings that a test
// can compare at once. Both kinds have their own overloads of nameOf and contentsOf, and outline
// walks either kind through these.
inline std::string nameOf(const Ref<IDataset>& dataset) { return toUtf8(ask(*dataset, &IDataset::get_Name).view()); }
inline std::string nameOf(const Ref<IDatasetName>& name) { return toUtf8(ask(*name, &IDatasetName::get_Name).view()); }

inline std::vector<Ref<IDataset>> datasetsOf(const Ref<IWorkspace>& workspace, vornDatasetType type = vornDTAny) {
  Ref<IEnumDataset> datasets;
  EXPECT_EQ(workspace->get_Datasets(type, datasets.out()), S_OK) << lastError();
  return itemsOf(datasets);
}
inline std::vector<Ref<IDatasetName>> namesOf(const Ref<IWorkspace>& workspace, vornDatasetType type = vornDTAny) {
  Ref<IEnumDatasetName> names;
  EXPECT_EQ(workspace->get_DatasetNames(type, names.out()), S_OK) << lastError();
  return itemsOf(names);
}
inline std::vector<Ref<IDataset>> contentsOf(const Ref<IDataset>& dataset) {
  return itemsOf(ask(*dataset, &IDataset::get_Subsets));
}
inline std::vector<Ref<IDatasetName>> contentsOf(const Ref<IDatasetName>& name) {
  return itemsOf(ask(*name, &IDatasetName::get_SubsetNames));
}

// For example "Roads(Junctions Streets) Notes".
template <class Item>
std::string outline(const std::vector<Ref<Item>>& items) {
  std::string text;
  for (const auto& item : items) {
    // Only the text of this level counts, so the first item within parentheses gets no space.
    text += (text.empty() ? "" : " ") + nameOf(item);
    // Descends to any depth. Without contents there are no parentheses, so an empty feature
    // dataset looks like a table.
    if (const std::string contents = outline(contentsOf(item)); !contents.empty()) text += "(" + contents + ")";
  }
  return text;
}

// The names, each followed by those of its contents.
inline std::vector<Ref<IDatasetName>> allNamesOf(const Ref<IWorkspace>& workspace) {
  std::vector<Ref<IDatasetName>> all;
  for (const auto& name : namesOf(workspace)) {
    all.push_back(name);
    // Goes one level down and no further, unlike outline.
    for (const auto& contained : contentsOf(name)) all.push_back(contained);
  }
  return all;
}

inline HRESULT runSql(const Ref<IWorkspace>& workspace, const char16_t* sql) {
  return workspace->ExecuteSQL(BString(sql));
}

// Classes come first, by name, then the relationship class, the network and the topology.
inline constexpr char kRoadsOutline[] = "Roads(Junctions Streets StreetJunctions RoadNetwork RoadTopology)";

}  // namespace vorn::stored
