/*
 * Answers E_NOTIMPL for the initialization and name mapping methods of ReplicaDescription, without
 * reading the arguments or changing the description. A program can link these definitions or those
 * in the initialization folder, but not both, because they define the same members.
 */
#include "editing/replicas/replica_description.h"

namespace vorn {

HRESULT ReplicaDescription::InitEx(IEnumName*, IName*, VARIANT_BOOL, int32_t, VARIANT_BOOL) noexcept {
  return E_NOTIMPL;
}

HRESULT ReplicaDescription::InitFromNames(IEnumName*, BSTR, VARIANT_BOOL, VARIANT_BOOL, int32_t,
                                          VARIANT_BOOL) noexcept {
  return E_NOTIMPL;
}

HRESULT ReplicaDescription::InitFromRecordEx(IUnknown*, IUnknown*, VARIANT_BOOL, VARIANT_BOOL) noexcept {
  return E_NOTIMPL;
}

HRESULT ReplicaDescription::AddSourceNames(IEnumName*) noexcept { return E_NOTIMPL; }

HRESULT ReplicaDescription::GetPrunedNameMappings(IEnumNameMapping**) noexcept { return E_NOTIMPL; }

HRESULT ReplicaDescription::applyNameMappings() noexcept { return E_NOTIMPL; }

}  // namespace vorn
