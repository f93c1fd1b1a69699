// Forwards the events of the two joined tables. Row events are forwarded with joined rows. Schema events are forwarded
// after the joined table has taken over the new fields.
#pragma once

#include <vorn/events.h>
#include <vorn/joined_tables.h>

#include "joins/table/join_entry.h"
#include "platform/answer.h"

namespace vorn {

class JoinEvents : public JoinEntry<JoinEvents, IObjectClassEvents> {
 public:
  bool firesEvents() const noexcept { return firesEvents_; }
  void fireEvents(bool fire) noexcept { firesEvents_ = fire; }

  HRESULT OnCreate(IObject* object) noexcept override;
  HRESULT OnDelete(IObject* object) noexcept override;
  HRESULT OnChange(IObject* object) noexcept override;

 protected:
  // Listens to these tables instead of the previous ones. Throws, and keeps listening to the previous tables, if a
  // table's schema events cannot be received.
  void connect(ITable& source, ITable& destination);
  void disconnect() noexcept;

 private:
  bool firesEvents_ = true;
};

class JoinEventSettings : public JoinEntry<JoinEventSettings, IRelQueryTableSettings> {
 public:
  HRESULT get_FireEvents(VARIANT_BOOL* fire) noexcept override;
  HRESULT put_FireEvents(VARIANT_BOOL fire) noexcept override;
};

}  // namespace vorn
