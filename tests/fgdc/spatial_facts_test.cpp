/*
 * Hands extents, reference systems and feature classes to the FGDC synchronizer and compares the
 * XML that results, read back with text and leaves. The document lives on between the updates of a
 * test, so their order matters: later facts must replace or remove what earlier ones wrote. Tests
 * that need existing content load it first, where Sync='TRUE' marks values that the synchronizer
 * wrote. As leaves skips that attribute, the expected lists show content without the mark. The
 * last test sends many facts twice and expects identical bytes.
 */
#include <vorn/class_membership.h>
#include <vorn/row_owner.h>

#include "fgdc/synchronizing.h"

namespace vorn::documents {
namespace {

using namespace stored;
using SpatialFactsTest = Synchronizing;

TEST_F(SpatialFactsTest, TheNativeExtentHasHeightsOnlyIfTheyAreKnown) {
  // The arguments are XMin, YMin, XMax and YMax, whereas the box lists west, east, south and
  // north. Values get six decimals, so 500000.1234567 is rounded to 500000.123457.
  update("NativeExtent", envelope(-1.5, 2, 500000.1234567, 4));
  EXPECT_EQ(
      leaves("Vorn/DataProperties/itemProps/nativeExtBox"),
      (Strings{"westBL=-1.500000", "eastBL=500000.123457", "southBL=2.000000", "northBL=4.000000", "exTypeCode=1"}));
  EXPECT_EQ(leaves("dataIdInfo"), Strings());
  // The heights come from the points, 7 and -3, and are written as minimum and maximum. The flat
  // envelope that follows must take them away again, together with the emptied dataIdInfo.
  update("NativeExtent", ask(*withZs(vornGeometryPolyline, {{0, 0, 7}, {1, 1, -3}}), &IGeometry::get_Envelope));
  EXPECT_EQ(leaves("dataIdInfo/dataExt/vertEle"), (Strings{"vertMinVal=-3.000000", "vertMaxVal=7.000000"}));
  update("NativeExtent", envelope(0, 0, 1, 1));
  EXPECT_EQ(leaves("dataIdInfo"), Strings());

  // Only the maximum is marked as synchronized. A flat extent therefore removes the 7 but leaves
  // the minimum, which somebody has written by hand.
  load(
      "<dataIdInfo><dataExt><vertEle><vertMinVal>mine</vertMinVal><vertMaxVal "
      "Sync='TRUE'>7</vertMaxVal></vertEle></dataExt></dataIdInfo>");
  update("NativeExtent", envelope(0, 0, 1, 1));
  EXPECT_EQ(leaves("dataIdInfo"), Strings{"dataExt/vertEle/vertMinVal=mine"});
}

TEST_F(SpatialFactsTest, TheSynchronizedReferenceSystemIsFoundBehindAHandWrittenOne) {
  const auto system = [](const std::string& content) {
    return "<refSysInfo><RefSystem><refSysID>" + content + "</refSysID></RefSystem></refSysInfo>";
  };
  // The first system has no Sync mark and must stay "mine". The update has to pass it by and turn
  // the second one's 1 and Old into 32632 and EPSG, instead of adding a third.
  load(system("<identCode code='mine'/>") +
       system("<identCode Sync='TRUE' code='1'/><idCodeSpace Sync='TRUE'>Old</idCodeSpace>"));
  update("SpatialReference", reference(kUtm32));
  EXPECT_EQ(text("//identCode/@code | //idCodeSpace"), "mine,32632,EPSG");
}

TEST_F(SpatialFactsTest, TheSearchBoxGetsAnExtentOfItsOwnAndIncompleteBoxesAreRemoved) {
  // The first box lacks north and south and is removed with its dataExt, although that also holds
  // a comment. The second box is complete and stays, which makes the search box's dataExt number
  // two.
  load(
      "<dataIdInfo><dataExt><!-- a --><geoEle><GeoBndBox><westBL>1</westBL><eastBL>2</eastBL></GeoBndBox></geoEle>"
      "</dataExt><dataExt>text<geoEle><GeoBndBox><westBL>1</westBL><eastBL>2</eastBL><northBL>3</northBL>"
      "<southBL>4</southBL></GeoBndBox></geoEle></dataExt></dataIdInfo>");
  update("DDExtent", envelope(0, 0, 1, 1));
  // The second search extent replaces the first: the list below has a single search box, with west
  // 7, south 46, east 8 and north 47.5.
  update("DDExtent", envelope(7, 46, 8, 47.5));
  EXPECT_EQ(text("dataIdInfo/dataExt[2]//GeoBndBox/@vornExtentType"), "search");
  EXPECT_EQ(leaves("//GeoBndBox"),
            (Strings{"westBL=1", "eastBL=2", "northBL=3", "southBL=4", "@vornExtentType=search", "exTypeCode=1",
                     "westBL=7.000000", "eastBL=8.000000", "northBL=47.500000", "southBL=46.000000"}));
}

TEST_F(SpatialFactsTest, ANewSpatialReferenceReplacesWhatContradictsIt) {
  const std::string system = "Vorn/DataProperties/coordRef/", identifier = "refSysInfo/RefSystem/refSysID/";
  // A projected system contradicts geograph, local and mapproj, but not planci, so planar survives
  // with that child alone until the geographic system below removes it, too.
  load("<spref><horizsys><geograph/><local/><planar><mapproj/><planci>kept</planci></planar></horizsys></spref>");
  update("SpatialReference", reference(kUtm32));
  EXPECT_EQ(text(system + "*[name() != 'peXml']"),
            "Projected,WGS 84,Linear Unit: metre (1.000000),WGS 84 / UTM zone 32N");
  EXPECT_EQ(text(identifier + "identCode/@code | " + identifier + "idCodeSpace"), "32632,EPSG");
  EXPECT_EQ(leaves("spref/horizsys"), Strings{"planar/planci=kept"});
  // The text of peXml is itself an XML document, so it is parsed and checked apart from its
  // siblings.
  EXPECT_THAT(rootXml(documentOf(text(system + "peXml"))), testing::HasSubstr("32632"));

  // This system has no authority code. Its name has to serve as the identifier, and the EPSG code
  // space of the previous system must go.
  Ref<ISpatialReference> custom;
  check(
      create<ISpatialReferenceMaker>(CLSID_SpatialReferenceFactory)
          ->CreateFromText(
              bstr(
                  R"(GEOGCS["Own",DATUM["Own",SPHEROID["Own",6000000,300]],PRIMEM["Greenwich",0],UNIT["degree",0.0174532925199433]])"),
              custom.out()));
  update("SpatialReference", custom);
  EXPECT_EQ(text(system + "*[name() != 'peXml']"), "Geographic,Own,Angular Unit: degree (0.017453)");
  EXPECT_EQ(leaves(identifier + '.'), Strings{"identCode@code=Own"});
  EXPECT_EQ(leaves("spref/horizsys"), Strings());
}

TEST_F(SpatialFactsTest, TheFirstFeatureClassReplacesAllTerms) {
  const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
  check(definition->put_GeometryType(vornGeometryMultipoint));
  check(definition->put_HasM(VARIANT_TRUE));
  const auto shapeField = newField(u"Shape", vornFieldTypeGeometry);
  check(shapeField->putref_GeometryDef(definition.get()));
  const auto posts = newFeatureClass(workspace, u"Posts", newFields({newField(u"OID", vornFieldTypeOID), shapeField}));
  const auto parks = newFeatureClass(workspace, u"Parks", memberFields(vornGeometryPolygon));
  // Index 0 starts the list of terms afresh and index 1 adds to it. Posts can hold measures, hence
  // its linrefer of TRUE.
  update("FeatureClass[0]", parks);
  update("FeatureClass[1]", posts);
  EXPECT_EQ(text("//vornterm/@Name | //linrefer"), "Parks,FALSE,Posts,TRUE");
  EXPECT_EQ(text("//GeoObjTypCd/@value"), "002,001");

  // Sending index 0 again must drop Posts from both places that describe classes, the terms and
  // the vector representation.
  update("FeatureClass[0]", parks);
  EXPECT_EQ(leaves("spdoinfo/ptvctinf/vornterm"),
            (Strings{"@Name=Parks", "efeatyp=Simple", "efeageom@code=4", "vorntopo=FALSE", "efeacnt=0", "spindex=TRUE",
                     "linrefer=FALSE"}));
  EXPECT_EQ(leaves("spatRepInfo/VectSpatRep"),
            (Strings{"geometObjs@Name=Parks", "geometObjs/geoObjTyp/GeoObjTypCd@value=002", "geometObjs/geoObjCnt=0",
                     "topLvl/TopoLevCd@value=001"}));
}

TEST_F(SpatialFactsTest, MembersOfTopologiesAndNetworksAreDescribedUntilThoseAreDeleted) {
  workspace = newOlderWorkspace(folder.file("rules.db"));  // other files have no table of topology rules
  const Roads roads(workspace);
  const std::string own = std::to_string(ask(*roads.streets, &IObjectClass::get_ObjectClassID));
  // Streets take part in rule 9 on both sides and in rule 4 as destination, while rule 5 concerns
  // other classes. The expected end "4,9" thus shows that rule 9 is listed once and that the ids
  // are sorted.
  check(workspace->ExecuteSQL(bstr("INSERT INTO GDB_TopoRules (RuleID, OriginClassID, DestClassID) VALUES (9, " + own +
                                   ", " + own + "), (4, 99, " + own + "), (5, 99, 99)")));
  const auto describe = [&](const Ref<IFeatureClass>& features) {
    update("FeatureClass", features);
    // Taking whatever follows linrefer, without naming it, also reveals elements that should not
    // be there, such as ranks left over from a topology that has been deleted.
    return text("//TopoLevCd/@value | //vorntopo | //linrefer/following-sibling::*");
  };
  EXPECT_EQ(describe(roads.streets), "004,TRUE,1,1,1.000000,FALSE,4,9");
  EXPECT_THAT(leaves("//vornterm"),
              testing::IsSupersetOf({"XYRank=1", "ZRank=1", "topoWeight=1.000000", "validateEvents=FALSE",
                                     "partTopoRules/topoRuleID=4", "efeacnt=1"}));
  EXPECT_EQ(describe(roads.junctions), "001,TRUE,None");
  EXPECT_EQ(query<IDataset>(ask(*query<INetworkClass>(roads.junctions), &INetworkClass::get_GeometricNetwork)),
            roads.network);
  EXPECT_FALSE(query<INetworkClass>(roads.streets));

  check(roads.topology->Delete());
  check(roads.network->Delete());
  EXPECT_EQ(describe(roads.streets), "001,FALSE");
  EXPECT_EQ(describe(roads.junctions), "001,FALSE");
  newTopology(roads.dataset, u"Other", {roads.junctions.get()});
  EXPECT_EQ(describe(roads.junctions), "004,TRUE,1,1,1.000000,FALSE");
}

TEST_F(SpatialFactsTest, SynchronizingTwiceChangesNothing) {
  const Roads roads(workspace);
  const auto subtypes = query<IClassSubtypes>(roads.streets);
  const Variant five(5);
  check(subtypes->put_SubtypeFieldName(BString(u"ParentID")));
  check(subtypes->AddSubtype(1, BString(u"Lane")));
  check(subtypes->put_DefaultValue(1, BString(u"ParentID"), &five));
  // FeatureClass[0] has to precede FeatureClass[1], because it discards the existing terms. The
  // second round therefore removes both and must rebuild them identically.
  const std::pair<const char*, Variant> facts[] = {
      {"Language", u"eng"},
      {"GeometryType", u"Vector"},
      {"GeoForm", u"atlas"},
      {"NativeForm", u"Tin"},
      {"DatasetName", u"Roads"},
      {"NativeExtent", ask(*withZs(vornGeometryPolyline, {{0, 0, 1}, {1, 1, 2}}), &IGeometry::get_Envelope)},
      {"DDExtent", envelope(7, 46, 8, 47)},
      {"SpatialReference", reference(kUtm32)},
      {"FeatureClass[0]", roads.streets},
      {"FeatureClass[1]", roads.junctions},
      {"Entity[0]", roads.streets},
      {"Relationship[1]", roads.relationshipClass},
      {"EntityBrief[0]", roads.streets}};
  for (const int32_t mode : {vornSyncAlways, vornSyncIfNew, vornSyncOverwrite}) {
    check(query<IPersistStreamInit>(document)->InitNew());
    check(document->put_SyncFlag(flag(mode == vornSyncOverwrite)));
    setMode(mode);
    for (const auto& [fact, value] : facts) update(fact, value);
    const std::string first = savedBytes(document);
    // Reloading the saved bytes makes the second round start from what a file would hold, not from
    // state that the document object may have kept.
    check(loadBytes(document, first));
    for (const auto& [fact, value] : facts) update(fact, value);
    EXPECT_EQ(savedBytes(document), first) << mode;
  }
}

}  // namespace
}  // namespace vorn::documents
