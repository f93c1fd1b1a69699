/*
 * Runs one Publication if the list of changed datasets has rows, and turns its failure into an
 * exception that carries the system's error description.
 */
#include "storage/catalog/catalog_publisher.h"

#include <fmt/format.h>

#include "storage/catalog/publication.h"
#include "storage/schema/schema_tables.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {

void CatalogPublisher::publish() {
  if (!unpublished_) unpublished_ = workspace_.connection().prepare(fmt::format("SELECT 1 FROM {}", kUnpublishedTable));
  if (!unpublished_.number()) return;
  const HRESULT result = attempt<IWorkspaceCatalog>([&] { Publication(workspace_).run(); });
  if (succeeded(result)) return;
  Ref<IErrorInfo> cause;
  BString description;
  // GetErrorInfo hands over the thread's error object and clears it. If there is none, it returns
  // S_FALSE and the description stays empty.
  if (GetErrorInfo(0, cause.out()) == S_OK) static_cast<void>(cause->GetDescription(description.out()));
  throw Failure(result, u"The workspace's catalog could not be updated: " + description.str());
}

// The open tables may have loaded the schema that was rolled back.
void CatalogPublisher::afterRollback() noexcept { workspace_.updateTables(); }

}  // namespace vorn::storage
