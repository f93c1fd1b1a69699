// The list of name mappings, and the transfer object that makes it, on a real workspace.
#include <vorn/replica_descriptions.h>

#include "name_mappings/mapped.h"
#include "support/slots.h"

namespace vorn::mapped {
namespace {

// A town of sample datasets as the source, a second new database as the target, and the transfer
// object that maps names between them. Members are initialized in this order, so the folder must
// come first: both databases are files in it.
struct MappedTown {
  stored::Folder folder;
  named::Town town{folder.file()};
  Ref<IWorkspace> target = stored::newWorkspace(folder.file("target.db"));
  Ref<IDataTransfer> transfer = made<IDataTransfer>(CLSID_DataTransfer);
  // This is another interface of the transfer object itself, so an option set here affects every
  // later call of map.
  Ref<IDataTransferOptions> options = query<IDataTransferOptions>(transfer);

  Ref<IDatasetName> owners = town.name(CLSID_TableName, u"Owners"), parks = town.name(CLSID_FeatureClassName, u"Parks"),
                    roads = town.name(CLSID_FeatureDatasetName, u"Roads"),
                    signs = town.nameInRoads<IFeatureClassName>(CLSID_FeatureClassName, u"Signs");

  // Maps into the empty target by default. The conflict flag is compared on each call, so a test
  // that does not mention conflicts still checks that there are none.
  std::string map(const Ref<IEnumName>& names, bool expectsConflicts = false) const {
    return map(names, target, expectsConflicts);
  }
  std::string map(const Ref<IEnumName>& names, const Ref<IWorkspace>& to, bool expectsConflicts = false) const {
    Ref<IEnumNameMapping> mappings;
    VARIANT_BOOL conflicts;
    const auto name = ask(*query<IDataset>(to), &IDataset::get_FullName);
    check(transfer->GenerateNameMappings(names.get(), name.get(), mappings.out(), &conflicts));
    EXPECT_EQ(conflicts, flag(expectsConflicts));
    return outline(mappings);
  }
};

TEST(NameMappingsTest, BringsWhatBelongsToADataset) {
  const MappedTown it;
  const auto& town = it.town;
  EXPECT_EQ(it.map(listOf(it.owners, it.roads)), "Roads(Lanes Signs Streets StreetSigns Traffic Rules) Owners");
  // Signs is requested by itself and also belongs to Roads, but appears once, inside Roads.
  EXPECT_EQ(it.map(listOf(it.signs, it.roads)), "Roads(Lanes Signs Streets StreetSigns Traffic Rules)");
  EXPECT_EQ(it.map(listOf(it.owners, it.parks)), "Owners Parks ParkOwners") << "with the relationships between them";
  // A relationship class brings the two classes it relates, and a topology, below, brings its
  // feature class but not the rest of the feature dataset.
  EXPECT_EQ(it.map(listOf(town.name(CLSID_RelationshipClassName, u"ParkOwners"))), "ParkOwners Parks Owners");
  EXPECT_EQ(it.map(listOf(town.nameInRoads<ITopologyName>(CLSID_TopologyName, u"Rules"))), "Rules Streets");

  // The restricted model leaves out the network and the topology, Traffic and Rules, but keeps the
  // relationship class.
  check(it.options->put_ModelType(vornReplicaModelRestricted));
  EXPECT_EQ(it.map(listOf(it.roads)), "Roads(Lanes Signs Streets StreetSigns)");
  // Without related datasets, ParkOwners no longer joins the two classes it relates.
  check(it.options->put_AddsRelated(VARIANT_FALSE));
  EXPECT_EQ(it.map(listOf(it.owners, it.parks)), "Owners Parks");
}

TEST(NameMappingsTest, FindsFreeNamesInTheTarget) {
  const MappedTown it;
  // Names conflict regardless of case, so SIGNS blocks Signs. Signs_1 is taken too, which makes
  // Signs_2 the first free name.
  stored::newTable(it.target, u"SIGNS", stored::newFields({stored::newField(u"OBJECTID", vornFieldTypeOID)}));
  stored::newTable(it.target, u"Signs_1", stored::newFields({stored::newField(u"OBJECTID", vornFieldTypeOID)}));
  EXPECT_EQ(it.map(listOf(it.roads, it.owners), true),
            "Roads(Lanes Signs>Signs_2 Streets StreetSigns Traffic Rules) Owners");
  // The source is its own target here, so both names are taken. Signs_1 is free, because that
  // table exists only in the other database.
  EXPECT_EQ(it.map(listOf(it.signs, it.owners), it.town.workspace, true), "Signs>Signs_1 Owners>Owners_1");
  // With the search off, the name is kept and no conflict is reported, although the target still
  // has SIGNS.
  check(it.options->put_FindsFreeNames(VARIANT_FALSE));
  EXPECT_EQ(it.map(listOf(it.signs)), "Signs");
}

TEST(NameMappingsTest, FindsAndRemovesMembers) {
  const MappedTown it;
  const auto mappings = made<IEnumNameMapping>(CLSID_NameMappings);
  const auto edit = query<INameMappingEdit>(mappings);
  EXPECT_EQ(edit->Add(query<IName>(it.signs).get(), -1), S_OK);
  Ref<INameMapping> signs, found;
  EXPECT_EQ(mappings->FindByName(BString(u"signs"), signs.out()), S_OK);
  // The new target name marks this mapping, to show below that adding Roads moves it among the
  // members of Roads instead of making a fresh one.
  check(signs->put_TargetName(BString(u"Panels")));
  EXPECT_EQ(edit->Add(query<IName>(it.roads).get(), -1), S_OK);
  // A name that is already mapped gives S_FALSE, even if it is only a member of another mapping.
  EXPECT_EQ(edit->Add(query<IName>(it.signs).get(), -1), S_FALSE);
  EXPECT_EQ(edit->Add(query<IName>(it.owners).get(), -1), S_OK);
  EXPECT_EQ(outline(mappings), "Roads(Lanes Signs>Panels Streets StreetSigns Traffic Rules) Owners");

  // Both searches reach into members and ignore case, but the type must match as well. Finding
  // nothing is S_FALSE, not an error.
  EXPECT_EQ(mappings->FindByNameAndType(BString(u"SIGNS"), vornDTFeatureClass, found.out()), S_OK);
  EXPECT_EQ(found, signs);
  EXPECT_EQ(mappings->FindByNameAndType(BString(u"Signs"), vornDTTable, found.out()), S_FALSE);
  const auto signsClass = query<IObjectClass>(named::opened(it.signs));
  const int32_t id = ask(*signsClass, &IObjectClass::get_ObjectClassID);
  EXPECT_EQ(edit->FindByClassID(id, vornDTFeatureClass, found.out()), S_OK);
  EXPECT_EQ(found, signs);
  EXPECT_EQ(edit->FindByClassID(id, vornDTTable, found.out()), S_FALSE);

  // Remove also reaches a mapping nested in Roads. The second call finds nothing left to remove.
  EXPECT_EQ(edit->Remove(signs.get()), S_OK);
  EXPECT_EQ(edit->Remove(signs.get()), S_FALSE);
  check(mappings->Reset());
  check(mappings->Next(found.out()));
  // Roads was just returned, so the position is 1 in a list of two. Removing Roads moves Owners to
  // index 0, and the position must move back with it, or Next would report the end.
  EXPECT_EQ(edit->Remove(found.get()), S_OK);
  EXPECT_EQ(mappings->Next(found.out()), S_OK) << "removing a mapping skips none";
  EXPECT_EQ(outline(mappings), "Owners");
}

TEST(NameMappingsTest, FailsForAMissingFeatureDataset) {
  const MappedTown it;
  const auto edit = made<INameMappingEdit>(CLSID_NameMappings);
  // The feature dataset has to be read for its members, so a missing one fails at Add, and the
  // list stays empty.
  EXPECT_EQ(edit->Add(query<IName>(it.town.name(CLSID_FeatureDatasetName, u"Canals")).get(), -1),
            error::DatasetNotFound);
  EXPECT_EQ(outline(query<IEnumNameMapping>(edit)), "");
}

// One late slot guards the ones before it: a method inserted earlier in the interface would shift
// it.
TEST(NameMappingsTest, KeepsTheSlotsOfItsInterfaces) {
  EXPECT_EQ(slotOf(&INameMapping::get_Members), 9u);
  EXPECT_EQ(slotOf(&INameMappingObject::putref_ObjectRef), 25u);
  EXPECT_EQ(slotOf(&IEnumNameMapping::FindByName), 6u);
  EXPECT_EQ(slotOf(&INameMappingEdit::Add), 5u);
  EXPECT_EQ(slotOf(&INameMappingEdit::put_ModelType), 14u);
  EXPECT_EQ(slotOf(&INameMappingEdit::put_SyncDataOptions), 22u);
  EXPECT_EQ(slotOf(&IDataTransferOptions::put_FindsFreeNames), 7u);
  EXPECT_EQ(slotOf(&IDataTransferOptions::put_AddsRelated), 13u);
  EXPECT_EQ(slotOf(&IDataTransferOptions::put_CopyOption5), 21u);
}

}  // namespace
}  // namespace vorn::mapped
