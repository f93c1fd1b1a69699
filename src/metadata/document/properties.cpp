// A document as a property set. An element gives one value for each child, or one of its own if it has no children.
#include "framework/text/utf8.h"
#include "metadata/document/xml_property_set.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// GetProperty also compares the caller's expression with this text, to recognize a request for the
// whole document.
constexpr std::string_view kEveryElement = "//*";

// An element without children adds one value, its own, and the filter is not asked. Otherwise each
// child that passes the filter adds one, so an element whose children are all filtered out adds
// nothing. If all pass, <a>x<b/></a> gives "x" and the name "b".
void appendValuesOf(XmlNode element, EmbeddedFiles files, const auto& includesChild, std::vector<Variant>& values) {
  const vornXmlPropertyType type = propertyTypeOf(element);
  if (!element.firstChild()) values.push_back(ReadValue(element, type, files));
  for (XmlNode child = element.firstChild(); child; child = child.nextSibling())
    if (includesChild(child, type))
      values.push_back(child.isElement() ? Variant(toUtf16(child.name())) : ReadValue(child, type, files));
}

}  // namespace

Variant arrayOfValues(std::vector<Variant> values) {
  Variant array = makeArray(VT_VARIANT, values.size());
  // Each detach hands the content over to the array, which then owns it. The emptied Variants in
  // the vector release nothing when they go.
  std::ranges::transform(values, elementsOf<VARIANT>(array).begin(), &Variant::detach);
  return array;
}

HRESULT DocumentProperties::GetProperty(BSTR name, VARIANT* values) noexcept {
  return produce<IPropertySet>(values, [&]() -> std::optional<Variant> {
    const std::string expression = document().forReading(name);
    const std::vector<XmlNode> elements = document().find(expression);
    // No match is told by an empty optional and not by an array of length 0.
    if (elements.empty()) return std::nullopt;
    const auto includesChild = [&](XmlNode child, vornXmlPropertyType type) {
      const bool isPicture = type == vornXmlPicture || type == vornXmlPictureStream;
      return !isPicture || child.isElement() || expression != kEveryElement;
    };
    std::vector<Variant> found;
    found.reserve(elements.size());
    for (const XmlNode element : elements) appendValuesOf(element, EmbeddedFiles::Write, includesChild, found);
    return arrayOfValues(std::move(found));
  });
}

HRESULT DocumentProperties::GetProperties(const VARIANT* names, VARIANT* values) noexcept {
  return produce<IPropertySet>(values, [&] {
    if (!names || names->vt != (VT_ARRAY | VT_BSTR)) throw Failure(E_INVALIDARG);
    std::vector<Variant> found;
    // Each name gets an entry of its own, which is itself an array if elements were found. A
    // failure for one name throws, so the caller then gets no values at all.
    for (BSTR name : elementsOf<BSTR>(*names)) check(GetProperty(name, &found.emplace_back()));
    return found.empty() ? Variant() : arrayOfValues(std::move(found));
  });
}

HRESULT DocumentProperties::GetAllProperties(VARIANT* names, VARIANT* values) noexcept {
  // Both results are cleared first, so they are defined even if the selection below throws or
  // finds nothing.
  RETURN_IF_FAILED(clearOut(names, values));
  return attempt<IPropertySet>([&] {
    return GetNamesAndValues(document().select(kEveryElement), EmbeddedFiles::Write, ElementChildren::Skip, *names,
                             *values);
  });
}

HRESULT DocumentProperties::GetNamesAndValues(const std::vector<XmlNode>& nodes, EmbeddedFiles files,
                                              ElementChildren elements, VARIANT& names, VARIANT& values) {
  if (nodes.empty()) return S_FALSE;
  const auto includesChild = [&](XmlNode child, vornXmlPropertyType) {
    return elements == ElementChildren::Name || !child.isElement();
  };
  std::vector<Variant> paths, found;
  for (const XmlNode node : nodes) {
    const std::string path = document().GetRelativePath(node);
    // A node without a relative path adds neither a path nor a value.
    if (path.empty()) continue;
    appendValuesOf(node, files, includesChild, found);
    // Repeats the path for each value that this node has added, which keeps both arrays equally
    // long. If there were 3 values and the node added 2, the paths grow from 3 to 5 and the new
    // two are this path. A node that added none changes nothing.
    paths.resize(found.size(), toUtf16(path));
  }
  // Both arrays are built before either result is stored. If the second one throws, this Variant
  // still releases the first.
  Variant pathArray = arrayOfValues(std::move(paths));
  values = arrayOfValues(std::move(found)).detach();
  names = pathArray.detach();
  return S_OK;
}

HRESULT DocumentProperties::SetProperty(BSTR name, const VARIANT* value) noexcept {
  return entry<DocumentPaths>().SetPropertyX(name, value, vornXmlText, vornXmlAddOrReplace, VARIANT_FALSE);
}

HRESULT DocumentProperties::SetProperties(const VARIANT* names, const VARIANT* values) noexcept {
  // Only exact array types are accepted: names as strings, values as VARIANT. An array of strings
  // as values is refused too.
  if (!names || !values || names->vt != (VT_ARRAY | VT_BSTR) || values->vt != (VT_ARRAY | VT_VARIANT))
    return refuse<IPropertySet>(E_INVALIDARG);
  const auto paths = elementsOf<BSTR>(*names);
  const auto given = elementsOf<VARIANT>(*values);
  if (paths.size() != given.size()) return refuse<IPropertySet>(E_INVALIDARG);
  // The pairs are set in order and the first failure ends the loop. If the third of five fails,
  // the first two stay set.
  for (size_t i = 0; i < paths.size(); ++i) RETURN_IF_FAILED(SetProperty(paths[i], &given[i]));
  return S_OK;
}

HRESULT DocumentProperties::RemoveProperty(BSTR name) noexcept { return entry<DocumentPaths>().DeletePropertyX(name); }

}  // namespace vorn
