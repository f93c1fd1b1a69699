// Filling a replica description from dataset names, on a real workspace.
#include <functional>
#include <memory>

#include <vorn/attachment_tables.h>
#include <vorn/table_capabilities.h>
#include <vorn/versions.h>
#include <vorn/workspace_extensions.h>

#include "core/workspace/data_registration.h"
#include "replicas/replicated_town.h"
#include "support/only_extension.h"
#include "support/overlay.h"

namespace vorn::replicas {
namespace {

// Fills a replica description from lists of dataset names and checks which datasets, relationship
// classes and name mappings come out for an extraction kind. The tests build a ReplicatedTown,
// call Init and compare the result as short text. Init can run again on the same description, and
// the new result replaces the former one. Where the real workspace cannot show a property, an
// overlay answers in its place, and it has to be alive while Init runs.
TEST(ReplicaInitializationTest, TakesTheEligibleDatasetsWithTheirRelationships) {
  const ReplicatedTown it;
  const auto names = listOf(it.fullName(it.roads), it.fullName(it.owners), it.fullName(it.streetOwners));
  constexpr char kAll[] = "Roads(Lanes Streets StreetLanes Rules) Owners StreetOwners";
  // Kinds 3 and 11 need GlobalIDs. Lanes has none, so it drops out and takes along StreetLanes,
  // which relates to it, and Rules, which is a topology of it.
  constexpr char kWithGlobalIds[] = "Roads(Streets) Owners StreetOwners";
  const struct {
    int32_t kind;
    const char *datasets, *mappings;
  } cases[] = {{1, "Lanes Streets Owners | StreetLanes StreetOwners", kAll},
               {2, "Lanes Streets Owners | StreetLanes StreetOwners", kAll},
               {3, "Streets Owners | StreetOwners", kWithGlobalIds},
               {11, "Streets Owners | StreetOwners", kWithGlobalIds}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.kind);
    EXPECT_EQ(it.init(names, each.kind), S_OK) << stored::lastError();
    EXPECT_EQ(it.datasets(), each.datasets);
    EXPECT_EQ(it.mappings(), each.mappings);
  }

