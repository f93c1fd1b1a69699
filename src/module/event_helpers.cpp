// The helpers that connect listeners to event sources; see vorn/events.h.
#include <optional>

#include <vorn/events.h>
#include <vorn/row_changes.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "platform/nesting.h"

namespace vorn {
namespace {

// Stands between an event source and a listener: a helper registers itself with the source's
// connection point and passes the events on to its sink. Connect finds the point, gets the sink's
// event interface and calls Advise; Disconnect needs the same source and undoes this.
// ConnectionHelper keeps the state of the connection, and the event methods of the derived classes
// reach sink_ through forward or pass. NumberedHelper generates its event methods by recursion
// over the event numbers. ObjectClassEventsHelper may hand the whole connection to an inner
// helper.
template <class... Events>
bool isOneOf(const Guid& id) noexcept {
  return ((id == Events::iid) || ...);
}

// The pointers to the sink and the source are non-owning. The source's connection point owns the helper, and
// the listener must disconnect before the sink or the source is destroyed.
template <class Self, class Events>
class ConnectionHelper : public Implements<Self, IConnectionHelper, Events> {
 public:
  // A derived class replaces this by declaring a member of the same name, because pass reads it
  // through Self.
  static constexpr HRESULT resultWithoutSink = S_OK;  // the result of an event while no sink is connected
  // Connect calls this through Self too, so the wider test of NumberedHelper takes effect without
  // a virtual function.
  static bool canForward(const Guid& events) noexcept { return events == Events::iid; }

  // The event interface is exposed only under the id that was passed to Connect.
  bool findInterface(const Guid& iid, void** out) noexcept override {
    // Maps the connected id to the helper's own Events interface. The two ids can differ for a
    // NumberedHelper. Before Connect has stored an id, events_ is empty and equals no iid.
    if (iid == events_) return ConnectionHelper::Implements::findInterface(Events::iid, out);
    return iid != Events::iid && ConnectionHelper::Implements::findInterface(iid, out);
  }

  HRESULT Connect(IUnknown* sink, const Guid& events, IUnknown* source) noexcept override {
    if (!sink || !source) return E_POINTER;
    // A helper serves one sink at a time.
    if (sink_) return E_UNEXPECTED;
    const auto container = query<IConnectionPointContainer>(source);
    if (!container) return E_UNEXPECTED;
    Ref<IConnectionPoint> point;
    RETURN_IF_FAILED(container->FindConnectionPoint(events, point.out()));
    if (!point || !Self::canForward(events)) return E_NOINTERFACE;
    // This must precede Advise, during which the connection point queries the helper for this id.
    // It also lets a sink that is the helper itself answer the query below, so that the comparison
    // can detect it.
    events_ = events;
    Ref<Events> listener;
    if (failed(sink->QueryInterface(events, reinterpret_cast<void**>(listener.out())))) return E_NOINTERFACE;
    // A helper that is its own sink would send each event back to itself.
    if (listener.get() == static_cast<Events*>(this)) return refuse<IConnectionHelper>(E_INVALIDARG);
    // The helper inherits IUnknown through more than one interface, so the cast has to choose one.
    RETURN_IF_FAILED(point->Advise(static_cast<IConnectionHelper*>(this), &cookie_));
    // The sink is stored only after Advise has succeeded, so a failed attempt leaves the helper
    // free for another Connect.
    sink_ = listener.get();
    // COM gives the same IUnknown pointer for an object whichever interface is asked. Disconnect
    // can therefore compare addresses even if the caller passes another interface of the source.
    source_ = query<IUnknown>(source).get();
    return S_OK;
  }

  HRESULT Disconnect(IUnknown* source) noexcept override {
    if (!source) return E_POINTER;
    if (!sink_ || !cookie_ || !source_) return E_UNEXPECTED;
    if (query<IUnknown>(source).get() != source_) return E_POINTER;
    const auto container = query<IConnectionPointContainer>(source);
    if (!container) return E_UNEXPECTED;
    Ref<IConnectionPoint> point;
    RETURN_IF_FAILED(container->FindConnectionPoint(*events_, point.out()));
    if (!point) return E_UNEXPECTED;
    // Up to here a failure leaves the connection as it was, and Disconnect can be tried again. The
    // fields are reset before Unadvise runs, since no member may be touched after it.
    sink_ = nullptr;
    source_ = nullptr;
    // The point may have held the helper's last reference.
    static_cast<void>(point->Unadvise(std::exchange(cookie_, 0)));
    return S_OK;
  }

