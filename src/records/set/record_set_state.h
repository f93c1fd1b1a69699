// The state that the entries of a record set share.
#pragma once

#include <vector>

#include <vorn/collections.h>

#include "platform/or_throw.h"
#include "records/set/record_source.h"

namespace vorn {

// A map from field names to strings. Writers apply it only if the caller has set it.
struct FieldNameMap {
  Ref<IPropertySet> entries = createOrThrow<IPropertySet>(CLSID_PropertySet);
  bool isApplied = false;
};

// A call that is due once the rows have been read, and at the latest on destruction.
class PendingCleanup {
 public:
  ~PendingCleanup() { run(); }
  HRESULT set(ICleanupTarget* target, BSTR text) noexcept {
    target_ = target;
    return keep(text_, text);
  }
  void run() noexcept {
    if (const auto target = std::exchange(target_, nullptr)) static_cast<void>(target->CleanUp(text_));
  }

 private:
  Ref<ICleanupTarget> target_;
  BString text_;
};

struct RecordSetState {
  RecordSource source;
  ScratchSettings scratch;
  int32_t recordLimit = -1;  // the most rows that a search returns; -1: all
  Transformers transformers;

  // Whether writers read the caller's cursor itself. Otherwise they search, which prefers own rows.
  bool readsCallersCursor() const noexcept { return source.cursor() && recordLimit <= 0; }

  // For writers.
  FieldNameMap names, aliases;
  Ref<IIdCollector> collector;
  std::vector<Ref<IRecordProgress>> listeners;
  PendingCleanup cleanup;  // last, so that it runs before the source is released
};

}  // namespace vorn
