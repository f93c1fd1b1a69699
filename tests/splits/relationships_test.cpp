// Which pieces of a split keep the relationships of a feature.
#include <set>

#include <vorn/feature_relationship_info.h>

#include "attachments/trees.h"
#include "platform/component.h"
#include "splits/assets.h"

namespace vorn::stored {
namespace {

// A class extension that gives every relationship class one policy. It is inactive while that is 0.
class PolicyExtension final : public Implements<PolicyExtension, IRelationshipSplitPolicyProvider> {
 public:
  static constexpr ClassInfo about{.clsid = Guid{"0E5C1B52-7A44-4D0B-9C36-52D1F7A8B901"}, .name = u"PolicyExtension"};
  int32_t policy = 0;

  HRESULT get_IsActive(VARIANT_BOOL* active) noexcept override { return answer(active, policy != 0); }
  HRESULT GetSplitPolicy(IRow* related, IRelationshipClass* relationshipClass, int32_t* out) noexcept override {
    return related && relationshipClass ? answer(out, policy) : E_INVALIDARG;
  }
};

// The length of the asset, the label of the other object, whether that is a copy, and the weight of the link.
using Link = std::tuple<int, int32_t, bool, int32_t>;

class SplitRelationships : public testing::Test {
 protected:
  static void providePolicy(const Assets& assets, int32_t policy) {
    const auto extension = query<IRelationshipSplitPolicyProvider>(ask(*assets.table, &IClass::get_Extension));
    static_cast<PolicyExtension&>(*extension).policy = policy;
  }

  // A loop that (2, 0) splits into pieces of the lengths 2, 8 and 1.
  static Ref<IFeature> addLoop(const Assets& assets) {
    return assets.add(line({{0, 0}, {4, 0}, {4, 2}, {2, 2}, {2, -1}}));
  }

  // Reads the relationships through a new connection. Others with an ObjectID above `originals` are copies.
  static std::vector<Link> storedLinks(const Assets& assets, bool isOrigin, int64_t originals) {
    const auto workspace = openWorkspace(assets.folder.file());
    const auto relation = openRelation(workspace, u"Links");
    std::vector<Link> links;
    for (const Ref<IRow>& asset : rowsOf(openTable(workspace, u"Assets"))) {
      Ref<IEnumRelationship> relationships;
      check(relation->GetRelationshipsForObject(query<IObject>(asset).get(), relationships.out()));
      for (const auto& each : itemsOf(relationships)) {
        const auto other =
            ask(*each, isOrigin ? &IRelationship::get_DestinationObject : &IRelationship::get_OriginObject);
        const auto table = query<ITable>(relation);
        links.emplace_back(sizeOf(shapeOf(asset)), valueOf(other, Links::kLabel).lVal, oidOf(other) > originals,
                           table ? valueOf(query<IRow>(each), indexOf(table, u"Weight")).lVal : 0);
      }
    }
    return sorted(links);
  }

