/*
 * Reads a listing from the system tables under one read snapshot and turns it either into name
 * objects at once or into an enumerator that opens datasets on demand. listContents decides the
 * order and the filtering for both; allClassNames goes around it in order to include private
 * classes. The enumerator outlives the snapshot of its listing, so it looks items up again by id
 * before it opens them.
 */
#include "storage/datasets/listings.h"

#include <optional>
#include <variant>
#include <vector>

#include <vorn/enumerators.h>

#include "framework/collections/enumerators.h"
#include "storage/datasets/name_maker.h"
#include "storage/table/table.h"

namespace vorn::storage {
namespace {

// Pairs a row with its kind, which the row does not carry. The kind is kept by address, so add
// must be given kinds that outlive the listing, not temporaries.
struct ListedDataset {
  const DatasetKind* kind;
  DatasetRow row;
};
using Listing = std::vector<std::variant<ListedDataset, ListedClass>>;

// Reads the system tables only: a host may have moved, deleted or damaged the items of the catalog. A folder workspace
// lists neither networks nor topologies.
Listing listContents(Workspace& workspace, int32_t container, vornDatasetType type) {
  Connection& connection = workspace.connection();
  Listing listing;
  const auto wants = [&](vornDatasetType each) { return type == vornDTAny || type == each; };
  const auto add = [&](const DatasetKind& kind) {
    if (!wants(kind.type)) return;
    for (DatasetRow& row : listDatasets(connection, kind, container))
      listing.emplace_back(ListedDataset{&kind, std::move(row)});
  };
  // Inside a feature dataset this adds nothing, since feature datasets are stored at the top
  // level.
  add(kFeatureDatasets);
  // One query serves both types, and the type of each class then decides. For vornDTTable, feature
  // classes are read too but left out.
  if (wants(vornDTTable) || wants(vornDTFeatureClass))
    for (ListedClass& listed : listClasses(connection, container))
      if (!listed.isPrivate() && wants(listed.type())) listing.emplace_back(std::move(listed));
  add(kRelationshipClasses);
  // The top level ends here. Asking it for vornDTTopology therefore gives an empty list, not a
  // failure.
  if (container == kTopLevel || workspace.kind().type == vornFileSystemWorkspace) return listing;
  add(kNetworks);
  add(kTopologies);
  return listing;
}

// Creates all names up front with one maker, so they share its cached names. One name that cannot
// be created fails the whole list.
Ref<IEnumDatasetName> namesOf(const Listing& listing, NameMaker maker) {
  std::vector<Ref<IDatasetName>> names;
  for (const auto& listed : listing) {
    const auto* dataset = std::get_if<ListedDataset>(&listed);
    names.push_back(dataset ? maker.nameOf(*dataset->kind, dataset->row) : maker.nameOf(std::get<ListedClass>(listed)));
  }
  return make<SimpleEnumerator2<IEnumDatasetName>, IEnumDatasetName>(std::move(names));
}

// Opens each dataset only when Next reaches it. It skips those that were deleted in the meantime, and views whose query
// no longer compiles, which are listed among the names.
class StoredDatasetEnum final : public Implements<StoredDatasetEnum, IEnumDataset> {
 public:
  static constexpr ClassInfo about{.name = u"StoredDatasetEnum"};
  StoredDatasetEnum(Workspace& workspace, Listing listing) : workspace_(&workspace), listing_(std::move(listing)) {}

  // The position moves on before the item is opened. If opening throws, the call fails, but the
  // next call continues with the following item instead of failing on the same one again.
  HRESULT Next(IDataset** dataset) noexcept override {
    return produce<IEnumDataset>(dataset, [&]() -> std::optional<Ref<IDataset>> {
      while (position_ < listing_.size())
        if (auto opened = open(listing_[position_++])) return opened;
      return std::nullopt;
    });
  }
  // Starts over on the same listing. Datasets stored since then do not appear, while skipped ones
  // are tried again.
  HRESULT Reset() noexcept override {
    position_ = 0;
    return S_OK;
  }

