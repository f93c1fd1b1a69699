// New documents and their creation stamps.
#include "framework/text/utf8.h"
#include "metadata/document/date_stamp.h"
#include "metadata/document/xml_property_set.h"
#include "platform/system/locale.h"
#include "platform/system/registry.h"
#include "platform/values/text_literal.h"

namespace vorn {
namespace {

void addDeclaration(const XmlTree& tree) {
  tree.document().addInstruction("xml", R"(version = "1.0" encoding="UTF-8")", tree.document().firstChild());
}

// Returns the ISO 639 code, such as "de".
std::string userLanguage() {
  const std::string& locale = Locale::of(LOCALE_USER_DEFAULT).name();
  return locale.substr(0, locale.find_first_of("_-@."));
}

}  // namespace

HRESULT DocumentPersistence::InitNew() noexcept {
  RETURN_IF_FAILED(entry<DocumentPaths>().CreateDocument(u"metadata"_bstr));
  return entry<DocumentPaths>().InitExisting();
}

HRESULT DocumentPaths::CreateDocument(BSTR rootName) noexcept {
  isDirty_ = true;
  return attempt<IXmlPropertySet2>([&] {
    document().replaceContent([&] {
      auto tree = std::make_shared<XmlTree>();
      addDeclaration(*tree);
      tree->document().addElement(toUtf8(view(rootName))).setAttribute("xml:lang", userLanguage());
      return tree;
    });
  });
}

HRESULT DocumentPaths::InitExisting() noexcept {
  return attempt<IXmlPropertySet>([&] {
    if (!findInstruction(document().tree(), u"xml")) addDeclaration(document().tree());
    const auto write = [&](const BString& path, const Variant& text, vornXmlWriteMode mode) {
      check(SetPropertyX(path, &text, vornXmlText, mode, VARIANT_FALSE));
    };
    const DateStamp now = DateStamp::now();
    write(u"Vorn/CreaDate", now.date, vornXmlAddOrReplace);
    write(u"Vorn/CreaTime", now.time, vornXmlAddOrReplace);
    write(u"Vorn/TavlinFormat", u"1.0", vornXmlAddIfAbsent);
    const std::u16string style =
        GetRegString(HKEY_CURRENT_USER, u"Software\\VORN\\Metadata\\Config", u"CurrConfig", u"");
    if (!style.empty()) write(u"Vorn/Tavlinstyle", style, vornXmlAddOrReplace);
    write(u"Vorn/SyncOnce", u"TRUE", vornXmlAddIfAbsent);
  });
}

}  // namespace vorn
