/*
 * Writes the release twice, into the release table and into the data element of the workspace's
 * catalog item, as one atomic change. Any step that fails throws before the commit, so neither
 * record is kept without the other.
 */
#include "core/workspace/release_info.h"

#include <fmt/format.h>

#include <vorn/catalog.h>
#include <vorn/class_ids.h>
#include <vorn/data_elements.h>

#include "core/workspace/atomic_change.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {

HRESULT GdbCatalogUtil::CreateReleaseInfo(IWorkspace* workspace, int32_t major, int32_t minor, int32_t bugfix,
                                          IPropertySet* metadata) noexcept {
  if (!workspace) return E_POINTER;
  return attempt<IWorkspaceCatalogSchema>([&] {
    AtomicChange change(workspace);
    // Clearing the table first leaves a single row when a release was already recorded.
    check(workspace->ExecuteSQL(BString(u"DELETE FROM vorn_CatalogRelease")));
    // There is no column list, so the values go by position: 10, 8, 1 becomes VALUES (10, 8, 1),
    // in the order of system_columns::kRelease.
    check(workspace->ExecuteSQL(
        BString(toUtf16(fmt::format("INSERT INTO vorn_CatalogRelease VALUES ({}, {}, {})", major, minor, bugfix)))));

    const BString name(kWorkspaceItemName);
    const auto element = createOrThrow<IWorkspaceElement>(CLSID_WorkspaceDataElement);
    check(element->SetRelease(major, minor, bugfix));
    check(queryOrThrow<IDataElement>(element)->put_Name(name));
    const auto item = createOrThrow<ICatalogItem>(CLSID_CatalogItem);
    check(item->put_Type(kWorkspaceItemType));
    check(item->put_Name(name));
    check(item->putref_DataElement(element.get()));
    if (metadata) check(item->putref_Documentation(metadata));
    const auto catalog = ask(*queryOrThrow<IWorkspaceCatalog>(workspace), &IWorkspaceCatalog::GetCatalogDataset);
    // The temporary Ref takes the item that AddItem returns and releases it at once.
    check(queryOrThrow<ICatalogEdit>(catalog)->AddItem(item.get(), kNoContainer, Ref<ICatalogItem>().out()));
    change.commit();
  });
}

}  // namespace vorn
