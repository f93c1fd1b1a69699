// Creating, loading, saving and copying metadata documents.
#include <sys/stat.h>

#include "metadata_documents/documents.h"
#include "platform/system/locale.h"
#include "platform/system/registry.h"
#include "support/slots.h"

namespace vorn::documents {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

// Callers in other binaries reach a COM method by its place in the table, so inserting or
// reordering methods would make them call the wrong one. Checking methods far into each interface
// reveals a shift before them.
TEST(MetadataPersistenceTest, MethodsKeepTheirSlots) {
  EXPECT_EQ(slotOf(&IXmlPropertySet::InitExisting), 13u);
  EXPECT_EQ(slotOf(&IXmlPropertySet2::get_SyncFlag), 20u);
  EXPECT_EQ(slotOf(&IXmlPropertySetImpl::MoveChild), 17u);
  EXPECT_EQ(slotOf(&IXmlPropertySetImpl::put_IsDirty), 40u);
}

TEST(MetadataPersistenceTest, ANewObjectHasNoDocument) {
  const Document document = withoutDocument();
  const auto nodes = query<IXmlPropertySetImpl>(document);
  int32_t count = 0;
  // Some of these calls also pass null arguments, and still the answer is E_UNEXPECTED: the
  // missing document takes precedence over bad arguments.
  for (const HRESULT result :
       {query<IPersistStream>(document)->IsDirty(), query<IPersistStream>(document)->Save(nullptr, true),
        query<IPropertySet>(document)->GetProperty(bstr("a"), Variant().out()), document->CountX(bstr("a"), &count),
        set(document, "a", u"x"), document->InitExisting(), document->DeletePropertyX(bstr("a")),
        document->SaveAttachments(nullptr, Variant().out()), query<IClone>(document)->Clone(Ref<IClone>().out()),
        nodes->CountNodes(nullptr, bstr("a"), &count), nodes->AddProcessingInstruction(bstr("a"), nullptr)})
    EXPECT_EQ(result, E_UNEXPECTED);
  // The two calls from here on are exceptions: without a document they report nothing found, or
  // give no node, instead of failing.
  EXPECT_EQ(document->RemoveComments(nullptr, BString().out()), S_FALSE);
  EXPECT_FALSE(ask(*nodes, &IXmlPropertySetImpl::get_Document));
}

TEST(MetadataPersistenceTest, InitNewStampsTheDocument) {
  const std::u16string key = std::u16string(HKEY_CURRENT_USER) + u"Software\\VORN\\Metadata\\Config";
  // The comma discards the result of set, so the lambda reports S_OK either way. The value written
  // here comes back below as Tavlinstyle.
  check(changeRegistry([&](Registry& registry) { return registry.set(key, u"CurrConfig", u"ISO"), S_OK; }));
  // Only the language part of de_CH ends up in xml:lang.
  setUserLocale("de_CH");
  const Document document = withoutDocument();
  EXPECT_EQ(query<IPersistStreamInit>(document)->InitNew(), S_OK);
  setUserLocale("");
  // Takes the key away again before the checks, so the setting does not outlive this test.
  check(changeRegistry([&](Registry& registry) { return registry.remove(key), S_OK; }));

  EXPECT_THAT(savedBytes(document),
              StartsWith("<?xml version = \"1.0\" encoding=\"UTF-8\"?>\n<metadata xml:lang=\"de\">"));
  EXPECT_EQ(strings(document, "Vorn"), (Strings{"CreaDate", "CreaTime", "TavlinFormat", "Tavlinstyle", "SyncOnce"}));
  // The date has eight digits starting with 2. The time has six digits followed by two zeros.
  EXPECT_THAT(strings(document, "Vorn/*"),
              ElementsAre(MatchesRegex("2[0-9]{7}"), MatchesRegex("[0-9]{6}00"), "1.0", "ISO", "TRUE"));
  EXPECT_EQ(ask(*document, &IXmlPropertySet::get_IsDirty), VARIANT_TRUE);
}

TEST(MetadataPersistenceTest, InitExistingRenewsOnlyTheCreationStamps) {
  const Document document =
      documentOf("<!--c--><m><Vorn><CreaDate>old</CreaDate><SyncOnce>FALSE</SyncOnce></Vorn></m>");
  EXPECT_EQ(document->InitExisting(), S_OK);
  // Called twice to show that a second run adds no further elements: Vorn still has four children
  // afterwards.
  EXPECT_EQ(document->InitExisting(), S_OK);
  EXPECT_THAT(savedBytes(document), StartsWith("<?xml version = \"1.0\" encoding=\"UTF-8\"?>\n<!--c-->\n<m>"));
  // CreaDate is renewed in its old place and SyncOnce keeps FALSE. What was missing is appended
  // after them, hence the order.
  EXPECT_THAT(strings(document, "Vorn/*"), ElementsAre(MatchesRegex("[0-9]{8}"), "FALSE", testing::_, "1.0"));
}

TEST(MetadataPersistenceTest, EditsMakeOnlyTheStreamFormDirty) {
  const Document document = documentOf("<m><a/></m>");
  const auto persisted = query<IPersistStream>(document);
  // IPersistStream answers S_OK for dirty and S_FALSE for clean, whereas the property on the
  // document is a plain flag. The two are tracked apart.
  EXPECT_EQ(persisted->IsDirty(), S_FALSE);
  check(document->DeletePropertyX(bstr("a")));
  // Saving with false as the second argument writes the document but leaves it dirty. Only the
  // save with true clears the state.
  check(persisted->Save(memoryStreamOf({}).get(), false));
  EXPECT_EQ(persisted->IsDirty(), S_OK);
  EXPECT_EQ(ask(*document, &IXmlPropertySet::get_IsDirty), VARIANT_FALSE);
  check(persisted->Save(memoryStreamOf({}).get(), true));
  EXPECT_EQ(persisted->IsDirty(), S_FALSE);
}

TEST(MetadataPersistenceTest, ADocumentInsideAStreamLeavesItsNeighboursAlone) {
  // In ISO-8859-1 the byte E9 is é, while the euro sign does not exist there and needs a
  // reference. A comment or instruction after the root still belongs to the document. The last
  // entry is over 55,000 bytes long, so that size is covered as well.
  const std::string bytesOfEach[] = {
      "<m><a>é€</a></m>",
      "<?xml version='1.0' encoding='ISO-8859-1'?>\n<m><a>\xE9&#8364;</a></m>\n<!--\xE9-->",
      utf16Bytes(u"\uFEFF<?xml version='1.0' encoding='UTF-16'?>\n<m><a>é€</a></m>\n<?after it?>"),
      "<!DOCTYPE m SYSTEM \"m.dtd\">\n<m><a>é€</a></m>",
      "<m><a>é€</a>" + repeated("<b>text</b>", 5000) + "</m>",
  };
  for (const std::string& bytes : bytesOfEach) {
    // What follows may be white space, binary data, the start of a comment that never comes, or
    // another document. None of it may be swallowed, even though a parser has to look ahead to
    // tell.
    for (const std::string& next : Strings{"", std::string("\n\0\0\0", 4), "\xFF\xD8\xFF", "<!-", " ", bytes}) {
      SCOPED_TRACE(bytes.substr(0, 60) + " before " + next.substr(0, 9));
      const Ref<IStream> stream = memoryStreamOf("head" + bytes + next);
      const Document document = withoutDocument();
      // Skips the four bytes of head, so loading starts in the middle of the stream.
      check(stream->Seek(4, SeekFrom::Start, nullptr));
      ASSERT_EQ(query<IPersistStream>(document)->Load(stream.get()), S_OK) << lastError();
      // Loading must leave the position exactly behind the document, so that the next reader finds
      // its own data.
      EXPECT_EQ(readToEnd(*stream), next);
      EXPECT_EQ(strings(document, "a"), Strings{"é€"});

      check(stream->Seek(4, SeekFrom::Start, nullptr));
      ASSERT_EQ(query<IPersistStream>(document)->Save(stream.get(), true), S_OK);
      check(stream->Seek(0, SeekFrom::Start, nullptr));
      // Saving reproduces the bytes that were loaded and ends the stream there, so the neighbour
      // behind is gone while head is untouched.
      EXPECT_EQ(readToEnd(*stream), "head" + bytes);
    }
  }
}

TEST(MetadataPersistenceTest, TextIgnoresTheDeclaredEncodingAndSavingObeysIt) {
  const std::string declaration = "<?xml version='1.0' encoding='ISO-8859-1'?>\n";
  // The text arrives already decoded, so its é is taken as it is. Only saving turns it into the
  // single byte E9 that the declaration calls for.
  const Document document = documentOf(declaration + "<m k='é'>é</m>");
  EXPECT_EQ(savedBytes(document), declaration + "<m k=\"\xE9\">\xE9</m>");
  // An encoding nobody knows cannot be written, so the declaration is changed to UTF-8.
  EXPECT_EQ(savedBytes(documentOf("<?xml version='1.0' encoding='x-unknown'?><m>é</m>")),
            "<?xml version='1.0' encoding='UTF-8'?>\n<m>é</m>");
  const Document loaded = withoutDocument();
  // A CDATA section has no way to express a euro sign in ISO-8859-1, yet the value has to come
  // back unchanged.
  check(loadBytes(loaded, savedBytes(documentOf(declaration + "<m><a><![CDATA[<€>]]></a></m>"))));
  EXPECT_EQ(strings(loaded, "a"), Strings{"<€>"});
  // Text can fall back on character references but an element name cannot, so this document cannot
  // be saved in ISO-8859-1.
  check(set(document, "ключ", u"x"));
  EXPECT_EQ(query<IPersistStream>(document)->Save(memoryStreamOf({}).get(), true), E_FAIL);
  // The declaration claims UTF-16 although the bytes are plainly not. The bytes win.
  EXPECT_EQ(loadBytes(document, "<?xml version='1.0' encoding='UTF-16'?><m><a>é</a></m>"), S_OK);
  EXPECT_EQ(strings(document, "a"), Strings{"é"});
}

TEST(MetadataPersistenceTest, ValuesSurviveSavingAndLoading) {
  const Document document = documentOf("<m/>"), loaded = withoutDocument();
  // An XML parser turns a carriage return with line feed into a line feed, and line breaks in
  // attributes into spaces, unless they are written as references. The sequence ]]> may not appear
  // bare in text, and the tree needs a surrogate pair in UTF-16.
  for (const char* text : {" ", "  padded\t", "a\r\nb\n", "\n&", "]]>", "\"'<>&amp;", "\U0001F333"}) {
    const Variant value(bstr(text));
    check(set(document, "a", value));
    check(document->SetAttribute(bstr("a"), bstr("k"), &value, vornXmlAddOrReplace));
    ASSERT_EQ(loadBytes(loaded, savedBytes(document)), S_OK);
    EXPECT_EQ(strings(loaded, "a"), Strings{text});
    BString attribute;
    check(query<IXmlPropertySetImpl>(loaded)->SimpleGetAttribute(bstr("a"), bstr("k"), attribute.out()));
    EXPECT_EQ(toUtf8(attribute.view()), text);
  }
}

TEST(MetadataPersistenceTest, ASyntaxErrorIsDescribedAndKeepsTheDocument) {
  const Document document = documentOf("<m><a>1</a></m>");
  // The wrong end tag stands on the third line, which the description has to name.
  EXPECT_EQ(document->LoadFromText(bstr("<m>\n<a>\n</b></m>")), error::XmlNotParsed);
  Ref<IErrorInfo> info;
  ASSERT_EQ(GetErrorInfo(0, info.out()), S_OK);
  EXPECT_THAT(toUtf8(ask(*info, &IErrorInfo::GetDescription).view()),
              MatchesRegex("XML error on line 3, position [0-9]+\\.\n.*mismatch.*"));
  // The quotation marks are part of the source name.
  EXPECT_EQ(ask(*info, &IErrorInfo::GetSource).view(), u"\"vorn.XmlPropertySet\"");
  for (const char* text : {"", "abc", "<m>", "<m/><m/>", "<m/>x", "<!--c-->", "<m a='1' a='2'/>", "<m>&nbsp;</m>"}) {
    EXPECT_EQ(document->LoadFromText(bstr(text)), error::XmlNotParsed) << text;
    EXPECT_THAT(lastError(), StartsWith("XML error on line 1"));
  }
  EXPECT_EQ(strings(document, "a"), Strings{"1"});
}

// A file must be used up completely, unlike a stream, where loading stops behind the document.
TEST(MetadataPersistenceTest, NothingMayFollowTheDocumentInAFile) {
  const Document document = documentOf("<m><a>1</a></m>");
  for (const std::string& bytes :
       Strings{"<n/> garbage", "<n/>\n<n/>", std::string("<n/>\0", 5),
               "<?xml version='1.0' encoding='ISO-8859-1'?><n/>\xE9", utf16Bytes(u"\uFEFF<n/>é")})
    EXPECT_EQ(loadBytes(document, bytes), error::XmlNotParsed) << bytes;
  EXPECT_EQ(strings(document, "a"), Strings{"1"});
  // White space and comments may follow the root, as XML permits.
  EXPECT_EQ(loadBytes(document, "<n/>\r\n<!--end-->\n"), S_OK);
}

TEST(MetadataPersistenceTest, KeepsTheWhiteSpaceBesideText) {
  // Each pair is the text loaded and what is kept of it. White space beside real text stays, as do
  // a blank that is all an element holds and anything under xml:space='preserve'. In the third
  // pair the space between b and i stays, but the one before b and the line break after i go.
  const std::pair<std::string, std::string> documents[] = {
      {"<m>\n  <a> <b>Big</b> <i>trees</i> of the town </a>\n</m>",
       "<m><a> <b>Big</b> <i>trees</i> of the town </a></m>"},
      {"<m> <a/> <![CDATA[x]]> <a/> </m>", "<m> <a/> <![CDATA[x]]> <a/> </m>"},
      {"<m><a> <b>Big</b> <i>trees</i>\n</a></m>", "<m><a><b>Big</b> <i>trees</i></a></m>"},
      {"<m>\n<a> </a>\n <!--c-->\n<a>\n<b/>\n</a> </m>", "<m><a> </a><a><b/></a></m>"},
      {"<m> <a xml:space='preserve'> <b/> </a> </m>", "<m><a xml:space='preserve'> <b/> </a></m>"},
  };
  for (const auto& [loaded, kept] : documents) EXPECT_EQ(rootXml(documentOf(loaded)), kept);
}

TEST(MetadataPersistenceTest, HostileDocumentsAreRefusedAndOpenNothing) {
  const Folder folder;
  const std::string pipe = folder.file("pipe");  // opening it would block the test
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  std::string attributes;
  // Gives one element 300 attributes, which is refused although it is well formed.
  for (int i = 0; i < 300; ++i) attributes += " a" + std::to_string(i) + "=''";
  const Document document = withoutDocument();
  // The entries try to open the pipe through an entity, a parameter entity, a document type or an
  // encoding name, or they demand expansion, nesting or attributes beyond what is accepted.
  for (const std::string& xml : Strings{
           "<!DOCTYPE m [<!ENTITY e SYSTEM '" + pipe + "'>]><m>&e;</m>",
           "<!DOCTYPE m [<!ENTITY % e SYSTEM '" + pipe + "'> %e;]><m/>",
           "<?xml version='1.0' bad?><!DOCTYPE m [<!ENTITY e SYSTEM '" + pipe + "'>]><m>&e;</m>",
           "<!DOCTYPE m [<!ENTITY a 'aaaa'><!ENTITY b '&a;&a;&a;'>]><m>&b;</m>",
           "<!DOCTYPE m SYSTEM '" + pipe + "'><m>&e;</m>",
           "<?xml version='1.0' encoding='" + pipe + "'?><m/>",
           repeated("<m>", 100000) + repeated("</m>", 100000),
           "<m" + attributes + "/>",
       })
    EXPECT_EQ(loadBytes(document, xml), error::XmlNotParsed) << xml.substr(0, 80);

  // Naming an external document type is allowed as long as it is not opened; the pipe would block
  // otherwise. The declared default for k is not added to a, but the declaration itself survives
  // saving.
  ASSERT_EQ(loadBytes(document, "<!DOCTYPE m SYSTEM '" + pipe + "' [<!ATTLIST a xmlns:x CDATA 'u' k CDATA 'v'>]>" +
                                    "<m><a/></m>"),
            S_OK);
  EXPECT_EQ(rootXml(document), "<m><a/></m>");
  EXPECT_THAT(savedBytes(document), HasSubstr("<!ATTLIST a k CDATA \"v\">"));
}

TEST(MetadataPersistenceTest, EditsCannotMakeADocumentUnreadable) {
  const Document document = documentOf("<m/>");
  // The path is 301 levels deep and is refused, so an edit cannot build a document that loading
  // would reject.
  EXPECT_EQ(set(document, repeated("a/", 300) + "a", u"x"), E_FAIL);
  EXPECT_EQ(loadBytes(withoutDocument(), savedBytes(document)), S_OK);
  // Deletes the root itself. Without it there is no valid document to write, so saving fails, and
  // it must do so before touching the stream.
  check(document->DeletePropertyX(bstr(".")));
  const Ref<IStream> stream = memoryStreamOf("old");
  EXPECT_EQ(query<IPersistStream>(document)->Save(stream.get(), true), E_FAIL);
  EXPECT_EQ(readToEnd(*stream), "old");
}

TEST(MetadataPersistenceTest, CommentsAreNotSerialized) {
  const Document document = documentOf("<?xml version='1.0'?><!--1--><m><a>x<!--2--></a><b/><b/></m>");
  const std::string expected = "<?xml version='1.0'?>\n<m><a>x</a><b/><b/></m>";
  // Passing the object through XML drops the comments, whereas saving it keeps them, as the next
  // check shows.
  EXPECT_EQ(savedBytes(query<IXmlPropertySet2>(throughXml(document.get()))), expected);
  EXPECT_THAT(savedBytes(document), HasSubstr("<!--2-->"));
  BString xml;
  // Returns only the XML of a but strips the whole document: the comment before the root is gone
  // from the saved bytes too.
  EXPECT_EQ(document->RemoveComments(bstr("a"), xml.out()), S_OK);
  EXPECT_EQ(xml.view(), u"<a>x</a>");
  EXPECT_EQ(savedBytes(document), expected);
  // Two elements match b, so there is no single one to return.
  EXPECT_EQ(document->RemoveComments(bstr("b"), xml.out()), S_FALSE);
  expectEveryFormReadsBack(document.get());
  expectDamageIsSurvived(document.get());
}

TEST(MetadataPersistenceTest, CopiesAreIndependentAndKeepTheFlags) {
  const Document source = documentOf("<?xml version='1.0'?><!DOCTYPE r><r><a k='1'>x</a></r>");
  check(source->put_SyncFlag(VARIANT_TRUE));
  // Set with 1 but read back below as VARIANT_TRUE, which is -1.
  check(query<IXmlPropertySetImpl>(source)->put_IsDirty(1));
  const std::string bytes = savedBytes(source);
  const Document clone = query<IXmlPropertySet2>(ask(*query<IClone>(source), &IClone::Clone)),
                 assigned = documentOf("<m/>");
  // An object of another class is refused as a source.
  EXPECT_EQ(query<IClone>(assigned)->Assign(made<IClone>(CLSID_PropertySet).get()), E_FAIL);
  ASSERT_EQ(query<IClone>(assigned)->Assign(query<IClone>(source).get()), S_OK);
  // Changed only after both copies were made. A copy that shared nodes with the source would now
  // show the new text.
  check(set(source, "a", u"changed"));
  for (const Document& copy : {clone, assigned}) {
    EXPECT_EQ(savedBytes(copy), bytes);
    EXPECT_EQ(strings(copy, "a"), Strings{"x"});
    EXPECT_EQ(ask(*copy, &IXmlPropertySet2::get_SyncFlag), VARIANT_TRUE);
    EXPECT_EQ(ask(*copy, &IXmlPropertySet2::get_IsDirty), VARIANT_TRUE);
  }
}

}  // namespace
}  // namespace vorn::documents
