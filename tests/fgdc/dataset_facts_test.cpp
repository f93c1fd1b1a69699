/*
 * Feeds single facts about a dataset to the metadata synchronizer and checks which elements and
 * codes appear in the document. A fact is a name, in some cases with an index in brackets,
 * together with a value. The tests load a document, call update or tryUpdate, and read the result
 * back through leaves or text. They also pin down when the synchronizer may replace what is
 * already there, which depends on the Sync marks, the mode and the flag of the document.
 */
#include "fgdc/synchronizing.h"

namespace vorn::documents {
namespace {

using DatasetFactsTest = Synchronizing;
const std::string kItem = "Vorn/DataProperties/itemProps/";

TEST_F(DatasetFactsTest, IdentifiesItself) {
  EXPECT_EQ(ask(*synchronizer, &IMetadataSynchronizer::get_Name).view(), u"FGDC CSDGM");
  const Variant id = ask(*ask(*synchronizer, &IMetadataSynchronizer::get_ClassID), &IUID::get_Value);
  EXPECT_EQ(view(id.bstrVal), u"{1D8F7EFD-2B53-4045-BBDB-AB160C05A9F9}");
  EXPECT_EQ(ask(*query<IMetadataSynchronizerImpl>(synchronizer), &IMetadataSynchronizerImpl::get_SyncMode), 2);
}

TEST_F(DatasetFactsTest, EachFactReachesItsElements) {
  const std::string representation = "dataIdInfo/spatRpType/SpatRepTypCd@value=";
  const std::string form = "dataIdInfo/idCitation/presForm/PresFormCd@value=";
  const std::string link = kItem + "itemLocation/linkage=", protocol = kItem + "itemLocation/protocol=";
  // The third member lists every leaf of the resulting document, so a stray element fails the case
  // too. Characters that XML cannot hold become U+FFFD, while the tab and the character beyond
  // U+FFFF survive. Sizes arrive as integers of three widths and are written in units of 1048576
  // bytes: 2048 gives 0.00195, rounded to 0.002. The protocol follows the form of the location,
  // and a plain path gains a file prefix.
  const std::tuple<const char*, Variant, Strings> cases[] = {
      {"MetadataDate", u"20240506", {"mdDateSt=20240506"}},
      {"Environment", u"R&D <1>", {"dataIdInfo/envirDesc=R&D <1>"}},
      {"Environment", u"bell\a\t\xFFFF\U0001F333", {"dataIdInfo/envirDesc=bell\uFFFD\t\uFFFD\U0001F333"}},
      {"ServiceFCType[7]", 12, {"Vorn/ServiceFCType=12"}},
      {"Language", u"deu", {"dataIdInfo/dataLang/languageCode@value=deu", "mdLang/languageCode@value=deu"}},
      {"CountryName", u"CHE", {"dataIdInfo/dataLang/countryCode@value=CHE", "mdLang/countryCode@value=CHE"}},
      {"GeometryType", u"raster", {representation + "002"}},
      {"GeometryType", u"Vector", {representation + "001"}},
      {"GeoForm", u"Remote-Sensing Image", {form + "005"}},
      {"GeoForm", u"atlas", {form + "011"}},
      {"DatasetName", u"Trees", {"dataIdInfo/idCitation/resTitle=Trees", kItem + "itemName=Trees"}},
      {"DatasetLocation", u"Server=a; Service=b", {link + "Server=a; Service=b", protocol + "Dravik Connection"}},
      {"DatasetLocation", u"server=HTTP://a", {link + "server=HTTP://a", protocol + "Movrix Connection"}},
      {"DatasetLocation", u"Database=d; User=u", {link + "Database=d; User=u", protocol + "Dravik Connection"}},
      {"DatasetLocation", u"/data/roads", {link + "file:///data/roads", protocol + "Local Area Network"}},
      {"DatasetSize", int16_t{2048}, {"distInfo/distTranOps/transSize=0.002", kItem + "itemSize=0.002"}},
      {"DatasetSize", 1048576, {"distInfo/distTranOps/transSize=1.000", kItem + "itemSize=1.000"}},
      {"DatasetSize", int64_t{5} << 30, {"distInfo/distTranOps/transSize=5120.000", kItem + "itemSize=5120.000"}},
  };
  for (const auto& [fact, value, expected] : cases) {
    // Starting from an empty document keeps the leaves of one case out of the next.
    load("");
    update(fact, value);
    EXPECT_EQ(leaves(), expected) << fact;
  }
}

TEST_F(DatasetFactsTest, UnknownFactsAndUnsuitableValuesWriteNothing) {
  // A plain table without a shape field, which makes it unsuitable for the facts that need a
  // feature class or a relationship class.
  const Variant table(
      stored::newTable(workspace, u"Owners", stored::newFields({stored::newField(u"A", vornFieldTypeInteger)})));
  // S_FALSE marks a name that is not a known fact, and names are case-sensitive, as entity[0]
  // shows. E_FAIL marks a known fact with an unusable value or index. Entity[1] fails because the
  // document has no entity 0 yet, and 4294967296 is 2 to the power of 32, which would turn into 0
  // if cut to 32 bits.
  const std::tuple<const char*, Variant, HRESULT> cases[] = {
      {"Software", u"x", S_FALSE},
      {"entity[0]", table, S_FALSE},
      {"", u"x", S_FALSE},
      {"GeometryType", u"", E_FAIL},
      {"GeoForm", 5, E_FAIL},
      {"NativeForm", u"", E_FAIL},
      {"DatasetLocation", u"", E_FAIL},
      {"DatasetSize", u"12", E_FAIL},
      {"Entity", u"Owners", E_FAIL},
      {"Entity[1]", table, E_FAIL},
      {"Entity[-1]", table, E_FAIL},
      {"EntityBrief[4294967296]", table, E_FAIL},
      {"Relationship", table, E_FAIL},
      {"RelationshipBrief", table, E_FAIL},
      {"FeatureClass", table, E_FAIL},
      {"NativeExtent", table, E_FAIL},
      {"DDExtent", Ref<IUnknown>(), E_FAIL},
      {"SpatialReference", create<IUnknown>(CLSID_SpatialReference), E_FAIL},
  };
  for (const auto& [fact, value, result] : cases) {
    EXPECT_EQ(tryUpdate(fact, value), result) << fact;
    // The cases share one document, so a rejected fact that left even an empty element behind
    // would be seen here.
    EXPECT_EQ(rootXml(document), "<m/>") << fact;
  }
  // Two different failures: a metadata object that holds no document, and then no object at all.
  document = withoutDocument();
  EXPECT_EQ(tryUpdate("Server", u"a"), E_UNEXPECTED);
  document = nullptr;
  EXPECT_EQ(tryUpdate("Server", u"a"), E_POINTER);
}

TEST_F(DatasetFactsTest, TheCharacterSetFollowsTheDeclaration) {
  // Either kind of quote, spaces around the equals sign and lower case are accepted. An encoding
  // without a code gives no element, and neither does the same text inside a comment, because that
  // is not a declaration.
  const std::pair<std::string, const char*> cases[] = {{"<?xml version='1.0' encoding='utf-8'?>", "004"},
                                                       {"<?xml version=\"1.0\" encoding = \"ISO-8859-15\"?>", "020"},
                                                       {"<?xml version='1.0' encoding='KOI8-R'?>", ""},
                                                       {"<?xml version='1.0'?>", ""},
                                                       {"<!-- encoding='UTF-8' -->", ""}};
  for (const auto& [start, code] : cases) {
    document = documentOf(start + "<m/>");
    // The language is an arbitrary choice of fact; the character set is written as a companion of
    // the update.
    update("Language", u"eng");
    EXPECT_EQ(text("mdChar/CharSetCd/@value"), code) << start;
  }
}

TEST_F(DatasetFactsTest, WhatAPersonWroteIsKeptUnlessTheDocumentAllowsOverwriting) {
  // Neither element has a Sync mark, which is what identifies it as written by a person.
  load(
      "<dataIdInfo><idCitation><resTitle>Mine</resTitle></idCitation></dataIdInfo>"
      "<mdLang><countryCode value='mine'/></mdLang>");
  // Returns the title, the item name and the two country codes. The title and the second code are
  // those loaded above; the others are created by the synchronizer and may be renewed by it.
  const auto synchronize = [&](const char16_t* value) {
    update("DatasetName", value);
    update("CountryName", value);
    return text("//resTitle") + ' ' + text("//itemName") + ' ' + text("//countryCode/@value");
  };
  EXPECT_EQ(synchronize(u"a"), "Mine a a,mine");
  EXPECT_EQ(synchronize(u"b"), "Mine b b,mine");
  // The flag of the document and the mode work together: with the flag set, this first mode
  // replaces the country code but spares the title, and the next one replaces the title too.
  check(document->put_SyncFlag(VARIANT_TRUE));
  setMode(vornSyncOverwriteKeepTitle);
  EXPECT_EQ(synchronize(u"c"), "Mine c c,c");
  setMode(vornSyncOverwrite);
  EXPECT_EQ(synchronize(u"d"), "d d d,d");
}

TEST_F(DatasetFactsTest, OnlyExtensionsWithASynchronizedLinkAreRemoved) {
  // The mark on the link decides for the whole extension: the first goes together with its
  // unmarked metprof, and the second stays because its link has no mark.
  load(
      "<metainfo><metextns><onlink Sync='TRUE'>a</onlink><metprof>b</metprof></metextns>"
      "<metextns><onlink>c</onlink></metextns></metainfo>");
  update("MetadataStandard", u"FGDC-STD-001-1998");
  EXPECT_EQ(leaves(), Strings{"metainfo/metextns/onlink=c"});
}

TEST_F(DatasetFactsTest, TheKindOfDatasetSetsItsCodes) {
  // The representation, the presentation form, the content type, the scope and its name.
  const std::pair<const char16_t*, const char*> cases[] = {{u"Text File", "mine 001 005 007 non-geographic dataset"},
                                                           {u"WMS Server", "mine mine 001 014 service"},
                                                           {u"Layer", "mine 005 005 005 dataset"},
                                                           {u"Scene", "mine 007 005 005 dataset"},
                                                           {u"tin", "004 007 002 005 non-geographic dataset"},
                                                           {u"XUN Table", "003 mine 002 007 dataset"},
                                                           {u"Sketch", "mine mine 002 005 dataset"}};
  for (const auto& [kind, codes] : cases) {
    // Reloading restores both values for the next kind, which might otherwise inherit codes from
    // the previous one.
    load(
        "<dataIdInfo><spatRpType><SpatRepTypCd value='mine'/></spatRpType>"
        "<idCitation><presForm><PresFormCd value='mine'/></presForm></idCitation></dataIdInfo>");
    update("NativeForm", kind);
    EXPECT_EQ(text("distInfo/distFormat/formatName"), toUtf8(kind));
    EXPECT_EQ(text("//SpatRepTypCd/@value") + ' ' + text("//PresFormCd/@value") + ' ' + text(kItem + "qvrContentType") +
                  ' ' + text("mdHrLv/ScopeCd/@value") + ' ' + text("mdHrLvName"),
              codes);
  }
  setMode(vornSyncOverwriteKeepTitle);
  update("NativeForm", u"Map");
  EXPECT_EQ(text(kItem + "qvrContentType"), "002");
}

}  // namespace
}  // namespace vorn::documents
