#include "storage/table/table_shape_settings.h"

#include "framework/cloning/cloning.h"
#include "storage/schema/fields.h"
#include "storage/schema/sql_tables.h"
#include "storage/table/table.h"

namespace vorn::storage {

Table::Schema TableShapeSettings::withShapeSettings(Table::Schema loaded) {
  if (!hasSettings_ || loaded->shape < 0) return loaded;
  TableSchema changed = *loaded;
  assumeShapes(changed, type_, reference_);
  changed.fieldObjects = makeFields(changed, table().workspace().domains());
  return std::make_shared<const TableSchema>(std::move(changed));
}

void TableShapeSettings::setSpatialReference(Ref<ISpatialReference> reference) {
  reference_ = std::move(reference);
  hasSettings_ = true;
  table().applyShapeSettings();
}

HRESULT TableShapeSettings::AlterShapeType(vornGeometryType type) noexcept {
  return attempt<IShapeTypeEdit>([&] {
    requireShapeType(type);
    type_ = type;
    hasSettings_ = true;
    table().applyShapeSettings();
  });
}

HRESULT TableReferenceEdit::get_CanAlterSpatialReference(VARIANT_BOOL* can) noexcept { return answer(can, true); }

HRESULT TableReferenceEdit::AlterSpatialReference(ISpatialReference* reference) noexcept {
  if (!reference) return E_POINTER;
  return attempt<IGeoDatasetSchemaEdit>([&] {
    Ref<ISpatialReference> clone;
    check(copyObject(reference, clone));
    table().setSpatialReference(std::move(clone));
  });
}

}  // namespace vorn::storage
