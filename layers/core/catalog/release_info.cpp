/*
 * Replaces the workspace's release row and adds the item that describes the workspace to its
 * catalog. Both belong to one `AtomicChange`, which is committed only after the last step has
 * succeeded.
 */
#include "core/catalog/release_info.h"

#include <fmt/format.h>

#include <vorn/catalog.h>
#include <vorn/class_ids.h>
#include <vorn/data_elements.h>

#include "core/workspace/atomic_change.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {

HRESULT GdbCatalogUtil::CreateReleaseInfo(IWorkspace* workspace, IPropertySet* metadata) noexcept {
  if (!workspace) return E_POINTER;
  constexpr Release release = kCatalogRelease;
  return attempt<IWorkspaceCatalogSchema>([&] {
    AtomicChange change(workspace);
    // The table is emptied first, so a repeated call still leaves one row.
    check(workspace->ExecuteSQL(BString(u"DELETE FROM vorn_CatalogRelease")));
    check(workspace->ExecuteSQL(BString(toUtf16(fmt::format("INSERT INTO vorn_CatalogRelease VALUES ({}, {}, {})",
                                                            release.major, release.minor, release.bugfix)))));

    const BString name(kWorkspaceItemName);
    // The element and the item get the same name, and the item must hold the element before it is
    // added.
    const auto element = createOrThrow<IWorkspaceElement>(CLSID_WorkspaceDataElement);
    check(element->SetRelease(release.major, release.minor, release.bugfix));
    check(queryOrThrow<IDataElement>(element)->put_Name(name));
    const auto item = createOrThrow<ICatalogItem>(CLSID_CatalogItem);
    check(item->put_Type(kWorkspaceItemType));
    check(item->put_Name(name));
    check(item->putref_DataElement(element.get()));
    const auto catalog = ask(*queryOrThrow<IWorkspaceCatalog>(workspace), &IWorkspaceCatalog::GetCatalogDataset);
    check(queryOrThrow<ICatalogEdit>(catalog)->AddItem(item.get(), kNoContainer, Ref<ICatalogItem>().out()));
    // This has to follow `AddItem`, because the documentation is addressed to the item by its type
    // and name.
    if (metadata)
      check(queryOrThrow<ICatalogDatasetMetadata>(catalog)->SetDocumentation(kWorkspaceItemType, name, metadata));
    change.commit();
  });
}

}  // namespace vorn
