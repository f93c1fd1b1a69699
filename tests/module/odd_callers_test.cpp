// Hosts that pass objects which contain themselves, or which report a success without its value.
#include <vorn/class_ids.h>
#include <vorn/collections.h>
#include <vorn/cursors.h>
#include <vorn/dataset_names.h>
#include <vorn/errors.h>
#include <vorn/memory_relationships.h>
#include <vorn/names.h>
#include <vorn/record_sets.h>
#include <vorn/rows.h>
#include <vorn/schema.h>
#include <vorn/serialize.h>
#include <vorn/streams.h>

#include "core/tables/cursors.h"
#include "core/tables/row_copy.h"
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
  // A copy would have to copy the set inside the set without end, so Clone must give up with an
  // error instead of exhausting the stack.
  EXPECT_EQ(query<IClone>(properties)->Clone(Ref<IClone>().out()), E_FAIL);
  VARIANT_BOOL equal = VARIANT_TRUE;
  const auto other = made<IPropertySet>(CLSID_PropertySet);
  const Variant another(other);
  check(other->SetProperty(key, &another));
  // Each set contains itself, so comparing them never reaches a difference or an end. The result
  // code is left open, but equal starts as true and must not stay so.
  static_cast<void>(query<IClone>(properties)->IsEqual(query<IClone>(other).get(), &equal));
  EXPECT_FALSE(equal);
  // A set that holds a reference to itself would never be freed, so the test breaks both circles
  // before it leaves.
  check(properties->RemoveProperty(key));
  check(other->RemoveProperty(key));

  const auto value = made<ICodedValue>(CLSID_XMLCodedValue);
  const Variant code(value), none;
  std::u16string json;
  check(value->put_Code(&code));
  // The code of the value is the value itself, so writing it out would nest without end.
  EXPECT_TRUE(failed(saveJson(value.get(), nullptr, json)));
  // An empty code replaces the reference to itself, which lets the object be freed.
  check(value->put_Code(&none));

  for (const Guid& kind : {CLSID_FeatureClassName, CLSID_TopologyName}) {
    const auto name = made<IDatasetName>(kind);
    // The two kinds of name take their feature dataset through different interfaces. The topology
    // interface is tried first, and a name without it is treated as a feature class name.
    const auto put = [&](IDatasetName* dataset) {
      const auto topology = query<ITopologyName>(name);
      return topology ? topology->put_FeatureDatasetName(dataset)
                      : query<IFeatureClassName>(name)->put_FeatureDatasetName(dataset);
    };
    // The name becomes its own feature dataset, so opening it would first require opening itself.
    // Setting null afterwards releases that reference.
    check(put(name.get()));
    EXPECT_EQ(query<IName>(name)->Open(Ref<IUnknown>().out()), E_FAIL);
    check(put(nullptr));
  }

  const auto relation = made<IMemoryRelationshipClassName>(CLSID_MemoryRelationshipClassName);
  const auto put = [&](IName* name) {
    check(relation->putref_OriginClassName(name));
    check(relation->putref_DestinationClassName(name));
  };
  // The relationship is its own origin and its own destination. Any result but S_OK will do, as
  // long as Open returns.
  put(query<IName>(relation).get());
  EXPECT_NE(query<IName>(relation)->Open(Ref<IUnknown>().out()), S_OK);
  put(nullptr);
}

// A cursor that describes its fields but is at its end from the start. It lets a test supply
// fields through a cursor without having any rows.
struct SilentCursor final : Implements<SilentCursor, ReadingCursor> {
  static constexpr ClassInfo about{.name = u"SilentCursor"};
  explicit SilentCursor(Ref<IFields> fields) : described(std::move(fields)) {}
  IFields* fields() const noexcept { return described.get(); }
  Ref<IRow> nextRow() noexcept { return nullptr; }
  const Ref<IFields> described;
};

// Returns the given fields and cursor with S_OK, even if they are null.
struct SilentTable final : Implements<SilentTable, TableStubs> {
  static constexpr ClassInfo about{.name = u"SilentTable"};
  explicit SilentTable(Ref<IFields> fields, Ref<ICursor> cursor = {})
      : fields(std::move(fields)), cursor(std::move(cursor)) {}
  HRESULT get_Fields(IFields** out) noexcept override { return answer(out, fields); }
  HRESULT Search(IQueryFilter*, VARIANT_BOOL, ICursor** out) noexcept override { return answer(out, cursor); }
  const Ref<IFields> fields;
  const Ref<ICursor> cursor;
};

