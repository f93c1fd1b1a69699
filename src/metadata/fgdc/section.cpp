#include "metadata/fgdc/section.h"

#include <fmt/format.h>

#include <algorithm>

#include "framework/text/display_text.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"

namespace vorn::fgdc {
namespace {

bool isBlank(XmlNode node) { return node.name() == "#text" && trimmed(node.text()).empty(); }

// Removes the marked elements, and the elements that hold nothing else. Returns whether `element` was removed.
bool withdrawFacts(XmlNode element) {
  bool heldFacts = false, holdsMore = false;
  if (!claimElement(element, MetadataAuthor::Synchronizer)) {
    for (XmlNode child = element.firstChild(), next; child; child = next) {
      next = child.nextSibling();
      if (child.isElement() && withdrawFacts(child))
        heldFacts = true;
      else if (!isBlank(child))
        holdsMore = true;
    }
    if (!heldFacts || holdsMore) return false;
  }
  element.remove();
  return true;
}

}  // namespace

std::u16string textOf(int64_t number) { return toUtf16(fmt::format_int(number).c_str()); }
std::u16string textOf(double number, int decimals) { return toUtf16(fmt::format("{:.{}f}", number, decimals)); }

std::u16string displayTextOf(const VARIANT& value) {
  Variant text;
  check(VariantToDisplayText(&text, &value));
  return std::u16string(view(text.bstrVal));
}

std::u16string_view nameOf(int32_t code, std::span<const CodeName> names) {
  const auto found = std::ranges::find(names, code, &CodeName::code);
  return found == names.end() ? std::u16string_view() : found->name;
}

Section Section::part(std::string_view path) const {
  if (const auto matches = elementsAt(element_, path); !matches.empty()) return at(matches.front());
  const size_t slash = path.rfind('/');
  if (slash == path.npos) return at(element_.addElement(path));
  return at(part(path.substr(0, slash)).element_.addElement(path.substr(slash + 1)));
}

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
  for (const XmlNode match : elementsAt(element_, path)) withdrawFacts(match);
}

Section Series::next() {
  if (!next_) return parent_.at(parent_.element().addElement(name_));
  return parent_.at(std::exchange(next_, next_.nextSibling(name_)));
}

void Series::finish() {
  while (next_) withdrawFacts(next().element());
}

}  // namespace vorn::fgdc
