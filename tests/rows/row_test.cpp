// Rows as clients use them: values, changes, storing and deleting, subtypes.
#include <gtest/gtest.h>

#include <cmath>

#include "interfaces/error_manager.h"
#include "table_double.h"

namespace vorn {
namespace {

enum : int32_t { kOid, kSubtype, kName, kLanes, kLength, kBuilt, kOpens, kKey, kGlobalId, kRegistered, kSurface };

Ref<IFields> newFields() {
  const struct {
    const char16_t* name;
    vornFieldType type;
    bool nullable, editable;
  } list[] = {
      {u"OBJECTID", vornFieldTypeOID, false, false},      {u"Kind", vornFieldTypeInteger, true, true},
      {u"Name", vornFieldTypeString, true, true},         {u"Lanes", vornFieldTypeSmallInteger, false, true},
      {u"Length", vornFieldTypeDouble, true, true},       {u"Built", vornFieldTypeDateOnly, true, true},
      {u"Opens", vornFieldTypeTimeOnly, true, true},      {u"PlanKey", vornFieldTypeGUID, true, true},
      {u"GlobalID", vornFieldTypeGlobalID, false, false}, {u"Registered", vornFieldTypeString, true, false},
      {u"Surface", vornFieldTypeString, true, true},
  };
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  for (const auto& each : list) {
    const auto field = create<IFieldEdit>(CLSID_Field);
    EXPECT_EQ(field->put_Name(BString(each.name)), S_OK);
    EXPECT_EQ(field->put_Type(each.type), S_OK);
    EXPECT_EQ(each.nullable ? S_OK : field->put_IsNullable(VARIANT_FALSE), S_OK);
    EXPECT_GE(each.editable ? S_OK : field->put_Editable(VARIANT_FALSE), S_OK);
    EXPECT_EQ(fields->AddField(field.get()), S_OK);
  }
  return fields;
}

class RowTest : public testing::Test {
 protected:
  RowTest() : holder(Ref<ITable>::adopt(new TableDouble(CLSID_Object, newFields()))) {
    table = static_cast<TableDouble*>(holder.get());
  }

  Ref<IRow> newRow() {
    Ref<IRow> row;
    EXPECT_EQ(table->CreateRow(row.out()), S_OK);
    return row;
  }
  Ref<IRow> newStoredRow() {
    const auto row = newRow();
    put(row, kName, u"Harbour Road");
    EXPECT_EQ(row->Store(), S_OK);
    return row;
  }
  Ref<IRow> read(int64_t oid) {
    Ref<IRow> row;
    EXPECT_EQ(table->GetRow(oid, row.out()), S_OK);
    return row;
  }
  static void put(const Ref<IRow>& row, int32_t field, const Variant& value) {
    EXPECT_EQ(row->put_Value(field, &value), S_OK);
  }
  static Variant get(const Ref<IRow>& row, int32_t field) {
    Variant value;
    EXPECT_EQ(row->get_Value(field, &value), S_OK);
    return value;
  }
  static std::u16string text(const Variant& value) {
    return value.vt == VT_BSTR ? std::u16string(view(value.bstrVal)) : u"<no text>";
  }
  // What the user is told, the first failure first.
  static std::vector<std::u16string> messages() {
    std::vector<std::u16string> result;
    Ref<IErrorInfo> info;
    EXPECT_EQ(GetErrorInfo(0, info.out()), S_OK);
    const auto errors = query<IErrorCollection>(info);
    uint32_t count = 0;
    EXPECT_EQ(errors ? errors->get_ErrorCount(&count) : S_OK, S_OK);
    for (uint32_t i = 0; i < count; ++i) {
      BString message;
      EXPECT_EQ(errors->get_ErrorDescription(static_cast<int32_t>(i), message.out()), S_OK);
      result.push_back(message.str());
    }
    return result;
  }