// Reports `count` fields, but returns none of them.
struct SilentFields final : Implements<SilentFields, IFields, IFieldsInfo> {
  static constexpr ClassInfo about{.name = u"SilentFields"};
  explicit SilentFields(bool hasMap, int32_t count = 1) : hasMap(hasMap), count(count) {}
  HRESULT get_FieldCount(int32_t* out) noexcept override { return answer(out, count); }
  // Claims success without touching the output, so a caller that trusts the result alone goes on
  // with whatever its pointer held before.
  HRESULT get_Field(int32_t, IField**) noexcept override { return S_OK; }
  HRESULT FindField(BSTR, int32_t*) noexcept override { return S_OK; }
  HRESULT FindFieldByAliasName(BSTR, int32_t*) noexcept override { return S_OK; }
  HRESULT FindFieldWithSyntax(ISQLSyntax*, BSTR, int32_t*) noexcept override { return S_OK; }
  // The map is the single member slot, whatever count says. Without a map the answer is null,
  // still with S_OK.
  HRESULT get_FieldMap(int32_t** map) noexcept override { return *map = hasMap ? &slot : nullptr, S_OK; }
  HRESULT get_ValueTypes(uint32_t** types) noexcept override { return *types = &type, S_OK; }
  HRESULT ResetFieldMap() noexcept override { return S_OK; }
  // Answers null even for indexes below count, which is how a row comes to have a field number
  // without a field.
  IField* PeekField(int32_t) const noexcept override { return nullptr; }

  const bool hasMap;
  const int32_t count;
  int32_t slot = 0;
  uint32_t type = VT_I4;
};

TEST(OddCallersTest, ARowRefusesFieldsThatAreMissing) {
  const auto setUp = [](const Ref<IRowSetup>& row, bool hasMap) {
    // Describes one value, the integer 5. detach() gives the variant up to the slot, so the
    // temporary does not clear it at the end of the statement. The memory is left to the stream
    // and is not freed here.
    const auto slots = new (CoTaskMemAlloc(sizeof(RowValueSlot))) RowValueSlot{Variant(5).detach(), 0, 0};
    const auto values = made<IByteBufferStream>(CLSID_MemoryStream);
    check(values->PutBuffer(slots, sizeof *slots, false));
    return row->Setup(nullptr, -1, values.get(), make<SilentFields, IFields>(hasMap).get());
  };
  // Setup needs the field map and refuses fields that report success with a null one.
  EXPECT_EQ(setUp(made<IRowSetup>(CLSID_Feature), false), E_POINTER);
  const auto row = made<IRowSetup>(CLSID_Feature);
  ASSERT_EQ(setUp(row, true), S_OK);
  // Points the shape at field 0, which exists by count but has no object behind it. Without this
  // index putref_Shape would not get as far as looking for that field.
  check(query<IFeatureSetup>(row)->SetShapeFieldIndex(0));

  const auto feature = query<IFeature>(row);
  VARIANT_BOOL equal = VARIANT_FALSE;
  EXPECT_EQ(query<IRowCompare>(row)->IsEqual(feature.get(), &equal), error::FieldNotFound);
  EXPECT_EQ(feature->putref_Shape(nullptr), error::FieldNotFound);
  EXPECT_EQ(query<IRowBufferImpl>(row)->PutGuidValue(0, nullptr), error::FieldNotFound);
}

TEST(OddCallersTest, SuccessWithoutAValueIsAFailure) {
  // The first round has a table whose fields are null. The second has real but empty fields, so
  // the setup gets as far as Search and meets the null cursor there.
  for (const auto& fields : {Ref<IFields>(), create<IFields>(CLSID_Fields)}) {
    const auto table = make<SilentTable, ITable>(fields);
    EXPECT_EQ(made<IObjectCursorImpl>(CLSID_ObjectCursor)->Setup(table.get(), VARIANT_TRUE, nullptr), E_POINTER);
  }
}

TEST(OddCallersTest, AnImpossibleNumberOfFieldsTakesNoMemory) {
  // The count claims 200 million fields. Code that sizes a table by this number must report the
  // shortage as an ordinary error.
  const auto fields = make<SilentFields, IFields>(true, 200'000'000);
  FieldMap map;
  EXPECT_EQ(FdaCoreUtil::SetupIdentityFieldMap(fields.get(), map), E_OUTOFMEMORY);
  // The function before this one returns its result code, while this one throws, and guard turns
  // the exception into a code that can be compared.
  EXPECT_EQ(guard([&] { map = mapFieldsByName(*fields, *fields); }), E_OUTOFMEMORY);

  const auto records = made<IRecordSetInit>(CLSID_RecordSet);
  // The table itself has empty fields and its cursor describes the huge ones. The expected
  // shortage shows that GetOutputFields works with the fields of the cursor.
  const auto table = make<SilentTable, ITable>(made<IFields>(CLSID_Fields), make<SilentCursor, ICursor>(fields));
  check(records->SetSourceTable(table.get(), nullptr));
  Ref<IFields> output;
  SAFEARRAY* indexes = nullptr;
  VARIANT_BOOL changed = VARIANT_FALSE;
  EXPECT_EQ(query<IRecordsetImpl>(records)->GetOutputFields(0, nullptr, output.out(), &indexes, &changed),
            E_OUTOFMEMORY);
}

}  // namespace
}  // namespace vorn
