// Writes facts straight into the nodes of a metadata document. Writing many values through IXmlPropertySet is slow,
// because every call evaluates its path from the root. The functions throw on a failure.
//
//   const SyncWriter writer(document);
//   for (const XmlNode attribute : writer.select(u"eainfo/detailed[0]/attr"))
//     writer.write(attribute, "attrdomv/udom", text, vornXmlAddIfAbsent);
#pragma once

#include <vorn/metadata.h>

#include "framework/xml_tree/xml_tree.h"

namespace vorn {

// The Sync rule: an element with Sync="TRUE" belongs to the synchronizers, and any other to the person who wrote it.
enum class MetadataAuthor {
  Person,                  // may write every element, and removes the mark
  Synchronizer,            // may write only marked elements
  OverridingSynchronizer,  // may write every element, and marks it
};
// Applies the rule before an element is written. Returns false if the element must be left as it is.
[[nodiscard]] bool claimElement(XmlNode element, MetadataAuthor author);
// Marks an element that a synchronizer has just created.
void markSynchronized(XmlNode element);

// Returns the elements at a path below `parent` that consists only of names, in document order.
std::vector<XmlNode> elementsAt(XmlNode parent, std::string_view path);

class SyncWriter {
 public:
  // Throws E_NOINTERFACE unless the document is an XmlPropertySet, and E_UNEXPECTED if it has no root. The writer does
  // not follow a later load of the document, or a change of its sync flag.
  explicit SyncWriter(IXmlPropertySet& document);

  XmlNode root() const noexcept { return tree_->root(); }
  // Evaluates a path below the root, as SetPropertyX does. This frees the nodes that were removed before.
  std::vector<XmlNode> select(std::u16string_view path) const;
  // Applies the Sync rule for this document's synchronizers.
  [[nodiscard]] bool claim(XmlNode element) const { return claimElement(element, author_); }
  // Does what SetPropertyX does with a string and `markSync`, for a path below `parent` that consists only of names.
  // `mode` is vornXmlAddOrReplace or vornXmlAddIfAbsent. Characters that XML cannot hold become U+FFFD.
  void write(XmlNode parent, std::string_view path, std::u16string_view text,
             vornXmlWriteMode mode = vornXmlAddOrReplace) const;

 private:
  std::shared_ptr<XmlTree> tree_;
  MetadataAuthor author_;
};

namespace FdaCoreUtil {
// Like SyncWriter::write, including the Sync rule, but sets an attribute of the elements instead of their text.
void UpdateAttributeX(const SyncWriter& document, XmlNode parent, std::string_view path, std::string_view attribute,
                      std::u16string_view value);
}  // namespace FdaCoreUtil

}  // namespace vorn
