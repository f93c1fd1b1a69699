// Tables that the library creates from a description.
#pragma once

#include <span>
#include <string_view>

#include <vorn/schema.h>
#include <vorn/workspace.h>

namespace vorn {

struct ColumnDef {
  const char16_t* name;
  vornFieldType type;
};
struct IndexDef {
  const char16_t* column;
  const char16_t* secondColumn = nullptr;
};
struct TableDef {
  std::span<const ColumnDef> columns;
  std::span<const IndexDef> indexes;
};

namespace MerivalUtil {
// Creates the table with its indexes. A geometry column holds polygons in WGS 84.
HRESULT DefineTable(IWorkspace* workspace, const TableDef& definition, std::u16string_view name) noexcept;
}  // namespace MerivalUtil

}  // namespace vorn
