/*
 * Gives access to the feature classes of a group by position, id or name, and computes their
 * common extent. The classes of the surrounding feature dataset are filtered by isMember and
 * cached until the schema mark changes. Lookups search that cached list and then open the class by
 * its name through the workspace.
 */
#include "storage/datasets/class_group.h"

#include <algorithm>

#include "framework/text/text.h"
#include "storage/schema/object_bytes.h"
#include "storage/table/table.h"

namespace vorn::storage {

// A missing row and a null column both give null, so the result does not show whether the feature
// dataset exists.
Ref<ISpatialReference> referenceOfDataset(Connection& connection, int32_t featureDataset) {
  Statement row = connection.prepare("SELECT SpatialReference FROM vorn_FeatureDatasets WHERE ID = ?", featureDataset);
  if (!row.step() || row.isNull(0)) return nullptr;
  return objectOf<ISpatialReference>(row.blob(0), u"The spatial reference of a feature dataset is damaged.");
}

// A feature dataset is its own container, while the other groups store the id of theirs. The
// feature dataset 2 and a topology 4 inside it both give 2.
int32_t ClassGroup::featureDatasetId() {
  const DatasetRow& row = currentRow();
  return kind().type == vornDTFeatureDataset ? row.id : row.container;
}

const std::vector<ListedClass>& ClassGroup::members() {
  const Statement snapshot = connection().readSnapshot();
  const int32_t container = featureDatasetId();
  if (const auto mark = connection().history().schemaMark(); mark != membersMark_) {
    members_ = listClasses(connection(), container);
    std::erase_if(members_, [&](const ListedClass& listed) { return !isMember(listed); });
    // Set last: if listing the classes throws, the old mark stays and the next call tries again.
    membersMark_ = mark;
  }
  return members_;
}

Ref<IFeatureClass> ClassGroup::openClass(std::u16string_view name) {
  Ref<IFeatureClass> opened;
  check(workspace().OpenFeatureClass(BString(name), opened.out()));
  return opened;
}

// The index counts positions in the list sorted by name, so it can mean another class after a
// table is created, renamed or dropped.
Ref<IFeatureClass> ClassGroup::memberAt(int32_t index) {
  const auto& all = members();
  if (index < 0 || index >= std::ssize(all)) throw Failure(E_INVALIDARG, u"The class index is out of range.");
  return openClass(all[index].name);
}

Ref<IFeatureClass> ClassGroup::memberWithId(int32_t id) {
  const auto& all = members();
  const auto found = std::ranges::find(all, id, &ListedClass::id);
  if (found == all.end()) throw Failure(error::TableNotFound, u"The dataset has no class with this id.");
  return openClass(found->name);
}

Ref<IFeatureClass> ClassGroup::memberNamed(std::u16string_view name) {
  const auto& all = members();
  const auto found = std::ranges::find_if(all, [&](const auto& member) { return FoldCaseEqual()(member.name, name); });
  if (found == all.end()) throw Failure(error::TableNotFound, std::u16string(name));
  return openClass(found->name);
}

HRESULT ClassGroup::get_ClassCount(int32_t* count) noexcept {
  return produce<IFeatureClassContainer>(count, [&] { return members().size(); });
}

// Opens each class in turn to merge its extent. Without classes, the new envelope is returned with
// just its spatial reference set.
Ref<IEnvelope> ClassGroup::extentOf(std::span<const ListedClass> classes) {
  const Statement snapshot = connection().readSnapshot();
  Ref<IEnvelope> extent;
  check(create(CLSID_Envelope, extent));
  check(extent->putref_SpatialReference(spatialReference().get()));
  for (const ListedClass& member : classes)
    check(extent->Union(ask(*query<IGeoDataset>(openClass(member.name)), &IGeoDataset::get_Extent).get()));
  return extent;
}

HRESULT ClassGroup::get_SpatialReference(ISpatialReference** reference) noexcept {
  return produce<IGeoDataset>(reference, [&] { return spatialReference(); });
}

HRESULT ClassGroup::get_Extent(IEnvelope** extent) noexcept {
  return produce<IGeoDataset>(extent, [&] { return extentOf(members()); });
}

}  // namespace vorn::storage
