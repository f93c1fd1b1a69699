// What other back ends do differently when attachments are created.
#pragma once

#include <vorn/attachment_tables.h>
#include <vorn/catalog.h>
#include <vorn/dataset_services.h>
#include <vorn/relationship_descriptions.h>
#include <vorn/versions.h>

#include "attachments/trees.h"
#include "support/overlay.h"
#include "support/workspace_stubs.h"

namespace vorn::stored::attached {

// Records the names that CreateTable is given. The first calls fail with `refusals`.
struct TableCreation : OpenStubs<Overlay<IWorkspaceOpen>> {
  // Delegates so that the interface is queried once, and the base class and `real` hold the same
  // pointer.
  explicit TableCreation(const Ref<IWorkspace>& workspace) : TableCreation(query<IWorkspaceOpen>(workspace)) {}
  explicit TableCreation(const Ref<IWorkspaceOpen>& real) : OpenStubs(real), real(real) {}

  HRESULT CreateTable(BSTR name, IFields* fields, IUID* clsid, IUID* extension, BSTR keyword,
                      ITable** table) noexcept override {
    names.push_back(toUtf8(view(name)));
    // The name is recorded before this test, so the first call reads refusals[0]. With two
    // refusals, the third call is the first one that reaches the real workspace.
    if (names.size() <= refusals.size()) return refusals[names.size() - 1];
    RETURN_IF_FAILED(real->CreateTable(name, fields, clsid, extension, keyword, table));
    // Runs before the caller gets the table back, so a test can put an overlay on the new table
    // before anyone else configures it.
    if (onCreated) onCreated(*table);
    return S_OK;
  }
  HRESULT OpenTable(BSTR name, ITable** table) noexcept override { return real->OpenTable(name, table); }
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
  // The callback runs before the failure is returned, so a test can act at the moment of opening.
  HRESULT GetCatalogDataset(IUnknown**) noexcept override { return onOpen(), E_ABORT; }
  std::function<void()> onOpen = [] {};
};

// Reports that archiving is on, and counts the attempts to enable it. They return `result`, which
// a test can set to a failure.
struct Archiving : Overlay<IArchivableObject> {
  using Overlay::Overlay;
  HRESULT get_IsArchiving(VARIANT_BOOL* is) noexcept override { return answer(is, true); }
  HRESULT EnableArchiving(IUnknown*, VARIANT, VARIANT_BOOL) noexcept override { return ++enablings, result; }
  HRESULT result = S_OK;
  int enablings = 0;
};

}  // namespace vorn::stored::attached
