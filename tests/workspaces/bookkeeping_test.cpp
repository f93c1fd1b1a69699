// The workspace cache, the name maps, the records and the helpers.
#include <gmock/gmock.h>

#include <vorn/workspace_records.h>

#include "core/names/table_name_set.h"
#include "support/enumerated.h"
#include "support/failing_memory.h"
#include "workspaces/connections.h"

namespace vorn::stored {
namespace {

using testing::StartsWith;
using testing::UnorderedElementsAre;

// Makes a new object on each call, so identity checks can tell two of them apart. It is not a
// workspace, which the helper test relies on.
Ref<IUnknown> anyObject() { return create<IUnknown>(CLSID_PropertySet); }

TEST(WorkspaceCacheTest, FindsWorkspacesByConnection) {
  const Folder folder;
  const auto first = newWorkspace(folder.file("a.db")), second = newWorkspace(folder.file("b.db"));
  const auto cache = create<IWorkspaceCache2>(CLSID_WorkspaceCache);
  ASSERT_EQ(cache->Add(first.get()), S_OK);
  ASSERT_EQ(cache->Add(second.get()), S_OK);
  // The same file opened through another factory counts as a duplicate, because entries are told
  // apart by connection. The count stays at 2.
  EXPECT_EQ(cache->Add(openWorkspace(folder.file("a.db"), CLSID_FolderWorkspaceFactory).get()), E_FAIL);
  EXPECT_EQ(cache->Add(nullptr), E_FAIL);
  EXPECT_EQ(ask(*cache, &IWorkspaceCache::get_Count), 2);

  Ref<IWorkspace> found;
  // The path is spelled with an extra "./" and must still match the entry for a.db.
  const auto toFirst = connection({{u"DATABASE", wide(folder.file("./a.db"))}});
  EXPECT_EQ(withFailingMemory([&] { return cache->Find(toFirst.get(), found.out()); }), S_OK);
  EXPECT_EQ(found, first);
  // A connection that matches nothing gives S_FALSE, not an error.
  EXPECT_EQ(cache->Find(connection({}).get(), found.out()), S_FALSE);

  EXPECT_EQ(cache->Remove(first.get()), S_OK);
  EXPECT_EQ(cache->Remove(first.get()), E_FAIL);
  EXPECT_EQ(cache->Find(toFirst.get(), found.out()), S_FALSE);
  // Removing the first entry moves the second down to index 0, so with one entry left both -1 and
  // 1 are out of range.
  EXPECT_EQ(cache->get_Item(0, found.out()), S_OK);
  EXPECT_EQ(found, second);
  for (const int32_t index : {-1, 1}) EXPECT_EQ(cache->get_Item(index, found.out()), error::IndexOutOfRange);

  EXPECT_EQ(cache->Clear(), S_OK);
  EXPECT_EQ(ask(*cache, &IWorkspaceCache::get_Count), 0);
  // Clearing the cache only forgets the workspace; the caller's reference keeps it usable.
  EXPECT_EQ(second->ExecuteSQL(BString(u"CREATE TABLE Still (Usable)")), S_OK);
}

TEST(WorkspaceCacheTest, DoesNotKeepAWorkspaceOpen) {
  const Folder folder;
  auto workspace = newWorkspace(folder.file());
  const auto cache = create<IWorkspaceCache>(CLSID_WorkspaceCache);
  ASSERT_EQ(cache->Add(workspace.get()), S_OK);
  // Detaching hands over the only counted reference, so a result of 0 shows that the cache added
  // none. The cache is then destroyed after the workspace is gone, so it must not touch its entry.
  EXPECT_EQ(workspace.detach()->Release(), 0u);
}

TEST(WorkspaceItemToNameMapTest, MapsBothWaysIgnoringCase) {
  const auto map = create<IWorkspaceItemToNameMap3>(CLSID_WorkspaceItemToNameMap);
  ASSERT_EQ(map->Add(wide("Äcker"), wide("Fields")), S_OK);
  const auto snapshot = ask(*map, &IWorkspaceItemToNameMap2::get_Items);
  // Differs from the first item only in case, so it is refused and its name is not recorded, as
  // the lookup of "Unused" below confirms.
  EXPECT_EQ(map->Add(wide("äCKER"), wide("Unused")), E_INVALIDARG);
  EXPECT_THAT(lastError(), StartsWith("Workspace item or name is a duplicate"));
  EXPECT_EQ(map->Add(wide("Farms"), wide("FIELDS")), E_INVALIDARG);
  EXPECT_EQ(map->Add(wide("Roads"), wide("")), E_INVALIDARG);

  BString text;
  EXPECT_EQ(map->GetName(wide("ÄCKER"), text.out()), S_OK);
  EXPECT_EQ(text.view(), u"Fields");
  EXPECT_EQ(map->GetItem(wide("fields"), text.out()), S_OK);
  // Lookups ignore case but return the spelling first added, whereas the list of items below holds
  // the lower-case form.
  EXPECT_EQ(text.view(), u"Äcker");
  EXPECT_EQ(map->GetItem(wide("Unused"), text.out()), S_FALSE);
  EXPECT_EQ(map->GetName(nullptr, text.out()), E_INVALIDARG);
  EXPECT_THAT(stringsIn(snapshot), UnorderedElementsAre("äcker"));
  // The refused pair of Farms and FIELDS still shows its name here, while the pair refused for its
  // item does not.
  EXPECT_THAT(stringsIn(ask(*map, &IWorkspaceItemToNameMap2::get_Names)), UnorderedElementsAre("Fields", "FIELDS"));
}

TEST(WorkspaceItemToNameMapTest, KeepsTheFirstObjectOfAKeyAndTheFirstNameOfAnId) {
  const auto map = create<IWorkspaceItemToNameMap3>(CLSID_WorkspaceItemToNameMap);
  const auto first = anyObject();
  Ref<IUnknown> found;
  EXPECT_EQ(map->GetObject(wide("Key"), found.out()), S_FALSE);
  EXPECT_EQ(map->SetObject(wide("Key"), first.get()), S_OK);
  // A key that is already taken, in whatever case, gives S_FALSE and keeps the first object. This
  // differs from Add, which reports a duplicate as E_INVALIDARG.
  EXPECT_EQ(map->SetObject(wide("KEY"), anyObject().get()), S_FALSE);
  EXPECT_EQ(map->GetObject(wide("key"), found.out()), S_OK);
  EXPECT_EQ(found, first);

  const auto ids = query<IWorkspaceItemIDToNameMap>(map);
  // Negative ids are refused without an error text, unlike duplicates, and 0 is a valid id.
  EXPECT_EQ(ids->Add(-1, wide("Negative")), E_INVALIDARG);
  EXPECT_EQ(lastError(), "");
  EXPECT_EQ(ids->Add(0, wide("Roads")), S_OK);
  EXPECT_EQ(ids->Add(0, wide("Rivers")), E_INVALIDARG);
  EXPECT_THAT(lastError(), StartsWith("Workspace item or name is a duplicate"));
  BString name;
  EXPECT_EQ(ids->GetName(1, name.out()), S_FALSE);
  EXPECT_EQ(ids->GetName(0, name.out()), S_OK);
  EXPECT_EQ(name.view(), u"Roads");
}

TEST(WorkspaceRecordsTest, RejectNullWithoutChanging) {
  const auto item = create<IWorkspaceItemInfo>(CLSID_WorkspaceItemInfo);
  const auto object = anyObject();
  EXPECT_EQ(item->put_Object2(object.get()), S_OK);
  // A refused null leaves the stored object in place, so the getter below still returns the
  // earlier one.
  EXPECT_EQ(item->put_Object2(nullptr), E_POINTER);
  EXPECT_EQ(ask(*item, &IWorkspaceItemInfo::get_Object2), object);
  EXPECT_FALSE(ask(*item, &IWorkspaceItemInfo::get_Object1));

  const auto field = create<IWorkspaceFieldInfo>(CLSID_WorkspaceFieldInfo);
  EXPECT_EQ(field->Init(wide("a"), nullptr, 5), E_POINTER);
  // Init fails as a whole: the value is still 1, not the 5 passed along with the null text.
  EXPECT_EQ(ask(*field, &IWorkspaceFieldInfo::get_Value16), 1);
  EXPECT_EQ(field->Init(wide("a"), wide("b"), 5), S_OK);
  EXPECT_EQ(ask(*field, &IWorkspaceFieldInfo::get_Text2).view(), u"b");
  EXPECT_EQ(ask(*field, &IWorkspaceFieldInfo::get_Value16), 5);
}

TEST(WorkspaceHelperTest, HoldsTheWorkspaceUntilCleared) {
  const Folder folder;
  const auto helper = create<IWorkspaceHelperImpl>(CLSID_WorkspaceHelper);
  EXPECT_EQ(helper->Init(1, anyObject().get()), E_FAIL);
  // The temporary reference ends with this statement, so the helper alone keeps the workspace
  // alive. The failed Init before it does not stop this one.
  ASSERT_EQ(helper->Init(1, newWorkspace(folder.file()).get()), S_OK);
  auto workspace = query<IWorkspace>(ask(*query<IWorkspaceHelper>(helper), &IWorkspaceHelper::get_Object));
  // Opening the file again while its workspace is alive yields the same object.
  EXPECT_EQ(workspace, openWorkspace(folder.file()));
  EXPECT_EQ(helper->Clear(), S_OK);
  EXPECT_FALSE(ask(*helper, &IWorkspaceHelperImpl::get_Object));
  // After Clear the local reference is the last one, so releasing it must bring the count to 0.
  EXPECT_EQ(workspace.detach()->Release(), 0u);
}

// Keeps its helper from Init to Shutdown, which is a reference cycle.
class HelpedClass final : public Implements<HelpedClass, IClassHelperClient> {
 public:
  static constexpr ClassInfo about{.name = u"HelpedClass"};
  HRESULT Init(IClassHelper* given, IUnknown* argument) noexcept override {
    // Refuses before storing the helper, so a failed Init leaves no cycle behind.
    if (!argument) return E_INVALIDARG;
    helper = given;
    return S_OK;
  }
  // Dropping the helper breaks the cycle; without this the two objects would keep each other
  // alive.
  HRESULT Shutdown() noexcept override {
    helper = nullptr;
    return S_OK;
  }
  Ref<IClassHelper> helper;
};

TEST(ClassHelperTest, HoldsOnlyAnObjectThatAcceptsIt) {
  const auto helper = create<IClassHelperImpl>(CLSID_ClassHelper);
  const auto object = make<HelpedClass, HelpedClass>();
  ASSERT_EQ(helper->Init(1, object.get(), anyObject().get()), S_OK);
  // The client's own error comes back to the caller, and the helper keeps the object it already
  // had, as the next check shows.
  EXPECT_EQ(helper->Init(2, make<HelpedClass, IClassHelperClient>().get(), nullptr), E_INVALIDARG);
  EXPECT_EQ(ask(*object->helper, &IClassHelper::get_Object).get(), static_cast<IClassHelperClient*>(object.get()));
  // Clear has to reach the client's Shutdown, which is what empties its helper field.
  EXPECT_EQ(helper->Clear(), S_OK);
  EXPECT_FALSE(object->helper);
  EXPECT_FALSE(ask(*helper, &IClassHelperImpl::get_Object));
}

TEST(TableNameSetTest, IgnoresCaseAndWalksAgainAfterTheEnd) {
  const auto set = make<TableNameSet, TableNameSet>();
  const auto rivers = anyObject(), roads = anyObject();
  ASSERT_EQ(set->Add(wide("Straße"), anyObject().get()), S_OK);
  // Under case folding "ß" equals "ss", so this is the same key as "Straße". Adding it again
  // succeeds and replaces the object, where the name map would refuse.
  ASSERT_EQ(set->Add(wide("STRASSE"), roads.get()), S_OK);
  ASSERT_EQ(set->Add(wide("Rivers"), rivers.get()), S_OK);
  EXPECT_EQ(set->Add(wide(""), rivers.get()), E_INVALIDARG);
  Ref<IUnknown> found;
  EXPECT_EQ(set->Find(wide("straße"), found.out()), S_OK);
  EXPECT_EQ(found, roads);

  // Rivers comes first although it was added last, so the walk does not follow the order of
  // adding.
  EXPECT_EQ(ask(*set, &TableNameSet::Next), rivers);
  // Removing the entry just visited must not disturb the walk, which goes on to roads.
  EXPECT_EQ(set->Remove(wide("RIVERS")), S_OK);
  EXPECT_EQ(ask(*set, &TableNameSet::Next), roads);
  // Reaching the end returns S_FALSE once and rewinds, so the next call starts over with roads.
  EXPECT_EQ(set->Next(found.out()), S_FALSE);
  EXPECT_EQ(ask(*set, &TableNameSet::Next), roads);

  // Starts as true so that the check proves Contains wrote the result.
  VARIANT_BOOL contains = VARIANT_TRUE;
  EXPECT_EQ(set->Contains(wide("Rivers"), &contains), S_OK);
  EXPECT_FALSE(contains);
  EXPECT_EQ(set->Remove(wide("Rivers")), S_FALSE);
  // A missing name is an error for Find but only S_FALSE for Remove.
  EXPECT_EQ(set->Find(wide("Rivers"), found.out()), E_FAIL);
}

}  // namespace
}  // namespace vorn::stored
