// What the implementations of IRelationship have in common.
#pragma once

#include <vorn/relationship_internals.h>
#include <vorn/rows.h>

#include "platform/answer.h"

namespace vorn {

// IRelationshipClassImpl::GetOriginObject or GetDestinationObject.
using EndLookup = decltype(&IRelationshipClassImpl::GetOriginObject);

// Asks the relationship's class for the object at one end. Every failure gives E_FAIL.
inline HRESULT findEnd(IRelationship& relationship, EndLookup lookup, BSTR key, IObject** object) noexcept {
  Ref<IRelationshipClass> owner;
  if (failed(clearOut(object)) || failed(relationship.get_RelationshipClass(owner.out()))) return E_FAIL;
  const auto ends = query<IRelationshipClassImpl>(owner);
  return ends && succeeded((*ends.*lookup)(&relationship, key, object)) ? S_OK : E_FAIL;
}

}  // namespace vorn