 private:
  Ref<IDataset> open(const Listing::value_type& listed) {
    // Keeps the lookup and the opening on one state of the database, so an item cannot disappear
    // between them.
    const Statement snapshot = workspace_->connection().readSnapshot();
    try {
      const auto* dataset = std::get_if<ListedDataset>(&listed);
      return dataset ? openDataset(*dataset) : openClass(std::get<ListedClass>(listed));
    } catch (const Failure& failure) {
      // Only a broken view is skipped. Other failures reach the caller, who would otherwise take a
      // shortened list for a complete one.
      if (!isOfBrokenView(failure)) throw;
      return nullptr;
    }
  }
  // Looks up by id, so a dataset renamed since the listing opens from its current row, and a
  // deleted one gives null, which Next skips.
  Ref<IDataset> openDataset(const ListedDataset& listed) {
    const auto current = findDataset(workspace_->connection(), *listed.kind, listed.row.id);
    return current ? workspace_->openDataset(*listed.kind, *current) : nullptr;
  }
  // A class may have been renamed since it was listed. One without an id is not described by the system tables.
  Ref<IDataset> openClass(const ListedClass& listed) {
    const auto current = listed.id < 0 ? listed : findClass(workspace_->connection(), listed.id);
    return current ? Ref<IDataset>(workspace_->openTable(current->name)) : nullptr;
  }

  // Holds a reference, so the workspace lives at least as long as the enumerator that a host
  // keeps.
  const Ref<Workspace> workspace_;
  const Listing listing_;
  size_t position_ = 0;
};

Ref<IEnumDataset> datasetsOf(Workspace& workspace, Listing listing) {
  return make<StoredDatasetEnum, IEnumDataset>(workspace, std::move(listing));
}

}  // namespace

Ref<IEnumDataset> topLevelDatasets(Workspace& workspace, vornDatasetType type) {
  // Lets the several queries of the listing see the same state. It ends with this function, before
  // the host first calls Next.
  const Statement snapshot = workspace.connection().readSnapshot();
  return datasetsOf(workspace, listContents(workspace, kTopLevel, type));
}

Ref<IEnumDatasetName> topLevelNames(Workspace& workspace, vornDatasetType type) {
  const Statement snapshot = workspace.connection().readSnapshot();
  return namesOf(listContents(workspace, kTopLevel, type), NameMaker(workspace));
}

Ref<IEnumDatasetName> allClassNames(Workspace& workspace) {
  Connection& connection = workspace.connection();
  const Statement snapshot = connection.readSnapshot();
  NameMaker maker(workspace);
  std::vector<Ref<IDatasetName>> names;
  const auto addClasses = [&](int32_t container) {
    for (const ListedClass& listed : listClasses(connection, container)) names.push_back(maker.nameOf(listed));
  };
  addClasses(kTopLevel);
  // One level is enough, as feature datasets do not nest. Going container by container lets the
  // maker reuse each feature dataset's name.
  for (const DatasetRow& container : listDatasets(connection, kFeatureDatasets, kTopLevel)) addClasses(container.id);
  return make<SimpleEnumerator2<IEnumDatasetName>, IEnumDatasetName>(std::move(names));
}

Ref<IEnumDataset> containedDatasets(Workspace& workspace, const DatasetRow& container) {
  const Statement snapshot = workspace.connection().readSnapshot();
  return datasetsOf(workspace, listContents(workspace, container.id, vornDTAny));
}

// Finds the feature dataset by the name inside the caller's object, then passes that same object
// to the maker, so the new names refer to it and not to a copy.
Ref<IEnumDatasetName> containedNames(Workspace& workspace, IDatasetName& container, vornDatasetType type) {
  Connection& connection = workspace.connection();
  const Statement snapshot = connection.readSnapshot();
  const int32_t id = requireDataset(connection, kFeatureDatasets, ask(container, &IDatasetName::get_Name).view()).id;
  return namesOf(listContents(workspace, id, type), NameMaker(workspace, id, container));
}

}  // namespace vorn::storage
