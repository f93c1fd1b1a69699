// The streaming XML writer, the pull reader, the serializer and the document stream.
#include "xml_streams/xml_streams.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vorn/errors.h>
#include <vorn/file_stream.h>
#include <vorn/geometry_exchange.h>
#include <vorn/persistence.h>

#include "framework/cloning/cloning.h"
#include "framework/files/private_files.h"
#include "geometry/shapes.h"
#include "platform/values/variant.h"
#include "support/class_samples.h"
#include "support/persisted.h"

namespace vorn {
namespace {

using testing::HasSubstr;
using testing::Not;

// Both helpers read the element the reader stands on without moving it, so a test can check the
// current element and then go on from there.
std::u16string nameOf(IXMLReader& reader) { return ask(reader, &IXMLReader::get_LocalName).str(); }
std::u16string textOf(IXMLReader& reader) { return ask(reader, &IXMLReader::get_Text).str(); }

std::string repeated(const std::string& text, size_t count) {
  std::string result;
  while (count--) result += text;
  return result;
}

// The expected text at the end pins three results: a prefix is declared on the element that brings
// it in, it can be bound anew further down, and the old binding returns once the inner element is
// closed.
TEST(XmlWriterTest, DeclaresNamespacesOnceAndRespectsTheirScope) {
  const XmlOutput out;
  const auto outer = create<IXMLNamespaces>(CLSID_XMLNamespaces), inner = create<IXMLNamespaces>(CLSID_XMLNamespaces);
  const auto attributes = create<IXMLAttributes>(CLSID_XMLAttributes);
  check(outer->AddNamespace(BString(u"p"), BString(u"urn:a")));
  check(inner->AddNamespace(BString(u"p"), BString(u"urn:b")));
  check(attributes->AddAttribute(BString(u"x"), BString(u"urn:a"), BString(u"old")));
  // Same name and namespace as the line above, so this replaces the value: the output has a single
  // x with "1" and no trace of "old".
  check(attributes->AddAttribute(BString(u"x"), BString(u"urn:a"), BString(u"1")));

  check(out.writer->WriteDeclaration());
  check(out.start(u"a", u"urn:a", attributes.get(), outer.get()));
  // Inside b the prefix p means urn:b, which leaves urn:a without a prefix. The attribute x still
  // needs one, so the writer makes up n and declares it on b.
  check(out.start(u"b", u"urn:b", attributes.get(), inner.get()));
  check(out.writer->EndElement());
  BString prefix;
  // Closing b ended the binding to urn:b, so the lookup fails, while p stands for urn:a again.
  EXPECT_EQ(out.writer->LookupPrefix(BString(u"urn:b"), prefix.out()), E_FAIL);
  EXPECT_EQ(out.writer->LookupPrefix(BString(u"urn:a"), prefix.out()), S_OK);
  EXPECT_EQ(prefix.str(), u"p");
  // A null namespace gives a name without prefix. The last argument differs from the one used for
  // b, yet both empty elements come out self-closed.
  check(out.writer->StartElement(BString(u"c"), nullptr, nullptr, nullptr, VARIANT_TRUE));
  check(out.writer->EndElement());
  check(out.writer->WriteLineBreak());
  EXPECT_EQ(out.text(), R"(<?xml version="1.0" encoding="UTF-8"?><p:a xmlns:p="urn:a" p:x="1">)"
                        R"(<p:b xmlns:p="urn:b" xmlns:n="urn:a" n:x="1"/><c/></p:a>)"
                        "\n");
}

TEST(XmlWriterTest, RefusedCallsWriteNothing) {
  const XmlOutput out;
  // An object has no form as a plain value, so WriteValue must turn it down below.
  const Variant object(out.document);
  EXPECT_EQ(out.writer->EndElement(), E_UNEXPECTED);
  EXPECT_EQ(out.writer->WriteText(BString(u"x")), E_UNEXPECTED);
  check(out.start(u"a"));
  // The name carries markup. Written as it stands, it would open two elements instead of one.
  EXPECT_EQ(out.start(u"b><c", u"urn:a"), E_INVALIDARG);
  EXPECT_EQ(out.writer->WriteValue(&object), DISP_E_BADVARTYPE);
  check(out.writer->WriteText(BString(u"x")));
  // U+0001 is not allowed in XML 1.0. The valid "y" before it must not reach the output either, so
  // the text has to be checked before any of it is written.
  EXPECT_EQ(out.writer->WriteText(BString(u"y\x1")), E_INVALIDARG);
  // This closes a, which shows that the refused start of "b><c" left no element open.
  check(out.writer->EndElement());
  EXPECT_EQ(out.text(), "<a>x</a>");
}

TEST(XmlWriterTest, AFailedStreamFailsEveryLaterCall) {
  const XmlOutput out;
  check(out.writer->SetStream(create<IStream>(CLSID_FileStream).get()));  // not open
  // Starting an element succeeds although the stream cannot take it, because the failure shows
  // only when the text is flushed. From then on the writer keeps failing.
  check(out.start(u"a"));
  EXPECT_EQ(out.writer->Flush(), E_UNEXPECTED);
  EXPECT_EQ(out.start(u"b"), E_UNEXPECTED);
}

// The types matter as much as the contents: null, empty and the empty string must stay distinct.
// The three-unit string holds a NUL and a lone surrogate, neither of which XML can carry directly,
// and needs its explicit length to reach past the NUL.
TEST(XmlStreamsTest, ValuesAndAttributesRoundTrip) {
  Variant bytes = makeArray(VT_UI1, 3);
  elementsOf<uint8_t>(bytes)[1] = 255;
  // The long string spans many chunks, which then end inside characters and entities.
  const Variant values[] = {int16_t{-7},
                            INT64_MIN,
                            0.1f,
                            1e300,
                            true,
                            Variant::ofDate(-1.25),
                            Variant::null(),
                            Variant(),
                            u"",
                            u" <&> \r\n]]>",
                            bytes,
                            std::u16string_view(u"\\\0\xD800", 3),
                            toUtf16(repeated("ä𝄞&\r\n€xy", 30000))};
  // A parser turns a raw tab or line break in an attribute into a space, and "&#38;" with its
  // ampersand unescaped would come back as "&". Each of these has to be written as a reference to
  // survive.
  const BString awkward(u"\"&#38;&<\t\r\n ä");
  const auto attributes = create<IXMLAttributes>(CLSID_XMLAttributes);
  check(attributes->AddAttribute(BString(u"x"), nullptr, awkward));
  const XmlOutput out;
  check(out.start(u"root", nullptr, attributes.get()));
  for (const Variant& value : values) {
    check(out.start(u"v"));
    check(out.writer->WriteValue(&value));
    check(out.writer->EndElement());
    // The line breaks put white space between the elements, which the reader has to step over.
    check(out.writer->WriteLineBreak());
  }
  check(out.writer->EndElement());

  const auto reader = readerOf(out.text());
  BString name, text;
  EXPECT_EQ(ask(*reader, &IXMLReader::get_AttributeCount), 1);
  EXPECT_EQ(reader->GetAttribute(1, name.out(), text.out()), E_INVALIDARG);
  check(reader->GetAttribute(0, name.out(), text.out()));
  EXPECT_EQ(name.str(), u"x");
  EXPECT_EQ(text.str(), awkward.str());
  // The attributes belong to the root, so they are read before the reader moves on to its first
  // child.
  check(reader->EnterElement());
  for (const Variant& value : values) {
    const Variant read = ask(*reader, &IXMLReader::get_Value);
    // The reader is not told which type to expect; it has to find it in the document.
    EXPECT_EQ(read.vt, value.vt);
    EXPECT_TRUE(equalValues(read, value)) << &value - values;
    // After the last value this returns S_FALSE, which is a success code and passes the check.
    check(reader->NextElement());
  }
  EXPECT_FALSE(ask(*reader, &IXMLReader::get_HasElement));
}

TEST(XmlReaderTest, EntersSkipsAndLeavesElements) {
  const auto reader = readerOf(
      "\xEF\xBB\xBF<?xml version='1.0' encoding='utf-8'?><!-- c --><r> <skipped><a><b/></a></skipped> <empty/>"
      "<p:list xmlns:p='urn:a'><i>1<b>2</b><![CDATA[<3]]></i><i/><i/></p:list><last/></r>\n");
  check(reader->EnterElement());
  EXPECT_EQ(nameOf(*reader), u"skipped");
  EXPECT_EQ(reader->NextElement(), S_OK);
  check(reader->EnterElement());
  // Entering an element without children succeeds but leaves no current element, until
  // LeaveElement makes the entered one current again.
  EXPECT_FALSE(ask(*reader, &IXMLReader::get_HasElement));
  EXPECT_EQ(reader->get_LocalName(BString().out()), E_UNEXPECTED);
  EXPECT_EQ(reader->NextElement(), S_FALSE);
  check(reader->LeaveElement());
  EXPECT_EQ(nameOf(*reader), u"empty");
  EXPECT_EQ(reader->NextElement(), S_OK);
  check(reader->EnterElement());
  // The text joins that of nested elements and CDATA: "1", "2" and "<3" give "12<3". Reading it
  // again gives the same result, but the element can no longer be entered.
  EXPECT_EQ(textOf(*reader), u"12<3");
  EXPECT_EQ(textOf(*reader), u"12<3");
  EXPECT_EQ(reader->EnterElement(), E_UNEXPECTED);
  // Two i elements are still unread here; leaving skips them and returns to list.
  check(reader->LeaveElement());
  EXPECT_EQ(nameOf(*reader), u"list");
  EXPECT_EQ(reader->NextElement(), S_OK);
  EXPECT_EQ(nameOf(*reader), u"last");
  EXPECT_EQ(reader->NextElement(), S_FALSE);
  check(reader->LeaveElement());
  EXPECT_EQ(reader->LeaveElement(), E_UNEXPECTED);
  EXPECT_EQ(reader->NextElement(), S_FALSE);
}

TEST(XmlReaderTest, MalformedAndHostileDocumentsAreRefused) {
  std::string names, crowded;
  for (int i = 0; i < 20000; ++i) names += "<name" + std::to_string(i) + "/>";
  // No single chunk holds more attributes than the limit.
  for (int i = 0; i < 300; ++i) crowded += " a" + std::to_string(i) + "='>" + std::string(1000, 'x') + "'";
  // The UTF-16 case passes its length of 10 because it contains zero bytes that would otherwise
  // cut it short.
  const std::pair<std::string, const char*> cases[] = {
      {"", "no element"},
      {"<a><b/>", "ends inside"},
      {"<a><b></a>", "mismatch"},
      {"<a/>" + std::string(50000, ' ') + "<b/>", "Extra content"},
      {"<a>&unknown;</a>", "unknown"},
      {"<a>\xFF\xFF\xFF\xFF</a>", "UTF-8"},
      {"<!DOCTYPE a [<!ENTITY e SYSTEM '/etc/passwd'>]><a>&e;</a>", "document type"},
      {"<?xml version='1.0' encoding='UTF-7'?><a/>", "UTF-8"},
      {std::string("\xFF\xFE<\0a\0/\0>\0", 10), "UTF-8"},
      {"<a>" + names + "</a>", "different names"},
      {"<a><b" + crowded + "/></a>", "attributes"},
      {repeated("<a>", 100000), "nested too deeply"},
  };
  for (const auto& [xml, reason] : cases) {
    Ref<IXMLReader> reader;
    // A document may be refused while the reader is set up or on the first move. The guard turns
    // both into one error code, and reader stays null in the first case.
    EXPECT_EQ(guard([&] { return (reader = readerOf(xml))->NextElement(); }), error::XmlNotParsed) << reason;
    EXPECT_THAT(toUtf8(takeErrorText()), HasSubstr(reason));
    if (!reader) continue;
    // The error has to stick. With S_FALSE here, a loop over the elements would take a broken
    // document for a complete one.
    EXPECT_EQ(reader->NextElement(), error::XmlNotParsed) << "must not look like the end: " << reason;
  }
}

TEST(XmlSerializerTest, EverySampleRoundTripsInsideADocumentWithOtherPrefixes) {
  const auto serializer = create<IXMLSerializer>(CLSID_XMLSerializer);
  const auto namespaces = create<IXMLNamespaces>(CLSID_XMLNamespaces);
  // The prefix commonly used for schema instance attributes is taken by another namespace, so the
  // serializer cannot rely on its usual meaning.
  check(namespaces->AddNamespace(BString(u"xsi"), BString(u"urn:other")));
  const XmlOutput out;
  check(out.start(u"root", nullptr, nullptr, namespaces.get()));
  std::vector<std::string> expected;
  for (const auto& [name, object] : classSamples()) {
    std::string xml;
    Ref<IUnknown> copy;
    // Samples that cannot be saved and loaded on their own are left out, as they would say nothing
    // about nesting in a larger document.
    if (failed(saveXml(object.get(), u"Object", nullptr, xml)) || failed(loadXml(xml, nullptr, copy)) || !copy)
      continue;
    // The expected text comes from the reloaded copy, not the original, so a detail lost in any
    // round trip does not count against this one.
    expected.push_back(savedXml(copy.get()));
    ASSERT_EQ(
        serializer->WriteObject(out.writer.get(), nullptr, nullptr, BString(u"o"), BString(u"urn:other"), object.get()),
        S_OK);
  }
  check(serializer->WriteObject(out.writer.get(), nullptr, nullptr, BString(u"none"), nullptr, nullptr));
  check(out.writer->EndElement());
  // Without a lower bound the test would pass even if nearly every sample had been skipped.
  ASSERT_GT(expected.size(), 20u);

  const auto reader = readerOf(out.text());
  check(reader->EnterElement());
  Ref<IUnknown> read;
  for (const std::string& xml : expected) {
    ASSERT_EQ(serializer->ReadObject(reader.get(), nullptr, nullptr, read.out()), S_OK) << xml;
    EXPECT_EQ(savedXml(read.get()), xml);
    // There is a next element even after the last sample, namely "none", which was written for a
    // null object and reads back as null.
    ASSERT_EQ(reader->NextElement(), S_OK);
  }
  EXPECT_EQ(serializer->ReadObject(reader.get(), nullptr, nullptr, read.out()), S_OK);
  EXPECT_FALSE(read);
}

TEST(XmlSerializerTest, FlagsReachTheObjectAndItsTypeNamesTheElement) {
  const auto polygon = query<IGeometry>(sampleOf(CLSID_Polygon));
  // Gives the polygon something for the flag to leave out.
  check(polygon->putref_SpatialReference(reference(4326).get()));
  const auto written = [&](IXMLFlags* flags) {
    const XmlOutput out;
    check(create<IXMLSerializer>(CLSID_XMLSerializer)
              ->WriteObject(out.writer.get(), nullptr, flags, nullptr, nullptr, polygon.get()));
    return out.text();
  };
  const auto flags = create<IXMLFlags>(CLSID_XMLFlags);
  // With no flag set the reference is written, which proves that its absence below is due to the
  // flag.
  EXPECT_THAT(written(flags.get()), testing::AllOf(testing::StartsWith("<Polygon"), HasSubstr("SpatialReference")));
  check(flags->SetFlag(BString(c_bstr_xml_serialize_NoSpatialReference), VARIANT_TRUE));
  EXPECT_THAT(written(flags.get()), Not(HasSubstr("SpatialReference")));
}

TEST(XmlStreamTest, TextBytesAndFilesHoldTheSameDocument) {
  const TemporaryDirectory directory;
  const BString path((directory.path() / "a.xml").u16string());
  const auto first = create<IXMLStream>(CLSID_XMLStream), second = create<IXMLStream>(CLSID_XMLStream);
  check(first->LoadFromText(BString(u"\uFEFF<a>ä</a>")));
  const Variant bytes = ask(*first, &IXMLStream::get_Bytes);
  check(second->LoadFromBytes(&bytes));
  check(second->SaveToFile(path));
  // Null text is accepted and replaces the document, so what is read afterwards can only come from
  // the file.
  check(first->LoadFromText(nullptr));
  check(first->LoadFromFile(path));
  // The byte order mark given at the start is not part of the text.
  EXPECT_EQ(ask(*first, &IXMLStream::get_Text).str(), u"<a>ä</a>");

  const auto stream = query<IStream>(first);
  EXPECT_TRUE(sameObject(stream.get(), first.get()));
  const auto reader = create<IXMLReader>(CLSID_XMLReader);
  check(reader->SetStream(stream.get()));
  EXPECT_EQ(textOf(*reader), u"ä");
}

TEST(XmlStreamTest, AStringIsReadWhateverEncodingItDeclares) {
  for (const std::string encoding : {"utf-16", "ISO-8859-1"}) {
    const auto document = create<IXMLStream>(CLSID_XMLStream);
    // The string is already decoded, so its declaration must not be applied again. Taking the two
    // UTF-8 bytes of "ä" for ISO-8859-1 would give two characters.
    check(document->LoadFromText(BString(toUtf16("<?xml version='1.0' encoding='" + encoding + "'?><a>ä</a>"))));
    const auto reader = create<IXMLReader>(CLSID_XMLReader);
    ASSERT_EQ(reader->SetStream(query<IStream>(document).get()), S_OK) << encoding;
    EXPECT_EQ(textOf(*reader), u"ä");
  }
}

}  // namespace
}  // namespace vorn
