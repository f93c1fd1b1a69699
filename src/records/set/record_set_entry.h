// The base of the entries in RecordSet's interface list. An entry implements one interface, and owns the state that
// only it uses. What several entries share is in RecordSetState.
//
//   class RecordSetClone : public RecordSetEntry<RecordSetClone, IClone> {
//    public:
//     HRESULT Clone(IClone** clone) noexcept override;
//   };
//
// Add the class to the list in record_set.h. Define its methods in a source file that includes record_set.h, because
// they need the complete RecordSet.
#pragma once

#include <vorn/record_sets.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class RecordSet;
struct RecordSetState;

template <class Entry, class I>
class RecordSetEntry : public EntryOf<RecordSet, Entry, I> {
 protected:
  // Both are templates so that they are compiled where RecordSet is complete.
  template <class Owner = RecordSet>
  Owner& recordSet() noexcept {
    return static_cast<Owner&>(static_cast<Entry&>(*this));
  }
  template <class Owner = RecordSet>
  RecordSetState& state() noexcept {
    return recordSet<Owner>().state();
  }
};

}  // namespace vorn
