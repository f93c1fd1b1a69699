/*
 * Passes events of the two tables under a joined table on to the listeners of the joined table.
 * Row events arrive at JoinEvents itself, which looks up the joined row and fires the event with
 * that. Schema events arrive at a separate object for each table, which first reloads the join and
 * then, for an added or deleted field, fires with the joined field name. JoinEvents owns these
 * objects, and they point back to the joined table without owning it, so they must be disconnected
 * before it goes away.
 */
#include "joins/table/join_events.h"

#include "joins/table/rel_query_table.h"
#include "platform/or_throw.h"

namespace vorn {

// Receives the schema events of one joined table.
class RQTSchemeChangeLister final : public Implements<RQTSchemeChangeLister, IObjectClassSchemaEvents> {
 public:
  static constexpr ClassInfo about{.name = u"RQTSchemeChangeLister"};

  RQTSchemeChangeLister(RelQueryTable& joined, ITable& watched)
      : joined_(&joined),
        watched_(&watched),
        connection_(createOrThrow<IConnectionHelper>(CLSID_ObjectClassSchemaEventsHelper)) {
    // The result is ignored, so a table that sends no events still gets a listener, which just
    // stays silent.
    static_cast<void>(connection_->Connect(static_cast<IObjectClassSchemaEvents*>(this), IObjectClassSchemaEvents::iid,
                                           watched_.get()));
  }
  // The joined table may be destroyed while this object still handles an event.
  void disconnect() noexcept {
    static_cast<void>(connection_->Disconnect(watched_.get()));
    // From here on the handlers do nothing, even if an event still arrives.
    joined_ = nullptr;
  }

  HRESULT OnAddField(BSTR name) noexcept override { return onFieldChange(name, false); }
  HRESULT OnDeleteField(BSTR name) noexcept override { return onFieldChange(name, true); }
  HRESULT OnSchemaChanged() noexcept override {
    if (joined_) joined_->fire(&IObjectClassSchemaEvents::OnSchemaChanged);
    return S_OK;
  }

 private:
  HRESULT onFieldChange(BSTR name, bool isDeleted) noexcept {
    return guard([&] {
      if (!joined_) return;
      const Ref<RQTSchemeChangeLister> self(this);  // a receiver may release the joined table
      const Ref<RelQueryTable> joined(joined_);
      const auto joinedName = [&] { return BString(joins::joinedNameOf(joined->settings(), *watched_, view(name))); };
      // The name of a deleted field is made before the reload, which may replace the settings it
      // is derived from. The name of an added field is made after it, from the settings that may
      // then include the field.
      const BString deleted = isDeleted ? joinedName() : BString();
      // Without the new fields the join keeps the old ones. Its searches report what is wrong.
      static_cast<void>(guard([&] { joined->reload(); }));
      if (isDeleted)
        joined->fire(&IObjectClassSchemaEvents::OnDeleteField, deleted);
      else
        joined->fire(&IObjectClassSchemaEvents::OnAddField, joinedName());
    });
  }

  RelQueryTable* joined_;  // non-owning, because the joined table owns this object
  const Ref<ITable> watched_;
  const Ref<IConnectionHelper> connection_;
};

JoinEvents::JoinEvents() noexcept = default;
JoinEvents::~JoinEvents() = default;

JoinEvents::Listener JoinEvents::listenTo(ITable& watched, const Listener& earlier) {
  Listener listener{.table = &watched, .rowEvents = createOrThrow<IConnectionHelper>(CLSID_ObjectClassEventsHelper)};
  if (earlier.table.get() == &watched)
    listener.schemaEvents = earlier.schemaEvents;
  else
    listener.schemaEvents = {new RQTSchemeChangeLister(table(), watched), [](RQTSchemeChangeLister* connected) {
                               // Runs when the last Listener that shares the object lets go of it.
                               // Disconnecting comes first, because Release may destroy the
                               // object.
                               connected->disconnect();
                               connected->Release();
                             }};
  static_cast<void>(listener.rowEvents->Connect(this, IObjectClassEvents::iid, &watched));
  return listener;
}

void JoinEvents::stop(Listener& listener) noexcept {
  // A Listener without a table was never connected, so there is nothing to undo.
  if (!listener.table) return;
  static_cast<void>(listener.rowEvents->Disconnect(listener.table.get()));
  listener = {};
}

void JoinEvents::connect(ITable& source, ITable& destination) {
  Listener newSource = listenTo(source, source_);
  Listener newDestination;
  try {
    newDestination = listenTo(destination, destination_);
  } catch (...) {
    // Undoes only the new row connection. A schema listener taken over from `source_` lives on,
    // since `source_` still shares it.
    stop(newSource);
    throw;
  }
  // The old connections end only after both new ones exist. A schema listener that was taken over
  // is held by the new Listener as well, so it stays connected throughout.
  disconnect();
  source_ = std::move(newSource);
  destination_ = std::move(newDestination);
}

void JoinEvents::disconnect() noexcept {
  stop(source_);
  stop(destination_);
}

HRESULT JoinEvents::forward(HRESULT (IObjectClassEvents::*event)(IObject*) noexcept, IObject* object) noexcept {
  // Without sinks the search for the related row would be wasted work, so it is skipped.
  if (!firesEvents_ || !table().hasSinks<IObjectClassEvents>()) return S_OK;
  return attempt<IObjectClassEvents>([&] {
    const Ref<IRow> joined = table().joinedRow(*queryOrThrow<IRow>(object));
    // Happens for a destination row that no source row is related to. If several source rows share
    // a destination row, one event is fired, with the first of them.
    if (!joined) return S_FALSE;
    table().fire(event, queryOrThrow<IObject>(joined).get());
    return S_OK;
  });
}

HRESULT JoinEventSettings::get_FireEvents(VARIANT_BOOL* fire) noexcept { return answer(fire, table().firesEvents()); }
HRESULT JoinEventSettings::put_FireEvents(VARIANT_BOOL fire) noexcept {
  table().fireEvents(fire);
  return S_OK;
}

}  // namespace vorn