  const Ref<ITable> holder;
  TableDouble* table;
};

TEST_F(RowTest, AnswersWhatItsKindHas) {
  const struct {
    const Guid& clsid;
    bool object, feature;
  } kinds[] = {{CLSID_Row, false, false}, {CLSID_Object, true, false}, {CLSID_Feature, true, true}};
  for (const auto& kind : kinds) {
    const auto row = create<IRow>(kind.clsid);
    ASSERT_TRUE(row);
    EXPECT_EQ(query<IObject>(row) != nullptr, kind.object);
    EXPECT_EQ(query<IFeature>(row) != nullptr, kind.feature);
    EXPECT_EQ(query<IFeatureBuffer>(row) != nullptr, kind.feature);
    Guid clsid;
    EXPECT_EQ(query<IClassID>(row)->GetCLSID(&clsid), S_OK);
    EXPECT_EQ(clsid, kind.clsid);
  }
}

TEST_F(RowTest, TakesValuesAsItsFieldsHoldThem) {
  const Variant noon = Variant::ofDate(45000.5), key(u"{0C7A4E52-9B1D-4F6A-8E33-5D2B7C90A1F4}");
  const struct {
    int32_t field;
    Variant given;
    HRESULT result;
    Variant held;
  } cases[] = {
      {kName, u"Quay", S_OK, u"Quay"},
      {kName, 12, S_OK, u"12"},
      {kName, Variant::null(), S_OK, Variant::null()},
      {kLanes, u"2", S_OK, int16_t{2}},
      {kLanes, u"two", error::ValueTypeMismatch, int16_t{2}},
      {kLanes, 70000, error::ValueTypeMismatch, int16_t{2}},
      {kLanes, Variant::null(), error::FieldNotNullable, int16_t{2}},
      {kBuilt, noon, S_OK, Variant::ofDate(45000)},
      {kBuilt, 45000.5, S_OK, Variant::ofDate(45000)},
      {kOpens, noon, S_OK, Variant::ofDate(0.5)},
      {kKey, key, S_OK, key},
      {kKey, u"no id", error::FieldError, key},
      {kKey, u"", S_OK, Variant::null()},
      {kRegistered, u"yes", error::FieldNotEditable, Variant::null()},
      {kSurface + 1, 1, error::IndexOutOfRange, {}},
      {-1, 1, error::IndexOutOfRange, {}},
  };
  const auto row = newRow();
  for (const auto& each : cases) {
    EXPECT_EQ(row->put_Value(each.field, &each.given), each.result) << each.field;
    if (each.result == error::IndexOutOfRange) continue;
    const Variant held = get(row, each.field);
    EXPECT_EQ(held.vt, each.held.vt) << each.field;
    EXPECT_TRUE(held.isNull() || VarCmp(&held, &each.held, 0x400, 0) == 1) << each.field;
  }
}

TEST_F(RowTest, IdsAreWrittenOnlyByThoseWhoGiveThemOut) {
  const auto row = newRow();
  const auto native = query<IRowBufferImpl>(row);
  const Variant value(99);
  EXPECT_EQ(native->WriteValue(kOid, &value), S_FALSE);
  EXPECT_EQ(native->WriteValue(kGlobalId, &value), S_FALSE);
  int64_t oid = 0;
  EXPECT_EQ(row->get_OID(&oid), S_OK);
  EXPECT_EQ(oid, 1);
  for (const auto& [id, type] : {std::pair{int64_t{42}, VT_I4}, {int64_t{1} << 40, VT_I8}}) {
    EXPECT_EQ(native->PutOID64(id), S_OK);
    EXPECT_EQ(get(row, kOid).vt, type);
    EXPECT_EQ(query<IRow64>(row)->get_OID64(&oid), S_OK);
    EXPECT_EQ(oid, id);
  }
  EXPECT_EQ(native->PutGuidValue(kGlobalId, BString(u"{0C7A4E52-9B1D-4F6A-8E33-5D2B7C90A1F4}")), S_OK);
  EXPECT_EQ(text(get(row, kGlobalId)), u"{0C7A4E52-9B1D-4F6A-8E33-5D2B7C90A1F4}");
}

TEST_F(RowTest, SaysWhichRowOfWhichClassFailed) {
  const auto row = newStoredRow();
  Variant value;
  EXPECT_EQ(row->get_Value(kSurface + 1, &value), error::FieldNotFound);
  EXPECT_EQ(messages(), std::vector<std::u16string>{u"An expected Field was not found or could not be retrieved "
                                                    u"properly. [ (class name: streets, oid: 1)]"});
  value = u"yes";
  EXPECT_EQ(row->put_Value(kRegistered, &value), error::FieldNotEditable);
  EXPECT_EQ(messages(), std::vector<std::u16string>{u"Field is not editable. [Registered]"});

  table->answerToWrites = E_ABORT;
  EXPECT_EQ(row->Store(), E_ABORT);
  EXPECT_EQ(messages(), std::vector<std::u16string>{u"Function aborted [ (class name: streets, oid: 1)]"});
}

// --- Storing and deleting --------------------------------------------------------------------------

TEST_F(RowTest, StoresOnlyWhatItWrote) {
  const auto row = newStoredRow();
  table->records[1][kSurface] = u"gravel";  // another program
  put(row, kName, u"Quay");
  EXPECT_EQ(row->Store(), S_OK);
  EXPECT_EQ(row->Store(), S_OK) << "again, with nothing new";
  EXPECT_EQ(text(table->records[1][kName]), u"Quay");
  EXPECT_EQ(text(table->records[1][kSurface]), u"gravel");
  EXPECT_EQ(text(get(read(1), kSurface)), u"gravel");
}

TEST_F(RowTest, AFailedInsertIsAnInsertStill) {
  const auto row = newRow();
  put(row, kName, u"Quay");
  table->answerToWrites = error::DatabaseError;
  EXPECT_EQ(row->Store(), error::DatabaseError);
  VARIANT_BOOL isNew = VARIANT_FALSE;
  EXPECT_EQ(query<IRowImpl>(row)->get_IsNew(&isNew), S_OK);
  EXPECT_TRUE(isNew);
  table->answerToWrites = S_OK;
  table->hearsNotices = true;
  EXPECT_EQ(row->Store(), S_OK);
  EXPECT_EQ(table->calls, (std::vector<std::string>{"open", "creating", "close", "write"}));
  EXPECT_EQ(text(table->records[1][kName]), u"Quay");
}

TEST_F(RowTest, ADeletedRowIsGoneForEveryCall) {
  const auto row = newStoredRow(), other = read(1);
  table->answerToWrites = error::LockRefused;
  EXPECT_EQ(row->Delete(), error::LockRefused);
  EXPECT_EQ(text(get(row, kName)), u"Harbour Road") << "a refused delete leaves the row alone";
  table->answerToWrites = S_OK;

  EXPECT_EQ(row->Delete(), S_OK);
  EXPECT_TRUE(table->records.empty());
  Variant value;
  EXPECT_EQ(row->Delete(), error::FeatureDeleted);
  EXPECT_EQ(row->get_Value(kName, &value), error::FeatureDeleted);
  EXPECT_EQ(row->put_Value(kName, &value), error::FeatureDeleted);
  EXPECT_EQ(row->Store(), error::FeatureDeleted);

  EXPECT_EQ(text(get(other, kName)), u"Harbour Road") << "a row that was read before keeps its values";
  put(other, kName, u"Quay");
  EXPECT_EQ(other->Store(), error::RowNotFound);
  EXPECT_EQ(other->Delete(), error::RowNotFound);
}

TEST_F(RowTest, ARecycledRowIsNotStoredWhileItsTableIsEdited) {
  const auto row = newStoredRow();
  EXPECT_EQ(query<IRowSetup>(row)->put_Recycled(VARIANT_TRUE), S_OK);
  EXPECT_EQ(row->Store(), S_OK);
  table->isEdited = true;
  EXPECT_EQ(row->Store(), error::RecycledRow);
}

TEST_F(RowTest, GivesNoticeBeforeItIsWritten) {
  using Calls = std::vector<std::string>;
  const struct {
    const char* failing;
    bool bracketIsOpen;
    Calls calls;
  } cases[] = {
      {"", false, {"open", "storing", "close", "write"}},
      {"", true, {"storing", "write"}},
      {"open", false, {"open"}},
      {"storing", false, {"open", "storing", "close"}},
      {"write", false, {"open", "storing", "close", "write"}},
  };
  const auto row = newStoredRow();
  table->hearsNotices = true;
  for (const auto& each : cases) {
    table->failing = each.failing;
    table->bracketIsOpen = each.bracketIsOpen;
    table->calls.clear();
    put(row, kName, u"Quay");
    EXPECT_EQ(row->Store(), *each.failing ? E_ABORT : S_OK);
    EXPECT_EQ(table->calls, each.calls) << each.failing;
  }
  table->failing.clear();
  table->calls.clear();
  EXPECT_EQ(query<IRowImpl>(row)->StoreRow(VARIANT_TRUE), S_OK);
  EXPECT_EQ(table->calls, (Calls{"open", "close", "write"}));
}

// An object around the row, which hears of what happens to it.
class Hooks final : public Implements<Hooks, IRowEvents> {
 public:
  static constexpr ClassInfo about{.name = u"Hooks"};
  Hooks() {
    void* inner = nullptr;
    check(QxCreateInstance(CLSID_Object, controlling(), kAnyContext, IUnknown::iid, &inner));
    row_ = Ref<IUnknown>::adopt(static_cast<IUnknown*>(inner));
  }
  HRESULT InternalQueryInterface(const Guid& iid, void** out) noexcept override {
    const HRESULT own = Implements::InternalQueryInterface(iid, out);
    return own == E_NOINTERFACE ? row_->QueryInterface(iid, out) : own;
  }
  HRESULT OnChanged() noexcept override { return heard("changed"); }
  HRESULT OnDelete() noexcept override { return heard("deleted"); }
  HRESULT OnInitialize() noexcept override { return heard("initialized"); }
  HRESULT OnNew() noexcept override { return heard("new"); }
  HRESULT OnValidate() noexcept override { return heard("validated"); }