  HRESULT get_Sink(IUnknown** sink) noexcept override { return answer(sink, query<IUnknown>(sink_)); }

  HRESULT Clear() noexcept override {
    // Only the sink is dropped. The connection point keeps the helper, whose events now return
    // resultWithoutSink.
    sink_ = nullptr;
    return S_OK;
  }

 protected:
  // type_identity_t keeps the arguments out of deduction, so Parameters comes from the method
  // pointer alone and the arguments convert to its types.
  template <class... Parameters>
  HRESULT forward(HRESULT (Events::*event)(Parameters...) noexcept,
                  std::type_identity_t<Parameters>... arguments) noexcept {
    return pass([&] { return (sink_->*event)(arguments...); });
  }
  // The sink may be another helper, which leads back here.
  template <class Call>
  HRESULT pass(Call&& call) noexcept {
    // The depth is checked before the sink is called, so a ring of helpers ends with an error
    // code.
    const Nesting nesting(Nesting::Events);
    RETURN_IF_FAILED(nesting.check());
    return sink_ ? call() : Self::resultWithoutSink;
  }
  Events* sink_ = nullptr;

 private:
  IUnknown* source_ = nullptr;  // used only to compare identity
  uint32_t cookie_ = 0;
  // Unlike the other fields, this one keeps its value after Disconnect; the next Connect
  // overwrites it.
  std::optional<Guid> events_;
};

// Forwards event interfaces whose methods are identified by number.
template <class Self, class Events, int Last = Events::last>
class NumberedHelper : public NumberedHelper<Self, Events, Last - 1> {
 public:
  // A host may declare the interface itself, with the same vtable layout but a different C++ type.
  HRESULT On(EventNumber<Last> event, typename Events::template ArgumentOf<Last> argument) noexcept override {
    return this->pass([&]() __attribute__((no_sanitize("vptr"))) { return this->sink_->On(event, argument); });
  }
};
// Ends the recursion. If Events::last is 3, the levels 3, 2 and 1 override one On overload each,
// and this level brings in ConnectionHelper.
template <class Self, class Events>
class NumberedHelper<Self, Events, 0> : public ConnectionHelper<Self, Events> {
 public:
  // Accepts any id except those of the other known event interfaces, whose vtables may not match the helper's.
  static bool canForward(const Guid& events) noexcept {
    // The helper's own id is tested first because the list contains it as well:
    // VersionEventsHelper would otherwise refuse IVersionEvents.
    return events == Events::iid ||
           !isOneOf<IObjectClassEvents, IObjectClassSchemaEvents, IWorkspaceEditEvents, IVersionEvents,
                    IVersionEventsServices, IRelationshipClassEvents, IInternalObjectClassEvents, IInternalCursorEvents,
                    IWorkspaceEvents, IWorkspaceEvents2, IRowDeletionEvents>(events);
  }
};

// Has no class id, as it is created directly by ObjectClassEventsHelper.
class RowDeletionEventsHelper final : public ConnectionHelper<RowDeletionEventsHelper, IRowDeletionEvents> {
 public:
  static constexpr ClassInfo about{.name = u"RowDeletionEventsHelper"};
  HRESULT OnRowsDeleted(int64_t count, const int64_t* ids) noexcept override {
    return forward(&IRowDeletionEvents::OnRowsDeleted, count, ids);
  }
};

}  // namespace

// If both the sink and the source support IRowDeletionEvents, a helper for those takes over the connection.
class ObjectClassEventsHelper final : public ConnectionHelper<ObjectClassEventsHelper, IObjectClassEvents> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ObjectClassEventsHelper, .name = u"ObjectClassEventsHelper"};
  static constexpr HRESULT resultWithoutSink = E_FAIL;
  HRESULT OnCreate(IObject* object) noexcept override { return forward(&IObjectClassEvents::OnCreate, object); }
  HRESULT OnDelete(IObject* object) noexcept override { return forward(&IObjectClassEvents::OnDelete, object); }
  HRESULT OnChange(IObject* object) noexcept override { return forward(&IObjectClassEvents::OnChange, object); }

  HRESULT Connect(IUnknown* sink, const Guid& events, IUnknown* source) noexcept override {
    if (!sink || !source) return E_POINTER;
    // Either member shows an existing connection: sink_ one of this helper's own, deletions_ one
    // that was handed over.
    if (sink_ || deletions_) return E_UNEXPECTED;
    if (events == IObjectClassEvents::iid && query<IRowDeletionEvents>(sink)) {
      RETURN_IF_FAILED(guard([&] { deletions_ = make<RowDeletionEventsHelper, IConnectionHelper>(); }));
      if (succeeded(deletions_->Connect(sink, IRowDeletionEvents::iid, source))) return S_OK;
      // If the source refuses the row deletion events, the inner helper is dropped and the
      // ordinary connection is tried.
      deletions_ = nullptr;
    }
    return ConnectionHelper::Connect(sink, events, source);
  }
  HRESULT Disconnect(IUnknown* source) noexcept override {
    if (!deletions_) return ConnectionHelper::Disconnect(source);
    // The inner helper is kept if this fails, for example because of a wrong source, so the
    // connection is not lost.
    RETURN_IF_FAILED(deletions_->Disconnect(source));
    deletions_ = nullptr;
    return S_OK;
  }
  HRESULT get_Sink(IUnknown** sink) noexcept override {
    return deletions_ ? deletions_->get_Sink(sink) : ConnectionHelper::get_Sink(sink);
  }
  HRESULT Clear() noexcept override {
    // The exchange empties deletions_ first, while the temporary keeps the inner helper alive
    // until its Clear returns.
    return deletions_ ? std::exchange(deletions_, nullptr)->Clear() : ConnectionHelper::Clear();
  }

 private:
  // While this is set, the sink_ of this helper is null, so the two kinds of connection never
  // exist together.
  Ref<IConnectionHelper> deletions_;
};

