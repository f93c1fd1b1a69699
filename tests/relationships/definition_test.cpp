// Relationship classes as datasets: creating, opening, listing, renaming and deleting them, and their rules.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <vorn/relationship_rule.h>
#include <vorn/schema_caches.h>

#include "core/workspace/schema_caching.h"
#include "relationships/sample.h"
#include "support/other_process.h"

namespace vorn::stored {
namespace {

// Tables come first and relationship classes after them, each group in the order of its names. The
// place of a name thus tells which kind the workspace takes it for.
constexpr char kParksOutline[] = "Crews Parks Trees ParkTrees TreeCrews";

// Starts from the sample in which parks have trees through a key in the trees, and trees have
// crews through a table of links with its own attributes.
class DefinitionTest : public ParksTest {
 protected:
  // Asks the workspace for its names and for its datasets and expects both to agree, so every use
  // of it covers both ways of listing.
  std::string listing() {
    const std::string names = outline(namesOf(workspace_));
    EXPECT_EQ(outline(datasetsOf(workspace_)), names);
    return names;
  }
  // Another workspace object with its own connection to the file.
  Ref<IWorkspace> otherClient() { return openWorkspace(folder_.file(), CLSID_ServerWorkspaceFactory); }
  // Also opens the library's own tables, which lets a test look for definitions that were left
  // behind.
  int64_t rowsOf(const char16_t* table, const char16_t* clause = u"") {
    return count(openTable(workspace_, table), where(clause));
  }
};

HRESULT deleteDataset(const Ref<IUnknown>& dataset) { return query<IDataset>(dataset)->Delete(); }

// Puts a space after every name, the last one included, so an empty string means that there is
// none.
std::string classesInRole(const Ref<ITable>& table, int32_t role) {
  Ref<IEnumRelationshipClass> found;
  check(query<IObjectClass>(table)->get_RelationshipClasses(role, found.out()));
  std::string names;
  for (const auto& each : itemsOf(found)) names += nameOf(query<IDataset>(each)) + ' ';
  return names;
}

// Takes the first field of each index. A field that is indexed twice would appear twice.
std::vector<std::u16string> indexedFields(const Ref<ITable>& table) {
  std::vector<std::u16string> names;
  for (const auto& index : elementsOf(ask(*table, &ITable::get_Indexes)))
    names.push_back(namesOf(ask(*index, &IIndex::get_Fields)).front());
  return names;
}

// The origin subtype serves the tests as a mark by which they recognise a rule after it was
// stored.
Ref<IRelationshipRule> newRule(int32_t originSubtype) {
  const auto rule = create<IRelationshipRule>(CLSID_RelationshipRule);
  check(rule->put_OriginSubtypeCode(originSubtype));
  return rule;
}
// Its codes and cardinalities are the numbers from 2 to 7.
Ref<IRelationshipRule> newNumberedRule() {
  const auto rule = newRule(2);
  check(rule->put_OriginMinimumCardinality(3));
  check(rule->put_OriginMaximumCardinality(4));
  check(rule->put_DestinationSubtypeCode(5));
  check(rule->put_DestinationMinimumCardinality(6));
  check(rule->put_DestinationMaximumCardinality(7));
  return rule;
}
// Reads the rules from the class each time, so the objects are not those that were added.
std::vector<Ref<IRule>> rulesOf(const Ref<IRelationshipClass>& relation) {
  return itemsOf(ask(*relation, &IRelationshipClass::get_RelationshipRules));
}

TEST_F(DefinitionTest, AClassWithATableIsOneObjectHoweverItIsOpened) {
  const auto dataset = query<IDataset>(treeCrews_);
  EXPECT_EQ(ask(*dataset, &IDataset::get_Type), vornDTRelationshipClass);
  // The name is matched without regard to case, and opening it as a table or as a relationship
  // class leads to the same object.
  EXPECT_EQ(openTable(workspace_, u"treecrews"), links_);
  EXPECT_EQ(openRelation(workspace_, u"TREECREWS"), treeCrews_);
  const auto name = ask(*dataset, &IDataset::get_FullName);
  EXPECT_TRUE(query<IRelationshipClassName>(name) && query<ITableName>(name));
  EXPECT_EQ(query<ITable>(ask(*name, &IName::Open)), links_);
  EXPECT_EQ(listing(), kParksOutline);
  // A relationship class is not listed as a table, even though this one can be opened as such.
  EXPECT_EQ(outline(namesOf(workspace_, vornDTTable)), "Crews Parks Trees");
  // A class that keeps its key in a row of the destination has no table to offer, and an ordinary
  // table offers nothing of a relationship class.
  EXPECT_FALSE(query<ITable>(parkTrees_) || query<IRelationshipClass>(trees_) || query<IRelatedRowSearch>(trees_));

  // A second workspace object shares nothing with the first in memory, so all that follows was
  // read from the file.
  const auto reopened = query<IRelationshipClass4>(openTable(otherClient(), u"TreeCrews"));
  ASSERT_TRUE(reopened);
  EXPECT_THAT(namesOf(fieldsOf(query<ITable>(reopened))),
              testing::ElementsAre(u"RID", u"TreeID", u"CrewName", u"Hours"));
  EXPECT_EQ(ask(*reopened, &IRelationshipClass::get_DestinationPrimaryKey).view(), u"Name");
  EXPECT_EQ(ask(*reopened, &IRelationshipClass::get_DestinationForeignKey).view(), u"CrewName");
  EXPECT_TRUE(ask(*reopened, &IRelationshipClass::get_IsAttributed));
  EXPECT_EQ(ask(*query<IDatasetRegistration>(reopened), &IDatasetRegistration::get_RegistrationID),
            ask(*treeCrews_, &IRelationshipClass::get_RelationshipClassID));
}

TEST_F(DefinitionTest, AClassListsItsRelationshipClassesByRole) {
  // The role of origin comes first: trees are the origin of their crews and the destination of the
  // parks.
  EXPECT_EQ(classesInRole(trees_, vornRelRoleAny), "TreeCrews ParkTrees ");
  EXPECT_EQ(classesInRole(trees_, vornRelRoleOrigin), "TreeCrews ");
  EXPECT_EQ(classesInRole(trees_, vornRelRoleDestination), "ParkTrees ");
  // The table of links belongs to a relationship class but is itself an end of none.
  EXPECT_EQ(classesInRole(links_, vornRelRoleAny), "");
  Ref<IEnumRelationshipClass> found;
  // A value that is no role is refused rather than answered with an empty list.
  EXPECT_EQ(query<IObjectClass>(trees_)->get_RelationshipClasses(4, found.out()), E_INVALIDARG);
}

TEST_F(DefinitionTest, EachKeyIsIndexedOnceAndCannotBeDeleted) {
  // A second class over the same keys. It has to use the index that the first one made, or ParkID
  // would be listed twice below.
  auto again = parkTreesArguments();
  again.name = u"Again";
  newRelation(workspace_, again);
  EXPECT_THAT(indexedFields(parks_), testing::IsEmpty());
  EXPECT_THAT(indexedFields(trees_), testing::ElementsAre(u"ParkID"));
  EXPECT_THAT(indexedFields(crews_), testing::ElementsAre(u"Name"));
  EXPECT_THAT(indexedFields(links_), testing::ElementsAre(u"TreeID", u"CrewName"));

  const auto deleteField = [](const Ref<ITable>& table, const char16_t* name) {
    return table->DeleteField(fieldOf(table, name).get());
  };
  // Every field that a class uses as a key is protected, whether it is in an end or in the table
  // of links. Hours is an attribute and may go.
  for (const auto& [table, key] :
       {std::pair{trees_, u"ParkID"}, {crews_, u"Name"}, {links_, u"TreeID"}, {links_, u"CrewName"}})
    EXPECT_EQ(deleteField(table, key), error::FieldError);
  EXPECT_EQ(deleteField(links_, u"Hours"), S_OK) << lastError();
  EXPECT_EQ(deleteField(trees_, u"Name"), S_OK) << lastError();  // moves the foreign key
  // Deleting Name has shifted the position of ParkID. The search still has to find the key.
  EXPECT_EQ(relatedIds(parkTrees_, tree(3)), Oids{2});
  EXPECT_EQ(relatedIds(treeCrews_, tree(1)), (Oids{1, 2}));
}

TEST_F(DefinitionTest, ARefusedDefinitionStoresNothing) {
  // Prepares material for the cases below: a class without an OID field and a blob field that
  // cannot serve as a key.
  newTable(workspace_, u"Notes", newFields({newField(u"Name", vornFieldTypeString)}));
  ASSERT_EQ(crews_->AddField(newField(u"Photo", vornFieldTypeBlob).get()), S_OK);
  const std::string before = listing();
  // Fields are recorded in a table of their own, which the listing does not show, so they are
  // counted separately.
  const int64_t fields = rowsOf(u"vorn_FieldInfo");
  using Arguments = RelationshipClassArguments;
  // Each entry spoils one valid definition and names the code expected for it. Names that contain
  // SQL must be refused as names and never reach a statement. Names that differ only in case count
  // as the same, so "parktrees" and "treeid" are taken.
  const std::pair<std::function<void(Arguments&)>, HRESULT> cases[] = {
      {[](Arguments& a) { a.name = u"parktrees"; }, error::DatasetExists},
      {[](Arguments& a) { a.name = u"TreeCrews"; }, error::DatasetExists},
      {[](Arguments& a) { a.name = u"x(a); DROP TABLE Trees; --"; }, error::InvalidName},
      {[](Arguments& a) { a.originClass = u"Trees\" --"; }, error::TableNotFound},
      {[](Arguments& a) { a.originClass = u"TreeCrews"; }, E_INVALIDARG},
      {[](Arguments& a) { a.destinationClass = u"Notes"; }, error::NoOidField},
      {[](Arguments& a) { a.destinationPrimaryKey = u"Name) OR (1"; }, error::FieldNotFound},
      {[](Arguments& a) { a.destinationPrimaryKey = u"Photo"; }, error::InvalidFieldType},
      {[](Arguments& a) { a.originForeignKey = u"a INTEGER, b"; }, error::InvalidFieldName},
      {[](Arguments& a) { a.originForeignKey = u""; }, error::InvalidFieldName},
      {[](Arguments& a) { a.destinationPrimaryKey = u"OBJECTID", a.destinationForeignKey = u"treeid"; },
       error::FieldExists},
      {[](Arguments& a) { a.destinationForeignKey = u"Hours"; }, error::InvalidFieldType},
      {[](Arguments& a) { a.attributeFields = newFields({newField(u"TreeID", vornFieldTypeOID)}); },
       error::FieldNotEditable},
      {[](Arguments& a) { a.attributeFields = newFields({newShapeField(u"Shape", vornGeometryPoint)}); },
       error::InvalidFieldType},
      {[](Arguments& a) { a.isComposite = true; }, E_INVALIDARG},
      {[](Arguments& a) { a.relatesAttachments = true; }, E_INVALIDARG},
      {[](Arguments& a) { a.cardinality = 2, a.attributeFields = nullptr, a.originForeignKey = u"Name"; },
       error::InvalidFieldType},
  };
  for (int number = 0; const auto& [spoil, result] : cases) {
    // Every case starts from a fresh, valid definition with an unused name, so the spoiled
    // argument is the only cause of its failure.
    Arguments arguments = treeCrewsArguments();
    arguments.name = u"New";
    spoil(arguments);
    Ref<IRelationshipClass> created;
    EXPECT_EQ(createFromDescription(workspace_, arguments, created), result) << number << lastError();
    ++number;
  }
  EXPECT_EQ(listing(), before);
  EXPECT_EQ(rowsOf(u"vorn_FieldInfo"), fields);
  // The names are shared in the other direction too: a new table cannot take the name of a
  // relationship class.
  Ref<ITable> table;
  EXPECT_EQ(query<IWorkspaceOpen>(workspace_)
                ->CreateTable(BString(u"TreeCrews"), fieldsOf(parks_).get(), nullptr, nullptr, nullptr, table.out()),
            error::TableExists);
}

TEST_F(DefinitionTest, TheAttributeFieldsMaySupplyTheKeys) {
  auto arguments = treeCrewsArguments();
  arguments.name = u"Visits";
  // The name crewname matches the destination's foreign key without regard to case and is used for
  // it, and the OID field given here replaces the usual RID. Only TreeID is missing, so the
  // library adds it in front.
  arguments.attributeFields =
      newFields({newField(u"crewname", vornFieldTypeString), newField(u"ID", vornFieldTypeOID)});
  const auto visits = newRelation(workspace_, arguments);
  EXPECT_THAT(namesOf(fieldsOf(query<ITable>(visits))), testing::ElementsAre(u"TreeID", u"crewname", u"ID"));
  EXPECT_EQ(visits->CreateRelationship(tree(4).get(), crew(3).get(), nullptr), S_OK) << lastError();
  EXPECT_EQ(relatedIds(visits, crew(3)), Oids{4});
}

TEST_F(DefinitionTest, RenamesAreFollowedByEveryClient) {
  const auto other = otherClient();
  // The other client renames a relationship class, one of its ends, and then the class again with
  // only the case changed. The last step must not fail because the name seems to be taken by the
  // class itself.
  for (const auto& [from, to] : {std::pair{u"TreeCrews", u"Work"}, {u"Trees", u"Plants"}, {u"Work", u"WORK"}})
    ASSERT_EQ(query<IDataset>(openTable(other, from))->Rename(BString(to)), S_OK) << lastError();
  // These objects were opened under the old names and still find their tables.
  EXPECT_EQ(relatedIds(treeCrews_, crew(2)), (Oids{1, 2}));
  EXPECT_EQ(relatedIds(parkTrees_, park(1)), (Oids{1, 2}));
  EXPECT_EQ(openRelation(workspace_, u"Work"), treeCrews_);
  EXPECT_FALSE(openRelation(workspace_, u"TreeCrews"));
  // The code depends on the class that is renamed: one with a table reports that the table exists,
  // one without reports the dataset.
  EXPECT_EQ(query<IDataset>(treeCrews_)->Rename(BString(u"ParkTrees")), error::TableExists);
  EXPECT_EQ(query<IDataset>(parkTrees_)->Rename(BString(u"work")), error::DatasetExists);
  EXPECT_EQ(runSql(workspace_, u"CREATE TABLE Notes (Text TEXT)"), S_OK) << lastError();
  EXPECT_EQ(listing(), "Crews Notes Parks Plants ParkTrees WORK");
}

TEST_F(DefinitionTest, EveryWayOfDeletingRemovesTheClassWithItsTableAndRules) {
  ASSERT_EQ(treeCrews_->AddRule(newRule(1).get()), S_OK);
  const auto transactions = query<ITransactions>(workspace_);
  const auto oak = tree(1);
  // Four ways to lose the class: directly or by its table, through the library or through SQL, and
  // by deleting an end. Trees is an end of both classes, so both go with it.
  const std::pair<std::function<HRESULT()>, const char*> ways[] = {
      {[&] { return deleteDataset(treeCrews_); }, "Crews Parks Trees ParkTrees"},
      {[&] { return runSql(workspace_, u"DROP TABLE TreeCrews"); }, "Crews Parks Trees ParkTrees"},
      {[&] { return deleteDataset(crews_); }, "Parks Trees ParkTrees"},
      {[&] { return runSql(workspace_, u"DROP TABLE Trees"); }, "Crews Parks"},
  };
  for (const auto& [remove, rest] : ways) {
    SCOPED_TRACE(rest);
    // Each way runs in a transaction that is aborted, so the next one starts from the full sample.
    // The abort is also part of the test.
    ASSERT_EQ(transactions->StartTransaction(), S_OK);
    ASSERT_EQ(remove(), S_OK) << lastError();
    EXPECT_EQ(listing(), rest);
    // Neither the definition nor its rule may be left behind.
    EXPECT_EQ(rowsOf(u"vorn_ObjectClasses", u"Name = 'TreeCrews'") + rowsOf(u"vorn_RelationshipRules"), 0);
    Ref<ISet> related;
    // The object from before the deletion is still held, and it must refuse to work instead of
    // reaching for the missing table.
    EXPECT_EQ(treeCrews_->GetObjectsRelatedToObject(oak.get(), related.out()), error::DatasetNotFound);
    EXPECT_EQ(treeCrews_->AddRule(newRule(2).get()), error::DatasetNotFound);

    ASSERT_EQ(transactions->AbortTransaction(), S_OK);
    EXPECT_EQ(listing(), kParksOutline);
    // After the abort the name leads to the same object as before, and that object works again.
    EXPECT_EQ(openRelation(workspace_, u"TreeCrews"), treeCrews_);
    EXPECT_EQ(relatedIds(treeCrews_, oak), (Oids{1, 2}));
  }
}

TEST_F(DefinitionTest, ARolledBackClassNeverBecomesItsSuccessor) {
  auto arguments = treeCrewsArguments();
  arguments.name = u"Visits";
  // The first class exists only inside this transaction. The second gets the same name and the
  // same arguments, so an object that checked only those would take it for its own.
  ASSERT_EQ(query<ITransactions>(workspace_)->StartTransaction(), S_OK);
  const auto first = newRelation(workspace_, arguments);
  ASSERT_EQ(query<ITransactions>(workspace_)->AbortTransaction(), S_OK);
  const auto second = newRelation(workspace_, arguments);
  // The first object stays unusable although a class just like it now exists.
  EXPECT_EQ(first->CreateRelationship(tree(1).get(), crew(1).get(), nullptr), error::DatasetNotFound);
  EXPECT_EQ(second->CreateRelationship(tree(1).get(), crew(1).get(), nullptr), S_OK) << lastError();
}

TEST_F(DefinitionTest, AFeatureDatasetListsAndDeletesItsClassWithATable) {
  const auto city = newFeatureDataset(workspace_, u"City");
  const RelationshipClassDefinition definition{.name = u"Rounds",
                                               .origin = query<IObjectClass>(parks_),
                                               .destination = query<IObjectClass>(crews_),
                                               .originPrimaryKey = u"OBJECTID",
                                               .originForeignKey = u"Park",
                                               .cardinality = vornRelCardinalityManyToMany,
                                               .destinationPrimaryKey = u"OBJECTID",
                                               .destinationForeignKey = u"Crew"};
  Ref<IRelationshipClass> rounds;
  ASSERT_EQ(creationOf(city.get())->CreateRelationshipClass(city.get(), &definition, rounds.out()), S_OK)
      << lastError();
  // The class has a table but no fields beyond the keys, and so it is not attributed.
  EXPECT_FALSE(ask(*rounds, &IRelationshipClass::get_IsAttributed));
  EXPECT_EQ(ask(*rounds, &IRelationshipClass::get_FeatureDataset), city);
  // The class is listed inside its feature dataset and not among those at the top.
  EXPECT_EQ(listing(), std::string("City(Rounds) ") + kParksOutline);
  // Takes the class along, but the parks and crews that it related were not part of the dataset
  // and remain.
  ASSERT_EQ(city->Delete(), S_OK) << lastError();
  EXPECT_EQ(listing(), kParksOutline);
}

TEST_F(DefinitionTest, AnAttachmentTableIsDroppedWithItsOwner) {
  newClass(u"Photos");
  auto arguments = parkTreesArguments();
  arguments.name = u"ParkPhotos";
  arguments.destinationClass = u"Photos";
  arguments.relatesAttachments = true;
  EXPECT_TRUE(ask(*query<IRelationshipClass3>(newRelation(workspace_, arguments)),
                  &IRelationshipClass3::get_RelatesAttachments));
  EXPECT_FALSE(ask(*query<IRelationshipClass3>(parkTrees_), &IRelationshipClass3::get_RelatesAttachments));
  // Both classes that start at the parks go. Photos is dropped as well because its class relates
  // attachments, while Trees, the destination of an ordinary class, stays.
  ASSERT_EQ(deleteDataset(parks_), S_OK) << lastError();
  EXPECT_EQ(listing(), "Crews Trees TreeCrews");
}

TEST_F(DefinitionTest, ALockOnTheRelationshipTableProtectsItFromOtherClients) {
  const auto rule = newRule(1);
  // Stored before the lock is taken, so that deleting it below has something to refuse.
  ASSERT_EQ(treeCrews_->AddRule(rule.get()), S_OK) << lastError();
  // The variable keeps the other client's table, and with it the lock, until the test ends.
  const auto locked = openTable(otherClient(), u"TreeCrews");
  ASSERT_EQ(query<ISchemaLock>(locked)->ChangeSchemaLock(vornExclusiveSchemaLock), S_OK) << lastError();
  EXPECT_EQ(deleteDataset(treeCrews_), error::LockRefused);
  // The crews themselves are not locked. The refusal comes from the relationship table that would
  // have to go with them.
  EXPECT_EQ(deleteDataset(crews_), error::LockRefused);
  EXPECT_EQ(runSql(workspace_, u"DROP TABLE Crews"), error::LockRefused);
  // A change of the rules is a change of the schema and needs the lock too, in both directions.
  EXPECT_EQ(treeCrews_->AddRule(newRule(1).get()), error::LockRefused);
  EXPECT_EQ(treeCrews_->DeleteRule(rule.get()), error::LockRefused);
  EXPECT_EQ(listing(), kParksOutline);
}

TEST_F(DefinitionTest, TheLockOfADomainIncludesRelationshipTables) {
  const auto quality = newField(u"Quality", vornFieldTypeInteger);
  // A field of the relationship table uses this domain, which makes the table one of those that
  // depend on it.
  const auto qualities = newRange(u"Qualities", 1, 5);
  ASSERT_EQ(quality->putref_Domain(qualities.get()), S_OK);
  ASSERT_EQ(links_->AddField(quality.get()), S_OK) << lastError();
  Ref<IDomain> domain;
  ASSERT_EQ(query<IWorkspaceDomains>(workspace_)->get_DomainByName(BString(u"Qualities"), domain.out()), S_OK);
  const auto theirs = query<ISchemaLock>(openTable(otherClient(), u"TreeCrews"));
  // Locking the domain has to lock every table that uses it, so the other client is refused on a
  // table that nobody locked directly.
  ASSERT_EQ(query<ISchemaLock>(domain)->ChangeSchemaLock(vornExclusiveSchemaLock), S_OK) << lastError();
  EXPECT_EQ(theirs->ChangeSchemaLock(vornExclusiveSchemaLock), error::LockRefused);
  // Going back to the shared lock frees the table again.
  ASSERT_EQ(query<ISchemaLock>(domain)->ChangeSchemaLock(vornSharedSchemaLock), S_OK) << lastError();
  EXPECT_EQ(theirs->ChangeSchemaLock(vornExclusiveSchemaLock), S_OK) << lastError();
}

TEST_F(DefinitionTest, TheLinksSurviveWhenAnotherToolRenamesAnEnd) {
  // The library takes no part in this rename, so its definition of the class still names Crews.
  runAsOtherTool(folder_.file(), "ALTER TABLE Crews RENAME TO Teams");
  newClass(u"Notes");
  // Teams appears as a table that is simply there, and TreeCrews has moved among the tables
  // because one of its ends is missing. ParkTrees does not involve the crews and is unchanged.
  EXPECT_EQ(listing(), "Notes Parks Teams TreeCrews Trees ParkTrees");
  // The links are still readable as ordinary rows that can be deleted, but they no longer act as
  // relationships.
  const auto link = getRow(openTable(workspace_, u"TreeCrews"), 3);
  EXPECT_FALSE(query<IRelationship>(link));
  EXPECT_EQ(link->Delete(), S_OK) << lastError();
  EXPECT_EQ(count(links_), 2);
}

TEST_F(DefinitionTest, TheNameOfATableThatAnotherToolDroppedIsFreeAgain) {
  // The definition of the class remains in the file without its table. Creating the class again
  // has to replace it instead of reporting that the name is taken.
  runAsOtherTool(folder_.file(), "DROP TABLE TreeCrews");
  EXPECT_EQ(count(query<ITable>(newRelation(workspace_, treeCrewsArguments()))), 0);
  EXPECT_EQ(listing(), kParksOutline);
}

TEST_F(DefinitionTest, RulesAreStored) {
  const auto first = newRule(1), second = newNumberedRule();
  // The text holds a quote and an SQL comment sign and must come back exactly as it is.
  check(second->put_HelpString(BString(u"It's'); --")));
  ASSERT_EQ(parkTrees_->AddRule(first.get()), S_OK) << lastError();
  ASSERT_EQ(parkTrees_->AddRule(second.get()), S_OK);
  // A rule can be deleted only through the class it belongs to.
  EXPECT_EQ(treeCrews_->DeleteRule(first.get()), E_INVALIDARG);
  EXPECT_EQ(parkTrees_->DeleteRule(first.get()), S_OK);
  EXPECT_TRUE(rulesOf(treeCrews_).empty());

  const auto stored = rulesOf(openRelation(otherClient(), u"ParkTrees"));
  ASSERT_EQ(stored.size(), 1u);
  using I = IRelationshipRule;
  const auto read = query<I>(stored[0]);
  // The new rule was given no id, so the equal ids show that AddRule wrote the stored id into the
  // client's own object as well.
  for (const auto getter : std::initializer_list<decltype(&I::get_OriginClassID)>{
           &I::get_ID, &I::get_Category, &I::get_OriginSubtypeCode, &I::get_OriginMinimumCardinality,
           &I::get_OriginMaximumCardinality, &I::get_DestinationSubtypeCode, &I::get_DestinationMinimumCardinality,
           &I::get_DestinationMaximumCardinality})
    EXPECT_EQ(ask(*read, getter), ask(*second, getter));
  EXPECT_EQ(ask(*read, &I::get_HelpString).view(), u"It's'); --");
  // The rule was created without classes. AddRule filled them in from the class it was added to.
  EXPECT_EQ(ask(*read, &I::get_DestinationClassID),
            ask(*query<IObjectClass>(trees_), &IObjectClass::get_ObjectClassID));
  EXPECT_EQ(treeCrews_->AddRule(read.get()), E_INVALIDARG) << "it names other classes";
  // The class accepts relationship rules only.
  EXPECT_EQ(treeCrews_->AddRule(create<IRule>(CLSID_AttributeRule).get()), E_INVALIDARG);
}

TEST(RelationshipRulesTest, CanBeCopiedToAnotherWorkspace) {
  const Folder folder;
  // Builds the same class, trees that descend from trees, in a file of its own.
  const auto newDescent = [&](const char* file) {
    const auto trees =
        newTable(newWorkspace(folder.file(file)), u"Trees",
                 newFields({newField(u"ID", vornFieldTypeOID), newField(u"Parent", vornFieldTypeInteger)}));
    return newRelation(trees, trees, {.name = u"Descent", .originPrimaryKey = u"ID", .originForeignKey = u"Parent"});
  };
  const auto descent = newDescent("trees.db"), copy = newDescent("copy.db");
  for (const int32_t subtype : {1, 2}) ASSERT_EQ(descent->AddRule(newRule(subtype).get()), S_OK) << lastError();
  ASSERT_EQ(copy->AddRule(newRule(3).get()), S_OK);  // the others get other ids than in the original
  // Read from the first workspace, so these objects carry the ids that they have there.
  const auto rules = rulesOf(descent);
  for (const auto& rule : rules) EXPECT_EQ(copy->AddRule(rule.get()), S_OK) << lastError();

  EXPECT_EQ(copy->DeleteRule(rules[1].get()), E_INVALIDARG) << "its id belongs to another rule there";
  // The copy's own rule and the two copied ones. The refused deletion took none of them, so an
  // equal id is not enough to delete a rule.
  EXPECT_EQ(rulesOf(copy).size(), 3u);
  EXPECT_EQ(descent->DeleteRule(rules[0].get()), S_OK) << lastError();
  // The rule for subtype 1 is gone, so subtype 2 is the one that must be left.
  ASSERT_EQ(rulesOf(descent).size(), 1u);
  EXPECT_EQ(ask(*query<IRelationshipRule>(rulesOf(descent)[0]), &IRelationshipRule::get_OriginSubtypeCode), 2);

  // A client's own objects have the id of the copy that was stored last.
  const auto own = newRule(4), next = newRule(5);
  // Both objects are stored in the first class and then in the copy, so the ids from the copy
  // replace those from the first.
  for (const auto& relation : {descent, copy})
    for (const auto& rule : {own, next}) ASSERT_EQ(relation->AddRule(rule.get()), S_OK) << lastError();
  EXPECT_EQ(ask(*rulesOf(copy).back(), &IRule::get_ID), ask(*next, &IRule::get_ID));
  EXPECT_EQ(descent->DeleteRule(own.get()), E_INVALIDARG) << "its id belongs to another rule there";
  // One rule was left from before and two were added, none of which the refused call removed.
  EXPECT_EQ(rulesOf(descent).size(), 3u);
  // A workspace opened from the file knows nothing of the object that was added, so the match
  // rests on what is stored.
  const auto reopened = openRelation(openWorkspace(folder.file("copy.db"), CLSID_ServerWorkspaceFactory), u"Descent");
  EXPECT_EQ(reopened->DeleteRule(own.get()), S_OK) << lastError();
  EXPECT_EQ(copy->DeleteRule(next.get()), S_OK) << lastError();
  // Three rules, two more added, and two deleted through different workspace objects.
  EXPECT_EQ(rulesOf(copy).size(), 3u);
}

TEST(OlderFileTest, RulesReachTheSchemaCache) {
  const Folder folder;
  const auto workspace = newOlderWorkspace(folder.file());
  const auto caches = query<IWorkspaceSchemaCacheImpl>(workspace);
  MerivalUtil::AutoWorkspaceSchemaCache span;
  // The cache is active before the class and its rule exist, so the rule has to get into a cache
  // that is already in use.
  ASSERT_EQ(span.Activate(u"test", caches.get()), S_OK);
  const auto trees = newTable(
      workspace, u"Trees", newFields({newField(u"ID", vornFieldTypeOID), newField(u"Parent", vornFieldTypeInteger)}));
  const auto descent =
      newRelation(trees, trees, {.name = u"Descent", .originPrimaryKey = u"ID", .originForeignKey = u"Parent"});
  const auto rule = newNumberedRule();
  ASSERT_EQ(descent->AddRule(rule.get()), S_OK) << lastError();

  Ref<ISchemaCacheImpl> cache;
  ASSERT_EQ(caches->GetSchemaCache(vornSCRelationshipRules, cache.out()), S_OK);
  // Receives the origin's subtype, minimum and maximum, then the same for the destination. The
  // rule numbers them from 2 to 7 in this order, so a swapped pair would show.
  int32_t v[6] = {};
  EXPECT_EQ(query<IRelationshipRulesSchemaCacheImpl>(cache)->GetRelationshipRule(ask(*rule, &IRelationshipRule::get_ID),
                                                                                 v, v + 1, v + 2, v + 3, v + 4, v + 5),
            S_OK);
  EXPECT_THAT(v, testing::ElementsAre(2, 3, 4, 5, 6, 7));
}

TEST_F(DefinitionTest, TheSplitPolicyIsStored) {
  const auto ours = query<IRelationshipClass4>(parkTrees_);
  // Opened before the policy is changed, so that the later read shows whether an open object
  // follows the change of another client.
  const auto theirs = query<IRelationshipClass4>(openRelation(otherClient(), u"ParkTrees"));
  EXPECT_EQ(ask(*theirs, &IRelationshipClass4::get_SplitPolicy), 1);
  EXPECT_FALSE(ask(*theirs, &IRelationshipClass4::get_RelatesAttachments));
  // The first value above the accepted range is refused, and 7, just below it, is stored.
  EXPECT_EQ(ours->put_SplitPolicy(8), E_INVALIDARG);
  EXPECT_EQ(ours->put_SplitPolicy(7), S_OK) << lastError();
  EXPECT_EQ(ask(*theirs, &IRelationshipClass4::get_SplitPolicy), 7);
  // The policy belongs to one class, and the other keeps the initial value of 1.
  EXPECT_EQ(ask(*query<IRelationshipClass4>(treeCrews_), &IRelationshipClass4::get_SplitPolicy), 1);
  EXPECT_EQ(deleteDataset(parks_), S_OK) << lastError();
}

TEST_F(DefinitionTest, AReadOnlyWorkspaceIsFollowedButNotChanged) {
  // Everything that may hold on to the connection is released before the process forks, the
  // workspace last.
  parkTrees_ = treeCrews_ = nullptr;
  parks_ = trees_ = crews_ = links_ = nullptr;
  workspace_ = nullptr;  // a connection must not be open during a fork
  // The file becomes read-only, and its folder can be written by its owner alone, so another user
  // can neither change the file nor add one beside it.
  chmod(folder_.file().c_str(), 0444);
  chmod(folder_.file("").c_str(), 0755);
  const OtherProcess reader([&](int) {
    // Root ignores the permission bits, so the child process gives up that identity first. If this
    // fails, the child answers with an error code, which is not the expected 1.
    if (!geteuid() && setuid(65534)) return E_FAIL;
    // The child opens its own connection and fills the fixture's members with its own objects,
    // because tree() and park() use them.
    workspace_ = openWorkspace(folder_.file());
    parks_ = openTable(workspace_, u"Parks"), trees_ = openTable(workspace_, u"Trees");
    const auto oak = tree(1);
    // One class with its key in the trees and one with a table, since they write to different
    // places.
    for (const char16_t* name : {u"ParkTrees", u"TreeCrews"}) {
      const auto relation = query<IRelationshipClass4>(openRelation(workspace_, name));
      EXPECT_EQ(relatedIds(relation, oak).front(), 1);
      EXPECT_EQ(relation->DeleteRelationshipsForObject(oak.get()), error::ReadOnly);
      EXPECT_EQ(relation->put_SplitPolicy(2), error::ReadOnly);
    }
    EXPECT_EQ(openRelation(workspace_, u"ParkTrees")->CreateRelationship(park(2).get(), oak.get(), nullptr),
              error::ReadOnly);
    // Tree 1 stands in park 1. Had the refused edits taken effect, this would be park 2 or empty.
    return valueOf(oak, kParkField).lVal;
  });
  EXPECT_EQ(reader.ask(0), 1);
}

}  // namespace
}  // namespace vorn::stored
