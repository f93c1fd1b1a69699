// Rendering a metadata document with a style sheet.
#include <arpa/inet.h>
#include <libxml/globals.h>
#include <sys/socket.h>

#include "metadata_documents/documents.h"

namespace vorn::documents {
namespace {

namespace fs = std::filesystem;

// The style sheets are in a subfolder whose name needs escaping in a URL.
class MetadataHtmlTest : public testing::Test {
 protected:
  // Creates the folder of the style sheets along with its subfolder.
  MetadataHtmlTest() { fs::create_directories(sheets_ + "sub"); }

  static std::string sheetOf(const std::string& body, const std::string& top = "") {
    // `top` comes first because xsl:import must precede the other children of a style sheet. The
    // prefix g stands for the same namespace as x in the document, so m/g:title finds x:title.
    return "<xsl:stylesheet version='1.1' xmlns:xsl='http://www.w3.org/1999/XSL/Transform' xmlns:g='urn:g'>" + top +
           "<xsl:output method='text'/><xsl:template match='/'>" + body + "</xsl:template></xsl:stylesheet>";
  }
  // The expression is put in double quotes, so it can contain strings in single quotes.
  static std::string valueOf(const std::string& expression) { return "<xsl:value-of select=\"" + expression + "\"/>"; }

  HRESULT renderWith(BSTR styleSheet, const char* prefix = nullptr, bool narrow = false) {
    // The call may replace the name, so ownership is given up here and taken back from whatever it
    // returns. page_ then names the page actually meant, for example page.htm after page.xml.
    BSTR name = bstr(page_).detach();
    const HRESULT result =
        document_->TransformToHtml(styleSheet, prefix ? bstr(prefix) : BString(), flag(narrow), &name);
    page_ = toUtf8(BString::adopt(name).view());
    return result;
  }
  HRESULT render(const std::string& sheet, const char* prefix = nullptr, bool narrow = false) {
    return renderWith(bstr(putFile(sheets_ + "main.xsl", sheet)), prefix, narrow);
  }

