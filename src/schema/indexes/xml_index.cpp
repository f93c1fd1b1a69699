// An index on an XML column. A table lists it among its other indexes. It is never unique.
#include "platform/or_throw.h"
#include "schema/indexes/xml_index_parts.h"

namespace vorn {

// Holds the name, description, fields, type and two tag lists of an index on an XML column, and
// lets them be read, changed, cloned, compared and persisted. The setters carry the rules:
// putref_Fields accepts only a set that starts with an XML field, and put_XmlIndexType empties the
// tag list that does not fit the new type. Cloning runs through these same setters on a temporary
// object, so the type must be set before the tags. The stream form names the members directly,
// while the XML form uses setters for the name, description and tags.
class XMLIndex final
    : public Implements<XMLIndex, Also<IIndex, IIndexEdit>, IIndexEdit, Also<IXMLIndex, IXMLIndexEdit>, IXMLIndexEdit,
                        ClonedAs<IXMLIndex>, XmlDocumented, SinceXmlNamespace<kFirstXmlIndexVersion>, Streamed,
                        Also<IPersist, IPersistStream>, GeoprocessingValue, Undescribed,
                        SinceDocumentVersion<kFirstXmlIndexVersion>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_XMLIndex,
                                   .name = u"XMLIndex",
                                   .errorSource = u"ERROR_PROGID",
                                   .helpFile = u"ERROR_HELPFILE",
                                   .xmlType = u"XmlIndex"};
  static constexpr Guid dataType{};  // no geoprocessing data type
  static constexpr uint32_t setTextError = text::XmlIndexNotSetFromText;
  static const StreamForm<XMLIndex> streamForm;
  static const DocumentForm<XMLIndex> documentForm;
  BString& valueText() noexcept { return name_; }
  HRESULT assign(IXMLIndex& source);
  bool isEqual(IXMLIndex& other);

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }
  HRESULT get_IsUnique(VARIANT_BOOL* unique) noexcept override { return answer(unique, false); }
  HRESULT get_IsAscending(VARIANT_BOOL* ascending) noexcept override { return answer(ascending, true); }
  HRESULT get_Fields(IFields** fields) noexcept override { return answer(fields, fields_); }
  HRESULT put_Name(BSTR name) noexcept override { return keep(name_, name); }
  // Succeeds without storing the value: after put_IsUnique(VARIANT_TRUE), get_IsUnique still
  // answers false. put_IsAscending ignores its value in the same way.
  HRESULT put_IsUnique(VARIANT_BOOL) noexcept override { return S_OK; }
  HRESULT put_IsAscending(VARIANT_BOOL) noexcept override { return S_OK; }
  HRESULT putref_Fields(IFields* fields) noexcept override;

  HRESULT get_XmlIndexType(vornXMLIndexType* type) noexcept override { return answer(type, type_); }
  HRESULT get_IncludedTags(IXMLIndexTags** tags) noexcept override { return answer(tags, includedTags_); }
  HRESULT get_ExcludedTags(IXMLIndexTags** tags) noexcept override { return answer(tags, excludedTags_); }
  HRESULT get_Description(BSTR* description) noexcept override { return answer(description, description_); }
  HRESULT put_XmlIndexType(vornXMLIndexType type) noexcept override;
  HRESULT putref_IncludedTags(IXMLIndexTags* tags) noexcept override { return keepTags(includedTags_, tags); }
  // An index of type Defined covers exactly its included tags, so its excluded tags are always empty.
  HRESULT putref_ExcludedTags(IXMLIndexTags* tags) noexcept override {
    // Passing null makes keepTags create a new empty list, so a Defined index drops the given tags
    // without reporting an error.
    return keepTags(excludedTags_, type_ == vornXMLIndexTypeDefined ? nullptr : tags);
  }
  HRESULT put_Description(BSTR description) noexcept override { return keep(description_, description); }

 private:
  HRESULT writeField(const DocumentPlace& place, const ElementName& name) const noexcept;
  HRESULT readField(const DocumentPlace& place, const ElementName& name) noexcept;

  BString name_, description_;
  Ref<IFields> fields_;  // the first one is the XML column
  vornXMLIndexType type_ = vornXMLIndexTypeAuto;
  // Both lists start empty rather than null, and the setters keep it so, because keepTags creates
  // a new list when it is given null.
  Ref<IXMLIndexTags> includedTags_ = createOrThrow<IXMLIndexTags>(CLSID_XMLIndexTags);
  Ref<IXMLIndexTags> excludedTags_ = createOrThrow<IXMLIndexTags>(CLSID_XMLIndexTags);
};

