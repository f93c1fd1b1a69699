/*
 * Stores metadata as the documentation of a catalog item, which is looked up by type and name
 * instead of by UUID. Reading and writing build the same key and convert between the two forms of
 * the document.
 */
#include "storage/catalog/item_metadata.h"

#include "core/catalog/catalog.h"
#include "core/catalog/release_info.h"
#include "core/errors.h"
#include "core/metadata/plain_metadata.h"
#include "platform/or_throw.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

// For vornDTContainer the owner's name is ignored, and the fixed name of the workspace item takes
// its place.
struct ItemKey {
  explicit ItemKey(const MetadataOwner& owner)
      : type(GdbCatalogUtil::CatalogTypeGUID(owner.type)),
        name(owner.type == vornDTContainer ? GdbCatalogUtil::kWorkspaceItemName : owner.name) {}
  const Guid type;
  const BString name;
};

}  // namespace

Ref<IPropertySet> readItemMetadata(Workspace& workspace, const MetadataOwner& owner) {
  const ItemKey item(owner);
  Ref<IPropertySet> metadata;
  // A table may have no registration.
  checkExcept<error::ItemNotFound>(queryOrThrow<ICatalogDatasetMetadata>(workspace.openCatalog())
                                       ->GetDocumentation(item.type, item.name, metadata.out()));
  // Still null if the item was not found. Writing has no such exception: there, a missing item is
  // an error.
  return metadata ? metadataOfDocument(metadata) : nullptr;
}

void writeItemMetadata(Workspace& workspace, const MetadataOwner& owner, IPropertySet& metadata) {
  const ItemKey item(owner);
  check(queryOrThrow<ICatalogDatasetMetadata>(workspace.openCatalog())
            ->SetDocumentation(item.type, item.name, documentOfMetadata(metadata).get()));
}

}  // namespace vorn::storage