  // A change of the model repeats the initialization.
  check(it.init(names, 1));
  EXPECT_EQ(it.description->put_ModelType(vornReplicaModelRestricted), S_OK);
  // Compared with kAll only the topology Rules is gone; the restricted model keeps both
  // relationship classes.
  EXPECT_EQ(it.mappings(), "Roads(Lanes Streets StreetLanes) Owners StreetOwners");
}

TEST(ReplicaInitializationTest, FailsIfNoDatasetIsEligible) {
  const ReplicatedTown it;
  // The list none is not empty: it holds the name of the workspace, which is not a dataset that
  // could be taken.
  const auto lanes = listOf(it.fullName(it.lanes)), none = listOf(it.workspaceName);
  EXPECT_EQ(it.init(none, 1), error::EmptyReplica);
  EXPECT_EQ(it.init(lanes, 3), error::EmptyReplica);
  EXPECT_THAT(stored::lastError(), testing::StartsWith("Can't create empty replica."));
  // The same missing GlobalIDs are reported differently by kind: 3 gives EmptyReplica and 11 gives
  // ReplicaDataMissing.
  EXPECT_EQ(it.init(lanes, 11), error::ReplicaDataMissing);
  // After the failures the description holds no datasets, not a part of the list.
  EXPECT_EQ(it.datasets(), "|");
  EXPECT_EQ(it.description->Init(lanes.get(), nullptr, VARIANT_FALSE, 1), E_FAIL);

  // Empties Roads but leaves the feature dataset itself, so its name still leads somewhere and the
  // error is about its missing content.
  check(query<IDataset>(it.streetLanes)->Delete());
  check(it.rules->Delete());
  check(query<IDataset>(it.lanes)->Delete());
  check(query<IDataset>(it.streets)->Delete());
  EXPECT_EQ(it.init(listOf(it.fullName(it.roads)), 1), error::EmptyFeatureDataset);
}

TEST(ReplicaInitializationTest, LeavesOutATableThatDoesNotOpen) {
  const ReplicatedTown it;
  // The names are taken while both datasets exist, because they are asked from the datasets that
  // are deleted below.
  const auto names = listOf(it.fullName(it.owners), it.fullName(it.streets));
  check(query<IDataset>(it.owners)->Delete());
  EXPECT_EQ(it.init(names, 1), S_OK) << stored::lastError();
  EXPECT_EQ(it.datasets(), "Streets |");
  check(query<IDataset>(it.streets)->Delete());
  EXPECT_TRUE(failed(it.init(names, 1))) << "a feature class must open";
}

// Claims that the table is registered as versioned. The two structs derived from it change one
// answer each, so the cases below differ in a single property.
struct Versioned : Overlay<IVersionedObject> {
  using Overlay::Overlay;
  HRESULT get_Version(IVersion**) noexcept override { return E_NOTIMPL; }
  HRESULT get_IsRegisteredAsVersioned(VARIANT_BOOL* is) noexcept override { return answer(is, true); }
};
struct Unversioned : Versioned {
  using Versioned::Versioned;
  HRESULT get_IsRegisteredAsVersioned(VARIANT_BOOL* is) noexcept override { return answer(is, false); }
};
// Still registered as versioned through the inherited answer, but its edits move to the base
// table. Kinds 3 and 11 refuse that, while 1, 2 and 9 accept it.
struct MovingEditsToBase : Versioned {
  using Versioned::Versioned;
  HRESULT GetRegistration(VARIANT_BOOL* isRegistered, VARIANT_BOOL* movesEditsToBase) noexcept override {
    *isRegistered = *movesEditsToBase = VARIANT_TRUE;
    return S_OK;
  }
};
// EnableArchiving fails here, so Init cannot get past the check by turning archiving on through
// this interface.
struct Unarchived : Overlay<IArchivableObject> {
  using Overlay::Overlay;
  HRESULT get_IsArchiving(VARIANT_BOOL* is) noexcept override { return answer(is, false); }
  HRESULT EnableArchiving(IUnknown*, VARIANT, VARIANT_BOOL) noexcept override { return E_NOTIMPL; }
};
struct ReadOnly : Overlay<IDatasetEditInfo> {
  using Overlay::Overlay;
  HRESULT get_CanEdit(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
  HRESULT get_CanUndo(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
  HRESULT get_CanRedo(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
};

TEST(ReplicaInitializationTest, ChecksWhatAnotherBackEndReports) {
  using Property = std::function<std::shared_ptr<void>(const Ref<ITable>&)>;
  // Builds a factory for an overlay of type T. A shared_ptr<void> made from make_shared<T> still
  // runs the destructor of T, so overlays of unrelated types fit into one table of cases. The
  // type_identity argument carries T, which spares an awkward explicit template call on the
  // lambda.
  const auto having = []<class T>(std::type_identity<T>) -> Property {
    return [](const Ref<ITable>& table) { return std::make_shared<T>(table); };
  };
  const struct {
    const char* name;
    Property property;
    int32_t accessMode;
    std::vector<int32_t> accepted, refused;  // extraction kinds
  } cases[] = {
      {"versioned", having(std::type_identity<Versioned>()), 3, {1, 2, 3, 4, 9, 11}, {}},
      {"unversioned", having(std::type_identity<Unversioned>()), 3, {1, 4, 6}, {2, 3, 9, 11}},
      {"unversioned, mode 2", having(std::type_identity<Unversioned>()), 2, {1, 2, 3, 9, 11}, {}},
      {"moving edits to base", having(std::type_identity<MovingEditsToBase>()), 3, {1, 2, 9}, {3, 11}},
      {"unarchived", having(std::type_identity<Unarchived>()), 3, {1, 2, 3}, {}},
      {"unarchived, mode 1", having(std::type_identity<Unarchived>()), 1, {1}, {2, 3, 11}},
      {"read-only", having(std::type_identity<ReadOnly>()), 3, {1, 4, 6}, {2, 3, 9, 11}},
      {"read-only, mode 1", having(std::type_identity<ReadOnly>()), 1, {1, 2, 3}, {}},
  };
  const ReplicatedTown it;
  const auto owners = listOf(it.fullName(it.owners));
  check(it.description->put_BooleanOption6(VARIANT_TRUE));  // archiving is needed in mode 1
  for (const auto& each : cases) {
    // This variable looks idle but holds the overlay for the whole pass. Without it the kinds
    // below would be checked against the plain table, and at the end of the pass it gives way to
    // the overlay of the next case.
    const auto property = each.property(it.owners);
    check(it.description->put_AccessMode(each.accessMode));
    for (const int32_t kind : each.accepted) EXPECT_EQ(it.init(owners, kind), S_OK) << each.name << kind;
    // The expected error follows from the kind. The unversioned table in mode 3, for example,
    // gives EmptyReplica for 2 and 3, which are below 8, and ReplicaDataMissing for 9 and 11.
    for (const int32_t kind : each.refused)
      EXPECT_EQ(it.init(owners, kind), kind < 8 ? error::EmptyReplica : error::ReplicaDataMissing) << each.name << kind;
  }
}

struct EditedInPlace : Overlay<IDataRegistration> {
  using Overlay::Overlay;
  HRESULT get_DataRegistrationType(vornDataRegistrationType* type) noexcept override {
    return answer(type, vornDataVersionedInPlace);
  }
};

TEST(ReplicaInitializationTest, AcceptsDataThatIsEditedInPlace) {
  const ReplicatedTown it;
  const auto names = listOf(it.fullName(it.owners), it.fullName(it.lanes));
  const EditedInPlace registration(it.owners);
  // The overlays are named variables so that they last until the final check; as temporaries they
  // would be gone before Init runs.
  const ReadOnly owners(it.owners), lanes(it.lanes);
  EXPECT_EQ(it.init(names, 3), S_OK) << "without GlobalIDs or versions";
  EXPECT_EQ(it.datasets(), "Owners |") << "a class in a topology needs an edit session";
}

TEST(ReplicaInitializationTest, ChecksThePrecision) {
  const ReplicatedTown it;
  const auto low = reference(kUtm32);
  // The precision is lowered before the two feature datasets are created with this reference, one
  // in the source and one in the target.
  check(query<ISpatialReferencePrecision>(low)->put_IsHighPrecision(VARIANT_FALSE));
  const auto sketches = stored::newFeatureDataset(it.workspace, u"Sketches", low);
  stored::newClassIn(sketches, u"Plans", vornGeometryPoint);
  // The target now has a class Streets of its own, with low precision, that meets the name of the
  // source class.
  stored::newClassIn(stored::newFeatureDataset(it.target, u"Old", low), u"Streets", vornGeometryPolyline);

  // The list plans names the feature dataset Sketches, which stands for its class Plans.
  const auto streets = listOf(it.fullName(it.streets)), plans = listOf(it.fullName(sketches));
  // Low precision in the source is refused for kind 3 but accepted for kind 2.
  EXPECT_EQ(it.init(plans, 3), error::LowPrecisionReplica);
  EXPECT_EQ(it.init(plans, 2), S_OK);
  // With the schema reused, the rows would go into the existing low precision Streets, so this
  // fails. Without reuse the class gets a free name in the target, Streets_1, and the old one does
  // not matter.
  EXPECT_EQ(it.init(streets, 2, true), error::LowPrecisionDataset);
  EXPECT_EQ(it.init(streets, 2, false), S_OK);
  EXPECT_EQ(it.mappings(), "Streets>Streets_1");
}

TEST(ReplicaInitializationTest, RestrictsTheFeatureTypesOfASimpleModel) {
  const ReplicatedTown it;
  it.classInRoads(u"Labels", true, 11);
  it.classInRoads(u"Dimensions", true, 13);
  const auto names = listOf(it.fullName(it.roads));
  const auto options = query<ISyncDataOptionsImpl>(it.description);
  check(it.description->put_ModelType(vornReplicaModelRestricted));
  const char* const datasets[] = {"Streets |", "Labels Streets |", "Dimensions Streets |",
                                  "Dimensions Labels Streets |"};
  // The flags are also the index into the expected texts. Bit 0 lets in feature type 11 and bit 1
  // type 13, so 2 gives "Dimensions Streets |" and 3 gives both. They are set before Init because
  // Init applies them. Lanes is missing throughout, since kind 3 needs GlobalIDs.
  for (int64_t flags = 0; flags < 4; ++flags) {
    check(options->put_SyncDataOptions(flags));
    EXPECT_EQ(it.init(names, 3), S_OK);
    EXPECT_EQ(it.datasets(), datasets[flags]);
  }
}

TEST(ReplicaInitializationTest, GrowsWithFurtherNames) {
  const ReplicatedTown it;
  const auto names = listOf(it.fullName(it.roads));
  // Names can be added only to an initialized description. Adding names it already covers changes
  // nothing and returns S_FALSE.
  EXPECT_EQ(it.description->AddSourceNames(names.get()), E_FAIL);
  check(it.init(names, 3));
  EXPECT_EQ(it.description->AddSourceNames(names.get()), S_FALSE);

  // Signs is created after Init, so the description does not know it yet although its feature
  // dataset is a source.
  const auto signs = it.classInRoads(u"Signs", true);
  EXPECT_EQ(
      it.description->AddSourceNames(listOf(it.fullName(it.streets), it.fullName(it.owners), it.fullName(signs)).get()),
      S_OK);
  EXPECT_EQ(it.mappings(), "Roads(Streets Signs) Owners");
  EXPECT_EQ(it.datasets(), "Streets Signs Owners |");
  // The description extends the very list that was passed to Init. It now holds Roads and Owners;
  // Streets and Signs are covered by Roads. The enumerator keeps a position, so it is rewound
  // before counting.
  check(names->Reset());
  EXPECT_EQ(itemsOf(names).size(), 2u) << "Roads stands for Signs";
}

TEST(ReplicaInitializationTest, LeavesOutThePrivateClassesOfOtherDatasets) {
  const ReplicatedTown it;
  Ref<IFeatureClass> dirtyAreas;
  // The fixture does not create this class by name; it comes into being with another dataset. Kind
  // 1 takes it when it is listed, kind 2 leaves it out.
  check(query<IWorkspaceOpen>(it.workspace)->OpenFeatureClass(BString(u"T_1_DirtyAreas"), dirtyAreas.out()));
  const auto names = listOf(it.fullName(it.owners), it.fullName(dirtyAreas));
  check(it.description->put_ModelType(vornReplicaModelRestricted));
  check(it.init(names, 1));
  EXPECT_EQ(it.datasets(), "Owners T_1_DirtyAreas |");
  check(it.init(names, 2));
  EXPECT_EQ(it.datasets(), "Owners |");
}

TEST(ReplicaInitializationTest, TargetsTheVersionOfTheWorkspace) {
  // Makes the target workspace claim to be the version Draft.
  struct Version : Overlay<IWorkspaceVersion> {
    using Overlay::Overlay;
    HRESULT get_VersionName(BSTR* name) noexcept override { return answer(name, u"Draft"); }
    HRESULT Discard() noexcept override { return E_NOTIMPL; }
  };
  const ReplicatedTown it;
  const Version version(it.target);
  const auto given = it.fullName(it.target), owners = it.fullName(it.owners);
  for (const int32_t kind : {2, 3}) {
    check(it.description->Init(listOf(owners).get(), given.get(), VARIANT_FALSE, kind));
    const auto target =
        ask(*query<IReplicaDescriptionImpl>(it.description), &IReplicaDescriptionImpl::get_TargetWorkspaceName);
    EXPECT_EQ(target == given, kind != 3) << "it is replaced by the full name of the version";
  }
}

// A workspace extension that needs the table Owners.
struct OwnersExtension final : Implements<OwnersExtension, IWorkspaceExtension, IWorkspaceDatasetExtensionTransfer> {
  static constexpr ClassInfo about{};
  explicit OwnersExtension(Ref<IName> owners) : owners(std::move(owners)) {}
  HRESULT get_Name(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_GUID(IUID**) noexcept override { return E_NOTIMPL; }
  HRESULT GetPrivateDatasetNames(vornDatasetType, IEnumBSTR** names) noexcept override { return clearOut(names); }
  HRESULT GetOtherTableNames(IEnumBSTR** names) noexcept override { return clearOut(names); }
  // Answers a null target with an error, so Owners can appear below only if Init passes a
  // workspace, even though the target is a document.
  HRESULT AddNameMappings(IEnumNameMapping* mappings, IWorkspace* target) noexcept override {
    return target ? query<INameMappingEdit>(mappings)->Add(owners.get(), -1) : E_POINTER;
  }
  const Ref<IName> owners;
};

TEST(ReplicaInitializationTest, MapsNamesForADocument) {
  const ReplicatedTown it;
  const auto document = query<IXMLReplicaDescription>(it.description);
  const auto init = [&](const Ref<IEnumName>& names) {
    return document->Init(names.get(), BString(u"town.xml"), VARIANT_FALSE, VARIANT_TRUE, 10);
  };
  EXPECT_EQ(init(listOf(it.fullName(it.streets), it.fullName(it.owners))), S_OK);
  // StreetOwners is not among the names, but both of its ends are.
  EXPECT_EQ(it.datasets(), "Streets Owners | StreetOwners");
  EXPECT_EQ(ask(*document, &IXMLReplicaDescription::get_XmlSource).view(), u"town.xml");
  EXPECT_TRUE(ask(*document, &IXMLReplicaDescription::get_XmlOption2));

  // The extension must be in place before the next Init. It adds Owners to the mappings, and
  // Owners becomes a dataset, but StreetOwners does not follow as it did above.
  const OnlyExtension extension(it.workspace, make<OwnersExtension, IWorkspaceExtension>(it.fullName(it.owners)));
  EXPECT_EQ(init(listOf(it.fullName(it.streets))), S_OK);
  EXPECT_EQ(it.datasets(), "Streets Owners |");
}

}  // namespace
}  // namespace vorn::replicas