class ObjectClassSchemaEventsHelper final
    : public ConnectionHelper<ObjectClassSchemaEventsHelper, IObjectClassSchemaEvents> {
  using Events = IObjectClassSchemaEvents;

 public:
  static constexpr ClassInfo about{.clsid = CLSID_ObjectClassSchemaEventsHelper,
                                   .name = u"ObjectClassSchemaEventsHelper"};
  static constexpr HRESULT resultWithoutSink = E_FAIL;
  HRESULT OnAddField(BSTR name) noexcept override { return forward(&Events::OnAddField, name); }
  HRESULT OnDeleteField(BSTR name) noexcept override { return forward(&Events::OnDeleteField, name); }
  HRESULT OnSchemaChanged() noexcept override { return forward(&Events::OnSchemaChanged); }
};

class WorkspaceEditEventsHelper final : public ConnectionHelper<WorkspaceEditEventsHelper, IWorkspaceEditEvents> {
  using Events = IWorkspaceEditEvents;

 public:
  static constexpr ClassInfo about{.clsid = CLSID_WorkspaceEditEventsHelper, .name = u"WorkspaceEditEventsHelper"};
  HRESULT OnStartEditing(VARIANT_BOOL undoable) noexcept override { return forward(&Events::OnStartEditing, undoable); }
  HRESULT OnStopEditing(VARIANT_BOOL saved) noexcept override { return forward(&Events::OnStopEditing, saved); }
  HRESULT OnStartEditOperation() noexcept override { return forward(&Events::OnStartEditOperation); }
  HRESULT OnStopEditOperation() noexcept override { return forward(&Events::OnStopEditOperation); }
  HRESULT OnAbortEditOperation() noexcept override { return forward(&Events::OnAbortEditOperation); }
  HRESULT OnUndoEditOperation() noexcept override { return forward(&Events::OnUndoEditOperation); }
  HRESULT OnRedoEditOperation() noexcept override { return forward(&Events::OnRedoEditOperation); }
};

// Name is used three times: for VersionEventsHelper the macro defines that class, refers to
// CLSID_VersionEventsHelper, and joins u"" with the quoted name to get a UTF-16 literal. A class
// id with the matching name must therefore exist.
#define NUMBERED_HELPER(Name, Events)                                           \
  class Name final : public NumberedHelper<Name, Events> {                      \
   public:                                                                      \
    static constexpr ClassInfo about{.clsid = CLSID_##Name, .name = u"" #Name}; \
  };
NUMBERED_HELPER(VersionEventsHelper, IVersionEvents)
NUMBERED_HELPER(VersionEventsServicesHelper, IVersionEventsServices)
NUMBERED_HELPER(RelationshipClassEventsHelper, IRelationshipClassEvents)
NUMBERED_HELPER(InternalObjectClassEventsHelper, IInternalObjectClassEvents)
NUMBERED_HELPER(InternalCursorEventsHelper, IInternalCursorEvents)
NUMBERED_HELPER(WorkspaceEventsHelper, IWorkspaceEvents)
NUMBERED_HELPER(WorkspaceEvents2Helper, IWorkspaceEvents2)
#undef NUMBERED_HELPER

}  // namespace vorn
