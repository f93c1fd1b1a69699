// Descriptions of stored datasets.
#include <vorn/dataset_services.h>
#include <vorn/item_info.h>
#include <vorn/metadata.h>
#include <vorn/relationship_rule.h>

#include "core/catalog/catalog.h"
#include "core/elements/table_infos.h"
#include "elements/described.h"
#include "relationships/relations.h"
#include "support/class_samples.h"
#include "support/failing_calls.h"
#include "support/metadata.h"

namespace vorn {
namespace {

using namespace stored;

// Builds a new workspace with the sample road datasets for each test and adds two integer fields
// to the streets: Width with the range domain Widths from 1 to 50, and Kind without a domain. Most
// expected texts below depend on these two fields.
class DataElementMakerTest : public testing::Test {
 protected:
  DataElementMakerTest() {
    const auto width = newField(u"Width", vornFieldTypeInteger);
    // The domain is given only through the field here, yet later tests find it by name in the
    // workspace.
    check(width->putref_Domain(newRange(u"Widths", 1, 50).get()));
    check(streets_->AddField(width.get()));
    check(streets_->AddField(newField(u"Kind", vornFieldTypeInteger).get()));
  }

  // Accepts a reference to any interface of a dataset and queries for IDataset itself. After a
  // failure the test goes on with whatever the maker left in the result, which may be null.
  template <class Dataset>
  Ref<IDataElement> describe(const Ref<Dataset>& dataset, const Ref<IDataElementOptions>& options = {}) {
    Ref<IDataElement> element;
    EXPECT_EQ(create<IDataElementMaker>(CLSID_DataElementMaker)
                  ->CreateDataElement(query<IDataset>(dataset).get(), options.get(), element.out()),
              S_OK)
        << lastError();
    return element;
  }

