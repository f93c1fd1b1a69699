// Prepares a document for display: its pictures as files, and the document itself as HTML.
#include <unicode/utf8.h>

#include <algorithm>

#include "framework/files/file_system_path.h"
#include "framework/files/file_writer.h"
#include "framework/files/files.h"
#include "framework/text/text.h"
#include "framework/xml_tree/style_sheet.h"
#include "metadata/document/xml_property_set.h"

namespace vorn {
namespace {

constexpr std::string_view kEveryPicture =
    R"(//*[@VornPropertyType = "Image" or @VornPropertyType = "Picture" or @VornPropertyType = "PictureX"])";

// The document is untrusted, and a web server would run a file that ends in ".php".
std::u16string extensionOfPicture(XmlNode picture) {
  constexpr std::u16string_view kKnown[] = {u".bmp", u".dib", u".emf", u".gif",  u".ico",  u".jpe", u".jpeg",
                                            u".jpg", u".png", u".tif", u".tiff", u".webp", u".wmf"};
  const std::u16string extension =
      FileSystemPath(toUtf16(picture.attribute(kOriginalFileName).value_or(""))).GetExtension();
  if (std::ranges::any_of(kKnown, [&](auto known) { return wcsicmp(known, extension) == 0; })) return extension;
  return propertyTypeOf(picture) == vornXmlPictureStream ? u".jpg" : u".bmp";
}

// Writes a new file that is named like `basePath`, with the lowest free number and another extension.
std::filesystem::path writeNumberedFile(std::u16string_view basePath, std::u16string_view extension,
                                        std::string_view bytes) {
  FileSystemPath stem(basePath);
  stem.SetExtension(u"");
  for (int number = 0;; ++number) {
    auto path = nativePath(stem.str() + toUtf16(std::to_string(number)) + std::u16string(extension));
    std::error_code ignored;
    // The test only saves writing the bytes in vain. The creation decides.
    if (!exists(symlink_status(path, ignored)) && writeNewFile(path, bytes)) return path;
  }
}

// Deletes the new files that were added to it, unless `keep` is called.
class NewFiles {
 public:
  explicit NewFiles(size_t most) { paths_.reserve(most); }
  ~NewFiles() {
    std::error_code ignored;
    for (const auto& path : paths_) remove(path, ignored);
  }
  NewFiles(const NewFiles&) = delete;
  NewFiles& operator=(const NewFiles&) = delete;

  const std::filesystem::path& add(std::filesystem::path&& path) noexcept {
    return paths_.emplace_back(std::move(path));
  }
  void keep() noexcept { paths_.clear(); }

 private:
  std::vector<std::filesystem::path> paths_;
};

// Returns an element without a parent.
XmlNode newLink(XmlNode picture, const std::filesystem::path& file) {
  const std::string path = absolute(file);
  std::string source = "file:///";
  for (const char each : path)  // these three characters would end the path or begin an escape
    source += each == '%' ? "%25" : each == '#' ? "%23" : each == '?' ? "%3F" : std::string(1, each);
  const XmlNode link = picture.tree().newElement("img");
  if (const auto name = picture.attribute(kOriginalFileName)) link.setAttribute(kOriginalFileName, *name);
  link.setAttribute("OriginalName", picture.name());
  link.setAttribute("src", source);
  return link;
}

// Converts UTF-8 to ASCII. The other characters become character references; a byte order mark is dropped.
std::string narrowed(std::string_view text) {
  std::string ascii;
  for (size_t at = 0; at < text.size();) {
    const bool isFirst = at == 0;
    UChar32 character = 0;
    U8_NEXT_OR_FFFD(text.data(), at, text.size(), character);
    if (character < 0x80)
      ascii += static_cast<char>(character);
    else if (!isFirst || character != 0xFEFF)
      ascii += "&#" + std::to_string(character) + ';';
  }
  return ascii;
}

// Returns the prefix and the document in one encoding. A prefix is written as UTF-16 unless the page is narrow.
std::string pageOf(const XmlTree& tree, BSTR styleSheet, std::u16string_view prefix, bool narrow) {
  const auto transformed = [&](OutputEncoding encoding) { return applyStyleSheet(view(styleSheet), tree, encoding); };
  if (narrow) {
    return narrowed(toUtf8(prefix)) +
           (styleSheet ? narrowed(transformed({.overridesStyleSheet = true})) : xmlBytesOf(tree, XmlEncoding::Ascii));
  }
  if (prefix.empty()) return styleSheet ? transformed({}) : xmlBytesOf(tree);
  return std::string(reinterpret_cast<const char*>(prefix.data()), prefix.size() * sizeof(char16_t)) +
         (styleSheet ? transformed({.name = "UTF-16LE", .overridesStyleSheet = true})
                     : xmlBytesOf(tree, XmlEncoding::Utf16LittleEndian));
}

}  // namespace

HRESULT DocumentPaths::SaveAttachments(BSTR basePath, VARIANT* paths) noexcept {
  return produce<IXmlPropertySet>(paths, [&]() -> std::optional<Variant> {
    const std::vector<XmlNode> pictures = document().select(kEveryPicture);
    if (pictures.empty()) return std::nullopt;
    NewFiles files(pictures.size());
    std::vector<Variant> written;
    std::vector<XmlNode> links;
    for (const XmlNode picture : pictures) {
      const std::string bytes = embeddedBytesOf(picture);
      const auto& file =
          files.add(view(basePath).empty() ? temporaryFile("", &bytes)
                                           : writeNumberedFile(view(basePath), extensionOfPicture(picture), bytes));
      written.emplace_back(toUtf16(file.native()));
      links.push_back(newLink(picture, file));
      picture.prepareRemoval();
    }
    Variant list = arrayOfValues(std::move(written));
    // Nothing can fail from here on: a picture leaves the document only if the caller gets its path.
    for (size_t i = 0; i < pictures.size(); ++i) {
      const XmlNode parent = pictures[i].parent();
      pictures[i].remove();
      parent.insert(links[i]);
    }
    files.keep();
    return list;
  });
}

HRESULT DocumentPaths::TransformToHtml(BSTR styleSheet, BSTR prefix, VARIANT_BOOL narrow, BSTR* fileName) noexcept {
  if (!fileName) return E_POINTER;
  return entry<XmlPropertySet>().attemptParsing<IXmlPropertySet>([&] {
    XmlTree& tree = document().tree();
    const bool isHtml = wcsicmp(toUtf16(document().rootName()), u"html") == 0;
    const std::string page = pageOf(tree, isHtml ? nullptr : styleSheet, view(prefix), narrow);
    if (isHtml || !styleSheet) tree.markSaved();
    if (isHtml) {
      FileSystemPath renamed(view(*fileName));
      renamed.SetExtension(u"htm");
      BSTR name = nullptr;
      check(answer(&name, std::u16string_view(renamed.str())));
      SysFreeString(std::exchange(*fileName, name));
    }
    writeFile(nativePath(view(*fileName)), page);
  });
}

}  // namespace vorn
