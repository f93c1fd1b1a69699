// A condition on an XML column, given by an XPath expression.
#include <vorn/query.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"

namespace vorn {

class XMLFilterDef final
    : public Implements<XMLFilterDef, IFilterDef, IXMLFilterDef, ClonedAs<IXMLFilterDef>, Streamed,
                        Also<IPersist, IPersistStream>, SinceDocumentVersion<2>, SinceXmlNamespace<2>, XmlDocumented> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_XMLFilterDef, .name = u"XMLFilterDef", .xmlType = u"XMLFilterDef"};
  static const StreamForm<XMLFilterDef> streamForm;
  static const DocumentForm<XMLFilterDef> documentForm;

  HRESULT assign(IXMLFilterDef& source) {
    assignAll(Assignment{fieldName_, ask(source, &IXMLFilterDef::get_FieldName).str()},
              Assignment{expression_, ask(source, &IXMLFilterDef::get_Expression).str()});
    dirty_ = true;
    return S_OK;
  }
  bool isEqual(IXMLFilterDef& other) {
    return fieldName_ == ask(other, &IXMLFilterDef::get_FieldName).view() &&
           expression_ == ask(other, &IXMLFilterDef::get_Expression).view();
  }

  HRESULT get_FieldName(BSTR* name) noexcept override { return answer(name, fieldName_); }
  HRESULT put_FieldName(BSTR name) noexcept override { return set(fieldName_, name); }
  HRESULT get_Expression(BSTR* expression) noexcept override { return answer(expression, expression_); }
  HRESULT put_Expression(BSTR expression) noexcept override { return set(expression_, expression); }

  // Load leaves the dirty flag unchanged, and Save always clears it.
  HRESULT Load(IStream* stream) noexcept override { return stream ? streamForm.load(*this, stream) : E_POINTER; }
  HRESULT Save(IStream* stream, int32_t) noexcept override { return Streamed::Body<XMLFilterDef>::Save(stream, true); }
  HRESULT GetSizeMax(uint64_t* size) noexcept override {
    constexpr size_t kOverhead = 10;  // the version and the two string lengths
    return answer(size, (fieldName_.size() + expression_.size()) * sizeof(char16_t) + kOverhead);
  }

 private:
  std::u16string fieldName_, expression_;
};

const StreamForm<XMLFilterDef> XMLFilterDef::streamForm({1}, {&XMLFilterDef::fieldName_, &XMLFilterDef::expression_},
                                                        1);

const DocumentForm<XMLFilterDef> XMLFilterDef::documentForm = {
    {u"FieldName", nullptr, &XMLFilterDef::fieldName_},
    {u"Expression", nullptr, &XMLFilterDef::expression_},
};

}  // namespace vorn