  static constexpr ClassRow kRows[] = {{u"PolicyExtension", PolicyExtension::about.clsid, classMaker<PolicyExtension>}};
  const ObjectMap classes{kRows};
  const AssetsOptions extended{.extension = PolicyExtension::about.clsid};
};

class SplitPolicies : public SplitRelationships,
                      public testing::WithParamInterface<std::tuple<bool, bool, SplitKind>> {};

TEST_P(SplitPolicies, ChooseThePieces) {
  const auto [isOrigin, isAttributed, kind] = GetParam();
  for (int32_t policy = vornRSPUseDefault; policy <= vornRSPDuplicateRelated; ++policy) {
    SCOPED_TRACE(policy);
    const Assets assets(extended);
    const Links links(assets,
                      {.isOrigin = isOrigin,
                       .isAttributed = isAttributed,
                       .cardinality = isAttributed ? vornRelCardinalityManyToMany : vornRelCardinalityOneToMany});
    const auto feature = addLoop(assets);
    // The label and the weight of each link. Only a table can hold two links to one object.
    std::vector<std::pair<int32_t, int32_t>> before{{10, isAttributed ? 1 : 0}};
    if (isOrigin || isAttributed) before.emplace_back(20, isAttributed ? 2 : 0);
    if (isAttributed) before.emplace_back(20, 3);
    const Ref<IObject> others[] = {links.addOther(10), links.addOther(20)};
    for (const auto& [label, weight] : before) links.relate(feature, others[label / 20], weight);
    // The policy of the relationship class holds for the origin only.
    links.setPolicy(isOrigin ? policy : vornRSPSmallest);
    if (!isOrigin && policy != vornRSPUseDefault) providePolicy(assets, policy);

    ASSERT_EQ(split(feature, point(2, 0), kind).code, S_OK) << lastError();

    std::vector<int> lengths{8};
    const bool duplicates = policy == vornRSPDuplicateRelated && isOrigin;
    if (policy == vornRSPSmallest) lengths = {1};
    if (policy == vornRSPDelete || (policy == vornRSPIgnore && kind == SplitKind::Replacing)) lengths = {};
    if (duplicates || (policy == vornRSPAll && (isAttributed || !isOrigin))) lengths = {1, 2, 8};
    if (policy == vornRSPIgnore && !isOrigin && !isAttributed) lengths = {1, 2, 8};  // the foreign key is copied
    std::vector<Link> expected;
    for (const int length : lengths)
      for (const auto& [label, weight] : before)
        expected.emplace_back(length, label, duplicates && length != 8, weight);
    EXPECT_EQ(storedLinks(assets, isOrigin, 2), expected);

    std::set<std::u16string> globalIds;
    for (const Ref<IRow>& other : rowsOf(links.others))
      globalIds.emplace(view(valueOf(other, Links::kGlobalId).bstrVal));
    EXPECT_EQ(globalIds.size(), duplicates ? 6u : 2u);
  }
}

INSTANTIATE_TEST_SUITE_P(SplitRelationships, SplitPolicies,
                         testing::Combine(testing::Bool(), testing::Bool(),
                                          testing::Values(SplitKind::Keeping, SplitKind::Replacing)));

TEST_F(SplitRelationships, ThePartsOfACompositeStayWithTheSourceUnlessAPolicyIsSet) {
  for (const auto& [policy, kind, expected] :
       {std::tuple<int32_t, SplitKind, std::vector<Link>>{vornRSPUseDefault, SplitKind::Keeping, {{8, 10, false, 0}}},
        {vornRSPUseDefault, SplitKind::Replacing, {}},
        {vornRSPSmallest, SplitKind::Replacing, {{1, 10, false, 0}}}}) {
    const Assets assets;
    const Links links(assets, {.isComposite = true});
    const auto feature = addLoop(assets);
    links.relate(feature, links.addOther(10));
    links.setPolicy(policy);
    ASSERT_EQ(split(feature, point(2, 0), kind).code, S_OK) << lastError();
    EXPECT_EQ(storedLinks(assets, true, 1), expected);
    EXPECT_EQ(count(links.others), std::ssize(expected));
  }
}

TEST_F(SplitRelationships, AttachmentsSurviveEitherKindOfSplit) {
  for (const SplitKind kind : {SplitKind::Keeping, SplitKind::Replacing}) {
    const Assets assets;
    const attached::Manager manager;
    check(manager.admin->CreateAttachmentStorage(assets.table.get()));
    const auto feature = addLoop(assets);
    manager.add(oidOf(feature), attached::newFile(u"photo.png"));
    ASSERT_EQ(split(feature, point(2, 0), kind).code, S_OK) << lastError();
    for (const Ref<IRow>& piece : rowsOf(assets.table))
      EXPECT_EQ(manager.of({oidOf(piece)}).size(), sizeOf(shapeOf(piece)) == 8 ? 1u : 0u);
  }
}

TEST_F(SplitRelationships, AForeignKeyThatCannotBeNullIsOverwritten) {
  for (const SplitKind kind : {SplitKind::Keeping, SplitKind::Replacing}) {
    const Assets assets;
    const auto foreignKey = newField(u"AssetID", vornFieldTypeInteger);
    check(foreignKey->put_IsNullable(VARIANT_FALSE));
    const auto cables = newTable(assets.workspace, u"Cables",
                                 newFields({newField(u"OBJECTID", vornFieldTypeOID),
                                            newShapeField(u"Shape", vornGeometryPolyline), foreignKey}));
    const auto relation = query<IRelationshipClass4>(newRelation(
        assets.table, cables, {.name = u"Links", .originPrimaryKey = u"OBJECTID", .originForeignKey = u"AssetID"}));
    const auto feature = addLoop(assets);
    const auto cable = query<IFeature>(getRow(cables, insert(cables, {{}, line({{0, 0}, {8, 0}}), 1})));
    ASSERT_EQ(split(cable, point(2, 0), kind).code, S_OK) << lastError();
    EXPECT_EQ(relatedIds(relation, feature).size(), 2u);

    check(relation->put_SplitPolicy(vornRSPDelete));
    EXPECT_LT(split(feature, point(2, 0), kind).code, 0);
    check(relation->put_SplitPolicy(vornRSPSmallest));
    ASSERT_EQ(split(feature, point(2, 0), kind).code, S_OK) << lastError();
    for (const Ref<IRow>& piece : rowsOf(assets.table))
      EXPECT_EQ(relatedIds(relation, piece).size(), sizeOf(shapeOf(piece)) == 1 ? 2u : 0u);
  }
}

TEST_F(SplitRelationships, AClassRelatedToItselfKeepsTheLinksOfBothEnds) {
  const Assets assets;
  const auto feeds = newManyToMany(assets.table, assets.table, u"Feeds", u"FromID", u"ToID");
  const auto before = addLoop(assets), feature = addLoop(assets), after = addLoop(assets);
  check(feeds->CreateRelationship(before.get(), feature.get(), nullptr));
  check(feeds->CreateRelationship(feature.get(), after.get(), nullptr));
  const auto result = split(feature, point(2, 0), SplitKind::Replacing);
  ASSERT_EQ(result.code, S_OK) << lastError();
  const auto longest = result.created.at(1);
  EXPECT_EQ(relatedIds(feeds, before), Oids{oidOf(longest)});
  EXPECT_EQ(relatedIds(feeds, longest), Oids{oidOf(after)});
  EXPECT_EQ(count(query<ITable>(feeds)), 2);
}

TEST_F(SplitRelationships, AnObjectRelatedThroughTwoClassesIsCopiedOnce) {
  const Assets assets;
  const Links links(assets, {});
  const auto second = newRelation(assets.table, links.others,
                                  {.name = u"Second", .originPrimaryKey = u"OBJECTID", .originForeignKey = u"Label"});
  const auto feature = addLoop(assets);
  links.relate(feature, links.addOther(static_cast<int32_t>(oidOf(feature))));
  links.setPolicy(vornRSPDuplicateRelated);
  check(query<IRelationshipClass4>(second)->put_SplitPolicy(vornRSPDuplicateRelated));
  ASSERT_EQ(split(feature, point(2, 0), SplitKind::Replacing).code, S_OK) << lastError();
  EXPECT_EQ(count(links.others), 3);
  EXPECT_EQ(count(links.others, where(u"AssetID = Label AND AssetID > 1")), 3);
}

TEST_F(SplitRelationships, AnUnknownPolicyFailsTheSplit) {
  const Assets assets(extended);
  const Links links(assets, {});
  const auto feature = addLoop(assets);
  links.relate(feature, links.addOther(10));
  providePolicy(assets, 99);
  EXPECT_EQ(split(feature, point(2, 0)).code, E_INVALIDARG);
  EXPECT_EQ(storedLinks(assets, true, 1), (std::vector<Link>{{11, 10, false, 0}}));
}

TEST_F(SplitRelationships, AHostCanMoveThemToOtherFeatures) {
  const Assets assets;
  const Links links(assets, {.isAttributed = true});
  const auto feature = addLoop(assets);
  const auto steps = query<IFeatureEditImpl>(feature);
  links.relate(feature, links.addOther(10), 1);
  links.relate(feature, links.addOther(20), 2);
  links.setPolicy(vornRSPSmallest);
  const Ref<ISet> records = ask(*steps, &IFeatureEditImpl::CollectRelationships);
  EXPECT_EQ(relatedIds(links.relation, feature), Oids{});

  // A record with an unknown policy follows the one before it.
  ask(*records, &ISet::Next);
  check(query<IFeatureRelationshipInfo>(ask(*records, &ISet::Next))->put_Code(99));
  const Rows heirs{feature, assets.add(line({{0, 0}, {3, 0}})), assets.add(line({{0, 0}, {3, 0}}))};
  EXPECT_EQ(steps->RestoreRelationships(nullptr, records.get()), E_INVALIDARG);
  EXPECT_EQ(steps->RestoreRelationships(setOf(Rows{}).get(), records.get()), E_INVALIDARG);
  EXPECT_EQ(steps->RestoreRelationships(setOf(rowsOf(links.others)).get(), records.get()), E_FAIL);
  ASSERT_EQ(steps->RestoreRelationships(setOf(heirs).get(), records.get()), S_OK) << lastError();
  EXPECT_EQ(storedLinks(assets, true, 2), (std::vector<Link>{{3, 10, false, 1}, {3, 20, false, 2}}));
  EXPECT_EQ(relatedIds(links.relation, heirs[1]), (Oids{1, 2}));

  links.relate(feature, links.addOther(30));
  links.setPolicy(vornRSPDelete);
  EXPECT_EQ(ask(*ask(*steps, &IFeatureEditImpl::CollectRelationships), &ISet::get_Count), 0);
  EXPECT_EQ(relatedIds(links.relation, feature), Oids{});
}

}  // namespace
}  // namespace vorn::stored
