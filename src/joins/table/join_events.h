// Forwards the events of the two joined tables. Row events are forwarded with joined rows. Schema events are forwarded
// after the joined table has taken over the new fields.
#pragma once

#include <memory>

#include <vorn/events.h>
#include <vorn/joined_tables.h>

#include "joins/table/join_entry.h"
#include "platform/answer.h"

namespace vorn {

class RQTSchemeChangeLister;

class JoinEvents : public JoinEntry<JoinEvents, IObjectClassEvents> {
 public:
  JoinEvents() noexcept;
  ~JoinEvents();

  VARIANT_BOOL firesEvents() const noexcept { return firesEvents_; }
  void fireEvents(VARIANT_BOOL fire) noexcept { firesEvents_ = fire; }
  // Listens to these tables in place of the previous ones, with new listeners for row events even if they are the same.
  // Throws if a listener cannot be created, and then keeps the previous ones. Tables that send no events are accepted.
  void connect(ITable& source, ITable& destination);

  HRESULT OnCreate(IObject* object) noexcept override { return forward(&IObjectClassEvents::OnCreate, object); }
  HRESULT OnDelete(IObject* object) noexcept override { return forward(&IObjectClassEvents::OnDelete, object); }
  HRESULT OnChange(IObject* object) noexcept override { return forward(&IObjectClassEvents::OnChange, object); }

 protected:
  void disconnect() noexcept;

 private:
  // The connections to one table.
  struct Listener {
    Ref<ITable> table;
    Ref<IConnectionHelper> rowEvents;
    // Kept when the joined table connects again. That may happen while a schema event is being sent, and a new listener
    // would miss it.
    std::shared_ptr<RQTSchemeChangeLister> schemaEvents;
  };
  Listener listenTo(ITable& table, const Listener& earlier);
  static void stop(Listener& listener) noexcept;
  HRESULT forward(HRESULT (IObjectClassEvents::*event)(IObject*) noexcept, IObject* object) noexcept;

  Listener source_, destination_;
  VARIANT_BOOL firesEvents_ = VARIANT_TRUE;  // as it was set
};

class JoinEventSettings : public JoinEntry<JoinEventSettings, IRelQueryTableSettings> {
 public:
  HRESULT get_FireEvents(VARIANT_BOOL* fire) noexcept override;
  HRESULT put_FireEvents(VARIANT_BOOL fire) noexcept override;
};

}  // namespace vorn
