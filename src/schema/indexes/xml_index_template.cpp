// A named set of included and excluded tags that several XML indexes can share.
#include "platform/or_throw.h"
#include "schema/indexes/xml_index_parts.h"

namespace vorn {

// Holds a name, a description and two tag lists, which can be read, set, cloned and compared. It
// has no index type, so unlike in XMLIndex neither list restricts or empties the other. Setting a
// list to null gives a new empty one, and cloning follows the same rule. It offers no stream or
// XML form of its own.
class XMLIndexTemplate final : public Implements<XMLIndexTemplate, IXMLIndexTemplate, ClonedAs<IXMLIndexTemplate>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_XMLIndexTemplate,
                                   .name = u"XMLIndexTemplate",
                                   .errorSource = u"ERROR_PROGID",
                                   .helpFile = u"ERROR_HELPFILE"};

  // Prepares both lists in local variables before it touches a member, so a failed clone leaves
  // this template unchanged. Cloning also keeps the two templates from sharing tag lists.
  HRESULT assign(IXMLIndexTemplate& source) {
    Ref<IXMLIndexTags> included, excluded;
    check(keepTags(included, cloneOf(ask(source, &IXMLIndexTemplate::get_IncludedTags)).get()));
    check(keepTags(excluded, cloneOf(ask(source, &IXMLIndexTemplate::get_ExcludedTags)).get()));
    assignAll(Assignment{name_, ask(source, &IXMLIndexTemplate::get_Name)},
              Assignment{description_, ask(source, &IXMLIndexTemplate::get_Description)},
              Assignment{includedTags_, included}, Assignment{excludedTags_, excluded});
    return S_OK;
  }
  // Texts are compared before the lists, which cost more. A list that the other template answers
  // as null is not compared.
  bool isEqual(IXMLIndexTemplate& other) {
    return sameString(name_, ask(other, &IXMLIndexTemplate::get_Name)) &&
           sameString(description_, ask(other, &IXMLIndexTemplate::get_Description)) &&
           equalIfPresent(ask(other, &IXMLIndexTemplate::get_IncludedTags), includedTags_) &&
           equalIfPresent(ask(other, &IXMLIndexTemplate::get_ExcludedTags), excludedTags_);
  }

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }
  HRESULT put_Name(BSTR name) noexcept override { return keep(name_, name); }
  HRESULT get_IncludedTags(IXMLIndexTags** tags) noexcept override { return answer(tags, includedTags_); }
  // Keeps the caller's list itself, so tags that the caller adds to it later also appear here.
  // Pass a clone if the lists must stay separate.
  HRESULT putref_IncludedTags(IXMLIndexTags* tags) noexcept override { return keepTags(includedTags_, tags); }
  HRESULT get_ExcludedTags(IXMLIndexTags** tags) noexcept override { return answer(tags, excludedTags_); }
  HRESULT putref_ExcludedTags(IXMLIndexTags* tags) noexcept override { return keepTags(excludedTags_, tags); }
  HRESULT get_Description(BSTR* description) noexcept override { return answer(description, description_); }
  HRESULT put_Description(BSTR description) noexcept override { return keep(description_, description); }

 private:
  BString name_, description_;
  Ref<IXMLIndexTags> includedTags_ = createOrThrow<IXMLIndexTags>(CLSID_XMLIndexTags);
  Ref<IXMLIndexTags> excludedTags_ = createOrThrow<IXMLIndexTags>(CLSID_XMLIndexTags);
};

}  // namespace vorn
