// The parser behind xml_loading.h, private to this directory.
#pragma once

#include "framework/xml_tree/xml_loading.h"

namespace vorn {

// Parses UTF-8. If `size` is not null, other data may follow the document, and it receives the document's length.
std::shared_ptr<XmlTree> parseXmlTree(std::string_view text, size_t* size);

}  // namespace vorn
