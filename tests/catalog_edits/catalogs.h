// A workspace with a catalog of its own, and direct access to the catalog's tables.
#pragma once

#include <vorn/catalog_internals.h>
#include <vorn/class_ids.h>

#include "platform/answer.h"
#include "storage/workspaces.h"

namespace vorn::stored {

// Makes an item in memory with just a type and a name. It reaches the tables when a test hands it
// to one of the add methods. A setter that fails is reported, but the item is still returned.
inline Ref<ICatalogItem> newItem(const Guid& type, std::u16string_view name) {
  const auto item = create<ICatalogItem>(CLSID_CatalogItem);
  EXPECT_EQ(item->put_Type(type), S_OK);
  EXPECT_EQ(item->put_Name(BString(name)), S_OK);
  return item;
}

// Its tables are Test_Items and so on. It has a root folder.
class CatalogTest : public testing::Test {
 protected:
  // Create makes the tables, Init binds the object to them, and the root folder is then written
  // into them, so the order is fixed. Static because it runs while the members of the fixture are
  // still being initialized.
  static Ref<ICatalogDatasetImpl> newCatalog(const Ref<IWorkspace>& workspace) {
    const auto catalog = create<ICatalogDatasetImpl>(CLSID_CatalogDataset);
    EXPECT_EQ(catalog->Create(workspace.get(), BString(u"Test"), 1, nullptr), S_OK) << lastError();
    EXPECT_EQ(catalog->Init(workspace.get(), BString(u"Test")), S_OK) << lastError();
    EXPECT_EQ(catalog->CreateRootFolder(0), S_OK) << lastError();
    return catalog;
  }

  // Returns a zero UUID after a failure.
  Guid add(const Guid& type, std::u16string_view name, const Guid& container = {}) {
    Ref<ICatalogItem> added;
    // A refused add leaves its code here, so a test that expects an error reads result_ before it
    // calls add, folder or item again.
    result_ = edit_->AddItem(newItem(type, name).get(), container, added.out());
    return added ? ask(*added, &ICatalogItem::get_UUID) : Guid{};
  }
  Guid folder(std::u16string_view name, const Guid& container = {}) {
    const Guid uuid = add(kFolderItemType, name, container);
    EXPECT_EQ(result_, S_OK) << lastError();
    return uuid;
  }
  HRESULT relate(const Guid& origin, const Guid& destination, const Guid& type = kDatasetsRelatedThrough) {
    const auto relationship = create<ICatalogRelationship>(CLSID_CatalogRelationship);
    EXPECT_EQ(relationship->put_Type(type), S_OK);
    EXPECT_EQ(relationship->put_OriginID(origin), S_OK);
    EXPECT_EQ(relationship->put_DestID(destination), S_OK);
    // Returns the code directly and leaves result_ alone. The stored relationship goes into a
    // temporary and is dropped.
    return edit_->AddRelationship(relationship.get(), Ref<ICatalogRelationship>().out());
  }
  Ref<ICatalogItem> item(const Guid& uuid) {
    Ref<ICatalogItem> found;
    result_ = search_->GetItem(uuid, found.out());
    return found;
  }

  // Reads the file over a connection of its own, so changes in an open transaction do not show up
  // here. Tests also use it to alter tables behind the catalog's back.
  std::vector<std::string> sql(const std::string& statement) { return rowsIn(folder_.file(), statement); }
  // Every value of the four tables that an edit may change.
  std::vector<std::string> everything() {
    return sql(
        "SELECT UUID || Type || Name || Path || Properties FROM Test_Items UNION ALL "
        "SELECT UUID || Type || OriginID || DestID FROM Test_ItemRelationships UNION ALL "
        "SELECT UUID || Name || ParentTypeID FROM Test_ItemTypes UNION ALL "
        "SELECT UUID || Name FROM Test_ItemRelationshipTypes");
  }

  // Each of the next members is initialized from the ones above it, so their order matters.
  // Destruction runs the other way and releases the interfaces before the folder.
  Folder folder_;
  Ref<IWorkspace> workspace_ = newWorkspace(folder_.file());
  Ref<ICatalogDatasetImpl> catalog_ = newCatalog(workspace_);
  Ref<ICatalogEdit> edit_ = query<ICatalogEdit>(catalog_);
  Ref<ICatalogSearch> search_ = query<ICatalogSearch>(catalog_);
  HRESULT result_ = S_OK;  // of the last add or search
};

}  // namespace vorn::stored
