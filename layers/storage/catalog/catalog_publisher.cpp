#include "storage/catalog/catalog_publisher.h"

#include <fmt/format.h>

#include "storage/catalog/publication.h"
#include "storage/schema/schema_tables.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {

bool CatalogPublisher::hasUnpublished() {
  Connection& connection = workspace_.connection();
  // Upgrading an older file may create the table. Only a rollback of the upgrade removes it.
  const bool mayDiffer =
      unpublished_ ? connection.rollbacks() != checkedAt_.rollbacks : connection.schemaMark() != checkedAt_;
  if (mayDiffer) {
    checkedAt_ = connection.schemaMark();
    unpublished_ = hasTable(connection, kUnpublishedTable)
                       ? connection.prepare(fmt::format("SELECT 1 FROM {}", kUnpublishedTable))
                       : Statement();
  }
  return unpublished_ && unpublished_.number();
}

void CatalogPublisher::publish() {
  if (!hasUnpublished()) return;
  const HRESULT result = attempt<IWorkspaceCatalog>([&] { Publication(workspace_).run(); });
  if (succeeded(result)) return;
  Ref<IErrorInfo> cause;
  BString description;
  if (GetErrorInfo(0, cause.out()) == S_OK) static_cast<void>(cause->GetDescription(description.out()));
  throw Failure(result, u"The workspace's catalog could not be updated: " + description.str());
}

// The open tables may have loaded the schema that was rolled back.
void CatalogPublisher::afterRollback() noexcept { workspace_.updateTables(); }

}  // namespace vorn::storage
