// A set of records with the same fields, which either reads a caller's source or owns its rows.
//
//   RecordSource  which source is set (record_source.h)
//   OwnRows       own rows, in memory or in a scratch table (own_rows.h)
//   RecordWalk    what every writer reads the records through (record_walk.h)
//   RecordLoader  what every reader fills the record set through (record_loader.h)
//
// record_set_entry.h shows how to add an interface.
#pragma once

#include <vorn/records.h>

#include "records/forms/record_set_forms.h"
#include "records/set/record_set_access.h"
#include "records/set/record_set_clone.h"
#include "records/set/record_set_init.h"
#include "records/set/record_set_state.h"

namespace vorn {

class RecordSet final
    : public Implements<RecordSet,  // in the order in which QueryInterface searches
                        RecordSetInit, RecordSetSettings, RecordSetAccess, Also<IRecordSet, IRecordSet2>,
                        RecordSetTransfer, Also<IRecordsetImpl, IRecordsetImpl2>, RecordSetDocument, RecordSetElement,
                        RecordSetStream, Also<IPersist, IPersistStream>, RecordSetClone, IDocumentVersionSupportGEN> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RecordSet, .name = u"RecordSet", .xmlType = u"RecordSet"};

  RecordSetState& state() noexcept { return state_; }
  const RecordSetState& state() const noexcept { return state_; }

  HRESULT IsSupportedAtVersion(int32_t documentVersion, VARIANT_BOOL* supported) noexcept override {
    return answer(supported, documentVersion >= 1);
  }
  HRESULT ConvertToSupportedObject(int32_t, VARIANT* object) noexcept override {
    return object ? S_OK : E_POINTER;  // there is no substitute, and the value stays as it is
  }

 private:
  RecordSetState state_;
};

}  // namespace vorn
