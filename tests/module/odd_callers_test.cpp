// Hosts that pass objects which contain themselves, or which report a success without its value.
#include <vorn/class_ids.h>
#include <vorn/collections.h>
#include <vorn/cursors.h>
#include <vorn/dataset_names.h>
#include <vorn/id_sets.h>
#include <vorn/memory_relationships.h>
#include <vorn/names.h>
#include <vorn/schema.h>
#include <vorn/serialize.h>

#include "framework/documents/document.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "support/class_samples.h"
#include "support/class_stubs.h"

namespace vorn {
namespace {

TEST(OddCallersTest, ObjectsThatContainThemselvesAreRefused) {
  const auto properties = made<IPropertySet>(CLSID_PropertySet);
  const BString key(u"self");
  const Variant itself(properties);
  check(properties->SetProperty(key, &itself));
  EXPECT_EQ(query<IClone>(properties)->Clone(Ref<IClone>().out()), E_FAIL);
  VARIANT_BOOL equal = VARIANT_TRUE;
  const auto other = made<IPropertySet>(CLSID_PropertySet);
  const Variant another(other);
  check(other->SetProperty(key, &another));
  static_cast<void>(query<IClone>(properties)->IsEqual(query<IClone>(other).get(), &equal));
  EXPECT_FALSE(equal);
  check(properties->RemoveProperty(key));
  check(other->RemoveProperty(key));

  const auto value = made<ICodedValue>(CLSID_XMLCodedValue);
  const Variant code(value), none;
  std::u16string json;
  check(value->put_Code(&code));
  EXPECT_TRUE(failed(saveJson(value.get(), nullptr, json)));
  check(value->put_Code(&none));

  for (const Guid& kind : {CLSID_FeatureClassName, CLSID_TopologyName}) {
    const auto name = made<IDatasetName>(kind);
    const auto put = [&](IDatasetName* dataset) {
      const auto topology = query<ITopologyName>(name);
      return topology ? topology->put_FeatureDatasetName(dataset)
                      : query<IFeatureClassName>(name)->put_FeatureDatasetName(dataset);
    };
    check(put(name.get()));
    EXPECT_EQ(query<IName>(name)->Open(Ref<IUnknown>().out()), E_FAIL);
    check(put(nullptr));
  }

  const auto relation = made<IMemoryRelationshipClassName>(CLSID_MemoryRelationshipClassName);
  const auto put = [&](IName* name) {
    check(relation->putref_OriginClassName(name));
    check(relation->putref_DestinationClassName(name));
  };
  put(query<IName>(relation).get());
  EXPECT_NE(query<IName>(relation)->Open(Ref<IUnknown>().out()), S_OK);
  put(nullptr);
}

// Its methods succeed, but return nothing.
struct SilentSet final : Implements<SilentSet, IFIDSet> {
  static constexpr ClassInfo about{.name = u"SilentSet"};
  HRESULT Add(int64_t) noexcept override { return S_OK; }
  HRESULT Delete(int64_t) noexcept override { return S_OK; }
  HRESULT Find(int64_t, VARIANT_BOOL*) noexcept override { return S_OK; }
  HRESULT Next(int64_t*) noexcept override { return S_OK; }
  HRESULT Reset() noexcept override { return S_OK; }
  HRESULT Count(int64_t*) noexcept override { return S_OK; }
  HRESULT RemoveAll() noexcept override { return S_OK; }
  HRESULT get_IDs(IEnumIDs**) noexcept override { return S_OK; }
};
struct SilentTable final : Implements<SilentTable, ClassStubs<ITable>> {
  static constexpr ClassInfo about{.name = u"SilentTable"};
  HRESULT get_Fields(IFields**) noexcept override { return S_OK; }
  HRESULT CreateRow(IRow**) noexcept override { return S_OK; }
  HRESULT GetRow(int64_t, IRow**) noexcept override { return S_OK; }
  HRESULT GetRows(VARIANT, VARIANT_BOOL, ICursor**) noexcept override { return S_OK; }
  HRESULT CreateRowBuffer(IRowBuffer**) noexcept override { return S_OK; }
  HRESULT UpdateSearchedRows(IQueryFilter*, IRowBuffer*) noexcept override { return S_OK; }
  HRESULT DeleteSearchedRows(IQueryFilter*) noexcept override { return S_OK; }
  HRESULT RowCount(IQueryFilter*, int64_t*) noexcept override { return S_OK; }
  HRESULT Search(IQueryFilter*, VARIANT_BOOL, ICursor**) noexcept override { return S_OK; }
  HRESULT Update(IQueryFilter*, VARIANT_BOOL, ICursor**) noexcept override { return S_OK; }
  HRESULT Insert(VARIANT_BOOL, ICursor**) noexcept override { return S_OK; }
  HRESULT Select(IQueryFilter*, vornSelectionType, vornSelectionOption, IWorkspace*,
                 ISelectionSet**) noexcept override {
    return S_OK;
  }
};

TEST(OddCallersTest, SuccessWithoutAValueIsAFailure) {
  const auto silent = make<SilentSet, IFIDSet>();
  Ref<IFIDSet> result;
  EXPECT_EQ(made<IFIDSetOperator>(CLSID_FIDSet)->Union(silent.get(), result.out()), E_POINTER);
  EXPECT_EQ(
      made<IObjectCursorImpl>(CLSID_ObjectCursor)->Setup(make<SilentTable, ITable>().get(), VARIANT_TRUE, nullptr),
      E_POINTER);
}

}  // namespace
}  // namespace vorn
