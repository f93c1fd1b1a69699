// Parks, trees, crews and photos: relationship classes and attachments together, as a host uses them.
#include <vorn/dataset_names.h>
#include <vorn/integer_map.h>
#include <vorn/relationship_rule.h>

#include "attachments/trees.h"
#include "datasets/listed.h"

namespace vorn::stored::attached {
namespace {

using testing::ElementsAre;

constexpr int64_t kTrees = 250;  // more than one batch of keys

// Creates the classes, and returns a stream with the name of TreeCrews. Nothing keeps the file open afterwards.
Ref<IStream> createSchema(const Folder& folder) {
  const auto workspace = newWorkspace(folder.file());
  const auto id = newField(u"ID", vornFieldTypeOID), name = newField(u"Name", vornFieldTypeString, 40);
  newTable(workspace, u"Parks", newFields({id, name}));
  const auto crews = newTable(workspace, u"Crews", newFields({id, name}));
  const auto trees = newTable(
      workspace, u"Trees",
      newFields({id, name, newField(u"ParkID", vornFieldTypeInteger), newField(u"Uid", vornFieldTypeGlobalID)}));
  // Being composite makes a deleted park take its trees along, on which the end of the scenario
  // depends.
  newRelation(workspace, {.name = u"ParkTrees",
                          .originClass = u"Parks",
                          .destinationClass = u"Trees",
                          .isComposite = true,
                          .originPrimaryKey = u"ID",
                          .originForeignKey = u"ParkID"});
  // Many-to-many links cannot be stored in either class, so they get rows of their own with
  // TreeID, CrewID and the attribute Hours. The test later opens this class as a table, too.
  const auto treeCrews =
      newRelation(workspace, {.name = u"TreeCrews",
                              .originClass = u"Trees",
                              .destinationClass = u"Crews",
                              .cardinality = vornRelCardinalityManyToMany,
                              .attributeFields = newFields({newField(u"Hours", vornFieldTypeInteger)}),
                              .originPrimaryKey = u"ID",
                              .destinationPrimaryKey = u"ID",
                              .originForeignKey = u"TreeID",
                              .destinationForeignKey = u"CrewID"});
  const auto rule = made<IRelationshipRule>(CLSID_RelationshipRule);
  // The rule refers to the classes by their ids, so both must have been created before.
  check(rule->put_OriginClassID(ask(*query<IObjectClass>(trees), &IObjectClass::get_ObjectClassID)));
  check(rule->put_DestinationClassID(ask(*query<IObjectClass>(crews), &IObjectClass::get_ObjectClassID)));
  check(rule->put_DestinationMaximumCardinality(2));
  check(treeCrews->AddRule(rule.get()));
  return saved(ask(*query<IDataset>(treeCrews), &IDataset::get_FullName).get());
}

// Opening the loaded name has to open the workspace as well: the test has no other connection, and
// takes the workspace from the returned class.
Ref<IRelationshipClass> openBySavedName(const Ref<IStream>& stream) {
  const auto name = made<IPersistStream>(CLSID_RelationshipClassName);
  check(name->Load(stream.get()));
  return query<IRelationshipClass>(ask(*query<IName>(name), &IName::Open));
}

// The role is the one that the table itself plays: vornRelRoleOrigin finds the classes that start
// at it.
Names relationshipClassesOf(const Ref<ITable>& table, vornRelRole role) {
  Ref<IEnumRelationshipClass> each;
  check(query<IObjectClass>(table)->get_RelationshipClasses(role, each.out()));
  Names names;
  for (const auto& found : itemsOf(each)) names.push_back(nameOf(query<IDataset>(found)));
  return names;
}

Ref<IJSONObject> jsonOf(const Ref<IAttachment>& photo) {
  const auto writer = made<IJSONWriter>(CLSID_JSONWriter);
  check(writer->Init());
  // The embedded form puts the content of the photo into the JSON, so it can be restored from the
  // text alone.
  check(query<IAttachmentImpl>(photo)->ToJSON(vornTransportTypeEmbedded, nullptr, nullptr, nullptr, writer.get()));
  SAFEARRAY* text = nullptr;
  check(writer->GetOutput(&text));
  const auto json = made<IJSONObject>(CLSID_JSONObject);
  // The writer returns an array of bytes while Parse takes a string, so the text is converted in
  // between.
  check(json->Parse(BString(toUtf16(records::takeBytes(text)))));
  return json;
}

TEST(ScenarioTest, DeletingAParkTakesItsTreesLinksAndPhotos) {
  const Folder folder;
  const auto treeCrews = openBySavedName(createSchema(folder));
  ASSERT_TRUE(treeCrews);
  // The rule was added through an earlier connection, so finding it here with its maximum of 2
  // shows that it was stored in the file.
  const auto rule = ask(*ask(*treeCrews, &IRelationshipClass::get_RelationshipRules), &IEnumRule::Next);
  ASSERT_TRUE(rule);
  EXPECT_EQ(ask(*query<IRelationshipRule>(rule), &IRelationshipRule::get_DestinationMaximumCardinality), 2);

  const auto workspace = ask(*query<IDataset>(treeCrews), &IDataset::get_Workspace);
  const auto parks = openTable(workspace, u"Parks"), trees = openTable(workspace, u"Trees");
  const auto crews = openTable(workspace, u"Crews"), links = query<ITable>(treeCrews);
  const auto parkTrees = openRelation(workspace, u"ParkTrees");

  // The north park has all trees but the last. The two crews take turns.
  const auto transactions = query<ITransactions>(workspace);
  check(transactions->StartTransaction());
  const int64_t north = insert(parks, {{}, u"North"}), south = insert(parks, {{}, u"South"});
  for (const char16_t* name : {u"Day", u"Night"}) insert(crews, {{}, name});
  IdPairs expectedPairs;
  Ref<IRelationship> link;
  for (int64_t i = 1; i <= kTrees; ++i) {
    const auto tree = objectAt(trees, insert(trees, {{}, u"Oak"}));
    // Tree 250 is the only one in the south park and has to survive the deletion at the end. The
    // other 249 stand in the north park.
    check(parkTrees->CreateRelationship(objectAt(parks, i < kTrees ? north : south).get(), tree.get(), nullptr));
    check(treeCrews->CreateRelationship(tree.get(), objectAt(crews, 1 + i % 2).get(), link.out()));
    // Relies on new tables numbering their rows from 1. Tree 1 goes to crew 2, tree 2 to crew 1,
    // and so on.
    expectedPairs.emplace_back(i, 1 + i % 2);
  }
  check(transactions->CommitTransaction());
  const Variant otherCrew(2);
  // `link` is still the last link, between tree 250 and crew 1. Its keys cannot be changed through
  // the row, only its attributes are open to that.
  EXPECT_EQ(query<IRow>(link)->put_Value(indexOf(links, u"CrewID"), &otherCrew), error::ForeignKeyFixed);

  EXPECT_THAT(relationshipClassesOf(trees, vornRelRoleOrigin), ElementsAre("TreeCrews"));
  EXPECT_THAT(relationshipClassesOf(trees, vornRelRoleDestination), ElementsAre("ParkTrees"));
  Ref<IRelClassEnumRowPairs> pairs;
  check(treeCrews->EnumRelatedPairs(setOf(rowsOf(trees)).get(), pairs.out()));
  // The comparison includes the order, so the pairs must stay in sequence where one batch of keys
  // ends and the next begins.
  EXPECT_EQ(idPairsOf(pairs), expectedPairs);

  const Manager manager;
  // The manager is open on the new storage after this, so the next calls need no
  // OpenAttachmentStorage.
  ASSERT_EQ(manager.admin->CreateAttachmentStorage(trees.get()), S_OK) << lastError();
  ASSERT_EQ(manager.maintenance->AddKeywordsAndExifInfoFields(), S_OK) << lastError();
  const std::string bytes = randomBytes(70'000);
  // The photos are added from the highest tree to the lowest, but the pages list them by parent:
  // 7, 201, 250.
  manager.add(kTrees, newFile(u"south.png"));
  manager.add(201, newFile(u"crown.png"));
  const int64_t barkId = manager.add(7, with(newFile(u"bark.png", bytes), vornAttachmentKeywords, u"bark"));
  EXPECT_THAT(namesOf(manager.query({.offset = 0, .count = 2})), ElementsAre("bark.png", "crown.png"));
  EXPECT_THAT(namesOf(manager.query({.offset = 2, .count = 2})), ElementsAre("south.png"));

  // The photo is deleted and restored from its JSON form, and then sent as XML.
  const auto photos = openTable(workspace, u"Trees__ATTACH");
  // Has to be read before the deletion. Its JSON is written only after the row is gone, so the
  // content must come from this object.
  const auto bark = manager.get(barkId);
  check(manager->DeleteAttachment(barkId));
  const auto row = createRow(photos);
  // The map tells FromJSON which field of the row receives which part of the attachment.
  const auto roles = ask(*manager.service, &IAttachmentManagerImpl::get_FieldRoleMap);
  check(made<IAttachmentImpl>(CLSID_Attachment)
            ->FromJSON(jsonOf(bark).get(), VARIANT_TRUE, nullptr, -1, roles.get(), VARIANT_TRUE, row.get()));
  // FromJSON only fills the row; nothing is in the table before this call.
  check(row->Store());
  const auto sent = made<IAttachmentDataImpl>(CLSID_AttachmentData);
  // The restored photo is looked up by its tree, not by barkId, as the new row may have got
  // another id. The comparison below leaves the attachment id out for the same reason, but
  // requires the old GlobalID.
  check(sent->InitFromAttachment(manager.of({7}).at(0).get()));
  const auto received = query<IAttachmentData>(throughXml(sent.get()));
  SAFEARRAY* data = nullptr;
  check(received->get_Data(&data));
  EXPECT_TRUE(records::takeBytes(data) == bytes);
  const auto info = ask(*received, &IAttachmentData::get_AttachmentInfo);
  for (const auto role : {vornAttachmentName, vornAttachmentParentID, vornAttachmentGlobalID, vornAttachmentKeywords})
    EXPECT_EQ(textOf(info, role), textOf(bark, role));

  // One call sets off a chain: the park takes its 249 trees, and each tree takes its link and its
  // photos. The crews stay, because TreeCrews is not composite. What remains is tree 250 with one
  // link and south.png.
  ASSERT_EQ(getRow(parks, north)->Delete(), S_OK) << lastError();
  EXPECT_THAT(oidsOf(search(trees)), ElementsAre(kTrees));
  EXPECT_EQ(count(links), 1);
  EXPECT_EQ(count(crews), 2);
  EXPECT_EQ(count(photos), 1);
  EXPECT_THAT(namesOf(manager.query({})), ElementsAre("south.png"));
}

}  // namespace
}  // namespace vorn::stored::attached
