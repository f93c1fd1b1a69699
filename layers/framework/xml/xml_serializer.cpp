// Connects objects to the streaming writer and reader.
#include <map>

#include "framework/xml/xml_names.h"
#include "framework/xml/xml_reader.h"
#include "framework/xml/xml_writer.h"
#include "platform/answer.h"

namespace vorn {

class XMLFlags final : public Implements<XMLFlags, IXMLFlags> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_XMLFlags, .name = u"XMLFlags"};

  HRESULT SetFlag(BSTR name, VARIANT_BOOL value) noexcept override {
    return guard([&] { flags_[std::u16string(view(name))] = value != VARIANT_FALSE; });
  }
  HRESULT GetFlag(BSTR name, VARIANT_BOOL* value) noexcept override {
    RETURN_IF_FAILED(clearOut(value));
    const auto found = flags_.find(view(name));
    return found == flags_.end() ? S_FALSE : answer(value, found->second);
  }

 private:
  std::map<std::u16string, bool, std::less<>> flags_;
};

class XMLSerializer final : public Implements<XMLSerializer, IXMLSerializer> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_XMLSerializer, .name = u"XMLSerializer"};

  HRESULT WriteObject(IXMLWriter* writer, IPropertySet* properties, IXMLFlags* flags, BSTR name, BSTR uri,
                      IUnknown* object) noexcept override {
    if (!writer || (!object && view(name).empty())) return E_POINTER;
    if (const auto element = query<IXMLObjectElement>(object))
      return element->WriteXMLElement(writer, properties, flags, name, uri);
    auto* own = implementationOf<XMLWriter>(writer);
    if (!own) return refuse<IXMLSerializer>(E_INVALIDARG, u"The writer was not created by this library.");
    return own->writeObject(object, XmlContext(properties, flags), view(name), view(uri));
  }

  HRESULT ReadObject(IXMLReader* reader, IPropertySet* properties, IXMLFlags* flags,
                     IUnknown** object) noexcept override {
    return produce<IXMLSerializer>(object, [&] {
      if (!reader) throw Failure(E_POINTER);
      auto* own = implementationOf<XMLReader>(reader);
      if (!own) throw Failure(E_INVALIDARG, u"The reader was not created by this library.");
      if (const auto element = createSelfReading(own->currentElement())) {
        check(element->ReadXMLElement(reader, properties, flags));
        return query<IUnknown>(element);
      }
      Ref<IUnknown> read;
      check(deserializeObject(own->readTree(), XmlContext(properties, flags), read));
      return read;
    });
  }

 private:
  // Returns a new object if the element's class implements IXMLObjectElement, otherwise null.
  Ref<IXMLObjectElement> createSelfReading(const XmlElement& element) {
    Guid clsid;
    if (element.isNull || !findXmlType(element.type ? element.type : element.name, clsid) || clsid == lastPlainClass_)
      return nullptr;
    Ref<IXMLObjectElement> made;
    if (create(clsid, made) == E_NOINTERFACE) lastPlainClass_ = clsid;
    return made;
  }

  Guid lastPlainClass_;  // saves creating every object of a long list twice
};

}  // namespace vorn
