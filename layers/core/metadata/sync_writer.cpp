#include "core/metadata/sync_writer.h"

#include <algorithm>

#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/values/valid_utf8.h"

namespace vorn {
namespace {

constexpr std::string_view kSyncAttribute = "Sync", kSyncMark = "TRUE";

// Splits "a/b/c" into "a" and "b/c".
std::pair<std::string_view, std::string_view> splitFirstName(std::string_view path) {
  const size_t slash = path.find('/');
  return {path.substr(0, slash), slash == path.npos ? "" : path.substr(slash + 1)};
}

// Calls `visit` for every element at the path. Returns whether there is one.
template <class Visit>
bool visitMatches(XmlNode parent, std::string_view path, const Visit& visit) {
  if (path.empty()) return visit(parent), true;
  const auto [name, rest] = splitFirstName(path);
  bool found = false;
  for (XmlNode child = parent.child(name); child; child = child.nextSibling(name))
    found |= visitMatches(child, rest, visit);
  return found;
}

// Creates a path that has no match, below every match of its existing steps.
template <class Fill>
void createMarked(AddedElements& added, XmlNode parent, std::string_view path, const Fill& fill) {
  if (path.empty()) {
    markSynchronized(parent);
    return fill(parent);
  }
  const auto [name, rest] = splitFirstName(path);
  XmlNode child = parent.child(name);
  if (!child) child = added.add(parent, name);
  for (; child; child = child.nextSibling(name)) createMarked(added, child, rest, fill);
}

// Calls `fill` for the matches that the mode and the Sync rule allow, or for new elements if there is no match.
template <class Fill>
void fillMatches(const SyncWriter& writer, XmlNode parent, std::string_view path, vornXmlWriteMode mode,
                 const Fill& fill) {
  const auto replace = [&](XmlNode element) {
    if (mode != vornXmlAddIfAbsent && writer.claim(element)) fill(element);
  };
  if (visitMatches(parent, path, replace)) return;
  AddedElements added;
  createMarked(added, parent, path, fill);
  added.keep();
}

// An alias or a description may contain any character. Refusing one would end the fact halfway, without the remaining
// fields, and the manager of the synchronizers reports no failures.
std::string storableText(std::u16string_view text) {
  const auto isForbidden = [](char16_t c) { return c < 0x20 ? c != u'\t' && c != u'\n' && c != u'\r' : c >= 0xFFFE; };
  const std::string utf8 = toUtf8(text);
  if (std::ranges::none_of(text, isForbidden) && isWellFormed(utf8)) return utf8;
  std::u16string replaced(text);
  std::ranges::replace_if(replaced, isForbidden, u'\uFFFD');
  return toValidUtf8(replaced);
}

}  // namespace

bool claimElement(XmlNode element, MetadataAuthor author) {
  if (author == MetadataAuthor::Synchronizer) return element.attribute(kSyncAttribute) == kSyncMark;
  if (author == MetadataAuthor::Person)
    element.removeAttribute(kSyncAttribute);
  else
    markSynchronized(element);
  return true;
}

void markSynchronized(XmlNode element) { element.setAttribute(kSyncAttribute, kSyncMark); }

std::vector<XmlNode> elementsAt(XmlNode parent, std::string_view path) {
  std::vector<XmlNode> matches;
  visitMatches(parent, path, [&](XmlNode element) { matches.push_back(element); });
  return matches;
}

SyncWriter::SyncWriter(IXmlPropertySet& document) {
  const auto nodes = query<IXmlPropertySetImpl>(&document);
  const auto flags = query<IXmlPropertySet2>(&document);
  if (!nodes || !flags) throw Failure(E_NOINTERFACE);
  const Ref<IUnknown> handle = ask(*nodes, &IXmlPropertySetImpl::get_Document);
  const XmlNode top = XmlNode::ofHandle(handle.get());
  if (!top || !top.tree().root()) throw Failure(E_UNEXPECTED, u"There is no metadata document.");
  tree_ = top.tree().shared_from_this();
  author_ = ask(*flags, &IXmlPropertySet2::get_SyncFlag) ? MetadataAuthor::OverridingSynchronizer
                                                         : MetadataAuthor::Synchronizer;
}

std::vector<XmlNode> SyncWriter::select(std::u16string_view path) const {
  return selectFrom(tree_->document(), "*/" + toUtf8(path));
}

void SyncWriter::write(XmlNode parent, std::string_view path, std::u16string_view text, vornXmlWriteMode mode) const {
  const std::string utf8 = storableText(text);
  fillMatches(*this, parent, path, mode, [&](XmlNode element) { element.setText(utf8); });
}

void FdaCoreUtil::UpdateAttributeX(const SyncWriter& document, XmlNode parent, std::string_view path,
                                   std::string_view attribute, std::u16string_view value) {
  const std::string utf8 = storableText(value);
  fillMatches(document, parent, path, vornXmlAddOrReplace,
              [&](XmlNode element) { element.setAttribute(attribute, utf8); });
}

}  // namespace vorn
