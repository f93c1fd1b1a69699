// Loads and saves an XmlTree. The functions throw on a failure.
//
// The input is untrusted. A document type is kept, but nothing that it refers to is loaded, its default attributes
// are not applied, and a declaration of an entity is an error. White space between elements is dropped, unless there is
// text beside them.
#pragma once

#include <vorn/errors.h>

#include "framework/documents/document_error.h"
#include "framework/xml_tree/xml_tree.h"
#include "platform/failure.h"

namespace vorn {

// error::XmlNotParsed. The message is the reason, without the position.
struct XmlSyntaxError : Failure {
  XmlSyntaxError(XmlPosition position, std::string_view reason);
  XmlPosition position;
};

// Parses UTF-8, whatever encoding the declaration names.
std::shared_ptr<XmlTree> parseXmlText(std::string_view text);
// Whether parseXmlText accepts the text.
bool isReadableXml(std::string_view text);

// Parses bytes in the encoding that their byte order mark or their declaration gives. If `size` is not null, other data
// may follow the document, and it receives the length up to the end of the root, or of the last comment or processing
// instruction after it.
std::shared_ptr<XmlTree> parseXmlBytes(std::string_view bytes, size_t* size);
// Returns the document in the encoding that its declaration names, or in UTF-8 if that is unknown. Nothing follows its
// last node.
std::string xmlBytesOf(const XmlTree& tree);
// The same in another encoding, without a byte order mark. A declaration that names an encoding is adjusted.
enum class XmlEncoding { Ascii, Utf16LittleEndian };
std::string xmlBytesOf(const XmlTree& tree, XmlEncoding encoding);

}  // namespace vorn