  std::vector<std::string> calls;
  HRESULT answer = S_OK;

 private:
  HRESULT heard(const char* call) {
    calls.push_back(call);
    return answer;
  }
  Ref<IUnknown> row_;
};

TEST_F(RowTest, TellsTheObjectAroundIt) {
  const auto events = make<Hooks, IRowEvents>();
  auto* hooks = static_cast<Hooks*>(events.get());
  const auto row = query<IRow>(events);
  ASSERT_TRUE(row);
  EXPECT_TRUE(sameObject(row.get(), events.get()));
  table->records[1] = TableDouble::Record(kSurface + 1, Variant::null());
  table->records[1][kOid] = 1;
  EXPECT_EQ(table->fill(query<IRowSetup>(row).get(), table->records[1]), S_OK);
  EXPECT_EQ(row->Store(), S_OK);
  EXPECT_EQ(query<IRowSetup>(row)->put_IsNew(VARIANT_TRUE), S_OK);
  EXPECT_EQ(row->Store(), S_OK);
  EXPECT_EQ(hooks->calls, (std::vector<std::string>{"changed", "new"}));

  hooks->answer = E_ABORT;
  put(row, kName, u"Quay");
  EXPECT_EQ(row->Store(), E_ABORT);
  EXPECT_TRUE(table->records[1][kName].isNull()) << "a hook stops the store";
}

// --- Changes ---------------------------------------------------------------------------------------

TEST_F(RowTest, RemembersWhatValuesWere) {
  const auto row = read(newStoredRow() ? 1 : 0);
  const auto changes = query<IRowChanges>(row);
  const auto native = query<IRowChangesImpl>(row);
  const auto changed = [&](int32_t field) {
    VARIANT_BOOL result = VARIANT_FALSE;
    EXPECT_EQ(changes->get_ValueChanged(field, &result), S_OK);
    return result != VARIANT_FALSE;
  };
  const auto original = [&](HRESULT result, const Variant& value) {
    EXPECT_EQ(result, S_OK);
    return text(value);
  };
  Variant value;
  EXPECT_FALSE(changed(kName));
  put(row, kName, u"Quay");
  put(row, kName, u"Pier");
  EXPECT_TRUE(changed(kName));
  EXPECT_EQ(original(changes->get_OriginalValue(kName, value.out()), value), u"Harbour Road");
  EXPECT_EQ(row->Store(), S_OK);
  EXPECT_FALSE(changed(kName));
  EXPECT_EQ(original(changes->get_OriginalValue(kName, value.out()), value), u"Pier");
  put(row, kName, u"Mole");
  EXPECT_EQ(original(native->get_ReadOriginalValue(kName, value.out()), value), u"Harbour Road");
  EXPECT_EQ(native->put_ValueChanged(kName, VARIANT_FALSE), S_OK);
  EXPECT_FALSE(changed(kName));
  VARIANT_BOOL result = VARIANT_FALSE;
  EXPECT_EQ(changes->get_ValueChanged(-1, &result), E_INVALIDARG);
  EXPECT_EQ(changes->get_ValueChanged(kSurface + 1, &result), E_INVALIDARG);
}

TEST_F(RowTest, ARecycledRowHasNoPast) {
  const auto row = newStoredRow();
  const auto setup = query<IRowSetup>(row);
  put(row, kName, u"Quay");
  TableDouble::Record next(kSurface + 1, Variant::null());
  next[kOid] = 2;
  next[kName] = u"Mill Lane";
  // A cursor fills the row's own slots again.
  const auto buffer = create<IByteBufferStream>(CLSID_MemoryStream);
  void* data = nullptr;
  uint32_t size = 0;
  ASSERT_EQ(setup->CopyValuesTo(buffer.get()), S_OK);
  ASSERT_EQ(setup->ClearValues(), S_OK);
  ASSERT_EQ(buffer->GetBuffer(&data, &size), S_OK);
  ASSERT_EQ(size, next.size() * sizeof(RowValueSlot));
  for (size_t i = 0; i < next.size(); ++i) static_cast<RowValueSlot*>(data)[i].value = Variant(next[i]).detach();
  Ref<IFields> fields;
  ASSERT_EQ(row->get_Fields(fields.out()), S_OK);
  ASSERT_EQ(setup->Setup(table, kOid, buffer.get(), fields.get()), S_OK);

  EXPECT_EQ(text(get(row, kName)), u"Mill Lane");
  Variant value;
  EXPECT_EQ(query<IRowChangesImpl>(row)->get_ReadOriginalValue(kName, value.out()), S_OK);
  EXPECT_EQ(text(value), u"Mill Lane");
  VARIANT_BOOL changed = VARIANT_TRUE;
  EXPECT_EQ(query<IRowStatusImpl>(row)->get_AnyFieldChanged(&changed), S_OK);
  EXPECT_FALSE(changed);
}

TEST_F(RowTest, KeepsItsValuesWhenItsFieldsChange) {
  const auto row = newStoredRow();
  Ref<IFields> fields;
  ASSERT_EQ(row->get_Fields(fields.out()), S_OK);
  const auto edit = query<IFieldsEdit>(fields);
  Ref<IField> first;
  ASSERT_EQ(fields->get_Field(0, first.out()), S_OK);
  for (int i = 0; i < 100; ++i) {
    const auto field = create<IFieldEdit>(CLSID_Field);
    ASSERT_EQ(field->put_Name(BString(u"More")), S_OK);
    ASSERT_EQ(edit->AddField(field.get()), S_OK);
  }
  EXPECT_EQ(text(get(row, kName)), u"Harbour Road");
  ASSERT_EQ(edit->DeleteAllFields(), S_OK);
  EXPECT_EQ(text(get(row, kName)), u"Harbour Road");
  const Variant value(u"Quay");
  EXPECT_EQ(row->put_Value(kName, &value), error::FieldNotFound);
}

TEST_F(RowTest, RefusesValuesThatAreNotThere) {
  const auto fields = newFields();
  int32_t* map = nullptr;
  ASSERT_EQ(query<IFieldsInfo>(fields)->get_FieldMap(&map), S_OK);
  map[kName] = -1;
  const auto small = Ref<ITable>::adopt(new TableDouble(CLSID_Row, fields));
  Ref<IRow> row;
  ASSERT_EQ(small->CreateRow(row.out()), S_OK);
  EXPECT_EQ(get(row, kName).vt, VT_EMPTY);
  const Variant value(u"Quay");
  EXPECT_EQ(row->put_Value(kName, &value), error::IndexOutOfRange);

  static_cast<void>(messages());
  map[kName] = kSurface + 1;
  EXPECT_EQ(small->CreateRow(row.out()), error::IndexOutOfRange);
  EXPECT_EQ(messages(),
            std::vector<std::u16string>{u"The index passed was not within the valid range. [Feature setup failed "
                                        u"because field map contained indexes past the end of the value array.]"});
}

class Ignored final : public Implements<Ignored, ILongArray> {
 public:
  static constexpr ClassInfo about{.name = u"Ignored"};
  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, 1); }
  HRESULT Reserved4() noexcept override { return E_NOTIMPL; }
  HRESULT Reserved5() noexcept override { return E_NOTIMPL; }
  HRESULT get_Element(int32_t, int32_t* element) noexcept override { return answer(element, kName); }
};

