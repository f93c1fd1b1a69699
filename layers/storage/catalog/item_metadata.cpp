#include "storage/catalog/item_metadata.h"

#include "core/catalog/catalog.h"
#include "core/catalog/release_info.h"
#include "core/metadata/plain_metadata.h"
#include "platform/or_throw.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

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
  const HRESULT result = queryOrThrow<ICatalogDatasetMetadata>(workspace.openCatalog())
                             ->GetDocumentation(item.type, item.name, metadata.out());
  check(result == error::ItemNotFound ? SetErrorInfo(0, nullptr) : result);  // a table without a registration
  return metadata ? metadataOfDocument(metadata) : nullptr;
}

void writeItemMetadata(Workspace& workspace, const MetadataOwner& owner, IPropertySet& metadata) {
  const ItemKey item(owner);
  check(queryOrThrow<ICatalogDatasetMetadata>(workspace.openCatalog())
            ->SetDocumentation(item.type, item.name, documentOfMetadata(metadata).get()));
}

}  // namespace vorn::storage
