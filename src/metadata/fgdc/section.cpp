/*
 * Keeps two kinds of content apart in one XML tree: text marked as the synchronizer's, and
 * whatever else an element holds. Section finds or creates elements below its own and passes text
 * on to the SyncWriter, while withdrawal runs the other way, from marked text up through the
 * elements left with nothing. Series pairs a caller's entries with existing children by position,
 * and KeyedSeries by key text. Both drop a child from their unvisited ones as next() returns it,
 * so finish() has to follow the last next(), or facts still in use would be withdrawn.
 */
#include "metadata/fgdc/section.h"

#include <fmt/format.h>

#include "framework/text/upper_case.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/values/variant.h"

namespace vorn::fgdc {
namespace {

bool isBlank(XmlNode node) { return node.name() == "#text" && trimmed(node.text()).empty(); }
bool isMarked(XmlNode element) { return claimElement(element, MetadataAuthor::Synchronizer); }
// Setting an attribute leaves the mark in place. No fact that can be withdrawn has an attribute of its own.
bool hasOwnAttributes(XmlNode element) { return !selectFrom(element, "@*[name() != 'Sync']").empty(); }
bool isKey(XmlNode node) { return node.name() == kSubtypeKey || node.name() == kSubtypeFieldKey; }

// Whether nothing would be lost with the element, apart from the child `except`.
bool holdsNothing(XmlNode element, XmlNode except = {}) {
  for (XmlNode child = element.firstChild(); child; child = child.nextSibling())
    if (child != except && !isBlank(child)) return false;
  return !hasOwnAttributes(element);
}

// Removes the text of marked elements, and the elements that hold nothing else. An entry that remains keeps its key,
// which says what the remaining text is about. Returns whether `element` was removed.
bool withdrawFacts(XmlNode element) {
  const bool isFact = isMarked(element);
  bool heldFacts = isFact;
  XmlNode key;
  // The next sibling is read first, because the child may be detached before the loop moves on.
  for (XmlNode child = element.firstChild(), next; child; child = next) {
    next = child.nextSibling();
    if (!child.isElement()) {
      if (isFact && child.name() == "#text") child.remove();
    } else if (!key && isKey(child)) {
      key = child;
    } else {
      heldFacts |= withdrawFacts(child);
    }
  }
  // The key goes last, and only if it is all that is left: an entry with a marked key and one
  // marked fact loses both and then goes itself, but a note by a person keeps the key too.
  if (key && holdsNothing(element, key)) heldFacts |= withdrawFacts(key);
  // An element that was empty from the start held no facts, so it stays.
  if (!heldFacts || !holdsNothing(element)) return false;
  element.remove();
  return true;
}

std::u16string keyTextOf(XmlNode key) { return MakeUpper(toUtf16(trimmed(key.text()))); }

}  // namespace

std::u16string textOf(int64_t number) { return toUtf16(fmt::format_int(number).c_str()); }
std::u16string textOf(double number, int decimals) { return toUtf16(fmt::format("{:.{}f}", number, decimals)); }

std::u16string textOf(const VARIANT& value) {
  Variant text;
  check(convertValue(&text, &value, VT_BSTR));
  return std::u16string(view(text.bstrVal));
}

std::u16string_view nameOrEmpty(NamedValues names, int32_t code) {
  const char16_t* name = nameOf(names, code);
  return name ? name : u"";
}

Section Section::part(std::string_view path) const {
  if (const auto matches = elementsAt(element_, path); !matches.empty()) return at(matches.front());
  const size_t slash = path.rfind('/');
  if (slash == path.npos) return at(element_.addElement(path));
  // With only "a" present, "a/b/c" recurses up to "a", then adds "b" and below it "c".
  return at(part(path.substr(0, slash)).element_.addElement(path.substr(slash + 1)));
}

// The index counts within one parent, and an existing item beats a new one: with parents of one
// and two items, index 1 returns the second item of the second parent, though the first parent
// could be extended.
Section Section::item(std::string_view path, std::string_view name, int32_t index) const {
  XmlNode extensible;  // the first parent that has exactly `index` items
  for (const XmlNode parent : elementsAt(element_, path)) {
    int32_t count = 0;
    for (XmlNode child = parent.child(name); child; child = child.nextSibling(name))
      if (count++ == index) return at(child);
    if (!extensible && count == index) extensible = parent;
  }
  if (index == 0) extensible = part(path).element_;
  if (!extensible) throw Failure(E_FAIL, u"The index of the fact leaves a gap: " + textOf(index));
  return at(extensible.addElement(name));
}

void Section::setName(std::u16string_view name) const { element_.setAttribute("Name", toUtf8(name)); }

void Section::remove(std::string_view path) const {
  for (const XmlNode match : elementsAt(element_, path)) match.remove();
}

void Section::withdraw(std::string_view path) const {
  for (const XmlNode match : elementsAt(element_, path)) {
    // Taken before the match is detached. The climb below stops at the section's own element,
    // which is never removed.
    XmlNode parent = match.parent();
    if (!withdrawFacts(match)) continue;
    while (parent != element_ && holdsNothing(parent)) std::exchange(parent, parent.parent()).remove();
  }
}

Section Series::next() {
  if (!next_) return parent_.at(parent_.element().addElement(name_));
  return parent_.at(std::exchange(next_, next_.nextSibling(name_)));
}

void Series::finish() {
  while (next_) withdrawFacts(next().element());
}

KeyedSeries::KeyedSeries(const Section& parent, std::string_view name, std::string_view keyName)
    : parent_(parent), name_(name) {
  for (const XmlNode entry : elementsAt(parent.element(), name))
    if (const XmlNode key = entry.child(keyName)) unvisited_.emplace(keyTextOf(key), entry);
}

Section KeyedSeries::next(std::u16string_view key) {
  const std::u16string wanted = MakeUpper(key);
  // Among equal keys lower_bound finds the entry inserted first, and extract() keeps finish() from
  // withdrawing it.
  if (const auto found = unvisited_.lower_bound(wanted); found != unvisited_.end() && found->first == wanted)
    last_ = unvisited_.extract(found).mapped();
  else
    last_ = parent_.element().addElement(name_, last_ ? last_.nextSibling() : parent_.element().child(name_));
  return parent_.at(last_);
}

void KeyedSeries::finish() {
  for (const auto& [key, entry] : std::exchange(unvisited_, {})) withdrawFacts(entry);
}

}  // namespace vorn::fgdc
