// Splits in classes that have interfaces which a stored class lacks, or that lack some of its interfaces.
#include <set>

#include <vorn/back_end.h>
#include <vorn/data_elements.h>
#include <vorn/row_owner.h>
#include <vorn/streams.h>

#include "core/tables/dataset_defaults.h"
#include "splits/assets.h"
#include "support/class_stubs.h"
#include "support/forwarding.h"

namespace vorn::stored {
namespace {

using Calls = std::vector<std::string>;

// Adds the optional interfaces to a stored class, and serves as its own membership.
class HostClass final
    : public Implements<HostClass, TableStubs, IFeatureServiceClass, IDatasetRegistration, IIdentityKeepingMembership,
                        IClassSplitMode, ISpecialDatasetSplit, IEditorTrackedClass, IClassRowNotify, DatasetDefaults<>,
                        Extends<Forwarding<ITable>>> {
 public:
  static constexpr ClassInfo about{.name = u"HostClass"};
  explicit HostClass(Ref<ITable> inner) : Implements(std::move(inner)) {}

  std::vector<Guid> hidden{IFeatureServiceClass::iid, IIdentityKeepingMembership::iid, IEditorTrackedClass::iid};
  bool splitsFeatures = false;
  int32_t splitMode = 1;
  Calls calls;
  std::string failing;

  bool findInterface(const Guid& iid, void** out) noexcept override {
    if (std::ranges::count(hidden, iid) == 0) return Implements::findInterface(iid, out);
    *out = nullptr;
    return true;
  }
  HRESULT InternalQueryInterface(const Guid& iid, void** out) noexcept override {
    return std::ranges::count(hidden, iid) ? E_NOINTERFACE : Forwarding::InternalQueryInterface(iid, out);
  }

  // Makes this object the table of a stored feature.
  Ref<IFeature> adopt(const Ref<IFeature>& feature) {
    const auto values = create<IByteBufferStream>(CLSID_MemoryStream);
    check(query<IRowSetup>(feature)->CopyValuesTo(values.get()));
    check(query<IRowSetup>(feature)->Setup(this, Assets::kOid, values.get(), fieldsOf(inner_).get()));
    check(query<IFeatureSetup>(feature)->SetShapeFieldIndex(Assets::kShape));
    return feature;
  }

  HRESULT get_SplitsFeatures(VARIANT_BOOL* splits) noexcept override { return answer(splits, splitsFeatures); }
  HRESULT SplitWithAttributes(IFeature*, IGeometry*, ISet**) noexcept override { return record("service keeps"); }
  HRESULT Split(IFeature*, IGeometry*, ISet**) noexcept override { return record("service replaces"); }

  HRESULT get_IsHidden(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT get_RegistrationID(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_ItemUUID(Guid*) noexcept override { return E_NOTIMPL; }
  HRESULT put_ItemUUID(const Guid&) noexcept override { return E_NOTIMPL; }
  HRESULT get_Description(IUnknown** description) noexcept override {
    const auto element = create<IClassElement>(CLSID_FeatureClassDataElement);
    const std::vector<Ref<IUnknown>> memberships{create<IUnknown>(CLSID_TopologyMembership), controlling()};
    check(element->putref_ControllerMemberships(collectionOf<IArray>(CLSID_Array, memberships).get()));
    return answer(description, element);
  }
  HRESULT get_SplitMode(int32_t* mode) noexcept override { return answer(mode, splitMode); }
  HRESULT GetFieldNames(BSTR* creator, BSTR*, BSTR*, BSTR*) noexcept override { return answer(creator, u"Cost"); }

  HRESULT InitLocationReferencing(IFeature*) noexcept override { return record("init"); }
  HRESULT SplitForUtilityNetwork(IGeometry*, IFeature*, ISet* set) noexcept override { return record("network", set); }
  HRESULT SplitCOGOAttributes(ISet* set) noexcept override { return record("cogo", set); }
  HRESULT SplitForParcelDataset(ISet* set) noexcept override { return record("parcels", set); }
  HRESULT SplitForLocationReferencingDataset(IGeometry*, IFeature*, ISet* set) noexcept override {
    return record("location", set);
  }

  HRESULT OnStoring(IRow*) noexcept override { return record("store"); }
  HRESULT OnCreating(IRow*) noexcept override { return S_OK; }
  HRESULT OpenBracket(IRow*) noexcept override { return S_FALSE; }
  HRESULT CloseBracket(IRow*) noexcept override { return S_OK; }

  HRESULT get_Workspace(IWorkspace** out) noexcept override { return query<IDataset>(inner_)->get_Workspace(out); }
  HRESULT get_Name(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_FullName(IName**) noexcept override { return E_NOTIMPL; }
  HRESULT get_Type(vornDatasetType*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Category(BSTR*) noexcept override { return E_NOTIMPL; }

 private:
  // Appends the ObjectIDs of the features to the name of the call.
  HRESULT record(const std::string& call, ISet* features = nullptr) {
    calls.push_back(call);
    for (const auto& each : itemsOf(Ref<ISet>(features)))
      calls.back() += " " + std::to_string(oidOf(query<IRow>(each)));
    return call == failing ? E_ABORT : S_OK;
  }
};

class SplitInHostClass : public testing::Test {
 protected:
  void show(const Guid& iid) { std::erase(host->hidden, iid); }
  HRESULT splitBy(SplitKind kind) { return split(feature, point(2, 0), kind).code; }

  const Assets assets;
  const Ref<HostClass> host = make<HostClass, HostClass>(assets.table);
  const Ref<IFeature> feature = host->adopt(assets.add(line({{0, 0}, {8, 0}})));
  const std::vector<double> unsplit{100};
};

TEST_F(SplitInHostClass, SpecialDatasetsAreNotifiedInOrderAndCanCancelTheSplit) {
  host->failing = "network";
  EXPECT_EQ(splitBy(SplitKind::Keeping), E_ABORT);
  EXPECT_EQ(host->calls.size(), 3u);
  EXPECT_EQ(assets.costs(), unsplit);

  host->failing.clear();
  host->calls.clear();
  const auto result = split(feature, point(2, 0));
  ASSERT_EQ(result.code, S_OK) << lastError();
  const std::string id = std::to_string(oidOf(result.created.at(0)));
  EXPECT_EQ(host->calls,
            (Calls{"init", "store", "network " + id, "cogo 1 " + id, "parcels 1 " + id, "location " + id}));
}

TEST_F(SplitInHostClass, AServiceThatSplitsItsFeaturesDoesAllTheWork) {
  show(IFeatureServiceClass::iid);
  host->splitsFeatures = true;
  for (const auto& [kind, call] :
       {std::pair{SplitKind::Keeping, "service keeps"}, {SplitKind::Replacing, "service replaces"}}) {
    host->failing = call;
    EXPECT_EQ(splitBy(kind), E_ABORT);
  }
  EXPECT_EQ(host->calls.size(), 2u);
  EXPECT_EQ(assets.costs(), unsplit);
}

TEST_F(SplitInHostClass, SomeClassesRefuseToReplaceAFeature) {
  const Links links(assets, {.isComposite = true});
  links.setPolicy(vornRSPDuplicateRelated);
  show(IFeatureServiceClass::iid);
  EXPECT_EQ(splitBy(SplitKind::Replacing), error::NotOnFeatureServices);
  show(IIdentityKeepingMembership::iid);
  EXPECT_EQ(splitBy(SplitKind::Replacing), error::DatasetTypeUnsupported);
  host->splitMode = 2;
  EXPECT_EQ(splitBy(SplitKind::ByClassMode), error::DatasetTypeUnsupported);
  host->splitMode = 1;
  EXPECT_EQ(splitBy(SplitKind::ByClassMode), S_OK) << lastError();
}

TEST_F(SplitInHostClass, EditorTrackingFieldsIgnoreTheirPolicy) {
  show(IEditorTrackedClass::iid);
  ASSERT_EQ(splitBy(SplitKind::Keeping), S_OK) << lastError();
  EXPECT_EQ(assets.costs(), (std::vector<double>{100, 100}));
}

TEST_F(SplitInHostClass, NoValuesAreSharedWithoutTheServicesOfAFeatureClass) {
  host->hidden.push_back(IFeatureClassImpl::iid);
  const auto target = query<IFeature>(createRow(assets.table, {{}, line({{0, 0}, {2, 0}})}));
  EXPECT_EQ(query<IFeatureEdit2>(feature)->SplitAttributesInto(target.get()), S_FALSE);
  EXPECT_EQ(valueOf(target, Assets::kName).vt, VT_EMPTY);

  ASSERT_EQ(splitBy(SplitKind::Keeping), S_OK) << lastError();
  EXPECT_EQ(count(assets.table, where(u"Name = 'Main' AND Cost > 0")), 2) << "but a split must not lose them";
}

TEST_F(SplitInHostClass, AFailedSplitIsTakenBackWithoutAWorkspaceThatRollsBack) {
  const Links links(assets, {.isAttributed = true});
  links.relate(feature, links.addOther(10), 5);
  links.setPolicy(vornRSPDelete);
  host->hidden.push_back(IDataset::iid);
  host->failing = "store";
  EXPECT_EQ(splitBy(SplitKind::Keeping), E_ABORT);
  EXPECT_EQ(assets.costs(), unsplit);
  EXPECT_EQ(sizeOf(shapeOf(feature)), 8);
  EXPECT_EQ(count(query<ITable>(links.relation), where(u"AssetID = 1 AND Weight = 5 AND RID > 1")), 1);
}

// A host's own feature class, which aggregates the feature and objects to every split.
class Indivisible final : public Implements<Indivisible, IFeatureEvents, Extends<Aggregating>> {
 public:
  static constexpr ClassInfo about{.name = u"Indivisible"};
  Indivisible() : Implements(CLSID_Feature) {}
  HRESULT OnMerge() noexcept override { return S_OK; }
  HRESULT OnSplit() noexcept override { return E_ABORT; }
  HRESULT OnInitShape() noexcept override { return S_OK; }
};

TEST_F(SplitInHostClass, TheHookOfAnAggregatingFeatureCanCancelTheSplit) {
  constexpr int32_t kFieldCount = Assets::kOwner + 1;
  auto* slots = static_cast<RowValueSlot*>(CoTaskMemAlloc(kFieldCount * sizeof(RowValueSlot)));
  for (int32_t index = 0; index < kFieldCount; ++index) slots[index] = {valueOf(feature, index).detach(), 0, 0};
  const auto values = create<IByteBufferStream>(CLSID_MemoryStream);
  check(values->PutBuffer(slots, kFieldCount * sizeof(RowValueSlot), false));
  const auto outer = query<IFeature>(make<Indivisible, IFeatureEvents>());
  check(query<IRowSetup>(outer)->Setup(assets.table.get(), Assets::kOid, values.get(), fieldsOf(assets.table).get()));
  check(query<IFeatureSetup>(outer)->SetShapeFieldIndex(Assets::kShape));
  EXPECT_EQ(split(outer, point(2, 0)).code, E_ABORT);
  EXPECT_EQ(assets.costs(), unsplit);
}

}  // namespace
}  // namespace vorn::stored
