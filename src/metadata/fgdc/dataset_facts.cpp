// The facts that are strings or numbers: language, name, kind, location and size.
#include <algorithm>

#include "framework/text/text.h"
#include "framework/text/upper_case.h"
#include "framework/xml/xml_text.h"
#include "framework/xml_tree/xml_tree.h"
#include "metadata/fgdc/writers.h"
#include "metadata/sync/location.h"
#include "platform/values/variant.h"

namespace vorn::fgdc {
namespace {

// Two writers share each of these paths: the codes that writeGeometryType() and
// writePresentationForm() set can be replaced by writeDatasetKind().
constexpr std::string_view kRepresentationPath = "dataIdInfo/spatRpType/SpatRepTypCd";
constexpr std::string_view kPresentationPath = "dataIdInfo/idCitation/presForm/PresFormCd";

// The character set code list of ISO 19115.
constexpr std::pair<std::u16string_view, std::u16string_view> kCharacterSets[] = {
    {u"ISO-10646-UCS-2", u"001"}, {u"ISO-10646-UCS-4", u"002"}, {u"UTF-7", u"003"},       {u"UTF-8", u"004"},
    {u"UTF-16", u"005"},          {u"ISO-8859-1", u"006"},      {u"ISO-8859-2", u"007"},  {u"ISO-8859-3", u"008"},
    {u"ISO-8859-4", u"009"},      {u"ISO-8859-5", u"010"},      {u"ISO-8859-6", u"011"},  {u"ISO-8859-7", u"012"},
    {u"ISO-8859-8", u"013"},      {u"ISO-8859-9", u"014"},      {u"ISO-8859-10", u"015"}, {u"ISO-8859-11", u"016"},
    {u"ISO-8859-12", u"017"},     {u"ISO-8859-13", u"018"},     {u"ISO-8859-14", u"019"}, {u"ISO-8859-15", u"020"},
    {u"ISO-8859-16", u"021"},     {u"ISO-2022-JP", u"022"},     {u"Shift_JIS", u"023"},   {u"EUC-JP", u"024"},
    {u"US-ASCII", u"025"},        {u"ebcdic-cp-us", u"026"},    {u"EUC-KR", u"027"},      {u"Big5", u"028"},
    {u"GB2312", u"029"}};

// The codes that writeDatasetKind() writes for a group of dataset kinds. The defaults do double
// duty: they fill the members that a row of the table leaves out, and they are the whole answer
// for a kind that the table does not list.
struct KindCodes {
  std::vector<std::u16string_view> names = {};
  std::u16string_view representation = {};  // not written if empty
  std::u16string_view presentation = {};    // not written if empty
  std::u16string_view contentType = u"002";
  std::u16string_view scope = u"005";
  std::u16string_view scopeName = u"dataset";
};

// The first row that contains the name wins, so a name belongs in one row only. The array is const
// and not constexpr because a filled std::vector cannot outlive constant evaluation.
const KindCodes kDatasetKinds[] = {
    {.names = {u"Coordinate System", u"Filtered file", u"Graph", u"Text File"},
     .presentation = u"001",
     .contentType = u"005",
     .scope = u"007",
     .scopeName = u"non-geographic dataset"},
    {.names = {u"Movrix Feature Class", u"Movrix Feature Service", u"Movrix Image Service", u"WCS Server",
               u"WMS Server"},
     .contentType = u"001",
     .scope = u"014",
     .scopeName = u"service"},
    {.names = {u"Globe", u"Layer", u"Map"}, .presentation = u"005", .contentType = u"005"},
    {.names = {u"Scene"}, .presentation = u"007", .contentType = u"005"},
    {.names = {u"File Duzizidudod Terrain", u"Personal DuzIzidudod Terrain", u"XUN Terrain", u"Tin"},
     .representation = u"004",
     .presentation = u"007",
     .scopeName = u"non-geographic dataset"},
    {.names = {u"Telquin Coverage Relationship Class", u"dBASE Table", u"Excel File", u"Excel Table",
               u"File Duzizidudod Relationship Class", u"File Duzizidudod Table", u"Info Table",
               u"Personal DuzIzidudod Relationship Class", u"Personal DuzIzidudod Table", u"KWZ Table",
               u"XUN Relationship Class", u"XUN Table"},
     .representation = u"003",
     .scope = u"007"},
};

// Compares without regard to case, so "wms server" finds the row that lists "WMS Server".
bool isAmong(std::u16string_view name, const std::vector<std::u16string_view>& names) {
  return std::ranges::any_of(names, [&](std::u16string_view each) { return wcsicmp(name, each) == 0; });
}

// Returns an empty string if the document declares no encoding.
std::u16string encodingOf(const XmlTree& tree) {
  // An XML declaration can only stand at the very start of a document, so looking at the first
  // child is enough.
  const XmlNode declaration = tree.document().firstChild();
  if (!declaration.isInstruction() || declaration.name() != "xml") return {};
  return toUtf16(encodingNameIn(declaration.text()));
}

}  // namespace

// Besides the language this records the character set, which comes from the document's own XML
// declaration and not from the value of the fact.
void writeLanguage(const Fact& fact) {
  const std::u16string language = textOf(fact.value);
  fact.root().writeCode("dataIdInfo/dataLang/languageCode", language);
  fact.root().writeCode("mdLang/languageCode", language);
  const std::u16string encoding = encodingOf(fact.document.root().tree());
  // A declared "utf-8" gives the code 004. An encoding that is missing or not in the list matches
  // no row, and the character set element is then not touched.
  for (const auto& [name, code] : kCharacterSets)
    if (wcsicmp(name, encoding) == 0) fact.root().writeCode("mdChar/CharSetCd", code);
}

void writeCountry(const Fact& fact) {
  const std::u16string country = textOf(fact.value);
  fact.root().writeCode("dataIdInfo/dataLang/countryCode", country);
  fact.root().writeCode("mdLang/countryCode", country);
}

// Drops the whole extension element and not just its link. The value of the fact plays no part.
// XPath compares strings exactly, so a Sync attribute of "true" would not match.
void removeSynchronizedLinks(const Fact& fact) {
  for (const XmlNode extension : fact.document.select(u"metainfo/metextns[onlink/@Sync = 'TRUE']")) extension.remove();
}

// Whatever is not "Raster" counts as vector, including texts that nobody foresaw. An empty or
// non-string value throws in text() before anything is written.
void writeGeometryType(const Fact& fact) {
  fact.root().writeCode(kRepresentationPath, wcsicmp(fact.text(), u"Raster") == 0 ? u"002" : u"001");
}

// The three forms listed here give 005, and every other text gives 011.
void writePresentationForm(const Fact& fact) {
  const bool isMap = isAmong(fact.text(), {u"vector digital data", u"raster digital data", u"remote-sensing image"});
  fact.root().writeCode(kPresentationPath, isMap ? u"005" : u"011");
}

// Derives several elements from the one name. "Layer", for example, becomes the format name, sets
// the presentation form to 005 and the content type to 005, and leaves the representation type
// alone because its row has none.
void writeDatasetKind(const Fact& fact) {
  const Section root = fact.root();
  root.write("distInfo/distFormat/formatName", fact.text());
  const auto* found =
      std::ranges::find_if(kDatasetKinds, [&](const auto& kind) { return isAmong(fact.text(), kind.names); });
  // An unlisted kind gets a default KindCodes: content type 002, scope 005 and "dataset", with
  // both optional codes empty. Copying is cheap enough here, and the string views in the copy
  // point to literals that live as long as the program.
  const KindCodes codes = found == std::end(kDatasetKinds) ? KindCodes() : *found;
  // These two codes follow the kind even if a person has edited them.
  for (const auto& [path, code] :
       {std::pair(kRepresentationPath, codes.representation), std::pair(kPresentationPath, codes.presentation)}) {
    // Skipping has to come before the removal; otherwise a kind without a code would delete what
    // another fact has written there.
    if (code.empty()) continue;
    // Removing the element first is what lets the new code replace an edited one.
    root.remove(path);
    root.writeCode(path, code);
  }
  // In this mode the content type stays as it is, like the title in writeName(). The other
  // elements are still written.
  if (fact.mode != vornSyncOverwriteKeepTitle)
    root.write("Vorn/DataProperties/itemProps/qvrContentType", codes.contentType);
  root.writeCode("mdHrLv/ScopeCd", codes.scope);
  root.write("mdHrLvName", codes.scopeName);
}

// The name goes to two places, but only the citation title is spared in the mode that keeps
// titles; the item name follows the dataset in every mode.
void writeName(const Fact& fact) {
  const std::u16string name = textOf(fact.value);
  if (fact.mode != vornSyncOverwriteKeepTitle) fact.root().write("dataIdInfo/idCitation/resTitle", name);
  fact.root().write("Vorn/DataProperties/itemProps/itemName", name);
}

void writeLocation(const Fact& fact) {
  std::u16string linkage(fact.text());
  std::u16string_view protocol;
  if (isRemoteLocation(linkage)) {
    protocol = MakeUpper(linkage).find(u"HTTP://") != linkage.npos ? u"Movrix Connection" : u"Dravik Connection";
  } else {
    linkage.insert(0, u"file://");
    protocol = u"Local Area Network";
  }
  fact.root().write("Vorn/DataProperties/itemProps/itemLocation/linkage", linkage);
  fact.root().write("Vorn/DataProperties/itemProps/itemLocation/protocol", protocol);
}

// Turns bytes into megabytes of 1,048,576 bytes each, so 1,572,864 bytes are written as a size of
// 1.5. A value that is not a whole number throws before either element is touched.
void writeSize(const Fact& fact) {
  const auto bytes = wholeNumberOf(fact.value);
  if (!bytes) throw Failure(E_FAIL, u"The size must be an integer.");
  // The cast comes before the division, since dividing integers would cut off the fraction.
  const std::u16string megabytes = textOf(static_cast<double>(*bytes) / (1 << 20), 3);
  fact.root().write("distInfo/distTranOps/transSize", megabytes);
  fact.root().write("Vorn/DataProperties/itemProps/itemSize", megabytes);
}

}  // namespace vorn::fgdc
