// The memory relationship class, its factory and its name.
#include <thread>

#include <vorn/dataset_names.h>
#include <vorn/names.h>

#include "memory_relationships/parks.h"

namespace vorn::stored {
namespace {

// Adds a factory to the parks and trees. Classes opened through openListed can be found again by
// the factory, while init works on a class directly.
class MemoryRelationship : public Parks {
 protected:
  // Holds every argument of Init and OpenEx, so a test can change one setting and keep the rest.
  // The two ends are null unless request() fills them in.
  struct Request {
    BString name = u"Link";
    Ref<IObjectClass> origin, destination;
    BString originKey = u"Code", destinationKey = u"Code", forward = u"", backward = u"back";
    vornRelCardinality cardinality = vornRelCardinalityOneToOne;
  };
  Request request() const { return {.origin = query<IObjectClass>(parks), .destination = query<IObjectClass>(trees)}; }

  static HRESULT init(const Ref<IRelationshipClass>& target, const Request& r) {
    return query<IMemoryRelationshipClass>(target)->Init(r.name, r.origin.get(), r.originKey, r.destination.get(),
                                                         r.destinationKey, r.forward, r.backward, r.cardinality);
  }
  // Returns an empty reference if the factory refuses, and the caller names the result that it
  // expects.
  Ref<IRelationshipClass> openListed(const Request& r, HRESULT expected = S_OK) {
    Ref<IRelationshipClass> opened;
    EXPECT_EQ(factory->OpenEx(r.name, r.origin.get(), r.originKey, r.destination.get(), r.destinationKey, r.forward,
                              r.backward, r.cardinality, VARIANT_TRUE, opened.out()),
              expected);
    return opened;
  }
  // Each name ends in a semicolon, so an empty string means no class and a class listed twice
  // would show. The role is a plain number because the tests also pass 0.
  std::string listed(const Ref<IUnknown>& objectClass, int32_t role) {
    Ref<IEnumDatasetName> names;
    check(factory->GetRelationshipClassNames(query<IObjectClass>(objectClass).get(), vornRelRole{role}, names.out()));
    EXPECT_TRUE(names);
    std::string list;
    for (const auto& name : itemsOf(names)) list += nameOf(name) + ';';
    return list;
  }
  static Ref<IName> fullNameOf(const Ref<IUnknown>& dataset) {
    return ask(*query<IDataset>(dataset), &IDataset::get_FullName);
  }

