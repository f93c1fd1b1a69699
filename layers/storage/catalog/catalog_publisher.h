// Keeps the catalog of a newer file up to date with the system tables.
//
// Triggers on the engine tables record in kUnpublishedTable which datasets and domains have changed. Before the change
// is committed, their items and the relationships of these are added, updated or deleted, so that they always describe
// the committed schema. A record that is left over is harmless, because each item is made from the current schema.
#pragma once

#include "storage/sqlite/connection.h"

namespace vorn::storage {

class Workspace;

class CatalogPublisher final : public Connection::SchemaPublisher {
 public:
  explicit CatalogPublisher(Workspace& workspace) noexcept : workspace_(workspace) {}
  void publish() override;
  void afterRollback() noexcept override;

 private:
  Workspace& workspace_;
  Statement unpublished_;  // kept because it runs before most commits
};

}  // namespace vorn::storage
