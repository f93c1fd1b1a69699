// Gives a real table or workspace an interface that it lacks, or replaces one, to act as another back end.
#pragma once

#include <vorn/attachment_tables.h>
#include <vorn/catalog.h>
#include <vorn/dataset_services.h>
#include <vorn/relationship_descriptions.h>
#include <vorn/versions.h>

#include "attachments/trees.h"

namespace vorn::stored::attached {

// While an overlay exists, it is the outer object of `target` and supplies interface I. The overlays of one object
// must be destroyed in reverse order.
template <class I>
class Overlay : public I {
 public:
  template <class J>
  explicit Overlay(const Ref<J>& target) {
    void* implementation = nullptr;
    check(target->QueryInterface(Unknown::implementationId, &implementation));
    target_ = Ref<Unknown>::adopt(static_cast<Unknown*>(implementation));
    next_ = target_->controlling();
    target_->aggregateInto(this);
  }
  virtual ~Overlay() { target_->aggregateInto(next_ == target_.get() ? nullptr : next_); }

  HRESULT QueryInterface(const Guid& iid, void** out) noexcept override {
    return iid == I::iid ? answer(reinterpret_cast<I**>(out), this) : next_->QueryInterface(iid, out);
  }
  uint32_t AddRef() noexcept override { return target_->AddRef(); }
  uint32_t Release() noexcept override { return target_->Release(); }

 private:
  Ref<Unknown> target_;
  IUnknown* next_;
};

// Hides interface I.
template <class I>
struct Without : Overlay<IUnknown> {
  using Overlay::Overlay;
  HRESULT QueryInterface(const Guid& iid, void** out) noexcept override {
    if (iid == I::iid) return *out = nullptr, E_NOINTERFACE;
    return Overlay::QueryInterface(iid, out);
  }
};

// Records the names that CreateTable is given. The first calls fail with `refusals`.
struct TableCreation : Overlay<IWorkspaceOpen> {
  explicit TableCreation(const Ref<IWorkspace>& workspace) : TableCreation(query<IWorkspaceOpen>(workspace)) {}
  explicit TableCreation(const Ref<IWorkspaceOpen>& real) : Overlay(real), real(real) {}

  HRESULT CreateTable(BSTR name, IFields* fields, IUID* clsid, IUID* extension, BSTR keyword,
                      ITable** table) noexcept override {
    names.push_back(toUtf8(view(name)));
    if (names.size() <= refusals.size()) return refusals[names.size() - 1];
    RETURN_IF_FAILED(real->CreateTable(name, fields, clsid, extension, keyword, table));
    if (onCreated) onCreated(*table);
    return S_OK;
  }
  HRESULT OpenTable(BSTR name, ITable** table) noexcept override { return real->OpenTable(name, table); }
  HRESULT OpenFeatureClass(BSTR, IFeatureClass**) noexcept override { return E_NOTIMPL; }
  HRESULT CreateFeatureClass(BSTR, IFields*, IUID*, IUID*, int32_t, BSTR, BSTR, IFeatureClass**) noexcept override {
    return E_NOTIMPL;
  }
  HRESULT OpenFeatureDataset(BSTR, IFeatureDataset**) noexcept override { return E_NOTIMPL; }
  HRESULT CreateFeatureDataset(BSTR, ISpatialReference*, IFeatureDataset**) noexcept override { return E_NOTIMPL; }
  HRESULT CreateQueryDefinition(IQueryDefinition**) noexcept override { return E_NOTIMPL; }
  HRESULT OpenQuery(BSTR, IQueryDefinition*, IUnknown**) noexcept override { return E_NOTIMPL; }
  HRESULT OpenRelationshipClass(BSTR name, IUnknown** out) noexcept override {
    return real->OpenRelationshipClass(name, out);
  }

  const Ref<IWorkspaceOpen> real;
  std::vector<HRESULT> refusals;
  std::function<void(const Ref<ITable>&)> onCreated;
  Names names;
};

// A catalog that cannot be opened.
struct BrokenCatalog : Overlay<IWorkspaceCatalog> {
  using Overlay::Overlay;
  HRESULT GetCatalogDataset(IUnknown**) noexcept override { return onOpen(), E_ABORT; }
  std::function<void()> onOpen = [] {};
};

struct Archiving : Overlay<IArchivableObject> {
  using Overlay::Overlay;
  HRESULT get_IsArchiving(VARIANT_BOOL* is) noexcept override { return answer(is, true); }
  HRESULT EnableArchiving(IUnknown*, VARIANT, VARIANT_BOOL) noexcept override { return ++enablings, result; }
  HRESULT result = S_OK;
  int enablings = 0;
};

}  // namespace vorn::stored::attached
