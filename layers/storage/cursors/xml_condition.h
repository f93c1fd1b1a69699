// XPath conditions on XML columns.
#pragma once

#include <sqlite3.h>

namespace vorn::storage {

// Registers the SQL function vorn_xpath(document, expression). It returns 1 if the expression is true for
// the document, and 0 if it is false or the document is null, malformed or refused by parseWithNamespaces.
void registerXmlConditions(sqlite3* database);

}  // namespace vorn::storage
