// Adding, updating and deleting the items of a catalog.
#include <array>
#include <random>

#include <vorn/atomic_changes.h>
#include <vorn/data_elements.h>
#include <vorn/metadata.h>
#include <vorn/replicas.h>

#include "catalog_edits/catalogs.h"
#include "platform/values/guid_text.h"
#include "support/failing_memory.h"
#include "support/metadata.h"

namespace vorn::stored {
namespace {

using CatalogEdits = CatalogTest;

// The kind of containment depends on both ends: a feature class is a dataset in a folder under
// Transport, but a dataset in a feature dataset under Roads. The three items called New in
// Transport do not clash because their types differ.
TEST_F(CatalogEdits, ItemsGetAPathAndTheContainmentOfTheirContainer) {
  const Guid transport = folder(u"Transport");
  const Guid roads = add(kFeatureDatasetItemType, u"Roads", transport);
  const struct {
    Guid type, container;
    const char16_t* path;
    Guid containment;
  } cases[] = {
      {kFolderItemType, transport, u"\\Transport\\New", kFolderInFolder},
      {kCategoryItemType, transport, u"\\Transport\\New", kItemInFolder},
      {kFeatureClassItemType, transport, u"\\Transport\\New", kDatasetInFolder},
      {kFeatureClassItemType, roads, u"\\Transport\\Roads\\New", kDatasetInFeatureDataset},
      {kFeatureClassItemType, {}, u"\\New", kDatasetInFolder},
  };
  for (const auto& expected : cases) {
    const Guid added = add(expected.type, u"New", expected.container);
    ASSERT_EQ(result_, S_OK) << lastError();
    EXPECT_EQ(ask(*item(added), &ICatalogItem::get_Path).str(), expected.path);
    Ref<ICatalogItem> root;
    ASSERT_EQ(search_->GetRootFolder(root.out()), S_OK);
    // A zero container asks for the root folder, and the stored relationship then has that
    // folder's own UUID as its origin.
    const Guid container = expected.container == Guid{} ? ask(*root, &ICatalogItem::get_UUID) : expected.container;
    EXPECT_EQ(search_->GetRelationshipByEnds(expected.containment, container, added, Ref<ICatalogRelationship>().out()),
              S_OK);
  }

  // Without a container there is no path to derive, so the item keeps the one it brings along.
  const auto free = newItem(kFeatureClassItemType, u"Free");
  EXPECT_EQ(free->put_Path(BString(u"elsewhere")), S_OK);
  Ref<ICatalogItem> added;
  ASSERT_EQ(edit_->AddItem(free.get(), kNoContainer, added.out()), S_OK) << lastError();
  EXPECT_EQ(ask(*added, &ICatalogItem::get_Path).str(), u"elsewhere");

  add(kFeatureClassItemType, u"Bridges", added ? ask(*added, &ICatalogItem::get_UUID) : Guid{});
  EXPECT_EQ(result_, error::ItemNotFound);  // a feature class contains nothing
  // A missing item and a missing place for the result give different codes.
  EXPECT_EQ(edit_->AddItem(nullptr, {}, added.out()), E_INVALIDARG);
  EXPECT_EQ(edit_->AddItem(free.get(), {}, nullptr), E_POINTER);
}

// A name is compared without regard to case, and within one container and one type. Items without
// a container are compared with each other in the same way, and range and coded value domains
// count as one type.
TEST_F(CatalogEdits, AContainerHoldsANameOnceForEachType) {
  const Guid first = folder(u"First"), second = folder(u"Second");
  // The apostrophe would end a string literal in SQL, so it also shows that names reach the
  // database intact.
  add(kFeatureClassItemType, u"O'Neil", first);
  add(kRangeDomainItemType, u"Height", kNoContainer);
  const struct {
    Guid type, container;
    const char16_t* name;
    HRESULT result;
  } cases[] = {
      {kFeatureClassItemType, first, u"O'NEIL", error::ItemPathExists},
      {kTableItemType, first, u"O'Neil", S_OK},
      {kFeatureClassItemType, second, u"O'Neil", S_OK},
      {kCodedValueDomainItemType, kNoContainer, u"Height", error::ItemPathExists},  // domains share their names
      {kFeatureClassItemType, kNoContainer, u"Height", S_OK},
  };
  // Cases that succeed stay in the catalog, so a new row in the table must allow for the rows
  // above it.
  for (const auto& expected : cases) {
    const auto before = everything();
    add(expected.type, expected.name, expected.container);
    EXPECT_EQ(result_, expected.result) << lastError();
    if (failed(expected.result)) {
      EXPECT_EQ(everything(), before);
    }
  }
}

// A replica may hold a dataset more than once.
TEST_F(CatalogEdits, ReplicatedDatasetsOfOneNameDifferInTheirIds) {
  const Guid replica = add(kReplicaItemType, u"Field work");
  // The ID that tells the datasets apart is not a value of the item itself. It sits in the record
  // inside the data element, which therefore has to be set before the add.
  const auto addDataset = [&](int32_t id) {
    const auto element = create<IReplicaDatasetElement>(CLSID_ReplicaDatasetDataElement);
    const auto record = create<IReplicaDatasetRecord2>(CLSID_ReplicaDatasetRecord);
    check(record->put_DatasetID(id));
    check(element->putref_Record(query<IReplicaDatasetRecord>(record).get()));
    const auto dataset = newItem(kReplicaDatasetItemType, u"Roads");
    check(dataset->putref_DataElement(element.get()));
    return edit_->AddItem(dataset.get(), replica, Ref<ICatalogItem>().out());
  };
  EXPECT_EQ(addDataset(1), S_OK) << lastError();
  EXPECT_EQ(addDataset(2), S_OK) << lastError();
  // After IDs 1 and 2 are stored, both are tried again, so a comparison with just the first or
  // just the latest dataset would not pass.
  EXPECT_EQ(addDataset(2), error::ItemPathExists);
  EXPECT_EQ(addDataset(1), error::ItemPathExists);
}

TEST_F(CatalogEdits, DeletingAnItemDeletesItsContentsAndTheirRelationships) {
  const Guid kept = folder(u"Kept"), outer = folder(u"Outer"), inner = folder(u"Inner", outer);
  const Guid keptClass = add(kFeatureClassItemType, u"Trees", kept);
  const auto before = everything();
  // Odd numbers go into Inner and even ones into Outer, 1250 each, so the deletion has to cover
  // many items on two levels. Items 0, 500, 1000, 1500 and 2000 also get a relationship to a class
  // that stays.
  for (int i = 0; i < 2500; ++i) {
    const std::string name = "Item " + std::to_string(i);
    const Guid added = add(kFeatureClassItemType, toUtf16(name), i % 2 ? inner : outer);
    if (i % 500 == 0) {
      EXPECT_EQ(relate(added, keptClass), S_OK);
    }
  }
  // Other tools can make such a cycle.
  ASSERT_EQ(relate(inner, outer), S_OK) << lastError();
  // The catalog refuses a containment that closes a cycle, so an ordinary relationship is stored
  // and its type rewritten in the table. The condition on the origin spares the five relationships
  // to Trees, which have the same type.
  sql("UPDATE Test_ItemRelationships SET Type = '" + toUtf8(FormatGuidString(kFolderInFolder)) + "' WHERE Type = '" +
      toUtf8(FormatGuidString(kDatasetsRelatedThrough)) + "' AND OriginID = '" + toUtf8(FormatGuidString(inner)) + "'");
  // Outer now lies in Inner as well, yet its path must remain the one it was given.
  EXPECT_EQ(ask(*item(outer), &ICatalogItem::get_Path).view(), u"\\Outer");
  EXPECT_EQ(edit_->DeleteItem(outer), S_OK) << lastError();
  // The empty name is the root folder.
  EXPECT_EQ(sql("SELECT Name FROM Test_Items"), (std::vector<std::string>{"", "Kept", "Trees"}));
  // What remains is the root folder with Kept and Kept with Trees. The five relationships to Trees
  // are gone because their origins are.
  EXPECT_EQ(sql("SELECT UUID FROM Test_ItemRelationships").size(), 2u);
  EXPECT_EQ(edit_->DeleteItem(outer), S_OK);  // there is no such item any more
  // The name must be free again, or this add would report an existing path.
  folder(u"Outer");
}

TEST_F(CatalogEdits, WithoutARootFolderItemsNeedAContainer) {
  Ref<ICatalogItem> root;
  ASSERT_EQ(search_->GetRootFolder(root.out()), S_OK);
  // The catalog does not let its root folder be deleted, so the next statement empties the table
  // directly.
  EXPECT_EQ(edit_->DeleteItem(ask(*root, &ICatalogItem::get_UUID)), E_INVALIDARG);
  sql("DELETE FROM Test_Items");
  EXPECT_EQ(search_->GetRootFolder(root.out()), error::ItemNotFound);
  // The root folder made in this transaction disappears with the abort. A catalog that still
  // remembered its UUID would accept the item Lost below.
  const auto transaction = query<ITransactions>(workspace_);
  ASSERT_EQ(transaction->StartTransaction(), S_OK);
  EXPECT_EQ(catalog_->CreateRootFolder(0), S_OK) << lastError();
  folder(u"Found");
  ASSERT_EQ(transaction->AbortTransaction(), S_OK);
  add(kFolderItemType, u"Lost");
  EXPECT_EQ(result_, error::ItemNotFound);
  // An explicit lack of a container needs no root folder, unlike the zero UUID.
  add(kFolderItemType, u"Free", kNoContainer);
  EXPECT_EQ(result_, S_OK);
}

// A pair of origin and destination can be stored once, whatever the type. The opposite direction
// is a pair of its own, so a to b and b to a exist side by side.
TEST_F(CatalogEdits, TwoItemsAreRelatedOnceInEachDirection) {
  const Guid a = folder(u"A"), b = folder(u"B");
  EXPECT_EQ(relate(a, b), S_OK) << lastError();
  EXPECT_EQ(relate(b, a), S_OK) << lastError();
  EXPECT_EQ(relate(a, b, kItemInFolder), error::ItemRelationshipExists);
  EXPECT_EQ(relate(a, kFolderItemType), error::ItemNotFound);  // there is no item with this UUID

  Ref<ICatalogRelationship> relationship;
  ASSERT_EQ(search_->GetRelationshipByEnds(kDatasetsRelatedThrough, a, b, relationship.out()), S_OK);
  // The type can change in place because the pair stays the same, and the relationship does not
  // clash with itself.
  EXPECT_EQ(relationship->put_Type(kItemInFolder), S_OK);
  EXPECT_EQ(edit_->UpdateRelationship(relationship.get()), S_OK) << lastError();
  EXPECT_EQ(search_->GetRelationshipByEnds(kItemInFolder, a, b, Ref<ICatalogRelationship>().out()), S_OK);
  // Turned round, it would become a second relationship from b to a. The refused update changes
  // the object but not the table, so the stored one still runs from a to b.
  ASSERT_EQ(relationship->put_OriginID(b), S_OK);
  ASSERT_EQ(relationship->put_DestID(a), S_OK);
  EXPECT_EQ(edit_->UpdateRelationship(relationship.get()), error::ItemRelationshipExists);

  // Deletion goes by UUID and so frees the pair from a to b, which can then be related anew.
  EXPECT_EQ(edit_->DeleteRelationship(ask(*relationship, &ICatalogRelationship::get_UUID)), S_OK);
  EXPECT_EQ(relate(a, b), S_OK) << lastError();
  // This relationship was never added, so there is no stored one for it to update.
  EXPECT_EQ(edit_->UpdateRelationship(create<ICatalogRelationship>(CLSID_CatalogRelationship).get()), E_FAIL);
}

TEST_F(CatalogEdits, AnItemMayKeepItsIds) {
  const auto source = newItem(kFolderItemType, u"Moved");
  const auto ids = query<ICatalogItemImpl>(source);
  // The UUID of an item type serves as a ready-made value here. The item itself is a folder.
  EXPECT_EQ(ids->put_UUID(kTinItemType), S_OK);
  EXPECT_EQ(ids->put_ObjectID(4711), S_OK);
  Ref<ICatalogItem> added;
  // This call keeps both IDs, while AddItemKeepingUUID further down keeps the UUID and lets the
  // catalog give out a new object ID.
  ASSERT_EQ(catalog_->AddItemKeepingIds(source.get(), {}, added.out()), S_OK) << lastError();
  EXPECT_EQ(ask(*item(kTinItemType), &ICatalogItem::get_ObjectID), 4711);
  // The new name rules out a clash of names, so the refusal below comes from the UUID.
  ASSERT_EQ(source->put_Name(BString(u"Copied")), S_OK);
  EXPECT_EQ(catalog_->AddItemKeepingUUID(source.get(), kNoContainer, added.out()), E_INVALIDARG);  // the UUID is taken

  ASSERT_EQ(edit_->DeleteItem(kTinItemType), S_OK);
  ASSERT_EQ(catalog_->AddItemKeepingUUID(source.get(), {}, added.out()), S_OK) << lastError();
  // The source still holds 4711 or whatever the earlier calls left in it, but that number must not
  // be taken over.
  EXPECT_NE(ask(*item(kTinItemType), &ICatalogItem::get_ObjectID), 4711);
}

TEST_F(CatalogEdits, AnUpdateWritesTheItemThatHasTheUUID) {
  const Guid uuid = folder(u"Old");
  const auto changed = item(uuid);
  EXPECT_EQ(changed->put_Name(BString(u"New")), S_OK);
  EXPECT_EQ(changed->put_URL(BString(u"http://example.org")), S_OK);
  EXPECT_EQ(edit_->UpdateItem(changed.get()), S_OK) << lastError();
  EXPECT_EQ(ask(*item(uuid), &ICatalogItem::get_Name).str(), u"New");
  Ref<ICatalogItem> found;
  // The path has to follow the new name, and the search by path ignores case.
  EXPECT_EQ(search_->GetItemByPath(kFolderItemType, BString(u"\\new"), found.out()), S_OK) << lastError();
  add(kFolderItemType, u"New");
  // Together with the next add this shows that the update occupies the new name and releases the
  // old one.
  EXPECT_EQ(result_, error::ItemPathExists);
  folder(u"Old");
  ASSERT_EQ(edit_->DeleteItem(uuid), S_OK);
  // An update of an item that has been deleted succeeds but must not bring it back. An item that
  // was never stored, as in the last line of the test, is an error instead.
  EXPECT_EQ(edit_->UpdateItem(changed.get()), S_OK);
  EXPECT_FALSE(item(uuid));
  EXPECT_EQ(edit_->UpdateItem(newItem(kFolderItemType, u"New").get()), E_FAIL);
}

// The capital of the dotless i is "I", but case folding treats the two as different letters.
TEST_F(CatalogEdits, ARenamedItemFreesItsOldName) {
  // Case mappings do not simply reverse for these names: the capital form of ß is usually SS. A
  // key for the old name that is formed in two different ways would leave the name occupied.
  for (const char16_t* name : {u"Straßen", u"Kayıtlar"}) {
    const auto renamed = newItem(kFolderItemType, name);
    // The add gives the passed item its identity, which is why the same object can be renamed,
    // updated and later asked for its UUID.
    ASSERT_EQ(edit_->AddItem(renamed.get(), {}, Ref<ICatalogItem>().out()), S_OK) << lastError();
    ASSERT_EQ(renamed->put_Name(BString(u"Old")), S_OK);
    ASSERT_EQ(edit_->UpdateItem(renamed.get()), S_OK) << lastError();
    // This succeeds if the rename has released the old name, while the add after it must still
    // find Old taken.
    const Guid next = folder(name);
    add(kFolderItemType, u"Old");
    EXPECT_EQ(result_, error::ItemPathExists);
    // Both items are deleted so that the next round can use the name Old again.
    for (const Guid& uuid : {next, ask(*renamed, &ICatalogItem::get_UUID)}) ASSERT_EQ(edit_->DeleteItem(uuid), S_OK);
  }
}

TEST_F(CatalogEdits, AnUpdateKeepsWhatOthersHaveChanged) {
  const Guid town = folder(u"Town");
  // Both objects are read before either is changed, so mine still holds the name Town when it is
  // written.
  const auto mine = item(town), theirs = item(town);
  ASSERT_EQ(theirs->put_Name(BString(u"City")), S_OK);
  ASSERT_EQ(edit_->UpdateItem(theirs.get()), S_OK) << lastError();
  ASSERT_EQ(mine->put_URL(BString(u"town")), S_OK);
  const auto transaction = query<ITransactions>(workspace_);
  ASSERT_EQ(transaction->StartTransaction(), S_OK);
  // The abort takes the URL back out of the table although the object has already been updated
  // once. The second update must therefore write it again, without any new change to the object.
  ASSERT_EQ(edit_->UpdateItem(mine.get()), S_OK) << lastError();
  ASSERT_EQ(transaction->AbortTransaction(), S_OK);
  ASSERT_EQ(edit_->UpdateItem(mine.get()), S_OK) << lastError();
  // The joined values are City, CITY, \City and town: the name with what depends on it from one
  // object, and the URL from the other. The condition leaves out the root folder with its empty
  // name.
  EXPECT_EQ(sql("SELECT Name || PhysicalName || Path || URL FROM Test_Items WHERE Name <> ''"),
            std::vector<std::string>{"CityCITY\\Citytown"});
}

// Two clients keep an object of the same item and set its values in turn. Some of their updates are taken back, and the
// workspace is closed meanwhile.
TEST_F(CatalogEdits, AnUpdateWritesWhatIsNotStoredYet) {
  using Values = std::array<int32_t, 3>;
  // The expected side of one client: the last value it set in each column and whether an update
  // still has to write it. Columns that are not marked must keep what the other client stored.
  struct Client {
    Ref<ICatalogItem> item;
    Values values{};
    std::array<bool, 3> isSet{};  // since its last update outside a group
  };
  // The three columns are a number, a text and an XML document, so each kind of value is covered.
  const auto set = [](ICatalogItem& item, size_t column, int32_t value) {
    if (column == 0) return query<ICatalogItemImpl>(&item)->put_DatasetSubtype1(value);
    if (column == 1) return item.put_URL(BString(toUtf16(std::to_string(value))));
    return item.putref_Documentation(newMetadata("<metadata><n>" + std::to_string(value) + "</n></metadata>").get());
  };
  const auto valuesOf = [](ICatalogItem& item) {
    BString number;
    const auto document = query<IXmlPropertySet>(ask(item, &ICatalogItem::get_Documentation));
    check(document->SimpleGetProperty(BString(u"n"), number.out()));
    return Values{ask(item, &ICatalogItem::get_DatasetSubtype1),
                  std::stoi(toUtf8(ask(item, &ICatalogItem::get_URL).view())), std::stoi(toUtf8(number.view()))};
  };
  auto transaction = query<ITransactions>(workspace_);
  auto session = query<IWorkspaceEdit>(workspace_);
  auto change = query<IWorkspaceAtomicChanges>(workspace_);
  // All references to the old workspace are dropped before the file is opened again. The items of
  // the clients are kept on purpose, because their unsaved values must carry over to the new
  // catalog. Init is enough here since the tables exist.
  const auto reopen = [&] {
    std::tie(transaction, session, change) = std::tuple(nullptr, nullptr, nullptr);
    std::tie(edit_, search_, catalog_, workspace_) = std::tuple(nullptr, nullptr, nullptr, nullptr);
    workspace_ = openWorkspace(folder_.file());
    catalog_ = create<ICatalogDatasetImpl>(CLSID_CatalogDataset);
    check(catalog_->Init(workspace_.get(), BString(u"Test")));
    edit_ = query<ICatalogEdit>(catalog_);
    search_ = query<ICatalogSearch>(catalog_);
    transaction = query<ITransactions>(workspace_);
    session = query<IWorkspaceEdit>(workspace_);
    change = query<IWorkspaceAtomicChanges>(workspace_);
  };

  const Guid uuid = folder(u"Town");
  std::array<Client, 2> clients;
  for (Client& client : clients) client.item = item(uuid);
  // Zeros give each column a value that valuesOf can parse and match the initial state of stored.
  for (size_t column = 0; column < 3; ++column) check(set(*clients[0].item, column, 0));
  check(edit_->UpdateItem(clients[0].item.get()));

  std::minstd_rand random;
  Values stored{}, before{};
  enum { None, Transaction, Change, Operation } group = None;
  // The step doubles as the value to set. Counting from 1 makes each value new and distinct from
  // the initial zeros.
  for (int step = 1; step < 600 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    // Waits for a moment without an open group, which would not survive the closing of the
    // workspace.
    if (step % 20 == 0 && group == None) reopen();
    Client& client = clients[random() % 2];
    const auto action = random() % 8;
    if (action < 3) {
      const size_t column = random() % 3;
      check(set(*client.item, column, client.values[column] = step));
      client.isSet[column] = true;
    } else if (action < 6) {
      ASSERT_EQ(edit_->UpdateItem(client.item.get()), S_OK) << lastError();
      for (size_t column = 0; column < 3; ++column)
        if (client.isSet[column]) stored[column] = client.values[column];
      // Inside a group the marks stay, because the group may be undone. Say a client sets column 0
      // to 5 and updates in a transaction: after an abort the table has the old value again, and
      // the client's next update must write the 5 once more.
      if (group == None) client.isSet = {};
    } else if (group == None) {
      // Taken before the group starts, so that undoing the group can restore the expected values.
      before = stored;
      group = std::array{Transaction, Change, Operation}[random() % 3];
      if (group == Transaction) check(transaction->StartTransaction());
      if (group == Change) check(change->BeginChange());
      if (group == Operation) check(session->StartEditing());
      if (group == Operation) check(session->StartEditOperation());
    } else {
      const bool isKept = random() % 2;
      if (group == Transaction) check(isKept ? transaction->CommitTransaction() : transaction->AbortTransaction());
      if (group == Change) check(isKept ? change->CommitChange() : change->RollBackChange());
      if (group == Operation) {
        check(session->StopEditOperation());
        check(isKept ? S_OK : session->UndoEditOperation());
        check(session->StopEditing(VARIANT_TRUE));
      }
      group = None;
      if (!isKept) stored = before;
    }
    // Reads a fresh object after each step, also within an open group, whose changes this
    // workspace must see.
    ASSERT_EQ(valuesOf(*item(uuid)), stored);
  }
}

// Each trigger makes one statement of an edit fail.
TEST_F(CatalogEdits, AnEditThatFailsHalfwayChangesNothing) {
  const Guid kind{"0C1B9F1E-25C5-4B8F-9A4A-5C3B2B1D7E01"};
  const auto types = query<ICatalogItemTypesAdmin>(catalog_);
  // A type of its own, with an item of that type two folders down, gives the deletion of a type
  // something to do.
  ASSERT_EQ(types->AddItemType(BString(u"Sketch"), kind, kDatasetItemType, Ref<ICatalogItemType>().out()), S_OK);
  const Guid outer = folder(u"Outer"), inner = folder(u"Inner", outer);
  add(kind, u"Plan", inner);
  const struct {
    const char* event;
    std::function<HRESULT()> edit;
  } cases[] = {
      {"INSERT ON Test_ItemRelationships", [&] { return add(kFolderItemType, u"New", outer), result_; }},
      {"DELETE ON Test_ItemRelationships", [&] { return edit_->DeleteItem(outer); }},
      {"DELETE ON Test_ItemTypes", [&] { return types->DeleteItemType(kind); }},
  };
  // The second round wraps the edit in a transaction that is committed in spite of the failure.
  // The edit must therefore undo its own earlier statements and cannot leave that to the caller.
  for (const bool isInTransaction : {false, true})
    for (const auto& [event, edit] : cases) {
      // ABORT in SQLite undoes the statement that failed but keeps those before it in the same
      // transaction. The trigger is created before the transaction starts, because it is written
      // over another connection.
      sql(std::string("CREATE TRIGGER Broken BEFORE ") + event + " BEGIN SELECT RAISE(ABORT, 'broken'); END");
      const auto before = everything();
      const auto transactions = query<ITransactions>(workspace_);
      EXPECT_EQ(isInTransaction ? transactions->StartTransaction() : S_OK, S_OK);
      EXPECT_TRUE(failed(edit())) << event;
      // Asks the catalog as well as the tables, since what it remembers must also match the state
      // before the edit.
      EXPECT_TRUE(item(inner)) << event;
      EXPECT_EQ(isInTransaction ? transactions->CommitTransaction() : S_OK, S_OK);
      EXPECT_EQ(everything(), before) << event;
      // The trigger would otherwise break the next case too, and its name would be taken.
      sql("DROP TRIGGER Broken");
    }
}

TEST_F(CatalogEdits, RunningOutOfMemoryChangesNothing) {
  const auto before = everything();
  const auto source = newItem(kFolderItemType, u"New");
  // Allows one more allocation in each round, so the failure moves through the whole add step by
  // step. The loop ends with the first success, or with a failure that no refused allocation
  // explains.
  for (int32_t allowed = 0;; ++allowed) {
    bool refused;
    {
      // The limit ends with this block, because the checks after it need memory themselves.
      FailingMemory memory(allowed);
      result_ = edit_->AddItem(source.get(), {}, Ref<ICatalogItem>().out());
      refused = memory.refused();
    }
    if (succeeded(result_)) break;
    ASSERT_TRUE(refused) << lastError();
    ASSERT_EQ(everything(), before);
  }
  // One row for the new item and one for its containment in the root folder.
  EXPECT_EQ(everything().size(), before.size() + 2);
}

TEST_F(CatalogEdits, AFailedInitializationLeavesTheCatalogAsItWas) {
  const Guid roads = folder(u"Roads");
  const auto other = newWorkspace(folder_.file("other.db"));
  const BString missing(u"Missing");
  HRESULT result = E_OUTOFMEMORY;
  // Starts with steps of 1 and then grows by about a twentieth: from 20 it goes to 22, from 100 to
  // 106. This keeps the number of rounds low while early allocations are still tried one by one.
  for (int32_t allowed = 0; result == E_OUTOFMEMORY; allowed += 1 + allowed / 20) {
    {
      const FailingMemory memory(allowed);
      result = catalog_->Init(other.get(), missing);
    }
    // The catalog must go on reading from its first workspace after each failed attempt to bind it
    // to the other one.
    ASSERT_EQ(ask(*item(roads), &ICatalogItem::get_Name).view(), u"Roads") << allowed;
  }
  // With enough memory the real reason appears: the other workspace has no tables for this name.
  EXPECT_EQ(result, error::TableNotFound);
  // Adding a folder below the old one shows that edits still work, not just searches.
  EXPECT_NE(folder(u"Streets", roads), Guid{});
}

TEST_F(CatalogEdits, SomeAdministrationIsNotOffered) {
  // Starts out as a pointer that is not null, so finding null afterwards proves that the method
  // cleared it.
  void* none = this;
  const auto properties = query<ICatalogDocPropsAdmin>(catalog_);
  EXPECT_EQ(properties->Reserved3(nullptr), E_POINTER);
  EXPECT_EQ(properties->Reserved3(&none), E_NOTIMPL);
  EXPECT_EQ(none, nullptr);
  EXPECT_EQ(query<ICatalogTypeCategoriesAdmin>(catalog_)->Reserved3(nullptr), E_INVALIDARG);
}

}  // namespace
}  // namespace vorn::stored
