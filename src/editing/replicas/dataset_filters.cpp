/*
 * Reads and changes the row filter settings in the `DatasetRecord` found by index; an index
 * without a record gives E_INVALIDARG. A selection is held in two forms, as row IDs and as a
 * selection set. `isSelectionCurrent` tells whether the set can be returned as it is or must first
 * be built from the IDs by opening the table.
 */
#include "editing/replicas/dataset_filters.h"

#include "core/errors.h"
#include "core/names/dataset_name.h"
#include "core/tables/searches.h"
#include "editing/replicas/replica_description.h"
#include "platform/or_throw.h"

namespace vorn {

HRESULT DatasetFilters::put_DatasetUseGeometry(int32_t index, VARIANT_BOOL use) noexcept {
  DatasetRecord* const record = dataset(index);
  if (!record) return E_INVALIDARG;
  if (use == VARIANT_TRUE && !query<IFeatureClassName>(record->name)) return S_FALSE;
  return store(record->useGeometry, use);
}

HRESULT DatasetFilters::get_DatasetSelectionSet(int32_t index, ISelectionSet** selection) noexcept {
  DatasetRecord* const record = dataset(index);
  if (!record) return E_INVALIDARG;
  RETURN_IF_FAILED(clearOut(selection));
  // Without IDs there is nothing to build from, so the stored set is returned even if it is not
  // marked current.
  if (record->isSelectionCurrent || !record->selectionIds) return answer(selection, record->selection);
  return attempt<IReplicaFilterDescription2>([&] {
    const auto ids = selections::readIds(*record->selectionIds);
    if (ids.empty()) return S_FALSE;
    const auto table = queryOrThrow<ITable>(openNamed(record->name, E_FAIL));
    record->selection = selections::selectIds(*table, ids);
    record->isSelectionCurrent = true;
    return answer(selection, record->selection);
  });
}

HRESULT DatasetFilters::putref_DatasetSelectionSet(int32_t index, ISelectionSet* selection) noexcept {
  DatasetRecord* const record = dataset(index);
  if (!record) return E_INVALIDARG;
  if (!selection) return store(record->selection, nullptr);
  return guard([&] {
    // The IDs are read before any member changes, so a failure here leaves the record's old
    // selection intact.
    record->selectionIds = selections::idSetOf(selections::readIds(*ask(*selection, &ISelectionSet::get_IDs)));
    record->selection = selection;
    record->isSelectionCurrent = true;
  });
}

HRESULT DatasetFilters::get_DatasetObjectRef(int32_t index, IUnknown** object) noexcept {
  const DatasetRecord* const record = dataset(index);
  return record && object ? answer(object, record->objectRef) : E_INVALIDARG;
}

HRESULT DatasetFilters::putref_DatasetObjectRef(int32_t index, IUnknown* object) noexcept {
  DatasetRecord* const record = dataset(index);
  if (!record) return E_INVALIDARG;
  if (!object) return E_POINTER;
  // The object is stored first because the name mapping update below may fail without affecting
  // the result.
  record->objectRef = object;
  // Not every dataset can be opened or has a name mapping.
  keepingErrorInfo([&] {
    return guard([&] {
      const auto mappings = query<INameMappingEdit>(ask(description(), &ReplicaDescription::get_NameMappings));
      const auto opened = mappings && record->name ? query<IObjectClass>(openNamed(record->name, E_FAIL)) : nullptr;
      // A class ID of -1 covers missing mappings, a missing name and a dataset that is not an
      // object class.
      const int32_t classId = opened ? ask(*opened, &IObjectClass::get_ObjectClassID) : -1;
      if (classId < 0) return;
      Ref<INameMapping> mapping;
      check(mappings->FindByClassID(classId, record->type, mapping.out()));
      if (const auto keeper = query<INameMappingObject>(mapping)) check(keeper->putref_ObjectRef(object));
    });
  });
  return S_OK;
}

}  // namespace vorn
