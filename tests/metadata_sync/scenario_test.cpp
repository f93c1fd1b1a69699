// A day with the metadata of one feature class: synchronize, edit, publish, copy, reopen and export.
#include <sys/stat.h>

#include <vorn/collection_classes.h>

#include "item_info/items.h"
#include "metadata_sync/synchronizers.h"
#include "support/other_process.h"

namespace vorn::documents {
namespace {

using testing::ElementsAre;
using MetadataScenarioTest = FreshHostTest;

constexpr char kTitlePath[] = "dataIdInfo/idCitation/resTitle";
constexpr char kPicturePath[] = "Binary/Thumbnail/Data";
// The page shows the title and takes the address of the picture from an img element in the
// document, so the attachments have to be saved before the transformation.
constexpr char kPageSheet[] = R"(<xsl:stylesheet version='1.0' xmlns:xsl='http://www.w3.org/1999/XSL/Transform'>
  <xsl:output method='html' indent='no'/>
  <xsl:template match='/'><h1><xsl:value-of select='//resTitle'/></h1><img src='{//img/@src}'/></xsl:template>
</xsl:stylesheet>)";

TEST_F(MetadataScenarioTest, TheDescriptionOfTreesFollowsItsSchemaAndItsCopy) {
  const std::string picture = "BM" + std::string(100, 'x');
  // The names are declared outside the block because they are used again after the workspace has
  // closed. They must not keep it open.
  Ref<IName> treesName, copyName;
  {
    const auto park = stored::newFeatureDataset(stored::newWorkspace(folder_.file()), u"Park", reference(kUtm32));
    const auto trees = query<ITable>(stored::newClassIn(park, u"Trees", vornGeometryPoint));
    // In UTM zone 32 the easting 500000 is the central meridian, 9 degrees east. The second point
    // lies 100 m further east, so the western bound stays 9.000000. The two rows also give the
    // count of 2 that is checked below.
    for (const double x : {500000, 500100}) stored::insert(trees, {{}, point(x, 5000000)});
    treesName = fullName(trees);
    const auto metadata = query<IMetadata>(treesName);
    ASSERT_EQ(metadata->SynchronizeMetadata(vornSyncAlways, 0), S_OK) << lastError();
    EXPECT_EQ(textOf(storedDocument(treesName), kTitlePath), "Trees");

    {
      // No call saves the edits explicitly. The block releases the editor, and the edits have to
      // be stored by then, since the next synchronization works on the stored document.
      const auto edit = made<IXmlPropertySetEdit>(CLSID_XmlPropertySetEdit);
      const Variant title(u"Trees of the park"), image(memoryStreamOf(picture));
      ASSERT_EQ(edit->putref_Object(treesName.get()), S_OK);
      EXPECT_EQ(edit->SetProperty(bstr(kTitlePath), &title, vornXmlText, vornXmlAddOrReplace), S_OK);
      EXPECT_EQ(edit->SetProperty(bstr(kPicturePath), &image, vornXmlPictureStream, vornXmlAddOrReplace), S_OK);
    }
    // The field is added after the first synchronization, so the second has to add Height to the
    // description while it keeps the edited title and picture.
    check(trees->AddField(stored::newField(u"Height", vornFieldTypeDouble).get()));
    ASSERT_EQ(metadata->SynchronizeMetadata(vornSyncAlways, 0), S_OK) << lastError();

    const Document published = storedDocument(treesName);
    Variant files;
    ASSERT_EQ(published->SaveAttachments(bstr(folder_.file("trees")), files.out()), S_OK);
    const std::string pictureFile = stringsOf(files).at(0);
    EXPECT_EQ(fileContent(pictureFile), picture);
    // The transformation gets the address of this string, so ownership leaves the BString here and
    // is taken back by adopt below.
    BSTR page = bstr(folder_.file("trees.html")).detach();
    EXPECT_EQ(published->TransformToHtml(bstr(putFile(folder_.file("page.xsl"), kPageSheet)), nullptr, false, &page),
              S_OK);
    EXPECT_THAT(fileContent(toUtf8(BString::adopt(page).view())),
                testing::AllOf(testing::HasSubstr("<h1>Trees of the park</h1>"), testing::HasSubstr(pictureFile)));

    // The new class has neither rows nor a Height field. Its document is replaced by that of Trees
    // and is not synchronized afterwards, so the loop below finds the same count and field names
    // for both.
    copyName = fullName(stored::newClassIn(park, u"OldTrees", vornGeometryPoint));
    storeDocument(copyName, storedDocument(treesName));
    ASSERT_EQ(made<ICopyHelper>(CLSID_MetadataCopyHelper)->UpdateAfterCopy(treesName.get(), copyName.get(), false),
              S_OK);
  }
  // SQLite removes the -wal file when the last connection closes, so a leftover file would mean
  // that some object still holds the workspace. What follows then reads from a reopened database.
  ASSERT_FALSE(std::filesystem::exists(folder_.file("test.db-wal"))) << "the workspace is closed";

  const std::string history = "Vorn/DataProperties/copyHistory/copy";
  const auto items = made<IItemInfos>(CLSID_ItemInfos);
  for (const auto& name : {treesName, copyName}) {
    const Document document = storedDocument(name);
    EXPECT_EQ(textOf(document, kTitlePath), "Trees of the park");
    EXPECT_THAT(strings(document, "eainfo/detailed/attr/attrlabl"),
                ElementsAre("OBJECTID", "Shape", "ParentID", "Height"));
    EXPECT_EQ(textOf(document, "eainfo/detailed/enttyp/enttypc"), "2");
    EXPECT_EQ(textOf(document, "//GeoBndBox/westBL"), "9.000000");
    EXPECT_THAT(textOf(document, "Vorn/DataProperties/coordRef/projcsn"), testing::HasSubstr("32N"));
    // Only the copy has a history entry, and its source is the path of the original: the database
    // file followed by /Trees.
    EXPECT_EQ(attributesOf(document, history, "source"),
              name == copyName ? Strings{folder_.file() + "/Trees"} : Strings{});

    const item_test::Item item;
    check(item.info->put_Name(ask(*query<IDatasetName>(name), &IDatasetName::get_Name)));
    check(item.info->put_Title(bstr(textOf(document, kTitlePath))));
    // The picture was set as a stream and comes back as one, in the first value at its path.
    item.setPicture(readToEnd(*query<IStream>(elementsOf<VARIANT>(get(document, kPicturePath))[0].punkVal)));
    check(items->Add(item.info.get()));
  }
  // UpdateAfterCopy has also replaced the location, which the copied document had taken over from
  // Trees.
  EXPECT_EQ(textOf(storedDocument(copyName), "//itemLocation/linkage"), "file://" + folder_.file() + "/OldTrees");

  Ref<IItemInfo> listed;
  // The loop added Trees first, so index 1 is the copy.
  ASSERT_EQ(items->get_Element(1, listed.out()), S_OK);
  const BString itemFile = bstr(folder_.file("iteminfo.xml"));
  ASSERT_EQ(query<IItemInfoImpl>(listed)->SaveItemInformationFile(itemFile), S_OK) << lastError();
  // A new item is loaded, so its name, title and picture can only come from the file.
  const item_test::Item loaded;
  ASSERT_EQ(loaded.impl->LoadItemInformationFile(itemFile), S_OK) << lastError();
  EXPECT_EQ(ask(*loaded.info, &IItemInfo::get_Name).view(), u"OldTrees");
  EXPECT_EQ(ask(*loaded.info, &IItemInfo::get_Title).view(), u"Trees of the park");
  EXPECT_EQ(loaded.picture(), picture);
}

TEST_F(MetadataScenarioTest, AReadOnlyWorkspaceShowsItsMetadataAndRefusesChanges) {
  // Runs in the other process, once the file is read-only. Streets was synchronized before that
  // and Junctions was not, hence the missing title.
  const auto browse = [&] {
    const auto workspace = stored::openWorkspace(folder_.file());
    const auto streets = fullName(stored::openTable(workspace, u"Streets"));
    const auto junctions = fullName(stored::openTable(workspace, u"Junctions"));
    EXPECT_EQ(textOf(storedDocument(streets), kTitlePath), "Streets");
    EXPECT_EQ(textOf(storedDocument(junctions), kTitlePath), "(none)");
    EXPECT_EQ(ask(*query<IMetadataEdit>(streets), &IMetadataEdit::CanEdit), VARIANT_FALSE);
    EXPECT_EQ(query<IMetadata>(streets)->SynchronizeMetadata(vornSyncAlways, 0), error::ReadOnly);
    // The metadata was synchronized only just before, so nothing is due, and the call returns
    // S_FALSE where the forced one above fails.
    EXPECT_EQ(query<IMetadata>(streets)->SynchronizeMetadata(vornSyncWhenDue, 3600), S_FALSE);
    EXPECT_EQ(made<ICopyHelper>(CLSID_MetadataCopyHelper)->UpdateAfterCopy(junctions.get(), streets.get(), false),
              error::ReadOnly);

    // The editor moves on to another object unless that would lose an edit.
    const auto edit = made<IXmlPropertySetEdit>(CLSID_XmlPropertySetEdit);
    // The title is captured by value, so the variant whose address is passed lives as long as the
    // lambda.
    const auto setTitle = [&, title = Variant(u"Mine")](int32_t mode) {
      return edit->SetProperty(bstr(kTitlePath), &title, vornXmlText, mode);
    };
    EXPECT_EQ(edit->putref_Object(junctions.get()), S_OK);
    EXPECT_EQ(edit->putref_Object(streets.get()), S_OK);
    Variant titles;
    EXPECT_EQ(edit->GetProperty(bstr(kTitlePath), titles.out()), S_OK);
    EXPECT_THAT(stringsOf(titles), ElementsAre("Streets"));
    // Streets already has a title, so nothing changes and the editor can move on without saving.
    EXPECT_EQ(setTitle(vornXmlAddIfAbsent), S_FALSE);
    EXPECT_EQ(edit->putref_Object(junctions.get()), S_OK);
    // The edit itself succeeds, in memory. The error appears at the next putref_Object, which
    // would have to store it first.
    EXPECT_EQ(setTitle(vornXmlAddOrReplace), S_OK);
    EXPECT_EQ(edit->putref_Object(streets.get()), error::ReadOnly);
  };
  // Giving up root cannot be undone, so it happens in the other process and the test keeps its own
  // rights.
  const OtherProcess reader([&](int) {
    if (geteuid() == 0 && setuid(65534) != 0) return E_FAIL;  // file permissions do not apply to root
    return guard(browse);
  });
  {
    // The block closes the workspace before its file becomes read-only.
    const stored::Roads roads(stored::newWorkspace(folder_.file()));
    check(query<IMetadata>(roads.streets)->SynchronizeMetadata(vornSyncAlways, 0));
  }
  chmod(folder_.file().c_str(), 0444);
  // The other user needs to enter the folder to reach the file, but may not create files in it.
  chmod(folder_.file("").c_str(), 0755);
  EXPECT_EQ(reader.ask(0), S_OK);
}

}  // namespace
}  // namespace vorn::documents
