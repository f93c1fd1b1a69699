// One XML tag that an index covers, and the data type under which it is indexed.
#include "schema/indexes/xml_index_parts.h"

namespace vorn {

// Holds the name, data type, location alias and description of one tag, and lets them be read,
// changed, cloned, compared and persisted. The alias is the one value with a range rule: its
// setter does not let it go below 0, and assign uses that setter. The stream form covers all four
// members, while the XML form omits an alias of 0 and restores it as the default on reading.
class XMLIndexTag final
    : public Implements<XMLIndexTag, IXMLIndexTag, ClonedAs<IXMLIndexTag>, XmlDocumented,
                        SinceXmlNamespace<kFirstXmlIndexVersion>, Streamed, Also<IPersist, IPersistStream>,
                        GeoprocessingValue, Undescribed, SinceDocumentVersion<kFirstXmlIndexVersion>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_XMLIndexTag,
                                   .name = u"XMLIndexTag",
                                   .errorSource = u"ERROR_PROGID",
                                   .helpFile = u"ERROR_HELPFILE",
                                   .xmlType = u"XmlIndexTag"};
  static constexpr Guid dataType{};  // no geoprocessing data type
  static constexpr uint32_t setTextError = text::XmlIndexNotSetFromText;
  static const StreamForm<XMLIndexTag> streamForm;
  static const DocumentForm<XMLIndexTag> documentForm;
  BString& valueText() noexcept { return name_; }

  // Every value is fetched from the source before a member changes: the alias here, the others as
  // arguments that are evaluated before assignAll runs. If a getter fails, this tag stays as it
  // was.
  HRESULT assign(IXMLIndexTag& source) {
    const int32_t alias = ask(source, &IXMLIndexTag::get_LocationAlias);
    assignAll(Assignment{name_, ask(source, &IXMLIndexTag::get_Name)},
              Assignment{dataType_, ask(source, &IXMLIndexTag::get_DataType)},
              Assignment{description_, ask(source, &IXMLIndexTag::get_Description)});
    // Uses the setter so that a negative alias from another implementation of the interface also
    // becomes 0.
    return put_LocationAlias(alias);
  }
  // Compares the data type and alias first, so a difference there ends the comparison before any
  // text is fetched. The texts must match in case too: "Title" and "title" are different names.
  bool isEqual(IXMLIndexTag& other) {
    return dataType_ == ask(other, &IXMLIndexTag::get_DataType) &&
           locationAlias_ == ask(other, &IXMLIndexTag::get_LocationAlias) &&
           sameString(name_, ask(other, &IXMLIndexTag::get_Name)) &&
           sameString(description_, ask(other, &IXMLIndexTag::get_Description));
  }

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }
  HRESULT put_Name(BSTR name) noexcept override { return keep(name_, name); }
  HRESULT get_DataType(vornXMLIndexTagDataType* type) noexcept override { return answer(type, dataType_); }
  HRESULT put_DataType(vornXMLIndexTagDataType type) noexcept override {
    dataType_ = type;
    return S_OK;
  }
  HRESULT get_LocationAlias(int32_t* alias) noexcept override { return answer(alias, locationAlias_); }
  HRESULT put_LocationAlias(int32_t alias) noexcept override {
    // Raises negative values to 0 instead of refusing them: -3 is stored as 0, and 5 stays 5.
    locationAlias_ = std::max(alias, 0);
    return S_OK;
  }
  HRESULT get_Description(BSTR* description) noexcept override { return answer(description, description_); }
  HRESULT put_Description(BSTR description) noexcept override { return keep(description_, description); }

 private:
  BString name_, description_;
  // Also the result of reading an unknown type name from XML into a new tag, since the enumeration
  // element then leaves this member alone.
  vornXMLIndexTagDataType dataType_ = vornXMLIndexTagDataTypeString;
  int32_t locationAlias_ = 0;
};

// The order of the members is the layout of the stream, so moving one would make existing streams
// read wrongly.
const StreamForm<XMLIndexTag> XMLIndexTag::streamForm(kXmlIndexStreamVersions, {
                                                                                   &XMLIndexTag::name_,
                                                                                   &XMLIndexTag::dataType_,
                                                                                   &XMLIndexTag::locationAlias_,
                                                                                   &XMLIndexTag::description_,
                                                                               });

namespace {
// Used for writing and reading alike. A new data type needs an entry here, or it is written as
// empty text and is lost when the document is read.
constexpr NamedValue kDataTypeNames[] = {
    {vornXMLIndexTagDataTypeDouble, u"vornXMLIndexTagDataTypeDouble"},
    {vornXMLIndexTagDataTypeString, u"vornXMLIndexTagDataTypeString"},
    {vornXMLIndexTagDataTypeVarChar, u"vornXMLIndexTagDataTypeVarChar"},
};
}  // namespace

const DocumentForm<XMLIndexTag> XMLIndexTag::documentForm = {
    {u"Name", nullptr, &XMLIndexTag::name_, &XMLIndexTag::put_Name},
    {u"Description", nullptr, &XMLIndexTag::description_, &XMLIndexTag::put_Description},
    enumeration(u"DataType", kDataTypeNames, &XMLIndexTag::dataType_),
    DocumentForm<XMLIndexTag>::Element(
        u"LocationAlias", nullptr,
        [](const XMLIndexTag& self, const DocumentPlace& place, const ElementName& name) {
          // Reached only for a nonzero alias, because of the condition at the end of this element.
          return place.put(name, self.locationAlias_);
        },
        [](XMLIndexTag& self, const DocumentPlace& place, const ElementName& name) {
          bool found = false;
          // Reset first, because an alias of 0 is stored as no element at all. Without this, a tag
          // that had alias 7 would still have 7 after reading such a document. For the same reason
          // found is not checked.
          self.locationAlias_ = 0;
          return place.get(name, self.locationAlias_, found);
        })
        .when([](auto& self, auto&) { return self.locationAlias_ != 0; }),
};

}  // namespace vorn
