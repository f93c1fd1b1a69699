// The row filters of a replica description's datasets.
#pragma once

#include "editing/replicas/description_entry.h"

namespace vorn {

// Implements the methods that concern one dataset. ReplicaDescription implements the others.
class DatasetFilters
    : public DescriptionEntry<DatasetFilters, IReplicaFilterDescription2, IReplicaFilterDescriptionEdit,
                              IReplicaFilterDescriptionImpl, IReplicaFilterDescriptionEditImpl> {
 public:
  // Turning geometry on gives S_FALSE and changes nothing if the dataset's name is not a feature
  // class name. This check is why the setter is written by hand while the table below supplies the
  // getter.
  HRESULT put_DatasetUseGeometry(int32_t index, VARIANT_BOOL use) noexcept override;
  // The first call after new IDs arrive opens the table and selects the rows; later calls return
  // the stored set. An empty ID set gives S_FALSE and a null selection.
  HRESULT get_DatasetSelectionSet(int32_t index, ISelectionSet** selection) noexcept override;
  // Stores the IDs of the selection's rows along with the set, so that both describe the same
  // rows.
  HRESULT putref_DatasetSelectionSet(int32_t index, ISelectionSet* selection) noexcept override;
  // A null `object` gives E_INVALIDARG, just as a bad index does.
  HRESULT get_DatasetObjectRef(int32_t index, IUnknown** object) noexcept override;
  // Also passes the object to the name mapping of the dataset's class, if there is one.
  HRESULT putref_DatasetObjectRef(int32_t index, IUnknown* object) noexcept override;

  // clang-format off
  //                    type           name                        member
  VORN_DATASET_GETTER(  VARIANT_BOOL,  DatasetUseGeometry,         useGeometry)
  VORN_DATASET_PROPERTY(VARIANT_BOOL,  DatasetUseSelection,        useSelection)
  VORN_DATASET_PROPERTY(VARIANT_BOOL,  DatasetUseWhereClause,      useWhereClause)
  VORN_DATASET_PROPERTY(BString,       DatasetWhereClause,         whereClause)
  VORN_DATASET_PROPERTY(int32_t,       DatasetRowFilterType,       rowFilterType)
  VORN_DATASET_GETTER(  Ref<IFIDSet>,  DatasetSelectionIDs,        selectionIds)
  VORN_DATASET_PROPERTY(int32_t,       DatasetFilterInteger,       filterInteger)
  VORN_DATASET_PROPERTY(BString,       DatasetFilterText,          filterText)
  VORN_DATASET_GETTER(  Ref<IUnknown>, DatasetFilterObject,        filterObject)
  VORN_DATASET_SETTER(  Ref<IUnknown>, putref_DatasetFilterObject, filterObject)
  VORN_DATASET_PROPERTY(VARIANT_BOOL,  DatasetFilterFlag1,         filterFlag1)
  VORN_DATASET_PROPERTY(VARIANT_BOOL,  DatasetFilterFlag2,         filterFlag2)
  VORN_DATASET_PROPERTY(VARIANT_BOOL,  DatasetFilterFlag3,         filterFlag3)
  VORN_DATASET_PROPERTY(VARIANT_BOOL,  DatasetFilterFlag4,         filterFlag4)
  // clang-format on
};

}  // namespace vorn
