// The base of datasets that group feature classes: feature datasets, topologies and geometric networks.
#pragma once

#include <span>
#include <vector>

#include <vorn/geometry.h>

#include "storage/datasets/stored_dataset.h"

namespace vorn::storage {

// Returns null if the feature dataset has no spatial reference. Throws a DamagedObject if another program has damaged
// it.
Ref<ISpatialReference> referenceOfDataset(Connection& connection, int32_t featureDataset);

class ClassGroup : public Implements<ClassGroup, IFeatureClassContainer, IClassContainer, IObjectClassContainer,
                                     IGeoDataset, Extends<StoredDataset>> {
 public:
  static constexpr ClassInfo about{.name = u"ClassGroup"};
  using Implements::Implements;

  // The member classes, sorted by name. The reference is valid until the next call.
  const std::vector<ListedClass>& members();
  // The spatial reference of the feature dataset; null if it has none.
  Ref<ISpatialReference> spatialReference() { return referenceOfDataset(connection(), featureDatasetId()); }
  // The bounds of the shapes of some of the feature dataset's classes.
  Ref<IEnvelope> extentOf(std::span<const ListedClass> classes);

  HRESULT get_ClassCount(int32_t* count) noexcept override;
  HRESULT get_Class(int32_t index, IFeatureClass** out) noexcept override { return classAt(index, out); }
  HRESULT get_Class(int32_t index, IClass** out) noexcept override { return classAt(index, out); }
  HRESULT get_Class(int32_t index, IObjectClass** out) noexcept override { return classAt(index, out); }
  HRESULT get_ClassByID(int32_t id, IFeatureClass** out) noexcept override { return classWithId(id, out); }
  HRESULT get_ClassByID(int32_t id, IClass** out) noexcept override { return classWithId(id, out); }
  HRESULT get_ClassByName(BSTR name, IFeatureClass** out) noexcept override { return classNamed(name, out); }
  HRESULT get_ClassByName(BSTR name, IClass** out) noexcept override { return classNamed(name, out); }
  HRESULT get_ClassByName(BSTR name, IObjectClass** out) noexcept override { return classNamed(name, out); }

  HRESULT get_SpatialReference(ISpatialReference** reference) noexcept override;
  HRESULT get_Extent(IEnvelope** extent) noexcept override;

 protected:
  // Decides for a class of the feature dataset whether it belongs to this group.
  virtual bool isMember(const ListedClass& listed) const noexcept = 0;
  // The id of the feature dataset that holds the members. Throws DatasetNotFound after the group was deleted.
  int32_t featureDatasetId();
  Ref<IFeatureClass> openClass(std::u16string_view name);

 private:
  Ref<IFeatureClass> memberAt(int32_t index);
  Ref<IFeatureClass> memberWithId(int32_t id);
  Ref<IFeatureClass> memberNamed(std::u16string_view name);

  template <class I>
  HRESULT classAt(int32_t index, I** out) noexcept {
    return produce<IFeatureClassContainer>(out, [&] { return query<I>(memberAt(index)); });
  }
  template <class I>
  HRESULT classWithId(int32_t id, I** out) noexcept {
    return produce<IFeatureClassContainer>(out, [&] { return query<I>(memberWithId(id)); });
  }
  template <class I>
  HRESULT classNamed(BSTR name, I** out) noexcept {
    return produce<IFeatureClassContainer>(out, [&] { return query<I>(memberNamed(view(name))); });
  }

  // The members change only when a table is created, renamed or dropped, which changes the connection's mark.
  std::vector<ListedClass> members_;
  SchemaMark membersMark_;
};

}  // namespace vorn::storage
