// XmlPropertySetEdit on the tables of a real workspace.
#include <vorn/dataset_services.h>

#include "metadata_documents/documents.h"

namespace vorn::documents {
namespace {

using testing::ElementsAre;
using testing::MatchesRegex;

// Tests change a title through edit_ and then compare it with what the table itself has stored.
// The two differ until edit_ gets another object or is released.
class MetadataEditTest : public testing::Test {
 protected:
  // Returns the name of a new table that has a metadata document.
  Ref<IMetadata> describedTable(const char16_t* name) {
    const auto table =
        stored::newTable(workspace_, name, stored::newFields({stored::newField(u"ID", vornFieldTypeOID)}));
    const auto owner = query<IMetadata>(ask(*query<IDataset>(table), &IDataset::get_FullName));
    // The Sync mark on the title lets a test see that an edit has removed it.
    check(owner->SetMetadata(
        query<IPropertySet>(documentOf("<metadata><title Sync='TRUE'>old</title></metadata>")).get()));
    return owner;
  }
  // Asks the owner anew each time, so it shows what is stored and not the pending changes of
  // edit_.
  static Document storedOf(const Ref<IMetadata>& owner) {
    return query<IXmlPropertySet2>(ask(*owner, &IMetadata::GetMetadata));
  }
  HRESULT setTitle(const Variant& title) {
    return edit_->SetProperty(bstr("title"), &title, vornXmlText, vornXmlAddOrReplace);
  }

  const Folder folder_;
  const Ref<IWorkspace> workspace_ = stored::newWorkspace(folder_.file());
  // Not const, because tests release it to make it store its changes. As the last member it is
  // also destroyed first, while the workspace and its folder still exist.
  Ref<IXmlPropertySetEdit> edit_ = made<IXmlPropertySetEdit>(CLSID_XmlPropertySetEdit);
};

TEST_F(MetadataEditTest, AnEmptyDocumentDoesNotReplaceTheStoredOne) {
  const Document failed = withoutDocument(), emptied = documentOf("<m/>");
  EXPECT_EQ(failed->LoadFromText(bstr("not XML")), error::XmlNotParsed);
  // Deleting the root leaves an object that was loaded properly but has nothing in it, which must
  // be treated like one that failed to load.
  check(emptied->DeletePropertyX(bstr(".")));
  const auto trees = describedTable(u"Trees");
  for (const Document& document : {failed, emptied})
    EXPECT_EQ(trees->SetMetadata(query<IPropertySet>(document).get()), E_FAIL);
  EXPECT_EQ(strings(storedOf(trees), "title"), Strings{"old"});
}

TEST_F(MetadataEditTest, StoresAndStampsOnTheNextObjectAndOnRelease) {
  const auto trees = describedTable(u"Trees"), roads = describedTable(u"Roads");
  ASSERT_EQ(edit_->putref_Object(trees.get()), S_OK);
  EXPECT_EQ(setTitle(u"Oaks"), S_OK);
  Variant values;
  EXPECT_EQ(edit_->GetProperty(bstr("title"), values.out()), S_OK);
  EXPECT_EQ(stringsOf(values), Strings{"Oaks"});
  // The edit already returns the new title, yet the table keeps the old one until the object
  // changes.
  EXPECT_EQ(strings(storedOf(trees), "title"), Strings{"old"});

  ASSERT_EQ(edit_->putref_Object(roads.get()), S_OK);
  EXPECT_EQ(strings(storedOf(trees), "title[not(@Sync)]"), Strings{"Oaks"});
  // Storing also stamps the document with a date of eight digits and a time of eight digits whose
  // last two are zeros.
  EXPECT_THAT(strings(storedOf(trees), "Vorn/ModDate | //ModTime"),
              ElementsAre(MatchesRegex("2[0-9]{7}"), MatchesRegex("[0-9]{6}00")));
  EXPECT_EQ(setTitle(u"Lanes"), S_OK);
  // Releasing the last reference stores the changes to the second table.
  edit_ = nullptr;
  EXPECT_EQ(strings(storedOf(roads), "title"), Strings{"Lanes"});
}

TEST_F(MetadataEditTest, StoresNothingIfItHasOnlyRead) {
  const auto trees = describedTable(u"Trees");
  check(edit_->putref_Object(trees.get()));
  check(edit_->GetProperty(bstr("title"), Variant().out()));
  // Someone else stores a new title after the edit has read the old one. Writing back on release
  // would undo that.
  check(trees->SetMetadata(query<IPropertySet>(documentOf("<m><title>new</title></m>")).get()));
  edit_ = nullptr;
  EXPECT_EQ(strings(storedOf(trees), "title"), Strings{"new"});
}

TEST_F(MetadataEditTest, IsUnboundWithoutAnObjectThatKeepsMetadata) {
  EXPECT_EQ(setTitle(u"x"), E_FAIL);
  check(edit_->putref_Object(describedTable(u"Trees").get()));
  // A refused object also ends the binding to the previous one, so the following read fails
  // instead of returning the title of Trees.
  EXPECT_EQ(edit_->putref_Object(withoutDocument().get()), E_FAIL);
  EXPECT_EQ(edit_->GetProperty(bstr("title"), Variant().out()), E_FAIL);
}

TEST_F(MetadataEditTest, KeepsItsChangesUntilTheyCanBeStored) {
  const auto trees = describedTable(u"Trees"), roads = describedTable(u"Roads");
  check(edit_->putref_Object(trees.get()));
  check(setTitle(u"Oaks"));
  const auto table = query<IDataset>(ask(*query<IName>(trees), &IName::Open));
  // Under another name the table is no longer found by the name object that the edit holds, so
  // storing must fail.
  check(table->Rename(bstr("Away")));
  // The call fails as a whole: the edit stays with Trees and keeps the change. Otherwise the
  // release below could not store "Oaks" once the name is back.
  EXPECT_LT(edit_->putref_Object(roads.get()), 0);
  check(table->Rename(bstr("Trees")));
  EXPECT_EQ(strings(storedOf(trees), "title"), Strings{"old"});
  edit_ = nullptr;
  EXPECT_EQ(strings(storedOf(trees), "title"), Strings{"Oaks"});
}

}  // namespace
}  // namespace vorn::documents