// Null clears the fields. Otherwise the first field must be of the XML type; later fields are not
// checked. The old fields are let go before the check, so after a refusal the index has no fields
// at all.
HRESULT XMLIndex::putref_Fields(IFields* fields) noexcept {
  const Ref<IFields> given = fields;  // keeps it alive if fields_ is its only owner
  fields_ = nullptr;
  if (!given) return S_OK;
  Ref<IField> first;
  // Starts as a type other than XML, so the test below passes only if get_Type really reports XML.
  vornFieldType type = vornFieldTypeInteger;
  // The conditions run from left to right, so first is not used while null. An empty set therefore
  // ends in FieldNotFound, and a set that starts with, say, an integer field ends in
  // InvalidFieldType below.
  if (failed(given->get_Field(0, first.out())) || !first || failed(first->get_Type(&type)))
    return refuse<IXMLIndexEdit>(error::FieldNotFound, loadString(text::FirstFieldNotXml));
  if (type != vornFieldTypeXML)
    return refuse<IXMLIndexEdit>(error::InvalidFieldType, loadString(text::FirstFieldNotXml));
  fields_ = given;
  return S_OK;
}

// Auto empties the included tags, Defined empties the excluded ones, and the other types leave
// both lists alone. The lists are replaced by new ones, not cleared, so a caller that still holds
// the old list keeps its tags.
HRESULT XMLIndex::put_XmlIndexType(vornXMLIndexType type) noexcept {
  type_ = type;
  if (type == vornXMLIndexTypeAuto) return putref_IncludedTags(nullptr);
  return type == vornXMLIndexTypeDefined ? putref_ExcludedTags(nullptr) : S_OK;
}

// Builds the full copy in a separate object and moves it over at the end. If a getter, a clone or
// a setter fails before that, this index keeps its old state.
HRESULT XMLIndex::assign(IXMLIndex& source) {
  const auto index = query<IIndex>(&source);
  if (!index) return E_POINTER;
  const auto whole = make<XMLIndex, XMLIndex>();
  whole->name_ = ask(*index, &IIndex::get_Name);
  whole->description_ = ask(source, &IXMLIndex::get_Description);
  // Clones the fields so that the two indexes do not share them. The setter also applies its check
  // here, so a source whose first field is not XML cannot be assigned.
  check(whole->putref_Fields(cloneOf(ask(*index, &IIndex::get_Fields)).get()));
  // Must come before the tags. Setting Auto after them would empty the included tags just copied,
  // and putref_ExcludedTags looks at the type to decide whether to keep its list.
  check(whole->put_XmlIndexType(ask(source, &IXMLIndex::get_XmlIndexType)));
  check(whole->putref_IncludedTags(cloneOf(ask(source, &IXMLIndex::get_IncludedTags)).get()));
  check(whole->putref_ExcludedTags(cloneOf(ask(source, &IXMLIndex::get_ExcludedTags)).get()));
  name_ = std::move(whole->name_);
  description_ = std::move(whole->description_);
  fields_ = std::move(whole->fields_);
  type_ = whole->type_;
  includedTags_ = std::move(whole->includedTags_);
  excludedTags_ = std::move(whole->excludedTags_);
  return S_OK;
}

