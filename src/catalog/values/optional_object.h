// Objects within the XML forms of catalog values.
#pragma once

#include "core/persistence/document_form.h"

namespace vorn::catalog {

// An object that is omitted while it is null. Reading always replaces the member: it becomes null if the document has
// no such object, or one of another kind. `typeName` may be null if the document always names the type.
template <class Self, class Holder, class I>
typename DocumentForm<Self>::Element optionalObject(const char16_t* name, const char16_t* typeName,
                                                    Ref<I> Holder::*member) {
  return typename DocumentForm<Self>::Element(name, nullptr, typeName, member, member)
      .reading([typeName, member](Self& self, const DocumentPlace& place, const ElementName& element) {
        self.*member = nullptr;
        Ref<IUnknown> object;
        bool found = false;
        RETURN_IF_FAILED(place.get(element, typeName, object, found));
        self.*member = query<I>(object);
        return S_OK;
      });
}

}  // namespace vorn::catalog
