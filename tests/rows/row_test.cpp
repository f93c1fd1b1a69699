// Rows of a stored table, as clients use them: values, changes, storing and deleting.
#include <array>

#include <vorn/rows.h>
#include <vorn/serialize.h>
#include <vorn/streams.h>

#include "framework/cloning/cloning.h"
#include "platform/system/locale.h"
#include "rows/streets.h"
#include "schema/samples.h"
#include "support/persisted.h"

namespace vorn {
namespace {

using namespace stored;

class RowTest : public StreetsTest {
 protected:
  // Adds a unique index on Name.
  void requireUniqueNames() {
    // From then on, storing a second row with an existing name fails with error::DatabaseError,
    // which gives the tests a way to make the database refuse a row.
    EXPECT_EQ(table->AddIndex(sample::index(u"StreetNames", {u"Name"}, true).get()), S_OK) << lastError();
  }
};

TEST(RowKindsTest, EachKindImplementsItsOwnInterfaces) {
  // The kinds build on each other: a feature is also an object, but a plain row is neither.
  const struct {
    const Guid& clsid;
    bool object, feature;
  } kinds[] = {{CLSID_Row, false, false}, {CLSID_Object, true, false}, {CLSID_Feature, true, true}};
  for (const auto& kind : kinds) {
    // The row has no table or fields here, so the answers depend on its class alone.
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

// --- Values ----------------------------------------------------------------------------------------

TEST_F(RowTest, ConvertsValuesToTheFieldType) {
  // A date counts days in its whole part and the time of day in its fraction, so 45000.5 is noon
  // of day 45000.
  const Variant noon = Variant::ofDate(45000.5), key(u"{0C7A4E52-9B1D-4F6A-8E33-5D2B7C90A1F4}");
  // The cases run in order on one row, and `held` is what the field contains after each attempt. A
  // refused value must leave the earlier one: once Lanes holds 2, "two", 70000 and null do not
  // change it. 70000 fails because it does not fit into 16 bits. From the same noon value, Built
  // keeps the day 45000 and Opens the time 0.5.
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
      {kKey, u"0C7A4E52-9B1D-4F6A-8E33-5D2B7C90A1F4", S_OK, key},
      {kKey, u"no id", error::FieldError, key},
      {kKey, 5, error::FieldError, key},
      {kKey, u"", S_OK, Variant::null()},
      {kRegistered, u"yes", error::FieldNotEditable, {}},
      {kFieldCount, 1, error::IndexOutOfRange, {}},
      {-1, 1, error::IndexOutOfRange, {}},
  };
  const auto row = newRow();
  for (const auto& each : cases) {
    EXPECT_EQ(row->put_Value(each.field, &each.given), each.result) << each.field;
    // Indexes outside the row have no value to read back.
    if (each.result != error::IndexOutOfRange) {
      EXPECT_TRUE(equalValues(valueOf(row, each.field), each.held)) << each.field;
    }
  }
}

TEST_F(RowTest, TakesADayInTheShortFormOfTheUsersLanguage) {
  // The same text can mean two days: 05/06/2024 is 6 May (45418) in en_US and 5 June (45448) in
  // en_GB. The year-first form is also taken in German. Spaces around the text are ignored, but a
  // two-digit year, further words, a day that does not exist and the order of another language are
  // refused.
  const struct {
    const char* language;
    const char16_t* typed;
    double day;  // 0 if it is refused
  } cases[] = {
      {"de_DE", u" 31.05.2024 ", 45443}, {"de_DE", u"2024-05-31", 45443}, {"de_DE", u"30.02.2024", 0},
      {"de_DE", u"5/31/2024", 0},        {"de_DE", u"31.05.24", 0},       {"de_DE", u"31.05.2024 soon", 0},
      {"en_US", u"5/31/2024", 45443},    {"en_US", u"05/06/2024", 45418}, {"en_GB", u"05/06/2024", 45448},
      {"cs_CZ", u"31.5.2024", 45443},
  };
  const auto row = newRow();
  const Variant earlier = Variant::ofDate(1);
  for (const auto& [language, typed, day] : cases) {
    setUserLocale(language);
    // Puts day 1 first, so a refused text can be recognized by the value that stays behind, and a
    // result from the previous round cannot pass for a new one.
    put(row, kBuilt, earlier);
    const Variant text(typed);
    EXPECT_EQ(row->put_Value(kBuilt, &text), day ? S_OK : error::ValueTypeMismatch) << language << toUtf8(typed);
    EXPECT_EQ(valueOf(row, kBuilt).date, day ? day : 1) << language << toUtf8(typed);
  }
  // The Czech locale of the last case is still in force, so this text would be a valid day for
  // Built. Opens holds a time and refuses it.
  const Variant day(u"31.5.2024");
  EXPECT_EQ(row->put_Value(kOpens, &day), error::ValueTypeMismatch) << "it is no time";
  setUserLocale("");
}

TEST_F(RowTest, IdsAreWrittenOnlyByTheirOwnSetters) {
  const auto row = newRow();
  const auto native = query<IRowBufferImpl>(row);
  const Variant value(99), globalId = valueOf(row, kGlobalId);
  // S_FALSE is a success code: the write is ignored without an error, and both ids keep their
  // values.
  EXPECT_EQ(native->WriteValue(kOid, &value), S_FALSE);
  EXPECT_EQ(native->WriteValue(kGlobalId, &value), S_FALSE);
  // The row already has its id although it has not been stored.
  EXPECT_EQ(oidOf(row), 1);
  EXPECT_TRUE(equalValues(valueOf(row, kGlobalId), globalId));
  // The type of the value follows its size. 42 fits into 32 bits and is held as VT_I4, while 2 to
  // the power of 40 needs VT_I8. get_OID64 reads both.
  for (const auto& [id, type] : {std::pair{int64_t{42}, VT_I4}, {int64_t{1} << 40, VT_I8}}) {
    int64_t oid = 0;
    EXPECT_EQ(native->PutOID64(id), S_OK);
    EXPECT_EQ(valueOf(row, kOid).vt, type);
    EXPECT_EQ(query<IRow64>(row)->get_OID64(&oid), S_OK);
    EXPECT_EQ(oid, id);
  }
  const BString given(u"{0C7A4E52-9B1D-4F6A-8E33-5D2B7C90A1F4}");
  // The text has 38 characters; taking 36 from position 1 drops the braces. Both forms read back
  // with braces.
  for (const BString& form : {given, BString(given.view().substr(1, 36))}) {
    EXPECT_EQ(native->PutDesignatedGuid(form), S_OK);
    EXPECT_EQ(text(valueOf(row, kGlobalId)), given.str());
  }
  EXPECT_EQ(native->PutGuidValue(kGlobalId, BString(u"no id")), error::FieldError);
}

TEST_F(RowTest, HoldsOnlyTheFetchedFields) {
  static_cast<void>(newStoredRow());
  const auto row = next(search(table, where(u"", u"Name"), false));
  EXPECT_EQ(nameOf(row), u"Harbour Road");
  // A field that was not fetched reads as VT_EMPTY, which differs from the null of a fetched field
  // without a value.
  EXPECT_EQ(valueOf(row, kLanes).vt, VT_EMPTY);
  const Variant lanes(int16_t{2});
  // Writing is refused although the index is valid for the table, because this row has no place
  // for the value.
  EXPECT_EQ(row->put_Value(kLanes, &lanes), error::IndexOutOfRange);
}

TEST_F(RowTest, SetupRefusesAFieldMapPastTheValueArray) {
  // Two fields are described, but the buffer below holds one slot, so the second field points past
  // its end.
  const auto fields = newFields({newField(u"Name", vornFieldTypeString), newField(u"Lanes", vornFieldTypeInteger)});
  int32_t* map = nullptr;
  ASSERT_EQ(query<IFieldsInfo>(fields)->get_FieldMap(&map), S_OK);
  // Builds the slot in memory from the COM task allocator. detach() passes the string on to the
  // slot, so the temporary Variant does not free it.
  const auto slots = new (CoTaskMemAlloc(sizeof(RowValueSlot))) RowValueSlot{Variant(u"Quay").detach(), 0, 0};
  const auto buffer = create<IByteBufferStream>(CLSID_MemoryStream);
  ASSERT_EQ(buffer->PutBuffer(slots, sizeof *slots, false), S_OK);
  const auto row = create<IRowSetup>(CLSID_Row);
  // Drops the messages collected so far, so the comparison below sees those of Setup alone.
  static_cast<void>(messages());
  EXPECT_EQ(row->Setup(nullptr, -1, buffer.get(), fields.get()), error::IndexOutOfRange);
  EXPECT_EQ(messages(), Messages{"The index passed was not within the valid range. [Feature setup failed because "
                                 "field map contained indexes past the end of the value array.]"});
  // `map` points into the field collection itself, so this assignment changes what the next Setup
  // reads. With -1 the field has no slot, and the single slot is enough for the other one.
  map[1] = -1;
  EXPECT_EQ(row->Setup(nullptr, -1, buffer.get(), fields.get()), S_OK);
  EXPECT_EQ(text(valueOf(query<IRow>(row), 0)), u"Quay");
  // Setup was given -1 as the position of the id field, so the row must report that it has none.
  VARIANT_BOOL hasOid = VARIANT_TRUE;
  EXPECT_EQ(query<IRow>(row)->get_HasOID(&hasOid), S_OK);
  EXPECT_FALSE(hasOid);

  // The row shares the collection with the test. After its fields are gone, reading index 0 still
  // finds the slot, but writing needs the field and fails.
  ASSERT_EQ(query<IFieldsEdit>(fields)->DeleteAllFields(), S_OK);
  EXPECT_EQ(text(valueOf(query<IRow>(row), 0)), u"Quay");
  const Variant value(u"Pier");
  EXPECT_EQ(query<IRow>(row)->put_Value(0, &value), error::FieldNotFound);
}

TEST_F(RowTest, KeepsItsValuesWhenItsFieldsChange) {
  const auto row = newStoredRow();
  // The row was made before both changes, so it keeps the old positions: kName and kLength still
  // address its own values, and Store has to find the matching columns in the changed table.
  ASSERT_EQ(table->DeleteField(fieldOf(table, u"Lanes").get()), S_OK) << lastError();
  ASSERT_EQ(table->AddField(newField(u"Surface", vornFieldTypeString, 20).get()), S_OK) << lastError();
  EXPECT_EQ(nameOf(row), u"Harbour Road");
  put(row, kName, u"Quay");
  put(row, kLength, 12.5);
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  const auto stored = read(1);
  EXPECT_EQ(nameOf(stored), u"Quay");
  // Looks the field up by name, because its position in the changed table may differ from kLength.
  EXPECT_EQ(valueOf(stored, indexOf(table, u"Length")).dblVal, 12.5);
}

// A table, its rows and its cursors share the collection.
TEST_F(RowTest, ClientsCannotChangeTheFieldsOfATable) {
  const auto row = newStoredRow();
  const auto some = create<IQueryFilter>(CLSID_QueryFilter);
  check(some->put_SubFields(BString(u"Lanes, Name")));
  const auto field = newField(u"Other", vornFieldTypeInteger);
  const auto json = create<IJSONObject>(CLSID_JSONObject);
  // Serializes a real field, so that the refusal further down cannot be blamed on unusable JSON.
  check(query<IJSONObjectSerialize>(field)->SerializeJSONObject(nullptr, json.get()));
  // Tries the collection from each of its three sources: the table, a row, and a cursor that
  // fetches only two fields.
  for (const auto& fields : {ask(*table, &ITable::get_Fields), ask(*row, &IRow::get_Fields),
                             ask(*search(table, some), &ICursor::get_Fields)}) {
    const auto edit = query<IFieldsEdit>(fields);
    // The seven calls in the braces are evaluated in order before the loop body first runs. Had
    // one of them gone through, those after it would already work on a changed collection.
    for (const HRESULT result : {edit->put_FieldCount(1), edit->putref_Field(0, field.get()),
                                 edit->AddField(field.get()), edit->DeleteField(fieldOf(table, u"Name").get()),
                                 edit->DeleteAllFields(), query<IFieldsInfo>(fields)->ResetFieldMap(),
                                 query<IClone>(fields)->Assign(query<IClone>(newFields({})).get())})
      EXPECT_EQ(result, E_ACCESSDENIED);
    // A clone belongs to the client and can be changed freely.
    EXPECT_EQ(query<IFieldsEdit>(cloneOf(fields))->DeleteAllFields(), S_OK);
    Ref<IField> own;
    // Locking the collection alone would not be enough, since a client could rename a field it got
    // from it. The field is therefore tried through its setters, by assignment, and by loading
    // from a stream, JSON and XML.
    check(fields->get_Field(1, own.out()));
    EXPECT_EQ(query<IFieldEdit>(own)->put_Name(BString(u"Other")), E_ACCESSDENIED);
    EXPECT_EQ(query<IFieldEdit>(own)->put_Type(vornFieldTypeDate), E_ACCESSDENIED);
    EXPECT_EQ(query<IClone>(own)->Assign(query<IClone>(field).get()), E_ACCESSDENIED);
    EXPECT_EQ(query<IPersistStream>(own)->Load(saved(field.get()).get()), E_ACCESSDENIED);
    EXPECT_EQ(query<IJSONObjectSerialize>(own)->DeserializeJSONObject(nullptr, json.get()), E_ACCESSDENIED);
    // The null argument does not matter: access is refused before the missing input is reported.
    EXPECT_EQ(query<IXMLSerialize>(own)->Deserialize(nullptr), E_ACCESSDENIED);
    EXPECT_EQ(query<IFieldEdit>(cloneOf(own))->put_Name(BString(u"Other")), S_OK);
  }
  Ref<IRow> found;
  // After the attempts, the table can still be searched with the same filter, and the row has its
  // name.
  EXPECT_EQ(search(table, some)->NextRow(found.out()), S_OK) << lastError();
  EXPECT_EQ(nameOf(found), u"Harbour Road");
}

// --- Storing and deleting --------------------------------------------------------------------------

TEST_F(RowTest, ErrorsNameTheRowOrTheField) {
  requireUniqueNames();
  static_cast<void>(newStoredRow());
  const auto row = newStoredRow(u"Quay");
  Variant value;
  // Reading past the last field gives FieldNotFound, whereas put_Value answers the same index with
  // IndexOutOfRange. The message names the row by its class and id, here 2 because it was stored
  // second.
  EXPECT_EQ(row->get_Value(kFieldCount, &value), error::FieldNotFound);
  EXPECT_EQ(messages(), Messages{"An expected Field was not found or could not be retrieved properly. "
                                 "[ (class name: Streets, oid: 2)]"});
  value = u"yes";
  EXPECT_EQ(row->put_Value(kLength, &value), error::ValueTypeMismatch);  // its error information stays unread
  EXPECT_EQ(row->put_Value(kRegistered, &value), error::FieldNotEditable);
  EXPECT_EQ(messages(), Messages{"Field is not editable. [Registered]"});

  // Takes the name of row 1, so the unique index refuses the update. The text of the database ends
  // up in brackets after the general message.
  put(row, kName, u"Harbour Road");
  EXPECT_EQ(row->Store(), error::DatabaseError);
  EXPECT_EQ(messages(), Messages{"An underlying database error occurred. [UNIQUE constraint failed: Streets.Name]"});
}

TEST_F(RowTest, StoresOnlyTheChangedFields) {
  const auto row = newStoredRow();
  const auto others = openElsewhere();
  Ref<IRow> other;
  // `row` and `other` are separate copies of the same record. The change to Lanes below never
  // reaches `row`, which goes on holding the old value.
  ASSERT_EQ(others->GetRow(1, other.out()), S_OK);
  put(other, kLanes, int16_t{4});
  ASSERT_EQ(other->Store(), S_OK) << lastError();
  put(row, kName, u"Quay");
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  EXPECT_EQ(row->Store(), S_OK) << "storing without changes succeeds";
  EXPECT_EQ(nameOf(read(1)), u"Quay");
  // Still 4, because `row` wrote Name alone. Writing its whole set of values would have put back
  // its outdated Lanes.
  EXPECT_EQ(valueOf(read(1), kLanes).iVal, 4);
}

TEST_F(RowTest, StaysNewAfterAFailedInsert) {
  requireUniqueNames();
  static_cast<void>(newStoredRow());
  const auto row = newRow();
  put(row, kName, u"Harbour Road");
  put(row, kLanes, int16_t{2});
  EXPECT_EQ(row->Store(), error::DatabaseError);
  VARIANT_BOOL isNew = VARIANT_FALSE;
  // The failed insert must not clear the new state. Otherwise the second Store would try to update
  // a record that does not exist.
  EXPECT_EQ(query<IRowImpl>(row)->get_IsNew(&isNew), S_OK);
  EXPECT_TRUE(isNew);
  put(row, kName, u"Quay");
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  // Reads by the id that the row reports, so the test does not depend on which number the second
  // attempt uses.
  EXPECT_EQ(nameOf(read(oidOf(row))), u"Quay");
  EXPECT_EQ(count(table), 2);
}

TEST_F(RowTest, ADeletedRowRefusesAccess) {
  // `other` is read before the deletion and is a separate object, so it is not marked as deleted
  // itself.
  const auto row = newStoredRow(), other = read(1);
  EXPECT_EQ(row->Delete(), S_OK);
  EXPECT_EQ(count(table), 0);
  Variant value;
  EXPECT_EQ(row->Delete(), error::FeatureDeleted);
  EXPECT_EQ(row->get_Value(kName, &value), error::FeatureDeleted);
  // `value` is still empty here; the row reports its deletion ahead of any complaint about the
  // value.
  EXPECT_EQ(row->put_Value(kName, &value), error::FeatureDeleted);
  EXPECT_EQ(row->Store(), error::FeatureDeleted);
  // Several calls failed, but one message is left, since the error information of the earlier ones
  // was not read.
  EXPECT_EQ(messages(), Messages{"The feature is deleted."});

  EXPECT_EQ(nameOf(other), u"Harbour Road") << "a row that was read before keeps its values";
  put(other, kName, u"Quay");
  // `other` learns of the deletion only when it reaches the table, so it reports RowNotFound where
  // `row` reports FeatureDeleted. Its values stay readable even after that.
  EXPECT_EQ(other->Store(), error::RowNotFound);
  EXPECT_EQ(messages()[0], "A requested row object could not be located. [class name: Streets, oid: 1]");
  EXPECT_EQ(other->Delete(), error::RowNotFound);
  EXPECT_EQ(nameOf(other), u"Quay");
}

TEST_F(RowTest, DeletesTheRowsOfItsTableFromASet) {
  const auto others = newTable(workspace, u"Paths", streetFields());
  Ref<IRow> path;
  ASSERT_EQ(others->CreateRow(path.out()), S_OK);
  // Lanes accepts no null, so the row gets a value before it is stored.
  put(path, kLanes, int16_t{2});
  ASSERT_EQ(path->Store(), S_OK);
  const auto first = newStoredRow(), second = newStoredRow(), gone = newStoredRow();
  ASSERT_EQ(gone->Delete(), S_OK);
  const auto rows = create<ISet>(CLSID_Set);
  // Mixes the two rows to delete with one of another table and one that is already deleted. The
  // deleted row must not make the whole call fail.
  for (const auto& row : {first, path, gone, second}) ASSERT_EQ(rows->Add(row.get()), S_OK);
  EXPECT_EQ(query<IRowEdit>(first)->DeleteRowSet(rows.get()), S_OK) << lastError();
  EXPECT_EQ(count(table), 0);
  EXPECT_EQ(count(others), 1);
  int32_t left = 0;
  VARIANT_BOOL found = VARIANT_FALSE;
  // What was handled has left the set, including the row that was deleted before; `path` alone
  // remains.
  EXPECT_EQ(rows->get_Count(&left), S_OK);
  EXPECT_EQ(rows->Find(path.get(), &found), S_OK);
  EXPECT_TRUE(left == 1 && found) << "rows of other tables stay in the set";
}

TEST_F(RowTest, ANestedSetEditJoinsTheOpenOne) {
  const auto first = newStoredRow(), second = newStoredRow(u"Quay");
  const auto rows = create<ISet>(CLSID_Set);
  const auto outer = query<IRowImpl>(first), inner = query<IRowImpl>(second);
  VARIANT_BOOL started = VARIANT_FALSE;
  ASSERT_EQ(outer->BeginSetEdit(rows.get(), &started), S_OK) << lastError();
  // The flag tells a caller whether it opened the edit and therefore has to end it. The nested
  // call gets false, which is why `inner` never calls EndSetEdit.
  EXPECT_TRUE(started);
  EXPECT_EQ(inner->BeginSetEdit(rows.get(), &started), S_OK) << lastError();
  EXPECT_FALSE(started);
  for (const auto& row : {first, second}) {
    put(row, kLanes, int16_t{3});
    EXPECT_EQ(row->Store(), S_OK) << lastError();
  }
  EXPECT_EQ(outer->EndSetEdit(), S_OK) << lastError();
  // Counts through a table opened separately, so the values must have reached the database and not
  // just the two row objects.
  const auto others = openElsewhere();
  EXPECT_EQ(count(others, where(u"Lanes = 3")), 2);
  // A row without a table has nothing to open an edit on.
  EXPECT_EQ(query<IRowImpl>(create<IRow>(CLSID_Row))->BeginSetEdit(rows.get(), &started), E_FAIL);
}

TEST_F(RowTest, KeepsThreeFlagsInItsValidationStatus) {
  // This row is made before the field is added, so there is no place for its flags and the setter
  // fails.
  const auto plain = query<IRowImpl>(newRow());
  EXPECT_EQ(plain->put_ValidationStatusFlag1(VARIANT_TRUE), error::FieldNotFound);
  ASSERT_EQ(table->AddField(newField(u"ValidationStatus", vornFieldTypeSmallInteger).get()), S_OK) << lastError();
  const auto row = newRow();
  const auto native = query<IRowImpl>(row);
  const int32_t status = indexOf(table, u"ValidationStatus");
  // Lists the flags from the highest bit to the lowest, so the array reads like the binary number:
  // 5 is true, false, true.
  const auto flags = [&] {
    VARIANT_BOOL four = VARIANT_FALSE, two = VARIANT_FALSE, one = VARIANT_FALSE;
    EXPECT_EQ(native->get_ValidationStatusFlag4(&four), S_OK);
    EXPECT_EQ(native->get_ValidationStatusFlag2(&two), S_OK);
    EXPECT_EQ(native->get_ValidationStatusFlag1(&one), S_OK);
    return std::array{four != VARIANT_FALSE, two != VARIANT_FALSE, one != VARIANT_FALSE};
  };
  EXPECT_EQ(flags(), (std::array{false, false, false}));
  put(row, status, int16_t{5});
  EXPECT_EQ(flags(), (std::array{true, false, true}));
  EXPECT_EQ(native->put_ValidationStatusFlag2(VARIANT_TRUE), S_OK);
  EXPECT_EQ(native->put_ValidationStatusFlag4(VARIANT_TRUE), S_OK);
  // 5 is 4 + 1, and setting flag 2 gives 7. Flag 4 was set already and changes nothing. Clearing
  // flag 1 afterwards leaves 6.
  EXPECT_EQ(valueOf(row, status).iVal, 7);
  EXPECT_EQ(native->put_ValidationStatusFlag1(VARIANT_FALSE), S_OK);
  EXPECT_EQ(flags(), (std::array{true, true, false}));
  // Three flags cover 0 to 7. With 9 in the field, reading a flag is refused, and setting one
  // returns S_OK but leaves the number as it is.
  put(row, status, int16_t{9});
  VARIANT_BOOL flag = VARIANT_FALSE;
  EXPECT_EQ(native->get_ValidationStatusFlag1(&flag), error::ValueOutsideDomain);
  EXPECT_EQ(native->put_ValidationStatusFlag2(VARIANT_TRUE), S_OK);
  EXPECT_EQ(valueOf(row, status).iVal, 9);
}

// --- Changes ---------------------------------------------------------------------------------------

TEST_F(RowTest, KeepsOriginalValues) {
  static_cast<void>(newStoredRow());
  const auto row = read(1);
  const auto changes = query<IRowChanges>(row);
  const auto native = query<IRowChangesImpl>(row);
  // Asks for the mark of one field and checks the call itself each time, so a failure cannot pass
  // for "not changed".
  const auto changed = [&](int32_t field) {
    VARIANT_BOOL result = VARIANT_FALSE;
    EXPECT_EQ(changes->get_ValueChanged(field, &result), S_OK);
    return result != VARIANT_FALSE;
  };
  // Takes the value by reference, so it is read after the call in the first argument has filled
  // it. A copy could be made before that call.
  const auto original = [&](HRESULT result, const Variant& value) {
    EXPECT_EQ(result, S_OK);
    return text(value);
  };
  Variant value;
  EXPECT_FALSE(changed(kName));
  put(row, kName, u"Quay");
  // The second put must not make "Quay" the original; the value before the first change counts.
  put(row, kName, u"Pier");
  EXPECT_TRUE(changed(kName));
  EXPECT_EQ(original(changes->get_OriginalValue(kName, value.out()), value), u"Harbour Road");
  EXPECT_EQ(row->Store(), S_OK);
  EXPECT_FALSE(changed(kName));
  // A store starts a new round: the original is now the value just stored, "Pier".
  EXPECT_EQ(original(changes->get_OriginalValue(kName, value.out()), value), u"Pier");
  put(row, kName, u"Mole");
  // ReadOriginalValue goes back further. It keeps the name that the row had when it was read,
  // across the store and the later change.
  EXPECT_EQ(original(native->get_ReadOriginalValue(kName, value.out()), value), u"Harbour Road");
  // Takes back the mark without touching the value, which is still "Mole" in the row.
  EXPECT_EQ(native->put_ValueChanged(kName, VARIANT_FALSE), S_OK);
  EXPECT_FALSE(changed(kName));
  VARIANT_BOOL result = VARIANT_FALSE;
  // Indexes outside the row give E_INVALIDARG here, not the IndexOutOfRange of put_Value.
  EXPECT_EQ(changes->get_ValueChanged(-1, &result), E_INVALIDARG);
  EXPECT_EQ(changes->get_ValueChanged(kFieldCount, &result), E_INVALIDARG);
}

TEST_F(RowTest, RecyclingClearsTheChangeHistory) {
  static_cast<void>(newStoredRow());
  static_cast<void>(newStoredRow(u"Mill Lane"));
  const auto cursor = search(table);
  // The change is never stored. The cursor then loads the next record into the row object it
  // reuses, and neither the new name nor its change mark may survive that.
  put(next(cursor), kName, u"Quay");
  const auto row = next(cursor);
  EXPECT_EQ(nameOf(row), u"Mill Lane");
  Variant value;
  EXPECT_EQ(query<IRowChangesImpl>(row)->get_ReadOriginalValue(kName, value.out()), S_OK);
  // The value as read belongs to the second record and not to the one that the object held before.
  EXPECT_EQ(text(value), u"Mill Lane");
  VARIANT_BOOL changed = VARIANT_TRUE;
  EXPECT_EQ(query<IRowStatusImpl>(row)->get_AnyFieldChanged(&changed), S_OK);
  EXPECT_FALSE(changed);
  // Moving on does not store the pending change either.
  EXPECT_EQ(nameOf(read(1)), u"Harbour Road");
}

TEST_F(RowTest, ComparesFieldByField) {
  // The fields to leave out of the comparison, given by index.
  const auto ignored = create<ILongArray>(CLSID_LongArray);
  ASSERT_EQ(ignored->Add(kName), S_OK);
  static_cast<void>(newStoredRow());
  // Two separate objects with the values of one record, so they start out equal.
  const auto row = read(1), other = read(1);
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
  // Name is left out, so its difference does not count for `equal`, but `same` is false all the
  // same.
  EXPECT_TRUE(equal);
  EXPECT_FALSE(same);
  // Length is not in the list, so this difference counts.
  put(other, kLength, 3.5);
  compare();
  EXPECT_FALSE(equal);
}

TEST_F(RowTest, OnlyADifferentValueClearsTheUnchangedMark) {
  const auto row = newStoredRow();
  const auto tracking = query<IRowReplicaTracking>(row);
  VARIANT_BOOL unchanged = VARIANT_FALSE;
  EXPECT_EQ(tracking->MarkUnchanged(), S_OK);
  put(row, kName, u"Harbour Road");
  EXPECT_EQ(tracking->get_IsUnchanged(&unchanged), S_OK);
  EXPECT_TRUE(unchanged) << "writing the same value is not a change";
  // The comparison is case-sensitive: a change of case alone is a different value and clears the
  // mark.
  put(row, kName, u"harbour road");
  EXPECT_EQ(tracking->get_IsUnchanged(&unchanged), S_OK);
  EXPECT_FALSE(unchanged);
}

}  // namespace
}  // namespace vorn
