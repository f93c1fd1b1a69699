// The columns of the table of items, as flags.
#pragma once

#include <string_view>

#include <vorn/names.h>

namespace vorn {
struct ICatalogItem;
}

namespace vorn::catalog {

enum ItemColumns : uint32_t {
  TypeColumn = 1 << 0,
  NameColumn = 1 << 1,
  PhysicalNameColumn = 1 << 2,
  PathColumn = 1 << 3,
  UrlColumn = 1 << 4,
  Subtype1Column = 1 << 5,
  Subtype2Column = 1 << 6,
  Info1Column = 1 << 7,
  Info2Column = 1 << 8,
  DefinitionColumn = 1 << 9,
  DocumentationColumn = 1 << 10,
  PropertiesColumn = 1 << 11,
  ShapeColumn = 1 << 12,
  ItemInfoColumn = 1 << 13,
};

struct ICatalogItemColumns : IUnknown {
  static constexpr Guid iid{"9B0D7C52-3E61-4F0A-8E4B-6C1A75D3F204"};
  // Those that the item has read, or has new values for. A new row gets all of them.
  virtual HRESULT get_KnownColumns(uint32_t* columns) noexcept = 0;
  // Those that were set since the item was read or stored. An update writes only these, so that it keeps what others
  // have changed meanwhile. They stay changed after an update that may be rolled back.
  virtual HRESULT get_ChangedColumns(uint32_t* columns) noexcept = 0;

  // The documentation and the item information are read at their first use. This reads them for a copy that will be
  // added. If a client has added the original before, these are the values that it was added with.
  virtual HRESULT ReadLateColumns() noexcept = 0;
  // Call this for the original, after its copy was added. The next use of the two columns then reads the copy's row.
  // Only a document that a client has got from the item, or given to it, stays.
  virtual HRESULT StandForCopy(ICatalogItem* copy, IName* workspace, std::u16string_view catalogName) noexcept = 0;
};

}  // namespace vorn::catalog
