// Finds the metadata of a copy, which may be a dataset, a workspace or an XML file.
#pragma once

#include <functional>
#include <string>

#include <vorn/collections.h>
#include <vorn/names.h>
#include <vorn/ref.h>

namespace vorn {

struct CopiedMetadata {
  Ref<IPropertySet> document;  // null if the copy has no metadata
  std::u16string sourcePath;
  std::u16string targetPath;
  std::function<HRESULT(IPropertySet&)> store;  // replaces the copy's metadata; may also throw
};

// Either name may be null. Throws on a failure: E_INVALIDARG if the kinds of the names do not fit together.
CopiedMetadata openCopiedMetadata(IName* source, IName* target);

}  // namespace vorn
