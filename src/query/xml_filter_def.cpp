// A condition on an XML column, given by an XPath expression.
#include "core/persistence.h"
#include "interfaces/query.h"

namespace vorn {

// The state is two strings, and copying, comparing, the size estimate, the stream form and the
// document form each name both. A new member has to be added to each of them, or it is lost on
// that path.
class XMLFilterDef final
    : public Implements<XMLFilterDef, IFilterDef, IXMLFilterDef, Cloned, Streamed, Also<IPersist, IPersistStream>,
                        SinceDocumentVersion<2>, IXMLVersionSupport, XmlDocumented> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_XMLFilterDef, .name = u"XMLFilterDef", .xmlType = u"XMLFilterDef"};
  static const StreamForm<XMLFilterDef> streamForm;
  static const DocumentForm<XMLFilterDef> documentForm;

  HRESULT copyTo(XMLFilterDef& target) {
    target.fieldName_ = fieldName_;
    target.expression_ = expression_;
    // The target now differs from what it last saved or loaded, so it counts as changed.
    target.dirty_ = true;
    return S_OK;
  }
  bool isEqual(const XMLFilterDef& other) const noexcept {
    return fieldName_ == other.fieldName_ && expression_ == other.expression_;
  }
  HRESULT Assign(IClone* source) noexcept override {
    // A source of another class gets E_POINTER here, before the general Assign sees it.
    return implementationOf<XMLFilterDef>(source) ? Cloned::Body<XMLFilterDef>::Assign(source) : E_POINTER;
  }

  HRESULT get_FieldName(BSTR* name) noexcept override { return answer(name, fieldName_); }
  HRESULT put_FieldName(BSTR name) noexcept override { return set(fieldName_, name); }
  HRESULT get_Expression(BSTR* expression) noexcept override { return answer(expression, expression_); }
  HRESULT put_Expression(BSTR expression) noexcept override { return set(expression_, expression); }

  // The caller's second argument is ignored, and the shared Save receives true in its place.
  HRESULT Save(IStream* stream, int32_t) noexcept override { return Streamed::Body<XMLFilterDef>::Save(stream, true); }
  HRESULT GetSizeMax(uint64_t* size) noexcept override {
    // Two bytes per UTF-16 unit plus a fixed 10: "Doc" and "/a/b" give 7 * 2 + 10 = 24.
    return answer(size, (fieldName_.size() + expression_.size()) * sizeof(char16_t) + 10);
  }
  HRESULT get_MinNamespaceSupported(BSTR* uri) noexcept override {
    return answer(uri, std::u16string_view(c_xml_ns_vorn_92));
  }

 private:
  HRESULT set(std::u16string& member, BSTR text) noexcept {
    // Set before the text is stored, so even an equal text or a failed store marks the object as
    // changed.
    dirty_ = true;
    return keep(member, text);
  }

  std::u16string fieldName_, expression_;
};

// The order of the members is the order in the stream. Swapping them would exchange the two
// strings when existing streams are read.
const StreamForm<XMLFilterDef> XMLFilterDef::streamForm({1}, {&XMLFilterDef::fieldName_, &XMLFilterDef::expression_});

const DocumentForm<XMLFilterDef> XMLFilterDef::documentForm = {
    {u"FieldName", nullptr, &XMLFilterDef::fieldName_},
    {u"Expression", nullptr, &XMLFilterDef::expression_},
};

}  // namespace vorn