TEST_F(RowTest, ComparesFieldByField) {
  const auto ignored = make<Ignored, ILongArray>();
  const auto row = newStoredRow(), other = read(1);
  VARIANT_BOOL equal = VARIANT_FALSE, same = VARIANT_FALSE;
  const auto compare = [&] {
    EXPECT_EQ(query<IRowImpl>(row)->ValuesEqualExcept(other.get(), ignored.get(), 0, &same, &equal), S_OK);
  };
  EXPECT_EQ(query<IRowCompare>(row)->IsEqual(other.get(), &equal), S_OK);
  EXPECT_TRUE(equal);
  put(other, kName, u"Quay");
  EXPECT_EQ(query<IRowCompare>(row)->IsEqual(other.get(), &equal), S_OK);
  EXPECT_FALSE(equal);
  compare();
  EXPECT_TRUE(equal);
  EXPECT_FALSE(same);
  put(other, kLength, 3.5);
  compare();
  EXPECT_FALSE(equal);
}

TEST_F(RowTest, KnowsWhetherItChangedSinceItWasMarked) {
  const auto row = newStoredRow();
  const auto tracking = query<IRowReplicaTracking>(row);
  VARIANT_BOOL unchanged = VARIANT_FALSE;
  EXPECT_EQ(tracking->MarkUnchanged(), S_OK);
  put(row, kName, u"Harbour Road");
  EXPECT_EQ(tracking->get_IsUnchanged(&unchanged), S_OK);
  EXPECT_TRUE(unchanged) << "the same value again";
  put(row, kName, u"harbour road");
  EXPECT_EQ(tracking->get_IsUnchanged(&unchanged), S_OK);
  EXPECT_FALSE(unchanged);
}

