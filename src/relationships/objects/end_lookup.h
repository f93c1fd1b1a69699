// What the implementations of IRelationship have in common.
#pragma once

#include <vorn/relationship_internals.h>
#include <vorn/rows.h>

#include "platform/answer.h"

namespace vorn {

// IRelationshipClassImpl::GetOriginObject or GetDestinationObject.
using EndLookup = decltype(&IRelationshipClassImpl::GetOriginObject);

// Asks the relationship's class for the object at one end. Every failure gives E_FAIL, except a lack of memory.
inline HRESULT findEnd(IRelationship& relationship, EndLookup lookup, BSTR key, IObject** object) noexcept {
  Ref<IRelationshipClass> owner;
  RETURN_IF_FAILED(withoutReason(clearOut(object)));
  RETURN_IF_FAILED(withoutReason(relationship.get_RelationshipClass(owner.out())));
  const auto ends = query<IRelationshipClassImpl>(owner);
  return ends ? withoutReason((*ends.*lookup)(&relationship, key, object)) : E_FAIL;
}

}  // namespace vorn
