// Conditions on what stands in XML columns.
#pragma once

#include <sqlite3.h>

namespace vorn::storage {

// Gives a database the function vorn_xpath(document, expression): 1 when the expression holds for the
// document, 0 when it doesn't or when there is no readable document.
void registerXmlConditions(sqlite3* database);

}  // namespace vorn::storage
