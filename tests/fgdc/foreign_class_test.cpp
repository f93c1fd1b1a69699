// Feature classes of other kinds of workspace, whose types a stored class cannot have.
#include "core/tables/dataset_defaults.h"
#include "fgdc/synchronizing.h"
#include "support/class_stubs.h"
#include "support/forwarding.h"

namespace vorn::documents {
namespace {

// Plain integers keep a case down to three numbers. ForeignClass casts the first two to their
// enums without a check and returns the third as it is, so the synchronizer sees exactly what the
// case lists.
struct ForeignTypes {
  int32_t dataset, shape, feature;
};

// Takes its fields and its membership in a topology from a stored class, and has no index.
class ForeignClass final
    : public Implements<ForeignClass, ClassStubs<IFeatureClass>, DatasetDefaults<DatasetResults{E_NOTIMPL}>,
                        Extends<Forwarding<IFeatureClass>>> {
 public:
  static constexpr ClassInfo about{.name = u"ForeignClass"};
  ForeignClass(Ref<IFeatureClass> stored, ForeignTypes types) : Implements(std::move(stored)), types_(types) {}

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, u"Foreign"); }
  HRESULT get_Type(vornDatasetType* type) noexcept override { return answer(type, vornDatasetType(types_.dataset)); }
  HRESULT get_ShapeType(vornGeometryType* type) noexcept override {
    return answer(type, vornGeometryType(types_.shape));
  }
  HRESULT get_FeatureType(int32_t* type) noexcept override { return answer(type, types_.feature); }
  HRESULT get_Indexes(IIndexes** indexes) noexcept override { return answer(indexes, create<IIndexes>(CLSID_Indexes)); }
  HRESULT get_Fields(IFields** fields) noexcept override { return inner_->get_Fields(fields); }
  HRESULT get_ShapeFieldName(BSTR* name) noexcept override { return inner_->get_ShapeFieldName(name); }
  HRESULT get_ObjectClassID(int32_t* id) noexcept override { return inner_->get_ObjectClassID(id); }
  HRESULT FeatureCount(IQueryFilter*, int64_t* count) noexcept override { return answer(count, 0); }

  HRESULT get_FullName(IName**) noexcept override { return E_NOTIMPL; }
  HRESULT get_Category(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Workspace(IWorkspace**) noexcept override { return E_NOTIMPL; }
  HRESULT get_RelationshipClasses(int32_t, IEnumRelationshipClass**) noexcept override { return E_NOTIMPL; }
  HRESULT get_AliasName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_AreaField(IField**) noexcept override { return E_NOTIMPL; }
  HRESULT get_LengthField(IField**) noexcept override { return E_NOTIMPL; }
  HRESULT get_FeatureDataset(IFeatureDataset**) noexcept override { return E_NOTIMPL; }
  HRESULT CreateFeature(IFeature**) noexcept override { return E_NOTIMPL; }
  HRESULT GetFeature(int64_t, IFeature**) noexcept override { return E_NOTIMPL; }
  HRESULT GetFeatures(VARIANT, VARIANT_BOOL, IFeatureCursor**) noexcept override { return E_NOTIMPL; }
  HRESULT get_FeatureClassID(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT CreateFeatureBuffer(IFeatureBuffer**) noexcept override { return E_NOTIMPL; }
  HRESULT Search(IQueryFilter*, VARIANT_BOOL, IFeatureCursor**) noexcept override { return E_NOTIMPL; }
  HRESULT Update(IQueryFilter*, VARIANT_BOOL, IFeatureCursor**) noexcept override { return E_NOTIMPL; }
  HRESULT Insert(VARIANT_BOOL, IFeatureCursor**) noexcept override { return E_NOTIMPL; }
  HRESULT Select(IQueryFilter*, vornSelectionType, vornSelectionOption, IWorkspace*,
                 ISelectionSet**) noexcept override {
    // Like the other members that return E_NOTIMPL, this one marks what the synchronizer must do
    // without: update expects S_OK, so a synchronizer that passed on such a failure would fail the
    // test.
    return E_NOTIMPL;
  }

 private:
  const ForeignTypes types_;
};

using ForeignClassTest = Synchronizing;

// Single spaces join the three parts, so an empty part stays visible: "001  Simple" has no object
// code, and "004 003 " ends in a space because 13 yields no feature type. The numbers work
// together: shape 1 gives the object code 004 with dataset type 7, but 003 with 38.
TEST_F(ForeignClassTest, ItsTypesDecideTheCodes) {
  const stored::Roads roads(workspace);
  // The topology level, the geometric object code and the feature type.
  const std::tuple<ForeignTypes, bool, const char*> cases[] = {
      {{7, 1, 7}, false, "003 004 Simple Junction"},
      {{19, 13, 8}, true, "003 003 Simple Edge"},
      {{33, 3, 10}, false, "003 002 Complex Edge"},
      {{22, 9, 1}, false, "004 005 Simple"},
      {{38, 1, 13}, false, "004 003 "},
      {{14, 9, 11}, false, "005 004 Annotation"},
      {{20, 7, 12}, false, "005 004 "},
      {{20, 4, 11}, true, "004 002 Annotation"},
      {{5, 7, 1}, false, "001  Simple"},
  };
  // Streets are in the topology and junctions are not, so the flag picks the class whose
  // membership is borrowed. With dataset type 20, membership goes with level 004 instead of 005,
  // whereas type 19 has 003 despite it.
  for (const auto& [types, isInTopology, expected] : cases) {
    // The cases share one document, so each has to replace what the previous one wrote. A leftover
    // term would show in the comparison, since text joins several matches with commas.
    update("FeatureClass", make<ForeignClass, IFeatureClass>(isInTopology ? roads.streets : roads.junctions, types));
    EXPECT_EQ(text("//TopoLevCd/@value") + ' ' + text("//GeoObjTypCd/@value") + ' ' + text("//efeatyp"), expected);
    // get_Indexes hands out a newly created collection without entries, hence no spatial index,
    // whatever the types are.
    EXPECT_EQ(text("//spindex"), "FALSE");
  }
}

}  // namespace
}  // namespace vorn::documents
