#pragma once

#include <vorn/memory_relationships.h>
#include <vorn/ref.h>

namespace vorn {

// Makes a class that still needs its Init. It owns `factory`, and calls its Unregister when it is destroyed.
Ref<IMemoryRelationshipClass> newMemoryRelationshipClass(IMemoryRelationshipClassFactoryImpl& factory);

}  // namespace vorn
