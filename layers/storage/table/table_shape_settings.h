// Lets a client supply the shape type and the spatial reference of a table that the system tables do not describe.
#pragma once

#include <memory>

#include <vorn/undescribed_tables.h>

#include "storage/table/table_entry.h"

namespace vorn::storage {

class TableShapeSettings : public TableEntry<TableShapeSettings, IShapeTypeEdit> {
 public:
  // Returns a copy of the schema that includes the client's settings, or the schema itself if there are none.
  std::shared_ptr<const TableSchema> withShapeSettings(std::shared_ptr<const TableSchema> loaded);
  void setSpatialReference(Ref<ISpatialReference> reference);

  HRESULT AlterShapeType(vornGeometryType type) noexcept override;

 private:
  bool hasSettings_ = false;
  vornGeometryType type_ = vornGeometryAny;
  Ref<ISpatialReference> reference_;
};

class TableReferenceEdit : public TableEntry<TableReferenceEdit, IGeoDatasetSchemaEdit> {
 public:
  HRESULT get_CanAlterSpatialReference(VARIANT_BOOL* can) noexcept override;
  HRESULT AlterSpatialReference(ISpatialReference* reference) noexcept override;
};

}  // namespace vorn::storage
