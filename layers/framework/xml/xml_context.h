// State that the objects of one XML document share while they are written or read.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include <vorn/collections.h>
#include <vorn/ref.h>
#include <vorn/xml_streams.h>

#include "platform/failure.h"

namespace vorn {

struct XmlContext {
  explicit XmlContext(IPropertySet* properties, IXMLFlags* documentFlags = nullptr) noexcept
      : properties(properties), documentFlags(documentFlags) {}

  Ref<IPropertySet> properties;
  Ref<IXMLFlags> documentFlags;
  std::vector<std::pair<std::u16string, bool>> flags;  // later entries override earlier ones

  HRESULT setFlag(BSTR name, VARIANT_BOOL value) noexcept {
    return guard([&] { flags.emplace_back(view(name), value != VARIANT_FALSE); });
  }
  // Returns the flag. If neither an object nor the caller set it, a property of that name counts as true unless it is
  // null or false.
  bool flag(BSTR name) const {
    for (size_t i = flags.size(); i-- > 0;)
      if (flags[i].first == view(name)) return flags[i].second;
    if (VARIANT_BOOL isSet; documentFlags && documentFlags->GetFlag(name, &isSet) == S_OK) return isSet;
    Variant value;
    return properties && hasValue(properties->GetProperty(name, &value)) && !value.isNull() &&
           !(value.vt == VT_BOOL && value.boolVal == VARIANT_FALSE);
  }
};

}  // namespace vorn
