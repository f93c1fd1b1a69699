// Converts the data elements of tables between their two forms. The short form, in which a catalog stores them,
// describes the fields by IFieldInfo objects; the other one has the fields themselves.
#pragma once

#include <vorn/data_elements.h>
#include <vorn/tables.h>

namespace vorn::MerivalUtil {

// Both return a converted copy. An element that is in the wanted form already, or that describes no table, is itself
// the result.
HRESULT DataElementInfoFromDataElement(IDataElement* element, IDataElement** info) noexcept;
// `table` is the table that the element describes.
HRESULT DataElementFromDataElementInfo(IDataElement* info, ITable* table, IDataElement** element) noexcept;

}  // namespace vorn::MerivalUtil
