// The base of the entries in Feature's interface list. An entry implements one concern and owns the
// state of that concern.
//
//   class RowCompare : public FeatureEntry<RowCompare, IRowCompare> {
//    public:
//     HRESULT IsEqual(IRowBuffer* other, VARIANT_BOOL* equal) noexcept override;
//   };
//
// Add the class to the list in feature.h, as When<RowCompare> if only features implement the interface.
// Define its methods in a source file that includes feature.h, because they need the complete Feature.
#pragma once

#include <vorn/rows.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class Feature;
class RowRecord;

// In the list, the entry stands for its first interface. Each further interface is listed as From<Entry, I>.
template <class Entry, class First, class... Others>
class FeatureEntry : public EntryOf<Feature, Entry, First>, public Face<Feature, Others>... {
 protected:
  // Returns another entry of the same object, or the Feature itself. The offset is a compile-time constant.
  template <class Other>
  Other& entry() noexcept {
    return static_cast<Feature&>(static_cast<Entry&>(*this));
  }
  RowRecord& record() noexcept { return entry<RowRecord>(); }
  // Returns the pointer that clients hold as IRow, IObject or IFeature.
  IFeature* row() noexcept { return &entry<IFeature>(); }
};

}  // namespace vorn