// --- Subtypes --------------------------------------------------------------------------------------

TEST_F(RowTest, TakesTheDefaultsOfItsSubtype) {
  const auto row = newRow();
  const auto subtypes = query<IRowSubtypes>(row);
  Ref<IField> name;
  Ref<IFields> fields;
  const Variant unnamed(u"unnamed"), paved(u"paved");
  ASSERT_EQ(row->get_Fields(fields.out()), S_OK);
  ASSERT_EQ(fields->get_Field(kName, name.out()), S_OK);
  ASSERT_EQ(query<IFieldEdit>(name)->put_DefaultValue(&unnamed), S_OK);

  int32_t code = 7;
  EXPECT_EQ(subtypes->get_SubtypeCode(&code), S_FALSE);
  EXPECT_EQ(code, 0);
  EXPECT_EQ(subtypes->put_SubtypeCode(0), S_OK);
  EXPECT_EQ(subtypes->put_SubtypeCode(3), E_FAIL);

  table->subtypeField = kSubtype;
  table->subtypes = {{3, paved}};
  EXPECT_EQ(subtypes->get_SubtypeCode(&code), error::SubtypeCodeNull);
  EXPECT_EQ(code, -1);
  EXPECT_EQ(messages(),
            std::vector<std::u16string>{u"The value of the subtype code is NULL. [ (class name: streets, oid: 1)]"});
  EXPECT_EQ(subtypes->InitDefaultValues(), S_FALSE);
  EXPECT_TRUE(get(row, kName).isNull());

  EXPECT_EQ(subtypes->put_SubtypeCode(4), E_FAIL) << "no such subtype";
  EXPECT_EQ(subtypes->put_SubtypeCode(3), S_OK);
  EXPECT_EQ(subtypes->InitDefaultValues(), S_OK);
  EXPECT_EQ(subtypes->get_SubtypeCode(&code), S_OK);
  EXPECT_EQ(code, 3);
  EXPECT_EQ(text(get(row, kName)), u"unnamed");
  EXPECT_EQ(text(get(row, kSurface)), u"paved");
}

TEST_F(RowTest, AsksTheValidatorOfItsTable) {
  const auto row = newStoredRow();
  Ref<IFields> invalid;
  EXPECT_EQ(query<IValidate>(row)->Validate(invalid.out()), error::ValidationNeedsSql);
  EXPECT_EQ(messages(), std::vector<std::u16string>{u"Validation not supported on non-SQL datasets."});
}

}  // namespace
}  // namespace vorn
