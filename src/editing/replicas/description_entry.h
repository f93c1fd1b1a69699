// The base of the entries in ReplicaDescription's interface list. An entry implements one concern and owns the state of
// that concern. Properties that are only stored are in the table of ReplicaDescription.
#pragma once

#include <vorn/replica_descriptions.h>

#include "editing/replicas/dataset_records.h"
#include "platform/component.h"
#include "platform/members.h"

namespace vorn {

class ReplicaDescription;

// In the list, the entry stands for its first interface. Each further interface is listed as From<Entry, I>. The
// methods are defined in a source file that includes replica_description.h, or inline if they use only these functions.
template <class Entry, class First, class... Others>
class DescriptionEntry : public EntryOf<ReplicaDescription, Entry, First>, public Face<ReplicaDescription, Others>... {
 protected:
  ReplicaDescription& description() noexcept { return static_cast<ReplicaDescription&>(static_cast<Entry&>(*this)); }
  // The record at a dataset index; null outside the list.
  DatasetRecord* dataset(int32_t index) noexcept;
};

}  // namespace vorn

// Like VORN_PROPERTY, for a property of each dataset whose value is a member of DatasetRecord.
#define VORN_DATASET_GETTER(type, name, member)                                           \
  HRESULT get_##name(int32_t index, ::vorn::members::Out<type> value) noexcept override { \
    DatasetRecord* const record = dataset(index);                                         \
    return record ? ::vorn::answer(value, record->member) : E_INVALIDARG;                 \
  }
#define VORN_DATASET_SETTER(type, method, member)                                    \
  HRESULT method(int32_t index, ::vorn::members::In<type> value) noexcept override { \
    DatasetRecord* const record = dataset(index);                                    \
    return record ? ::vorn::members::set(record->member, value) : E_INVALIDARG;      \
  }
#define VORN_DATASET_PROPERTY(type, name, member) \
  VORN_DATASET_GETTER(type, name, member) VORN_DATASET_SETTER(type, put_##name, member)