  // Members are initialized in this order and destroyed in reverse. The folder therefore outlives
  // the workspace stored in it, and the roads exist before the streets are queried from them.
  Folder folder_;
  Ref<IWorkspace> workspace_ = newWorkspace(folder_.file());
  // Optional so that a test can release the datasets early, before the fixture is destroyed.
  std::optional<Roads> roads_{std::in_place, workspace_};
  Ref<ITable> streets_ = query<ITable>(roads_->streets);
};

TEST_F(DataElementMakerTest, DescribesAFeatureClass) {
  const auto element = describe(streets_);
  EXPECT_EQ(textOf(element, &IDataElement::get_CatalogPath), "\\Roads\\Streets");
  EXPECT_EQ(textOf(element, &IDETable::get_OIDFieldName), "OBJECTID");
  EXPECT_EQ(textOf(element, &IFeatureClassElement::get_ShapeFieldName), "Shape");
  EXPECT_EQ(ask(*query<IFeatureClassElement>(element), &IFeatureClassElement::get_ShapeType), vornGeometryPolyline);
  const auto placed = query<IGeoDatasetElement>(element);
  EXPECT_EQ(ask(*ask(*placed, &IGeoDatasetElement::get_Extent), &IEnvelope::get_XMax), 110);
  EXPECT_EQ(ask(*ask(*placed, &IGeoDatasetElement::get_SpatialReference), &ISpatialReference::get_FactoryCode), kUtm32);

  // The two kinds of membership come from the same property: the streets belong to a topology, the
  // junctions to a network.
  const auto memberships = partsOf<ITopologyMembership>(element, &IClassElement::get_ControllerMemberships);
  // ASSERT stops the test here, since the next lines index the first entry.
  ASSERT_EQ(memberships.size(), 1u);
  EXPECT_EQ(toUtf8(ask(*memberships[0], &ITopologyMembership::get_TopologyName).view()), "RoadTopology");
  EXPECT_EQ(ask(*memberships[0], &ITopologyMembership::get_XYRank), 1);
  const auto networks =
      partsOf<INetworkMembership>(describe(roads_->junctions), &IClassElement::get_ControllerMemberships);
  ASSERT_EQ(networks.size(), 1u);
  EXPECT_EQ(toUtf8(ask(*networks[0], &INetworkMembership::get_NetworkName).view()), "RoadNetwork");
}

TEST_F(DataElementMakerTest, DoesNotOmitAMembershipForLackOfMemory) {
  const auto maker = create<IDataElementMaker>(CLSID_DataElementMaker);
  const auto junctions = query<IDataset>(roads_->junctions);
  bool wasRefused = true;
  // Each round lets one more allocation succeed before one is refused, so the failure visits every
  // allocation in turn. The loop ends with the first round that finishes without a refusal.
  for (int32_t allowed = 0; wasRefused; ++allowed) {
    Ref<IDataElement> element;
    {
      // The inner block ends the failures before the checks below, which allocate memory
      // themselves.
      const FailingCalls memory(Resource::Memory, allowed, 1);
      static_cast<void>(maker->CreateDataElement(junctions.get(), nullptr, element.out()));
      wasRefused = memory.refused();
    }
    // Failing as a whole is a proper answer to a lack of memory. What must not happen is an
    // element that is returned without its network.
    if (!element) continue;
    ASSERT_EQ(partsOf<INetworkMembership>(element, &IClassElement::get_ControllerMemberships).size(), 1u) << allowed;
  }
}

TEST_F(DataElementMakerTest, DescribesWhatAppliesToEachSubtype) {
  // A table without subtypes is described as a single one with code 0 and no name. Kind is missing
  // because it has neither a domain nor a default value.
  EXPECT_EQ(subtypesOf(describe(streets_)), "0 : Width in Widths");

  const auto subtypes = query<IClassSubtypes>(streets_);
  const auto narrow = newRange(u"Narrow", 1, 5);
  const Variant width(3);
  addDomain(workspace_, narrow);
  // Kind now holds the subtype code, so the codes 1 and 2 below are values of that field.
  check(subtypes->put_SubtypeFieldName(BString(u"Kind")));
  check(subtypes->AddSubtype(1, BString(u"Main")));
  check(subtypes->AddSubtype(2, BString(u"Side")));
  check(subtypes->put_DefaultSubtypeCode(2));
  check(subtypes->putref_Domain(2, BString(u"Width"), narrow.get()));
  check(subtypes->put_DefaultValue(2, BString(u"Width"), &width));
  const auto element = describe(streets_);
  // Main has no settings of its own and keeps the field's domain, Widths. Side replaces it with
  // Narrow and adds the default 3.
  EXPECT_EQ(subtypesOf(element), "1 Main: Width in Widths; 2 Side: Width in Narrow, default 3");
  EXPECT_EQ(textOf(element, &IDataElementSubtypes::get_SubtypeFieldName), "Kind");
  EXPECT_EQ(ask(*query<IDataElementSubtypes>(element), &IDataElementSubtypes::get_DefaultSubtypeCode), 2);
}

TEST_F(DataElementMakerTest, TheShortFormDescribesTheFieldsAndIsCompletedFromTheTable) {
  const auto element = describe(streets_);
  Ref<IDataElement> info, full;
  ASSERT_EQ(MerivalUtil::DataElementInfoFromDataElement(element.get(), info.out()), S_OK) << lastError();
  // The short form carries field infos in place of the fields, so the fields themselves are null.
  EXPECT_FALSE(ask(*query<IDETable>(info), &IDETable::get_Fields));
  EXPECT_TRUE(ask(*query<IDETable>(element), &IDETable::get_Fields)) << "the conversion copies";
  std::string fields;
  for (const auto& field : partsOf<IFieldInfo>(info, &IDETableInfo::get_FieldInfos))
    fields += toUtf8(ask(*field, &IFieldInfo::get_Name).view()) + "(" +
              toUtf8(ask(*field, &IFieldInfo::get_DomainName).view()) + ")";
  // Each field is followed by its domain's name in parentheses, which are empty where there is
  // none, so only Width shows one.
  EXPECT_EQ(fields, "OBJECTID()Shape()ParentID()Width(Widths)Kind()");

  // The short form lacks the full fields, so the table is passed along to supply them. The result
  // must equal the element that was described directly.
  ASSERT_EQ(MerivalUtil::DataElementFromDataElementInfo(info.get(), streets_.get(), full.out()), S_OK) << lastError();
  EXPECT_TRUE(equal(full.get(), element.get()));
}

// A copy for each field would take too much time and memory if the domain has many codes.
TEST_F(DataElementMakerTest, FieldsShareTheCopyOfTheirDomain) {
  Ref<IDomain> widths;
  check(query<IWorkspaceDomains>(workspace_)->get_DomainByName(BString(u"Widths"), widths.out()));
  const auto height = newField(u"Height", vornFieldTypeInteger);
  // Reusing the stored domain gives Height and Width the same one, which is the case to be tested.
  check(height->putref_Domain(widths.get()));
  check(streets_->AddField(height.get()));

  const auto fields = ask(*query<IDETable>(describe(streets_)), &IDETable::get_Fields);
  const auto domainOf = [&](const char16_t* name) {
    int32_t index = -1;
    Ref<IField> field;
    check(fields->FindField(BString(name), &index));
    check(fields->get_Field(index, field.out()));
    return ask(*field, &IField::get_Domain);
  };
  // References are compared by identity here: both described fields point to one object.
  EXPECT_EQ(domainOf(u"Height"), domainOf(u"Width"));
  // That object is nevertheless a copy and not the workspace's own domain.
  EXPECT_NE(domainOf(u"Height"), widths);
}

TEST_F(DataElementMakerTest, DescribesARelationshipClassWithItsRulesAndItsTable) {
  // A many-to-many relationship keeps its pairs in a table of its own. Street and Junction name
  // the columns there that refer to the OBJECTID of either side.
  const auto relation = newRelation(streets_, query<ITable>(roads_->junctions),
                                    {.name = u"Crossings",
                                     .forwardLabel = u"crosses",
                                     .cardinality = vornRelCardinalityManyToMany,
                                     .isAttributed = true,
                                     .attributeFields = newFields({newField(u"Angle", vornFieldTypeDouble)}),
                                     .originPrimaryKey = u"OBJECTID",
                                     .destinationPrimaryKey = u"OBJECTID",
                                     .originForeignKey = u"Street",
                                     .destinationForeignKey = u"Junction"});
  EXPECT_EQ(ask(*relation, &IRelationshipClass::get_ForwardPathLabel).str(), u"crosses");
  const auto rule = create<IRelationshipRule>(CLSID_RelationshipRule);
  // Generic because the streets and junctions may be held through different interfaces.
  const auto idOf = [](const auto& objectClass) { return ask(*objectClass, &IObjectClass::get_ObjectClassID); };
  check(rule->put_OriginClassID(idOf(roads_->streets)));
  check(rule->put_DestinationClassID(idOf(roads_->junctions)));
  // Neither class has subtypes, so the rule uses code 0, the one under which such a table is
  // described.
  check(rule->put_OriginSubtypeCode(0));
  check(rule->put_DestinationSubtypeCode(0));
  check(rule->put_OriginMaximumCardinality(4));
  ASSERT_EQ(relation->AddRule(rule.get()), S_OK) << lastError();

  const auto element = describe(relation);
  // The class lies outside any feature dataset, so its path has just one part.
  EXPECT_EQ(textOf(element, &IDataElement::get_CatalogPath), "\\Crossings");
  EXPECT_EQ(namesIn(element, &IRelationshipDefinition::get_OriginClassNames), "Streets");
  EXPECT_EQ(namesIn(element, &IRelationshipDefinition::get_DestinationClassNames), "Junctions");
  EXPECT_EQ(textOf(element, &IRelationshipDescription::get_ForwardPathLabel), "crosses");
  EXPECT_EQ(textOf(element, &IRelationshipDescription::get_DestinationForeignKey), "Junction");
  // The element also describes the relationship's table, whose own object ID column is RID.
  EXPECT_EQ(textOf(element, &IDETable::get_OIDFieldName), "RID");
  const auto attributes =
      ask(*query<IRelationshipDescription>(element), &IRelationshipDescription::get_AttributeFields);
  // Only Angle is counted: the ID and key columns of the table are not attributes.
  EXPECT_EQ(ask(*attributes, &IFields::get_FieldCount), 1);
  const auto rules = partsOf<IRelationshipRule>(element, &IRelationshipDefinition::get_RelationshipRules);
  ASSERT_EQ(rules.size(), 1u);
  EXPECT_EQ(ask(*rules[0], &IRelationshipRule::get_OriginMaximumCardinality), 4);

  // The element is enough to create the same class again.
  ASSERT_EQ(query<IDataset>(relation)->Delete(), S_OK) << lastError();
  Ref<IRelationshipClass> again;
  ASSERT_EQ(query<IWorkspaceDescribedDatasets>(workspace_)
                ->CreateDescribedRelationshipClass(element.get(), nullptr, -1, Guid{}, again.out()),
            S_OK)
      << lastError();
  EXPECT_EQ(ask(*again, &IRelationshipClass::get_Cardinality), vornRelCardinalityManyToMany);
}

TEST_F(DataElementMakerTest, DescribesContentsAndMetadataOnlyIfAsked) {
  // Without options neither children nor metadata are read; the children are null, not an empty
  // array.
  const auto alone = describe(roads_->dataset);
  EXPECT_FALSE(ask(*alone, &IDataElement::get_Children));
  EXPECT_FALSE(ask(*alone, &IDataElement::get_MetadataRetrieved));

  const auto metadata = query<IPropertySet>(sampleOf(CLSID_XmlPropertySet));
  // Metadata is stored on the topology alone, which is where the loop below looks for it.
  check(query<IMetadata>(roads_->topology)->SetMetadata(metadata.get()));
  const auto options = create<IDataElementOptions>(CLSID_DataElementOptions);
  check(options->put_ExpandChildren(VARIANT_TRUE));
  check(options->put_RetrieveMetadata(VARIANT_TRUE));
  const auto element = describe(workspace_, options);
  // Describing the workspace makes the database file the root of the outline.
  EXPECT_EQ(outlineOf(element), std::string("test.db(") + kRoadsOutline + ")");
  const auto dataset = partsOf<IDataElement>(element, &IDataElement::get_Children).at(0);
  for (const auto& child : partsOf<IDataElement>(dataset, &IDataElement::get_Children)) {
    // Only the topology answers to this interface, so the other children of the dataset are passed
    // over.
    if (const auto topology = query<ITopologyDefinition>(child)) {
      EXPECT_EQ(ask(*topology, &ITopologyDefinition::get_TopologyID),
                ask(*query<ITopologyIdentity>(roads_->topology), &ITopologyIdentity::get_ID));
      EXPECT_EQ(textOf(child, &IDataElement::get_CatalogPath), "\\Roads\\RoadTopology");
      EXPECT_EQ(namesIn(child, &ITopologyElement::get_FeatureClassNames), "Streets");
      EXPECT_TRUE(ask(*query<IMetadata>(child), &IMetadata::GetMetadata));
    }
  }
}

TEST_F(DataElementMakerTest, AnElementDoesNotKeepItsWorkspaceOpen) {
  const auto options = create<IDataElementOptions>(CLSID_DataElementOptions);
  check(options->put_ExpandChildren(VARIANT_TRUE));
  check(options->put_RetrieveMetadata(VARIANT_TRUE));
  const auto element = describe(workspace_, options);
  // Declared outside the block so that the element outlives the stored domain it was made from.
  Ref<IDataElement> domain;
  {
    Ref<IDomain> widths;
    check(query<IWorkspaceDomains>(workspace_)->get_DomainByName(BString(u"Widths"), widths.out()));
    ASSERT_EQ(GdbCatalogUtil::GetGPDomainFromDomain(widths.get(), domain.out()), S_OK) << lastError();
  }
  // Every reference the fixture holds must be dropped, as a single one left could keep the
  // database open. After that, only the described elements could still do so.
  streets_ = nullptr;
  roads_.reset();
  workspace_ = nullptr;
  std::error_code ignored;
  // On Linux this directory has one symbolic link for each open file of the process. Comparing the
  // beginning of the target also catches companion files whose names extend that of the database.
  for (const auto& handle : std::filesystem::directory_iterator("/proc/self/fd"))
    EXPECT_FALSE(std::filesystem::read_symlink(handle, ignored).string().starts_with(folder_.file()));
  // The element must still be complete and usable once the workspace is closed.
  EXPECT_TRUE(equal(throughXml(element.get()).get(), element.get()));
  EXPECT_EQ(textOf(domain, &IDataElement::get_Name), "Widths");
  EXPECT_TRUE(ask(*query<IDomainElement>(domain), &IDomainElement::get_Domain));
}

TEST_F(DataElementMakerTest, ItemInformationComesFromTheMetadata) {
  // The title holds a comment and a nested element, and the description a paragraph tag. Only
  // their text may remain, giving "All streets" and "Every street."
  const auto metadata = newMetadata(
      "<metadata><dataIdInfo><idCitation><resTitle><!-- new -->All <b>streets</b></resTitle>"
      "</idCitation><idAbs><p>Every street.</p></idAbs>"
      "<idPurp>Routing</idPurp><idCredit>The town</idCredit><descKeys><keyword>roads</keyword>"
      "<keyword>traffic</keyword></descKeys></dataIdInfo></metadata>");
  check(query<IMetadata>(streets_)->SetMetadata(metadata.get()));
  const auto options = create<IDataElementOptions>(CLSID_DataElementOptions);
  check(options->put_RetrieveMetadata(VARIANT_TRUE));
  const auto factory = create<IItemInfoFactory>(CLSID_ItemInfoFactory);
  Ref<IItemInfo> fromElement, fromName, plain;
  ASSERT_EQ(factory->CreateFromElement(nullptr, describe(streets_, options).get(), fromElement.out()), S_OK)
      << lastError();
  const auto name = query<IDatasetName>(ask(*query<IDataset>(streets_), &IDataset::get_FullName));
  // The results show what the second argument does: with 1 the metadata is used, and with 0 the
  // title falls back to the name of the class.
  ASSERT_EQ(factory->CreateFromName(name.get(), 1, fromName.out()), S_OK) << lastError();
  ASSERT_EQ(factory->CreateFromName(name.get(), 0, plain.out()), S_OK) << lastError();

  const auto read = [](const Ref<IItemInfo>& info, auto getter) { return toUtf8(ask(*info, getter).view()); };
  // An element that already contains metadata and a name that leads to the stored dataset must
  // give the same information.
  for (const auto& info : {fromElement, fromName}) {
    EXPECT_EQ(read(info, &IItemInfo::get_Name), "Streets");
    EXPECT_EQ(read(info, &IItemInfo::get_Type), "Feature Class");
    EXPECT_EQ(read(info, &IItemInfo::get_Title), "All streets");
    EXPECT_EQ(read(info, &IItemInfo::get_Description), "Every street.");
    EXPECT_EQ(read(info, &IItemInfo::get_Snippet), "Routing");
    // Each keyword element becomes a tag of its own.
    EXPECT_EQ(ask(*ask(*info, &IItemInfo::get_Tags), &IStringArray::get_Count), 2);
  }
  EXPECT_TRUE(ask(*fromElement, &IItemInfo::get_Extent));
  EXPECT_EQ(read(plain, &IItemInfo::get_Title), "Streets");
}

}  // namespace
}  // namespace vorn
