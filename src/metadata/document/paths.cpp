// Reads and edits a document by path.
#include "framework/text/utf8.h"
#include "metadata/document/xml_property_set.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// The elements that a write by path goes to.
class WriteTargets {
 public:
  WriteTargets(const MetadataDocument& document, BSTR path, int32_t mode)
      : document_(document),
        expression_(document.forWriting(path)),
        mode_(mode),
        matches_(document.select(expression_)) {}

  bool isRuledOutByMode() const { return mode_ == (matches_.empty() ? vornXmlReplaceIfPresent : vornXmlAddIfAbsent); }
  bool areNew() const { return matches_.empty() || mode_ == vornXmlAddDuplicate; }

  // Calls `write` for each element. New ones are created first, and none of them remains after a failure.
  void forEach(const auto& write) const {
    AddedElements added;
    std::vector<XmlNode> created;
    if (areNew()) {
      created = document_.CreatePath(expression_, mode_ == vornXmlAddDuplicate, added);
      if (created.empty()) throw Failure(E_FAIL, u"The new elements do not match the path: " + toUtf16(expression_));
    }
    for (const XmlNode element : areNew() ? created : matches_) write(element);
    added.keep();
  }

 private:
  const MetadataDocument& document_;
  const std::string expression_;
  const int32_t mode_;
  const std::vector<XmlNode> matches_;
};

bool suitsPropertyType(VARTYPE value, int32_t type) {
  const bool isObject = isObjectType(value);
  switch (type) {
    case vornXmlBinaryEnclosure:
      return value == VT_BSTR;
    case vornXmlImage:
      return value == VT_BSTR || isObject;
    case vornXmlPicture:
    case vornXmlPictureStream:
      return isObject;
    default:
      return true;
  }
}

}  // namespace

HRESULT DocumentPaths::CountX(BSTR path, int32_t* count) noexcept {
  return produce<IXmlPropertySet>(count, [&]() -> std::optional<int32_t> {
    int32_t sum = 0;
    for (const XmlNode node : document().select(document().forReading(path))) {
      ++sum;
      XmlNode child = node.firstChild();
      while (child && !child.isElement() && (child = child.nextSibling())) ++sum;
    }
    return sum ? std::optional(sum) : std::nullopt;
  });
}

HRESULT DocumentPaths::SimpleGetProperty(BSTR path, BSTR* text) noexcept {
  return produce<IXmlPropertySet>(text, [&] {
    Variant values;
    check(entry<DocumentProperties>().GetProperty(path, &values));
    return firstTextOf(values);
  });
}

HRESULT DocumentPaths::GetXAttr(BSTR attribute, BSTR value, VARIANT_BOOL pathOnly, VARIANT* names,
                                VARIANT* values) noexcept {
  RETURN_IF_FAILED(clearOut(names, values));
  return attempt<IXmlPropertySet>([&] {
    return entry<DocumentProperties>().GetNamesAndValues(document().selectByAttribute("//*", attribute, value),
                                                         pathOnly ? EmbeddedFiles::NameOnly : EmbeddedFiles::Write,
                                                         DocumentProperties::ElementChildren::Name, *names, *values);
  });
}

HRESULT DocumentPaths::GetAttributeValues(BSTR path, BSTR attribute, VARIANT* values) noexcept {
  return produce<IXmlPropertySet2>(values, [&]() -> std::optional<Variant> {
    std::vector<Variant> found;
    for (const XmlNode node : document().find(document().forReading(path)))
      found.push_back(attributeValue(node, view(attribute)));
    return found.empty() ? std::nullopt : std::optional(arrayOfValues(std::move(found)));
  });
}

HRESULT DocumentPaths::RemoveComments(BSTR path, BSTR* xml) noexcept {
  return produce<IXmlPropertySet2>(xml, [&]() -> std::optional<BString> {
    if (!document().hasTree()) return std::nullopt;
    DeleteNodes(document().select("//comment()"), false);
    const XmlNode node = view(path).empty()   ? document().tree().document()
                         : view(path) == u"/" ? document().tree().root()
                                              : document().findOnly(document().forReading(path));
    return node ? std::optional<BString>(toUtf16(node.xml())) : std::nullopt;
  });
}

HRESULT DocumentPaths::SetPropertyX(BSTR path, const VARIANT* value, int32_t type, int32_t mode,
                                    VARIANT_BOOL markSync) noexcept {
  return attempt<IXmlPropertySet>([&] {
    if (!value || !suitsPropertyType(value->vt, type))
      throw Failure(E_INVALIDARG, u"The value does not suit the property type.");
    // A file or a stream is read only if the mode lets it be written. Reading may run a client's code, so no node is
    // kept across it.
    if (type != vornXmlText && WriteTargets(document(), path, mode).isRuledOutByMode()) return S_FALSE;
    const EncodedValue encoded(*value, type);
    const WriteTargets targets(document(), path, mode);
    if (targets.isRuledOutByMode()) return S_FALSE;
    const auto synchronizer =
        syncFlag_ || targets.areNew() ? MetadataAuthor::OverridingSynchronizer : MetadataAuthor::Synchronizer;
    targets.forEach([&](XmlNode each) { encoded.writeTo(each, markSync ? synchronizer : MetadataAuthor::Person); });
    return S_OK;
  });
}

HRESULT DocumentPaths::SetAttribute(BSTR path, BSTR attribute, const VARIANT* value, int32_t mode) noexcept {
  return attempt<IXmlPropertySet>([&] {
    const WriteTargets targets(document(), path, mode);
    if (targets.isRuledOutByMode()) return S_FALSE;
    const std::string name = toUtf8(view(attribute)), text = storedTextOf(value);
    requireXmlName(name);
    targets.forEach([&](XmlNode each) { each.setAttribute(name, text); });
    return S_OK;
  });
}

HRESULT DocumentPaths::DeletePropertyX(BSTR path) noexcept {
  return attempt<IXmlPropertySet>([&] { return DeleteNodes(document().select(document().forWriting(path)), false); });
}

HRESULT DocumentPaths::DeletePropertyXAttr(BSTR attribute, BSTR value, VARIANT_BOOL removeParent) noexcept {
  return attempt<IXmlPropertySet>(
      [&] { return DeleteNodes(document().selectByAttribute("//*", attribute, value), removeParent); });
}

HRESULT DocumentPaths::DeleteAttributeMatch(BSTR path, BSTR attribute, BSTR value, VARIANT_BOOL removeParent) noexcept {
  return attempt<IXmlPropertySet2>([&] {
    return DeleteNodes(document().selectByAttribute(document().forWriting(path), attribute, value), removeParent);
  });
}

}  // namespace vorn
