// The events of tables and workspaces, and the helper that connects a listener to them.
//
// A source owns its sinks, and a listener usually owns its source, so a direct connection would be a reference
// cycle. A listener therefore creates the helper for the event interface, and connects through it:
//
//   helper = create<IConnectionHelper>(CLSID_ObjectClassEventsHelper);
//   helper->Connect(this, IObjectClassEvents::iid, table);
//   ...
//   helper->Disconnect(table);  // before the listener or the table is destroyed: the helper owns neither
#pragma once

#include <type_traits>

#include <vorn/class_ids.h>
#include <vorn/unknown.h>

namespace vorn {

struct IObject;

struct IConnectionHelper : IUnknown {
  static constexpr Guid iid{"DD94E2FF-873B-11D3-9F69-00C04F6BC61A"};
  virtual HRESULT Connect(IUnknown* sink, const Guid& events, IUnknown* source) noexcept = 0;
  virtual HRESULT Disconnect(IUnknown* source) noexcept = 0;
  virtual HRESULT get_Sink(IUnknown** sink) noexcept = 0;
  // Stops notifying the sink, without calling the source.
  virtual HRESULT Clear() noexcept = 0;
};

// --- Sent by tables -------------------------------------------------------------------------------

struct IObjectClassEvents : IUnknown {
  static constexpr Guid iid{"E53AFB0E-E6D4-11D2-9F29-00C04F6BC979"};
  virtual HRESULT OnCreate(IObject* object) noexcept = 0;
  virtual HRESULT OnDelete(IObject* object) noexcept = 0;
  virtual HRESULT OnChange(IObject* object) noexcept = 0;
};
struct IObjectClassSchemaEvents : IUnknown {
  static constexpr Guid iid{"F1E8911B-6BC5-11D3-A021-00C04F6BDF0E"};
  virtual HRESULT OnAddField(BSTR name) noexcept = 0;
  virtual HRESULT OnDeleteField(BSTR name) noexcept = 0;
  virtual HRESULT OnSchemaChanged() noexcept = 0;
};

// --- Sent by workspaces ---------------------------------------------------------------------------

struct IWorkspaceEditEvents : IUnknown {
  static constexpr Guid iid{"0B437962-89F9-11D4-8B5F-000000000000"};
  virtual HRESULT OnStartEditing(VARIANT_BOOL withUndoRedo) noexcept = 0;
  virtual HRESULT OnStopEditing(VARIANT_BOOL saveEdits) noexcept = 0;
  virtual HRESULT OnStartEditOperation() noexcept = 0;
  virtual HRESULT OnStopEditOperation() noexcept = 0;
  virtual HRESULT OnAbortEditOperation() noexcept = 0;
  virtual HRESULT OnUndoEditOperation() noexcept = 0;
  virtual HRESULT OnRedoEditOperation() noexcept = 0;
};

// --- Forwarded only ------------------------------------------------------------------------------

// Events that a host's own sources may send. The library has helpers that forward them, but sends none itself and
// does not interpret them. They are numbered from 1 to Last. A host that has its own interface ids for them passes
// those to Connect.
template <int Number>
struct EventNumber {};
template <int Last, class Argument, class Fifth = Argument>
struct Notifications : Notifications<Last - 1, Argument, Fifth> {
  static constexpr int last = Last;
  using Notifications<Last - 1, Argument, Fifth>::On;
  virtual HRESULT On(EventNumber<Last>, std::conditional_t<Last == 5, Fifth, Argument> argument) noexcept = 0;
};
template <class Argument, class Fifth>
struct Notifications<0, Argument, Fifth> : IUnknown {
  template <int Number>
  using ArgumentOf = std::conditional_t<Number == 5, Fifth, Argument>;
  void On() = delete;
};

struct IVersionEvents : Notifications<8, IUnknown*, VARIANT> {
  static constexpr Guid iid{"3C0E7F52-5B1D-4C2E-9E0B-6C5B1E7A4D01"};
};
struct IVersionEventsServices : Notifications<5, Guid> {
  static constexpr Guid iid{"3C0E7F52-5B1D-4C2E-9E0B-6C5B1E7A4D02"};
};
struct IRelationshipClassEvents : Notifications<3, IUnknown*> {
  static constexpr Guid iid{"3C0E7F52-5B1D-4C2E-9E0B-6C5B1E7A4D03"};
};
struct IInternalObjectClassEvents : Notifications<4, IUnknown*> {
  static constexpr Guid iid{"3C0E7F52-5B1D-4C2E-9E0B-6C5B1E7A4D04"};
};
struct IInternalCursorEvents : Notifications<6, IUnknown*> {
  static constexpr Guid iid{"3C0E7F52-5B1D-4C2E-9E0B-6C5B1E7A4D05"};
};
struct IWorkspaceEvents : Notifications<3, IUnknown*> {
  static constexpr Guid iid{"3C0E7F52-5B1D-4C2E-9E0B-6C5B1E7A4D06"};
};
struct IWorkspaceEvents2 : Notifications<4, IUnknown*> {
  static constexpr Guid iid{"3C0E7F52-5B1D-4C2E-9E0B-6C5B1E7A4D07"};
};

}  // namespace vorn
