// What a host does to the items of a catalog changes neither the datasets nor their metadata.
#include <vorn/dataset_registration.h>
#include <vorn/dataset_services.h>
#include <vorn/metadata.h>

#include "catalog_files/files.h"
#include "platform/values/guid_text.h"

namespace vorn::stored {
namespace {

class HostItemsTest : public testing::Test {
 protected:
  Guid add(const Guid& type, const char16_t* name, const Guid& container = {}, const char16_t* title = nullptr) {
    const auto item = create<ICatalogItem>(CLSID_CatalogItem);
    check(item->put_Type(type));
    check(item->put_Name(BString(name)));
    check(item->put_IsLink(flag(type != kFolderItemType)));
    if (title) check(item->putref_Documentation(documentWith(title).get()));
    Ref<ICatalogItem> added;
    EXPECT_EQ(edit_->AddItem(item.get(), container, added.out()), S_OK) << lastError();
    return ask(*added, &ICatalogItem::get_UUID);
  }
  static Ref<IPropertySet> documentWith(std::u16string_view title) {
    const auto document = create<IXmlPropertySet2>(CLSID_XmlPropertySet);
    check(document->LoadFromText(BString(u"<m><title>" + std::u16string(title) + u"</title></m>")));
    return query<IPropertySet>(document);
  }
  static std::string titleOf(const Ref<IPropertySet>& document) {
    BString title;
    if (document) check(query<IXmlPropertySet>(document)->SimpleGetProperty(BString(u"title"), title.out()));
    return toUtf8(title.view());
  }

  const Folder folder_;
  const Ref<IWorkspace> workspace_ = newWorkspaceOf(Kind::Newer, folder_.file());
  const Roads roads_{workspace_};
  const Ref<ICatalogSearch> catalog_ = catalogOf(workspace_);
  const Ref<ICatalogEdit> edit_ = query<ICatalogEdit>(catalog_);
};

TEST_F(HostItemsTest, ADatasetKeepsItsOwnMetadataBesideALinkWithItsName) {
  const Guid link = add(kTableItemType, u"Trees", add(kFolderItemType, u"Other towns"), u"Theirs");
  const auto fields = newFields({newField(u"OBJECTID", vornFieldTypeOID)});
  const auto trees = newTable(workspace_, u"Trees", fields);
  const auto metadata = query<IMetadata>(ask(*query<IDataset>(trees), &IDataset::get_FullName));
  EXPECT_EQ(titleOf(ask(*metadata, &IMetadata::GetMetadata)), "");
  for (const char* title : {"Ours", "Ours, newer"}) {
    ASSERT_EQ(metadata->SetMetadata(documentWith(toUtf16(title)).get()), S_OK) << lastError();
    EXPECT_EQ(titleOf(ask(*metadata, &IMetadata::GetMetadata)), title);
    Ref<ICatalogItem> item;
    check(catalog_->GetItem(ask(*query<IDatasetRegistration>(trees), &IDatasetRegistration::get_ItemUUID), item.out()));
    check(item->put_Name(BString(u"All trees")));
    ASSERT_EQ(edit_->UpdateItem(item.get()), S_OK) << lastError();
    EXPECT_EQ(titleOf(ask(*metadata, &IMetadata::GetMetadata)), title);
  }
  check(query<IDataset>(trees)->Rename(BString(u"Forest")));
  EXPECT_EQ(titleOf(ask(*query<IMetadata>(trees), &IMetadata::GetMetadata)), "Ours, newer");
  Ref<ICatalogItem> theirs;
  check(catalog_->GetItem(link, theirs.out()));
  EXPECT_EQ(titleOf(ask(*theirs, &ICatalogItem::get_Documentation)), "Theirs");
}

}  // namespace
}  // namespace vorn::stored
