// Applies XSLT style sheets.
#pragma once

#include <string>
#include <string_view>

#include "framework/xml_tree/xml_tree.h"

namespace vorn {

struct OutputEncoding {
  const char* name = "UTF-8";
  bool overridesStyleSheet = false;  // otherwise it is used only if the style sheet names no known encoding
};

// Returns the output of a style sheet, which is given as a path or a file URL. Throws XmlSyntaxError if that cannot be
// read or parsed, and E_FAIL if it is not valid XSLT or fails.
//
// Neither the style sheet nor the document is trusted. The style sheet can read the regular files in and below its
// own folder. Any other read, and any write, ends the transformation with E_ACCESSDENIED. A style sheet is a program:
// the depth of its recursion is limited, but its running time and memory are not.
std::string applyStyleSheet(std::u16string_view styleSheet, const XmlTree& tree, OutputEncoding encoding);

}  // namespace vorn
