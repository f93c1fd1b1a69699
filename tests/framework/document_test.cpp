// XML and JSON documents: round trips, and the errors for malformed input.
#include "framework/documents/document.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vorn/errors.h>
#include <vorn/schema.h>

#include "framework/text/utf8.h"
#include "platform/values/variant.h"
#include "support/persisted.h"

namespace vorn {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Returns the XML element for an object of the given type.
std::string document(const std::string& type, const std::string& content) {
  return "<O xmlns:v='http://www.vorn.example/schemas/current' xmlns:i='http://www.w3.org/2001/XMLSchema-instance' "
         "i:type='v:" +
         type + "'>" + content + "</O>";
}

// Wraps a value as the single property "a", which lets the tests save any variant and nest one set
// in another.
Ref<IPropertySet> propertiesOf(const Variant& value) {
  const auto properties = create<IPropertySet>(CLSID_PropertySet);
  EXPECT_EQ(properties->SetProperty(BString(u"a"), &value), S_OK);
  return properties;
}

// The first attribute contains a quoted '>', so code that takes the first '>' as the end of the
// tag would miss the numbered attributes. For a count of 2 and "n" the result is <a b='>'
// n0='urn:a' n1='urn:a'>.
std::string tagWith(int count, const std::string& attribute) {
  std::string tag = "<a b='>'";
  for (int i = 0; i < count; ++i) tag += ' ' + attribute + std::to_string(i) + "='urn:a'";
  return tag + '>';
}

TEST(DocumentTest, BadXmlFailsWithPositionAndReason) {
  // With its end tag this is well-formed XML, refused just for its number of different names. The
  // tags with 300 attributes are likewise well-formed. In the namespace case two nested tags
  // declare 150 each, so the limit has to count the declarations of open elements together.
  std::string names = "<a>";
  for (int i = 0; i < 20000; ++i) names += "<name" + std::to_string(i) + "/>";
  // The message must begin with the place and contain the reason anywhere. A value that cannot be
  // converted is reported at the end of its start tag: <IsUnique> has 10 characters, hence
  // position 10.
  const struct {
    std::string xml;
    HRESULT result;
    const char *place, *reason;
  } cases[] = {
      {"", error::XmlNotParsed, "line 1, position 1:", "empty"},
      {"<a>\n  <b></a>", error::XmlNotParsed, "line 2, position 10:", "b"},
      {"<a>&unknown;</a>", error::XmlNotParsed, "line 1, position 13:", "unknown"},
      {"<a/><b/>", error::XmlNotParsed, "line 1, position 5:", ""},
      {"<a>\xFF</a>", error::XmlNotParsed, "line 1, position 4:", "UTF-8"},
      {"<!DOCTYPE a [<!ENTITY e 'x'>]><a>&e;</a>", error::XmlNotParsed, "line 1,", "document type"},
      {"<?xml version='1.0' encoding='UTF-7'?><a/>", error::XmlNotParsed, "line 1,", "UTF-8"},
      {names + "</a>", error::XmlNotParsed, "line 1,", "different names"},
      {tagWith(300, "n") + "</a>", error::XmlNotParsed, "line 1,", "attributes"},
      {tagWith(150, "xmlns:n") + tagWith(150, "xmlns:m") + "<a/></a></a>", error::XmlNotParsed, "line 1,",
       "namespaces"},
      {document("Index", "\n<IsUnique>maybe</IsUnique>"), DISP_E_TYPEMISMATCH, "line 2, position 10:", "IsUnique"},
      {document("Field", "\n<Length>9999999999</Length>"), DISP_E_OVERFLOW, "line 2, position 8:", "Length"},
      {document("Nothing", "<A/>"), REGDB_E_CLASSNOTREG, "line 1,", "\"Nothing\""},
      {"<a/>", REGDB_E_CLASSNOTREG, "line 1,", "\"a\" is empty"},
  };
  for (const auto& [xml, result, place, reason] : cases) {
    Ref<IUnknown> object;
    EXPECT_EQ(loadXml(xml, nullptr, object), result) << xml;
    // The text is taken right after the failing load, so that each case is checked against its own
    // message.
    const std::string text = toUtf8(takeErrorText());
    EXPECT_THAT(text, StartsWith("XML error on " + std::string(place))) << xml;
    EXPECT_THAT(text, HasSubstr(reason)) << xml;
    EXPECT_FALSE(object);
  }
}

// libxml2 reports undecodable characters to the terminal by default.
TEST(DocumentTest, AFailurePrintsNothing) {
  // The explicit length keeps the embedded zero bytes. Without it the string would end before the
  // first of them and be empty.
  const std::string xml("\0\0\0<\0\0\0a\xFF\xFF\xFF\xFF\0\0\0\0", 16);
  Ref<IUnknown> object;
  // Capturing has to start before the load, or output written during it would be missed.
  testing::internal::CaptureStderr();
  EXPECT_EQ(loadXml(xml, nullptr, object), error::XmlNotParsed);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST(DocumentTest, BadJsonFailsWithPositionAndReason) {
  // Both texts may appear anywhere in the message. Syntax errors give a line and column: in the
  // third case the object takes 12 characters and a space follows, so the stray x is at column 14.
  // Values of the wrong kind are reported by the member's name, or as the object.
  const struct {
    const char16_t* json;
    HRESULT result;
    const char *first, *second;
  } cases[] = {
      {u"", E_INVALIDARG, "line 1, column 1", "end of input"},
      {u"{\n \"name\": }", E_INVALIDARG, "line 2, column 10", "'}'"},
      {u"{\"name\":\"a\"} x", E_INVALIDARG, "line 1, column 14", "end of input"},
      {u"{\"isUnique\":\"yes\"}", DISP_E_TYPEMISMATCH, "\"isUnique\"", "kind"},
      {u"[]", DISP_E_TYPEMISMATCH, "object", "kind"},
      {u"5", DISP_E_TYPEMISMATCH, "object", "kind"},
  };
  for (const auto& [json, result, first, second] : cases) {
    // Unlike loadXml, which creates the object named by the document, loadJson fills an existing
    // one.
    EXPECT_EQ(loadJson(json, nullptr, create<IUnknown>(CLSID_Index).get()), result) << toUtf8(json);
    const std::string text = toUtf8(takeErrorText());
    EXPECT_THAT(text, HasSubstr(first)) << toUtf8(json);
    EXPECT_THAT(text, HasSubstr(second)) << toUtf8(json);
  }
}

TEST(DocumentTest, EveryValueRoundTripsThroughXml) {
  Variant bytes = makeArray(VT_UI1, 4);
  std::ranges::copy(std::initializer_list<uint8_t>{0, 255, 10, 62}, elementsOf<uint8_t>(bytes).begin());
  // These values are easily damaged by conversion to text: the double just above 1 needs 17
  // significant digits, and line breaks may be normalized by an XML parser. Some characters, such
  // as zero and a lone surrogate, cannot appear in XML at all and need an escape, while text that
  // already looks like an escape must come back unchanged.
  const Variant values[] = {int16_t{-32768},
                            int32_t{-1},
                            INT64_MIN,
                            0.1f,
                            -0.0,
                            1e300,
                            std::nextafter(1, 2),
                            true,
                            Variant::null(),
                            Variant(),
                            Variant::ofDate(-1.25),
                            Variant::ofDate(45000.123456789),
                            u"",
                            u" <a b='c'>&amp; \t\r\n ]]> ",
                            u"ä 𝄞 \\u0041",
                            std::u16string_view(u"\0\x1\xFFFE\xD800", 4),
                            bytes,
                            makeArray(VT_UI1, 0),
                            Variant(propertiesOf(1))};
  for (const Variant& value : values) {
    const auto copy = query<IPropertySet>(throughXml(propertiesOf(value).get()));
    ASSERT_TRUE(copy);
    VARIANT_BOOL same = VARIANT_FALSE;
    // The copy is compared with a newly built set, so a change that saving made to the first set
    // would be noticed too.
    EXPECT_EQ(copy->IsEqual(propertiesOf(value).get(), &same), S_OK);
    EXPECT_EQ(same, VARIANT_TRUE) << savedXml(copy.get()) << savedXml(propertiesOf(value).get());
  }
}

TEST(DocumentTest, ChildElementsAreFoundInAnyOrder) {
  Ref<IUnknown> object;
  // The unknown element Later is skipped together with its child. The name joins a CDATA section,
  // a space and a character reference into "<A> B". Booleans may be written as 0 and may have
  // spaces around them.
  ASSERT_EQ(loadXml(document("Index",
                             "<!-- by hand --> <Later><a/></Later> <IsAscending>0</IsAscending>"
                             "<Name><![CDATA[<A>]]> &#66;</Name><IsUnique> true </IsUnique>"),
                    nullptr, object),
            S_OK);
  const auto index = query<IIndex>(object);
  BString name;
  VARIANT_BOOL unique = VARIANT_FALSE;
  EXPECT_EQ(index->get_Name(name.out()), S_OK);
  EXPECT_EQ(name.str(), u"<A> B");
  EXPECT_EQ(index->get_IsUnique(&unique), S_OK);
  EXPECT_EQ(unique, VARIANT_TRUE);
}

// Every document that can be written can be read. Deeper ones fail before the stack overflows.
TEST(DocumentTest, NestingDepthIsLimited) {
  Ref<IPropertySet> properties = propertiesOf(1);
  // Starts at 1 because the innermost set already counts as a level. With a limit of 3, the loop
  // would wrap twice and give three nested sets, the deepest that can be saved. One more wrapping
  // makes saveXml fail.
  for (size_t depth = 1; depth < kDeepestNesting; ++depth) properties = propertiesOf(properties);
  EXPECT_TRUE(throughXml(properties.get()));
  std::string xml;
  EXPECT_LT(saveXml(propertiesOf(properties).get(), u"O", nullptr, xml), 0);

  // These elements are never closed, so the check for "deep" also shows that the limit applies
  // before the missing end tags are noticed. The JSON arrays below work the same way.
  std::string deep = "<a>";
  for (int i = 0; i < 100000; ++i) deep += "<a>";
  Ref<IUnknown> object;
  EXPECT_EQ(loadXml(deep, nullptr, object), error::XmlNotParsed);
  EXPECT_THAT(toUtf8(takeErrorText()), HasSubstr("deep"));
  EXPECT_EQ(loadJson(std::u16string(100000, u'['), nullptr, propertiesOf(1).get()), E_INVALIDARG);
  EXPECT_THAT(toUtf8(takeErrorText()), HasSubstr("deep"));
}

TEST(DocumentTest, NamespacesMapToVersions) {
  // For these versions the two mappings must be inverse to each other. Versions 1 and 208 are
  // checked in one direction only.
  for (const int32_t version : {0, 2, 3, 4, 5, kNewestDocumentVersion})
    EXPECT_EQ(XmlNamespaceUtil::MapNamespaceToVersion(XmlNamespaceUtil::MapVersionToNamespace(version)), version);
  EXPECT_EQ(XmlNamespaceUtil::MapVersionToNamespace(1), c_xml_ns_vorn_90);
  EXPECT_EQ(XmlNamespaceUtil::MapVersionToNamespace(208), c_xml_ns_vorn_101);
  // A namespace that is not recognized counts as the newest version instead of failing.
  EXPECT_EQ(XmlNamespaceUtil::MapNamespaceToVersion(u"unknown"), kNewestDocumentVersion);
  EXPECT_THAT(savedXml(propertiesOf(1).get(), 3), HasSubstr(toUtf8(c_xml_ns_vorn_93)));
}

}  // namespace
}  // namespace vorn
