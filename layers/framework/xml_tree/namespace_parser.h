// Parses documents for XSLT and for XPath with namespaces, which an XmlTree lacks.
#pragma once

#include <libxml/tree.h>

#include <memory>
#include <string_view>

namespace vorn::libxml {

struct FreeDocument {
  void operator()(xmlDoc* document) const noexcept { xmlFreeDoc(document); }
};
using Document = std::unique_ptr<xmlDoc, FreeDocument>;

// The input is untrusted. Style sheets often declare entities such as "nbsp", so internal ones are replaced by their
// text, up to a limit. Nothing external is loaded. Throws XmlSyntaxError if the document cannot be read. `options` are
// further ones of libxml2. The new document shares the dictionary unless that is null.
Document parseWithNamespaces(std::string_view xml, int options = 0, xmlDict* dictionary = nullptr);

}  // namespace vorn::libxml