  // Declared first because the paths below are built from it.
  const Folder folder_;
  const std::string sheets_ = folder_.file("my sheets é/");
  std::string page_ = folder_.file("page.xml");
  Document document_ = documentOf("<m xmlns:x='urn:g'><x:title>Bäume</x:title></m>");
};

TEST_F(MetadataHtmlTest, WritesThePrefixAndTheOutput) {
  const std::string title = valueOf("m/g:title");
  const std::string plain = sheetOf(title), latin = sheetOf(title, "<xsl:output encoding='ISO-8859-1'/>");
  const struct {
    std::string sheet;
    const char* prefix;
    bool narrow;
    std::string page;
  } cases[] = {
      {plain, nullptr, false, "Bäume"},
      {latin, nullptr, false, "B\xE4ume"},
      {plain, "é:", false, utf16Bytes(u"é:Bäume")},
      {latin, "é:", false, utf16Bytes(u"é:Bäume")},
      {plain, "\uFEFF🌳:", true, "&#127795;:B&#228;ume"},
      {sheetOf(title, "<xsl:output encoding='/no/such'/>"), nullptr, false, "Bäume"},
      {sheetOf(title, "<xsl:output encoding='UTF-16'/>"), nullptr, true, "B&#228;ume"},
      {"<!DOCTYPE s [<!ENTITY nbsp '&#160;'><!ENTITY b '&nbsp;b&amp;'>]>" + sheetOf("a&b;"), nullptr, false,
       "a\u00A0b&"},
  };
  for (const auto& [sheet, prefix, narrow, page] : cases) {
    EXPECT_EQ(render(sheet, prefix, narrow), S_OK) << lastError();
    // Reads the original path, which also shows that the page was not renamed.
    EXPECT_EQ(fileContent(folder_.file("page.xml")), page);
  }
}

TEST_F(MetadataHtmlTest, WritesTheDocumentItselfWithoutAStyleSheetOrForHtml) {
  document_ = documentOf("<?xml version='1.0' encoding='UTF-16'?><m><![CDATA[Bäume]]></m>");
  EXPECT_EQ(renderWith(nullptr, "top ", true), S_OK);
  // The declaration now names the encoding really written. The CDATA section becomes ordinary
  // text, because a character reference has no meaning inside one.
  EXPECT_EQ(fileContent(folder_.file("page.xml")), "top <?xml version='1.0' encoding='UTF-8'?>\n<m>B&#228;ume</m>");
  document_ = documentOf("<m>Bäume</m>");
  EXPECT_EQ(renderWith(nullptr, "top "), S_OK);
  EXPECT_EQ(fileContent(page_), utf16Bytes(u"top <m>Bäume</m>"));
  document_ = documentOf("<HTML>Bäume</HTML>");
  // The style sheet does not exist, so success proves that it is not even opened for an HTML
  // document. The page gets the extension htm.
  EXPECT_EQ(renderWith(bstr("missing.xsl")), S_OK);
  EXPECT_EQ(page_, folder_.file("page.htm"));
  EXPECT_EQ(fileContent(page_), "<HTML>Bäume</HTML>");
}

TEST_F(MetadataHtmlTest, AStyleSheetReadsTheFilesInItsFolder) {
  putFile(sheets_ + "sub/words.xml", "<w>word</w>");
  // A relative name counts from the style sheet that contains it, here from "sub". A missing
  // document gives no nodes instead of an error, hence the 0 in "word0".
  putFile(sheets_ + "sub/base.xsl", sheetOf(valueOf("document('words.xml')") + valueOf("count(document('none.xml'))")));
  putFile(sheets_ + "main.xsl", sheetOf("<xsl:apply-imports/>", "<xsl:import href='sub/base.xsl'/>"));
  // The URL mixes an escaped space with an unescaped é, and both must lead to the folder.
  EXPECT_EQ(renderWith(bstr("file://" + folder_.file("my%20sheets é/main.xsl"))), S_OK) << lastError();
  EXPECT_EQ(fileContent(page_), "word0");
}

TEST_F(MetadataHtmlTest, AFailingStyleSheetWritesNothing) {
  EXPECT_EQ(renderWith(bstr(sheets_ + "missing.xsl")), error::XmlNotParsed);
  EXPECT_EQ(render("<a>\n<b></a>"), error::XmlNotParsed);
  EXPECT_THAT(lastError(), testing::StartsWith("XML error on line 2"));
  // From here on the text is well-formed XML but cannot be used as a style sheet or fails while
  // running, which is reported as E_FAIL.
  EXPECT_EQ(render("<a/>"), E_FAIL);
  EXPECT_EQ(render(sheetOf(valueOf("["))), E_FAIL);
  // The template applies itself to the root again and again, so the transformation has to be
  // stopped.
  EXPECT_EQ(render(sheetOf("<xsl:apply-templates select='/'/>")), E_FAIL);
  // An "x" has already been produced when the message ends the run, and it must not reach the
  // page.
  EXPECT_EQ(render(sheetOf("x<xsl:message terminate='yes'>no title</xsl:message>")), E_FAIL);
  EXPECT_THAT(lastError(), testing::HasSubstr("no title"));
  EXPECT_FALSE(fs::exists(page_));
}

TEST_F(MetadataHtmlTest, TheEntitiesOfAStyleSheetCannotExpandWithoutLimit) {
  const std::string large = "<!ENTITY e '" + std::string(50000, 'x') + "'>";
  // The first case is a cycle. The others each expand to 20 million characters, for example 200 *
  // 2 * 50000, by way of attributes, attributes inside an entity, and element text inside an
  // entity.
  const std::pair<std::string, std::string> cases[] = {
      {"<!ENTITY a '&b;'><!ENTITY b '&a;'>", "&a;"},
      {large, repeated("<a k='&e;&e;'/>", 200)},
      {large + "<!ENTITY f \"<a k='&e;'/>\">", repeated("&f;", 400)},
      {large + "<!ENTITY f '<a>&e;&e;</a>'>", repeated("&f;", 200)},
  };
  for (const auto& [entities, body] : cases) {
    EXPECT_EQ(render("<!DOCTYPE s [" + entities + "]>" + sheetOf(body)), error::XmlNotParsed) << body.substr(0, 20);
    EXPECT_THAT(lastError(), testing::HasSubstr("too much text"));
  }
}

TEST_F(MetadataHtmlTest, TheHostsOwnUseOfLibxmlDoesNotInterfere) {
  // Static, because libxml2 takes plain function pointers and a lambda that captures cannot become
  // one.
  static int hostData, errors, foreignData;
  // Marks new nodes as the host's. A node that is freed with another mark was changed by the
  // library and counts as foreign.
  const auto onNew = xmlRegisterNodeDefault([](xmlNode* node) { node->_private = &hostData; });
  const auto onFree =
      xmlDeregisterNodeDefault([](xmlNode* node) { foreignData += node->_private && node->_private != &hostData; });
  xmlSetStructuredErrorFunc(nullptr, [](void*, xmlErrorPtr) { ++errors; });
  // The host drops blank text by default. The "1 2" expected below still needs the blank between
  // the two elements.
  const int keptBlanks = xmlKeepBlanksDefault(0);

  document_ = documentOf("<m><a/></m>");
  Ref<IUnknown> node;
  EXPECT_EQ(query<IXmlPropertySetImpl>(document_)->GetNode(bstr("a"), node.out()), S_OK);
  // The node is released before the document, and both while the host's callbacks are still
  // registered.
  node = nullptr;
  EXPECT_EQ(render(sheetOf(valueOf("["))), E_FAIL);
  putFile(sheets_ + "words.xml", "<w><a>1</a> <a>2</a></w>");
  EXPECT_EQ(render(sheetOf(valueOf("document('words.xml')"))), S_OK);
  EXPECT_EQ(fileContent(page_), "1 2");
  document_ = nullptr;
  EXPECT_EQ(errors, 0);
  EXPECT_EQ(foreignData, 0);

  // These settings are global to libxml2, so they are put back for the tests that follow.
  xmlKeepBlanksDefault(keptBlanks);
  xmlSetStructuredErrorFunc(nullptr, nullptr);
  xmlDeregisterNodeDefault(onFree);
  xmlRegisterNodeDefault(onNew);
}

TEST_F(MetadataHtmlTest, AHostileStyleSheetTouchesNothingOutsideItsFolder) {
  // A server that does not block: accept returns -1 at once if nobody has tried to connect.
  const int server = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
  // The port is left at zero, so the system picks a free one and getsockname tells which.
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  auto* generic = reinterpret_cast<sockaddr*>(&address);
  ASSERT_EQ(bind(server, generic, size) | listen(server, 16) | getsockname(server, generic, &size), 0);
  const std::string url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/x.xsl";
  const std::string secret = putFile(folder_.file("secret.xsl"), sheetOf("secret"));
  // The link lies inside the folder but its target does not, so comparing the path alone would let
  // it through.
  fs::create_symlink(secret, sheets_ + "link.xsl");

  for (const std::string& target :
       Strings{secret, "file://" + secret, "../secret.xsl", "%2E%2E/secret.xsl", "link.xsl", "none/../link.xsl", url}) {
    SCOPED_TRACE(target);
    document_ = documentOf("<m href='" + target + "'/>");
    EXPECT_EQ(render(sheetOf(valueOf("document('" + target + "')"))), E_ACCESSDENIED);
    // The name comes from the document here, so it is known only when the transformation runs.
    EXPECT_EQ(render(sheetOf(valueOf("document(m/@href)"))), E_ACCESSDENIED);
    EXPECT_EQ(render(sheetOf("", "<xsl:import href='" + target + "'/>")), E_ACCESSDENIED);
    const std::string withEntity = "<!DOCTYPE s [<!ENTITY e SYSTEM '" + target + "'>]>" + sheetOf("&e;");
    // An entity is resolved while the XML is read, so the refusal shows up as a parse error and
    // not as E_ACCESSDENIED.
    EXPECT_EQ(render(withEntity), error::XmlNotParsed);
    EXPECT_EQ(render("<?xml version='1.0' bad?>" + withEntity), error::XmlNotParsed);
    // The same entity in an included file, where the outer style sheet itself is harmless.
    putFile(sheets_ + "inner.xsl", withEntity);
    EXPECT_EQ(render(sheetOf("", "<xsl:include href='inner.xsl'/>")), error::XmlNotParsed);
  }
  // Writing is refused as well, including a path whose folder would have to be created first.
  for (const std::string& target : Strings{folder_.file("written"), folder_.file("written/below"), url})
    EXPECT_EQ(render(sheetOf("<xsl:document href='" + target + "'>x</xsl:document>")), E_ACCESSDENIED) << target;
  EXPECT_EQ(renderWith(bstr(url)), E_ACCESSDENIED);
  EXPECT_FALSE(fs::exists(folder_.file("written")));
  // Checked before the last rendering, which does succeed and write the page.
  EXPECT_FALSE(fs::exists(page_));

  // An external document type is skipped rather than loaded, so the style sheet works, and the
  // server has still seen no connection.
  EXPECT_EQ(render("<!DOCTYPE s SYSTEM '" + url + "'>" + sheetOf("fine")), S_OK);
  EXPECT_EQ(accept(server, nullptr, nullptr), -1);
  close(server);
}

}  // namespace
}  // namespace vorn::documents
