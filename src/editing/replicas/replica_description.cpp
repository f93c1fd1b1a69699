/*
 * Implements the options of a description that need more than reading or writing a member. A new
 * model type repeats the initialization from the stored arguments, and the registration type is
 * found by opening datasets when it is not yet known.
 */
#include "editing/replicas/replica_description.h"

#include "core/errors.h"
#include "core/workspace/data_registration.h"

namespace vorn {

// Without a source the result is S_FALSE and the output stays unwritten, so testing for failure
// alone is not enough.
HRESULT ReplicaDescription::get_XmlSource(BSTR* source) noexcept {
  if (!source) return E_POINTER;
  return xmlSource_.empty() ? S_FALSE : answer(source, xmlSource_);
}

HRESULT ReplicaDescription::put_ModelType(vornReplicaModelType type) noexcept {
  if (type == modelType_) return S_OK;
  modelType_ = type;
  if (!sourceNames_) return S_OK;
  return guard([&] {
    // Kinds 1 to 3 repeat the workspace initialization, other kinds the XML one. Kind 2 without a
    // target name just keeps the new type.
    if (extractionKind_ < 1 || extractionKind_ > 3)
      return Init(sourceNames_.get(), BString(xmlSource_), xmlOption1_, xmlOption2_, extractionKind_);
    return targetWorkspaceName_ ? Init(sourceNames_.get(), targetWorkspaceName_.get(), reuseSchema_, extractionKind_)
                                : S_OK;
  });
}

HRESULT ReplicaDescription::get_DataRegistrationFlag(VARIANT_BOOL* value) noexcept {
  return answer(value, dataRegistrationType_ == vornDataVersionedInPlace);
}

HRESULT ReplicaDescription::put_DataRegistrationFlag(VARIANT_BOOL value) noexcept {
  return store(dataRegistrationType_, value == VARIANT_TRUE ? int32_t{vornDataVersionedInPlace} : -1);
}

HRESULT ReplicaDescription::get_DataRegistrationType(int32_t* type) noexcept {
  if (!type) return E_POINTER;
  // Stops at the first dataset that opens as a table and gives a type; those that do not open are
  // passed over.
  for (int32_t i = 0; i < datasets().size() && dataRegistrationType_ == -1; ++i) {
    const DatasetRecord* const record = datasets().at(i);
    Ref<IUnknown> opened;
    if (record->name) keepingErrorInfo([&] { return record->name->Open(opened.out()); });
    if (!query<ITable>(opened)) continue;
    vornDataRegistrationType found;
    RETURN_IF_FAILED(DataRegistrationHelper(opened.get()).GetDataRegistrationType(found));
    dataRegistrationType_ = found;
  }
  return answer(type, dataRegistrationType_);
}

HRESULT ReplicaDescription::put_SyncDataOptions(int64_t flags) noexcept {
  syncDataOptions_ = flags;
  const auto mappings = query<INameMappingEdit>(nameMappings_);
  return mappings ? mappings->put_SyncDataOptions(flags) : S_OK;
}

}  // namespace vorn