// The type is compared first and the object members last, so a simple difference ends the
// comparison before fields and tags are fetched. An object that does not offer IIndex is unequal.
bool XMLIndex::isEqual(IXMLIndex& other) {
  const auto index = query<IIndex>(&other);
  return index && type_ == ask(other, &IXMLIndex::get_XmlIndexType) &&
         sameString(name_, ask(*index, &IIndex::get_Name)) &&
         sameString(description_, ask(other, &IXMLIndex::get_Description)) &&
         equalIfPresent(ask(*index, &IIndex::get_Fields), fields_) &&
         equalIfPresent(ask(other, &IXMLIndex::get_IncludedTags), includedTags_) &&
         equalIfPresent(ask(other, &IXMLIndex::get_ExcludedTags), excludedTags_);
}

// --- Persisted forms -----------------------------------------------------------------------------------

const StreamForm<XMLIndex> XMLIndex::streamForm(kXmlIndexStreamVersions, {
                                                                             &XMLIndex::name_,
                                                                             &XMLIndex::fields_,
                                                                             &XMLIndex::type_,
                                                                             &XMLIndex::includedTags_,
                                                                             &XMLIndex::excludedTags_,
                                                                             &XMLIndex::description_,
                                                                         });

namespace {
// Serves both writing and reading. A type without an entry here would be written as empty text,
// and reading that text back would leave the type as it was.
constexpr NamedValue kTypeNames[] = {
    {vornXMLIndexTypeAuto, u"vornXMLIndexTypeAuto"},
    {vornXMLIndexTypeAutoString, u"vornXMLIndexTypeAutoString"},
    {vornXMLIndexTypeDefined, u"vornXMLIndexTypeDefined"},
    {vornXMLIndexTypeTemplate, u"vornXMLIndexTypeTemplate"},
};
}  // namespace

// The type is stored directly, not through put_XmlIndexType, so reading it empties no tag list.
// The excluded tags do go through their setter, which drops them if the type is Defined by then.
// The condition on Field matters because writeField uses fields_ without a null check.
const DocumentForm<XMLIndex> XMLIndex::documentForm = {
    {u"Name", nullptr, &XMLIndex::name_, &XMLIndex::put_Name},
    {u"Description", nullptr, &XMLIndex::description_, &XMLIndex::put_Description},
    enumeration(u"XmlIndexType", kTypeNames, &XMLIndex::type_),
    DocumentForm<XMLIndex>::Element(u"Field", nullptr, std::mem_fn(&XMLIndex::writeField),
                                    std::mem_fn(&XMLIndex::readField))
        .when([](auto& self, auto&) { return self.fields_ != nullptr; }),
    {u"IncludedTags", nullptr, u"XmlIndexTags", &XMLIndex::includedTags_, &XMLIndex::putref_IncludedTags},
    {u"ExcludedTags", nullptr, u"XmlIndexTags", &XMLIndex::excludedTags_, &XMLIndex::putref_ExcludedTags},
};

// XML stores only the column's name; the table defines the rest of the field.
HRESULT XMLIndex::writeField(const DocumentPlace& place, const ElementName& name) const noexcept {
  return guard([&] {
    Ref<IField> field;
    check(fields_->get_Field(0, field.out()));
    return place.put(name, ask(*field, &IField::get_Name));
  });
}

// Rebuilds a field set from the column name alone: the text "Notes" gives a set with one field,
// named Notes and of the XML type.
HRESULT XMLIndex::readField(const DocumentPlace& place, const ElementName& name) noexcept {
  BString text;
  bool found = false;
  RETURN_IF_FAILED(place.get(name, text, found));
  // A missing or empty element is not an error; the fields stay as they were.
  if (text.empty()) return S_OK;
  Ref<IFieldEdit> field;
  Ref<IFieldsEdit> fields;
  RETURN_IF_FAILED(create(CLSID_Field, field));
  RETURN_IF_FAILED(create(CLSID_Fields, fields));
  RETURN_IF_FAILED(field->put_Name(text));
  RETURN_IF_FAILED(field->put_Type(vornFieldTypeXML));
  RETURN_IF_FAILED(fields->AddField(field.get()));
  // Stored only after every step has succeeded, so a failure leaves the old fields in place. The
  // rule of putref_Fields holds without calling it, since the only field was just given the XML
  // type.
  fields_ = fields;
  return S_OK;
}

}  // namespace vorn
