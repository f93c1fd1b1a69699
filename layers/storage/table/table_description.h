// The description of a table from which a validator reads the attribute rules in a file with a catalog.
#pragma once

#include <vorn/class_data_elements.h>

#include "storage/schema/attribute_rules.h"
#include "storage/table/table_entry.h"

namespace vorn::storage {

// The description is made from the engine tables. It holds the table's name, its subtypes and the domains of its
// attribute rules. Changes of other properties have no effect.
class TableDescription : public TableEntry<TableDescription, IClassDataElement> {
 public:
  HRESULT get_DataElement(IDataElement** element) noexcept override;
  HRESULT EditDataElement(IDataElementEditor* editor) noexcept override;

 private:
  Ref<IDataElement> describeRules(const SubtypeDomains& rules);
  SubtypeDomains rulesIn(IDataElement& element);
};

}  // namespace vorn::storage
