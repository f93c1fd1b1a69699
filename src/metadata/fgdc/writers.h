// The writers of FGDCSynchronizer, one for each fact. They throw on a failure, and keep what they wrote before it.
#pragma once

#include <vorn/metadata_sync.h>

#include "metadata/fgdc/section.h"
#include "platform/values/variant.h"

namespace vorn::fgdc {

// One call of IMetadataSynchronizer::Update.
struct Fact {
  const SyncWriter& document;
  int32_t index;
  const VARIANT& value;
  int32_t mode;  // a vornSyncMode

  Section root() const noexcept { return {document, document.root()}; }
  // Throws E_FAIL unless the value is a string that is not empty.
  std::u16string_view text() const;
  // Throws E_FAIL unless the value is an object that implements I.
  template <class I>
  Ref<I> object() const {
    Ref<I> found = objectIn<I>(value);
    if (!found) throw Failure(E_FAIL, u"The value is not the kind of object that the fact describes.");
    return found;
  }
};

// dataset_facts.cpp
void writeLanguage(const Fact& fact);
void writeCountry(const Fact& fact);
void removeSynchronizedLinks(const Fact& fact);
void writeGeometryType(const Fact& fact);
void writePresentationForm(const Fact& fact);
void writeDatasetKind(const Fact& fact);
void writeName(const Fact& fact);
void writeLocation(const Fact& fact);
void writeSize(const Fact& fact);

// entity_facts.cpp
void writeEntity(const Fact& fact);
void writeEntityBrief(const Fact& fact);

// relationship_facts.cpp
void writeRelationship(const Fact& fact);
void writeRelationshipBrief(const Fact& fact);

// spatial_facts.cpp
void writeNativeExtent(const Fact& fact);
void writeGeographicExtent(const Fact& fact);
void writeSpatialReference(const Fact& fact);

// vector_facts.cpp
void writeFeatureClass(const Fact& fact);

// Both return the element with the fact's index, after writing the name of the object if it is a dataset: the first in
// the entity and attribute section, the second in the list of related items.
Section openDetails(const Fact& fact, IUnknown& object);
Section openBrief(const Fact& fact, IUnknown& object);

}  // namespace vorn::fgdc