  const Ref<IMemoryRelationshipClassFactoryImpl> factory =
      create<IMemoryRelationshipClassFactoryImpl>(CLSID_MemoryRelationshipClassFactory);
};

TEST_F(MemoryRelationship, InitStoresEverythingOrNothing) {
  const auto made = create<IRelationshipClass>(CLSID_MemoryRelationshipClass);
  Ref<IName> name;
  Ref<ISet> related;
  // Until Init has succeeded or stored its settings, the class has neither a name nor related
  // objects to give.
  EXPECT_EQ(query<IDataset>(made)->get_FullName(name.out()), E_FAIL);
  EXPECT_EQ(made->GetObjectsRelatedToObject(query<IObject>(getRow(parks, 1)).get(), related.out()), E_FAIL);
  EXPECT_EQ(init(made, {}), E_POINTER);

  // Many-to-many is the special case: Init reports E_FAIL but keeps the settings. The key given as
  // code is read back as Code, the spelling of the field.
  Request settings = request();
  settings.originKey = u"code";
  settings.cardinality = vornRelCardinalityManyToMany;
  EXPECT_EQ(init(made, settings), E_FAIL);
  EXPECT_EQ(ask(*made, &IRelationshipClass::get_Cardinality), 3) << "many-to-many fails, but is stored";
  EXPECT_EQ(ask(*made, &IRelationshipClass::get_OriginPrimaryKey).view(), u"Code");
  EXPECT_EQ(ask(*query<IDataset>(made), &IDataset::get_Category).view(), u"Memory relationship class");

  // Note is a real field but the other key is not, so the whole request is dropped. Park 1 still
  // finds trees 1 and 3, which shows that the keys from the earlier call remain.
  settings.originKey = u"Note";
  settings.destinationKey = u"Code = Code OR Code";
  EXPECT_EQ(init(made, settings), E_FAIL);
  EXPECT_EQ(relatedIds(made, getRow(parks, 1)), (Oids{1, 3}));
}

TEST_F(MemoryRelationship, RefusesObjectsThatItCannotFollow) {
  const auto ponds = newKeyedTable(workspace, u"Ponds");
  addRows(ponds, {u"a"});
  Ref<ISet> related;
  // Only OBJECTID is fetched, so this row cannot supply the key to follow.
  const Ref<IRow> withoutKey = rowsOf(parks, where(u"", u"OBJECTID")).at(0);
  for (const auto& row : {getRow(ponds, 1), withoutKey})
    EXPECT_EQ(relationship->GetObjectsRelatedToObject(query<IObject>(row).get(), related.out()), E_FAIL);
  // A set may not mix rows of different classes, whether the second one is a stranger or belongs
  // to the other end.
  for (const auto& second : {getRow(ponds, 1), getRow(trees, 2)})
    EXPECT_EQ(relationship->GetObjectsRelatedToObjectSet(setOf({getRow(parks, 1), second}).get(), related.out()),
              E_FAIL);
  // Among several rows, one without its key is passed over rather than refused. The result is tree
  // 2 alone, which belongs to park 2.
  EXPECT_EQ(relatedIds(relationship, Rows{withoutKey, getRow(parks, 2)}), Oids{2});
  EXPECT_EQ(relatedIds(relationship, Rows{}), Oids());
}

TEST_F(MemoryRelationship, ClassRelatedToItselfIsFollowedForward) {
  const auto park = getRow(parks, 4);
  // Park 4 now has the Code c and the Note b. Forward, park 2 with the Code b leads to park 4,
  // while park 4 finds no Note c. Followed backward, it would have led to park 2.
  setValue(park, kNote, u"b");
  check(park->Store());
  const auto annexes = relate(parks, parks, u"Code", u"Note");
  EXPECT_EQ(relatedIds(annexes, getRow(parks, 2)), Oids{4});
  EXPECT_EQ(relatedIds(annexes, park), Oids());
}

TEST_F(MemoryRelationship, KeysAreFoundByNameAfterAFieldIsDeleted) {
  const Ref<IRow> readBefore = getRow(parks, 1);
  for (const auto& table : {parks, trees}) {
    // With Later added and Note deleted, Code moves from index 2 to 1 and Later takes index 2. A
    // class that remembered positions would compare the wrong field, and readBefore still has the
    // old layout.
    check(table->AddField(newField(u"Later", vornFieldTypeString).get()));
    check(table->DeleteField(fieldOf(table, u"Note").get()));
  }
  for (const auto& park : {getRow(parks, 1), readBefore}) {
    EXPECT_EQ(relatedIds(relationship, park), (Oids{1, 3}));
    EXPECT_EQ(idPairsOf(enumerate(relationship, {park})), (IdPairs{{1, 1}, {1, 3}}));
  }
  // The park still has its key value, but there is no field left on the other end to compare it
  // with, which is an error rather than an empty result.
  check(trees->DeleteField(fieldOf(trees, u"Code").get()));
  Ref<ISet> related;
  EXPECT_EQ(relationship->GetObjectsRelatedToObject(query<IObject>(readBefore).get(), related.out()),
            error::FieldNotFound);
}

TEST_F(MemoryRelationship, KeyFieldMayNeedQuotes) {
  check(workspace->ExecuteSQL(
      BString(u"CREATE TABLE Odd (id INTEGER PRIMARY KEY, \"1 OR \"\"x\" TEXT, \" a, b\" TEXT)")));
  // Row 8 has a different key and would appear in the result if a field name were read as part of
  // the condition.
  check(workspace->ExecuteSQL(BString(u"INSERT INTO Odd VALUES (7, 'b', 'b'), (8, 'z', 'z')")));
  for (const char16_t* key : {u"1 OR \"x", u" a, b"}) {
    const auto odd = relate(parks, openTable(workspace, u"Odd"), u"Code", key);
    EXPECT_EQ(relatedIds(odd, getRow(parks, 2)), Oids{7});
    // The filter asks for id only, yet the pairs need the key as well, so it has to be fetched in
    // addition.
    EXPECT_EQ(idPairsOf(enumerate(odd, {getRow(parks, 2)}, where(u"", u"id"))), (IdPairs{{2, 7}}));
  }
}

TEST_F(MemoryRelationship, QueryByIdsFetchesTheRequestedFields) {
  // The ids are those of parks. Park 2 leads to tree 2, and 99 has no row and adds nothing.
  const auto ids = idSetOf({2, 99});
  const auto byIds = query<IRelationshipClassObjectIds>(relationship);
  Ref<ICursor> cursor;
  // Ids alone do not tell which end they belong to, so the role has to name one.
  EXPECT_EQ(byIds->QueryRelatedUsingObjectIDs(ids.get(), vornRelRoleAny, nullptr, VARIANT_FALSE, cursor.out()),
            E_INVALIDARG);
  ASSERT_EQ(byIds->QueryRelatedUsingObjectIDs(ids.get(), vornRelRoleOrigin, BString(u"OBJECTID"), VARIANT_FALSE,
                                              cursor.out()),
            S_OK);
  const auto tree = next(cursor);
  EXPECT_EQ(oidOf(tree), 2);
  // A field that was not requested keeps its place in the row but is empty, which differs from a
  // stored null.
  EXPECT_EQ(valueOf(tree, kCode).vt, VT_EMPTY);
  EXPECT_FALSE(next(cursor));
}

TEST_F(MemoryRelationship, FactoryReusesAClassOnlyIfEverySettingIsTheSame) {
  // Has to stay alive through the whole test, because the factory does not keep its classes alive.
  const auto first = openListed(request());
  EXPECT_EQ(openListed(request()), first);
  // One entry for each member of Request. Some change only the case of a text, so settings are
  // compared exactly, even where field names are matched without regard to case.
  void (*const changes[])(Request&) = {
      [](Request& r) { r.name = u"LINK"; },           [](Request& r) { r.origin = r.destination; },
      [](Request& r) { r.destination = r.origin; },   [](Request& r) { r.originKey = u"Note"; },
      [](Request& r) { r.destinationKey = u"code"; }, [](Request& r) { r.forward = BString(); },
      [](Request& r) { r.backward = u"Back"; },       [](Request& r) { r.cardinality = vornRelCardinalityOneToMany; },
  };
  for (const auto& change : changes) {
    Request other = request();
    change(other);
    EXPECT_NE(openListed(other), first) << &change - changes;
  }
  // A factory created on another thread does not find the class and answers S_FALSE. The thread is
  // joined at once because it uses first by reference.
  std::thread([&] {
    const auto own = create<IMemoryRelationshipClassFactoryImpl>(CLSID_MemoryRelationshipClassFactory);
    EXPECT_EQ(own->Unregister(first.get()), S_FALSE);
  }).join();
}

TEST_F(MemoryRelationship, FactoryListsTheLiveListedClassesByRole) {
  // Many-to-many is refused, and the class must not stay in the list, or the results below would
  // read Link;Link; instead of Link;.
  Request refused = request();
  refused.cardinality = vornRelCardinalityManyToMany;
  EXPECT_FALSE(openListed(refused, E_FAIL));

  auto opened = openListed(request());
  const auto ponds = newKeyedTable(workspace, u"Ponds");
  const auto byRole = [&](const Ref<ITable>& table) {
    return std::vector{listed(table, vornRelRoleAny), listed(table, vornRelRoleOrigin),
                       listed(table, vornRelRoleDestination), listed(table, 0)};
  };
  EXPECT_EQ(byRole(parks), (std::vector<std::string>{"Link;", "Link;", "", "Link;"}));
  EXPECT_EQ(byRole(trees), (std::vector<std::string>{"Link;", "", "Link;", "Link;"}));
  // The role 0 does not filter by class: Link is listed even for ponds, which is neither of its
  // ends.
  EXPECT_EQ(byRole(ponds), (std::vector<std::string>{"", "", "", "Link;"}));
  // Releasing the last reference takes the class off the list without a call to Unregister.
  opened = nullptr;
  EXPECT_EQ(listed(parks, vornRelRoleAny), "");
}

TEST_F(MemoryRelationship, FactoryComparesVersions) {
  const auto origin = observe(parks), destination = observe(trees);
  const Request versioned{.origin = origin->objectClass(), .destination = destination->objectClass()};
  const auto opened = openListed(versioned);
  // The two ends have to agree on their version. Draft against none and Draft against Default both
  // hide the class, while Draft against DRAFT matches, so case does not count here.
  origin->version = u"Draft";
  EXPECT_EQ(listed(versioned.origin, vornRelRoleAny), "");
  destination->version = u"Default";
  EXPECT_EQ(listed(versioned.origin, vornRelRoleAny), "");
  destination->version = u"DRAFT";
  EXPECT_EQ(listed(versioned.origin, vornRelRoleAny), "Link;");
  EXPECT_EQ(openListed(versioned), opened);
  // The ends disagree again, so opening still succeeds but makes a new class.
  origin->version = u"";
  EXPECT_NE(openListed(versioned), opened);
}

TEST_F(MemoryRelationship, SavedNameOpensTheSameClassOrAnEqualOne) {
  const auto loaded = [&](const Ref<IRelationshipClass>& of) {
    return query<IName>(throughStream(fullNameOf(of).get()));
  };
  // While the class is alive, its saved name leads back to the same object and not to a copy.
  EXPECT_TRUE(sameObject(ask(*loaded(relationship), &IName::Open).get(), relationship.get()));

  Ref<IName> name;
  {
    // Nothing created in this block outlives it, so Open below has to build the class again from
    // the saved name, including the path to a table in another workspace.
    const auto ponds = newKeyedTable(newWorkspace(folder.file("other.db")), u"Ponds");
    insert(ponds, {{}, u"b"});
    Request settings = request();
    settings.destination = query<IObjectClass>(ponds);
    settings.destinationKey = u"Note";
    name = loaded(openListed(settings));
  }
  const auto reopened = query<IRelationshipClass>(ask(*name, &IName::Open));
  ASSERT_TRUE(reopened);
  // Park 2 has the key b, which is in the Note of pond 1, so both keys and both ends came back
  // from the stream.
  EXPECT_EQ(relatedIds(reopened, getRow(parks, 2)), Oids{1});
  EXPECT_EQ(ask(*reopened, &IRelationshipClass::get_Cardinality), vornRelCardinalityOneToOne);
  EXPECT_EQ(ask(*reopened, &IRelationshipClass::get_BackwardPathLabel).view(), u"back");
}

TEST_F(MemoryRelationship, NameThatCannotBeOpened) {
  const auto name = fullNameOf(relationship);
  const auto ends = query<IMemoryRelationshipClassName>(name);
  Ref<IUnknown> opened;
  check(ends->put_OriginForeignKey(BString(u"Code IS NOT NULL OR Code")));
  EXPECT_EQ(name->Open(opened.out()), E_FAIL);
  // The foreign key is still wrong here, yet the answer changes from E_FAIL to S_FALSE: a missing
  // end is noticed before the key is checked.
  check(query<IDataset>(trees)->Delete());
  EXPECT_EQ(name->Open(opened.out()), S_FALSE);
  check(ends->putref_OriginClassName(nullptr));
  EXPECT_EQ(name->Open(opened.out()), S_FALSE);
}

TEST(MemoryRelationshipName, StreamLayout) {
  const auto name = create<IRelationshipClassName>(CLSID_MemoryRelationshipClassName);
  check(query<IDatasetName>(name)->put_Name(BString(u"Link")));
  check(name->put_IsComposite(VARIANT_TRUE));
  check(query<IMemoryRelationshipClassName>(name)->put_OriginForeignKey(BString(u"Code")));
  Ref<IStream> stream;
  check(CreateMemoryStream(stream.out()));
  check(query<IPersistStream>(name)->Save(stream.get(), 0));
  // Save leaves the position behind the written data, so reading has to start over.
  check(stream->Seek(0, SeekFrom::Start, nullptr));
  // Reads the values from left to right. The type of each argument decides how much is read, so
  // uint16_t{1} and 1 are not interchangeable.
  const auto expect = [&](auto... values) {
    const auto one = [&]<class T>(const T& expected) {
      T value{};
      EXPECT_EQ(read(stream.get(), value), S_OK);
      EXPECT_TRUE(value == expected);
    };
    (one(values), ...);
  };
  const std::u16string empty;
  expect(uint16_t{1}, std::u16string(u"Link"), empty, empty, 2, 1, VARIANT_TRUE, VARIANT_FALSE, Ref<IName>(),
         Ref<IName>(), empty, empty, empty, std::u16string(u"Code"));
  // Together with the list above this fixes the whole layout, as a field added at the end would
  // leave bytes over.
  EXPECT_EQ(bytesLeft(stream.get()), 0u);

  for (const Guid& clsid : {CLSID_MemoryRelationshipClassName, CLSID_RelationshipClassName}) {
    // Starts at 99 so that the 0 expected below must have been written by the call.
    uint64_t size = 99;
    EXPECT_EQ(create<IPersistStream>(clsid)->GetSizeMax(&size), S_OK);
    EXPECT_EQ(size, 0u);
  }
}

}  // namespace
}  // namespace vorn::stored
