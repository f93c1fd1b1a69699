/*
 * Keeps the attached extensions unique by class ID and in the order in which they were added.
 * FindExtension does a linear search, and adding and removing both act on its result: S_OK for a
 * hit, S_FALSE for a miss.
 */
#include "editing/replicas/description_extensions.h"

#include <vorn/collections.h>

#include "editing/replicas/replica_description.h"

namespace vorn {

HRESULT DescriptionExtensions::FindExtension(IUID* clsid, int32_t* index) noexcept {
  if (!clsid) return E_POINTER;
  // Set before the search, so a miss leaves -1 in the index.
  RETURN_IF_FAILED(answer(index, -1));
  return guard([&] {
    for (const auto& extension : extensions_) {
      VARIANT_BOOL isSame = VARIANT_FALSE;
      check(ask(*extension, &IReplicaDescriptionExtension::get_ClassID)->Compare(clsid, &isSame));
      // The position is the distance from the first element: a match on the third extension gives
      // 2. This needs the loop variable to be a reference.
      if (isSame) return answer(index, &extension - extensions_.data());
    }
    return S_FALSE;
  });
}

HRESULT DescriptionExtensions::get_Extension(int32_t index, IReplicaDescriptionExtension** extension) noexcept {
  RETURN_IF_FAILED(clearOut(extension));
  return index >= 0 && index < std::ssize(extensions_) ? answer(extension, extensions_[index]) : E_FAIL;
}

HRESULT DescriptionExtensions::AddExtension(IReplicaDescriptionExtension* extension) noexcept {
  if (!extension) return E_POINTER;
  return guard([&] {
    int32_t index;
    const HRESULT found = FindExtension(ask(*extension, &IReplicaDescriptionExtension::get_ClassID).get(), &index);
    // A failed search ends the call, since the extension could then be a duplicate.
    check(found);
    if (found == S_OK) return S_FALSE;
    extensions_.push_back(extension);
    return S_OK;
  });
}

HRESULT DescriptionExtensions::RemoveExtension(IUID* clsid) noexcept {
  int32_t index;
  const HRESULT found = FindExtension(clsid, &index);
  // The extensions behind the removed one move down by one index.
  if (found == S_OK) extensions_.erase(extensions_.begin() + index);
  return found;
}

}  // namespace vorn
