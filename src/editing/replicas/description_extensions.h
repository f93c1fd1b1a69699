// The objects that hosts attach to a replica description.
#pragma once

#include <vector>

#include "editing/replicas/description_entry.h"

namespace vorn {

// Owns the attached extensions through counted references. The order in the vector is the index
// order that clients see, and the description saves the extensions in that order too.
class DescriptionExtensions : public DescriptionEntry<DescriptionExtensions, IReplicaDescriptionExtensionManager> {
 public:
  // Refers to the live list, so adding or removing an extension can invalidate iterators into it.
  const std::vector<Ref<IReplicaDescriptionExtension>>& extensions() const noexcept { return extensions_; }

  HRESULT FindExtension(IUID* clsid, int32_t* index) noexcept override;
  HRESULT get_ExtensionCount(int32_t* count) noexcept override { return answer(count, std::ssize(extensions_)); }
  HRESULT get_Extension(int32_t index, IReplicaDescriptionExtension** extension) noexcept override;
  HRESULT AddExtension(IReplicaDescriptionExtension* extension) noexcept override;
  HRESULT RemoveExtension(IUID* clsid) noexcept override;

 private:
  std::vector<Ref<IReplicaDescriptionExtension>> extensions_;
};

}  // namespace vorn
