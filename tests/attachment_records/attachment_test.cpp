// Attachment: its values by role, reading it from a row, and its JSON form.
#include <vorn/feature_relationship_info.h>
#include <vorn/integer_map.h>
#include <vorn/relationships.h>

#include "attachment_records/records.h"
#include "support/slots.h"

namespace vorn::stored::records {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The entries are in the order of the roles: name, data, content type, parent ID, parent GlobalID,
// ID, GlobalID, size, keywords and Exif text. The dash stands where GetValue fails, as it does for
// the GlobalID of an attachment that has none.
const std::vector<std::string> kEmptyValues = {"", "(no stream)", "", "-1", "", "-1", "-", "0", "", ""};

Ref<IAttachment> newAttachment() { return made<IAttachment>(CLSID_Attachment); }
Ref<IAttachmentImpl> implOf(const Ref<IAttachment>& attachment) { return query<IAttachmentImpl>(attachment); }

// The transport is a plain integer so that tests can also pass 0, which is neither embedded nor
// URL. The text "fallback" is written as the parent's GlobalID if the attachment has none of its
// own.
std::string jsonOf(const Ref<IAttachment>& attachment, int32_t transport = vornTransportTypeEmbedded,
                   const std::string& path = "", const char16_t* url = u"") {
  const auto writer = made<IJSONWriter>(CLSID_JSONWriter);
  check(writer->Init());
  EXPECT_EQ(implOf(attachment)
                ->ToJSON(vornTransportType{transport}, wide(path), BString(url), BString(u"fallback"), writer.get()),
            S_OK);
  SAFEARRAY* output = nullptr;
  check(writer->GetOutput(&output));
  return takeBytes(output);
}

// Trees, and two attachment tables: one refers to its parents by GlobalID, the other by ObjectID.
class AttachmentRowTest : public testing::Test {
 protected:
  struct Storage {
    Ref<ITable> table;
    // Maps a role to the index of its column. Tests put -1 for a role that the table has no column
    // for.
    Ref<IIntegerMap> roles;
    // Has to agree with the map: it tells the attachment whether the parent column holds a
    // GlobalID or an ObjectID, and only one of these two roles is mapped.
    bool byGlobalId;
  };
  // The order is shared by the field list and the role list in newStorage and by the value lists
  // given to createRow, so a new column has to be added at the same place in all of them.
  enum Column { kId, kParent, kType, kName, kSize, kData, kGlobalId, kKeywords, kExif };

  Storage newStorage(const char16_t* name, bool byGlobalId) {
    const auto fields =
        newFields({newField(u"ID", vornFieldTypeOID),
                   newField(u"Parent", byGlobalId ? vornFieldTypeGUID : vornFieldTypeBigInteger),
                   newField(u"Type", vornFieldTypeString, 150), newField(u"Name", vornFieldTypeString, 250),
                   newField(u"Size", vornFieldTypeInteger), newField(u"Data", vornFieldTypeBlob),
                   newField(u"GlobalID", vornFieldTypeGlobalID), newField(u"Keywords", vornFieldTypeString, 99),
                   newField(u"Exif", vornFieldTypeString, 99)});
    const auto roles = made<IIntegerMap>(CLSID_IntegerMap);
    const AttachmentFieldRole byColumn[] = {
        vornAttachmentID,          byGlobalId ? vornAttachmentParentGlobalID : vornAttachmentParentID,
        vornAttachmentContentType, vornAttachmentName,
        vornAttachmentSize,        vornAttachmentData,
        vornAttachmentGlobalID,    vornAttachmentKeywords,
        vornAttachmentExifInfo};
    for (int32_t column = kId; column <= kExif; ++column) check(roles->Put(byColumn[column], column));
    return {newTable(workspace, name, fields), roles, byGlobalId};
  }

  // The table of trees is passed along because a row that names its parent by GlobalID has no
  // ObjectID for it; the attachment looks that up in this table when asked.
  HRESULT init(const Ref<IAttachment>& attachment, const Storage& storage, const Ref<IRow>& row) {
    return implOf(attachment)->InitFromRow(row.get(), storage.roles.get(), flag(storage.byGlobalId), trees.get());
  }
  Ref<IAttachment> read(const Storage& storage, const Ref<IRow>& row) {
    const auto attachment = newAttachment();
    EXPECT_EQ(init(attachment, storage, row), S_OK) << lastError();
    return attachment;
  }
  // Each call uses a fresh attachment, so what a test sees afterwards comes from the row. FromJSON
  // only fills the row in, and storing it is left to the caller. The parent's ID matters to tables
  // that refer to it by ObjectID.
  HRESULT fromJson(const Storage& storage, const Ref<IRow>& row, const std::string& text, bool requireAll,
                   int64_t parent = 5, SAFEARRAY** uploaded = nullptr) {
    const auto json = made<IJSONObject>(CLSID_JSONObject);
    check(json->Parse(BString(toUtf16(text))));
    return implOf(newAttachment())
        ->FromJSON(json.get(), flag(requireAll), uploaded, parent, storage.roles.get(), flag(storage.byGlobalId),
                   row.get());
  }
  void addTree(int64_t oid, const char16_t* globalId) {
    // Plain SQL lets a test choose both IDs, which the lookups by GlobalID depend on.
    const auto sql =
        u"INSERT INTO Trees (ID, GlobalID) VALUES (" + toUtf16(std::to_string(oid)) + u", '" + globalId + u"')";
    ASSERT_EQ(workspace->ExecuteSQL(BString(sql)), S_OK) << lastError();
  }
  Ref<IRow> newPhotoRow(const Storage& storage, const Variant& parent) {
    // The values are in column order. The ID and the GlobalID are left open, the Exif text is not
    // given at all, and the row is not stored yet.
    return createRow(storage.table, {{}, parent, u"image/png", u"oak.png", 3, streamOf("abc"), {}, u"bark"});
  }

  // The order of these members matters. Each initializer uses the ones above it, and destruction
  // runs in reverse, so the tables go before their workspace and the workspace before the folder
  // with its file.
  Folder folder;
  Ref<IWorkspace> workspace = newWorkspace(folder.file());
  Ref<ITable> trees = newTable(workspace, u"Trees",
                               newFields({newField(u"Note", vornFieldTypeInteger), newField(u"ID", vornFieldTypeOID),
                                          newField(u"GlobalID", vornFieldTypeGlobalID)}));
  Storage byGuid = newStorage(u"ByGuid", true);
  Storage byOid = newStorage(u"ByOid", false);
};

TEST(AttachmentValuesTest, MethodsAreInTheirSlots) {
  // Compiled callers reach a method by its position in the virtual table. Inserting or reordering
  // methods ahead of one of these would make such callers run a different method.
  EXPECT_EQ(slotOf(&IAttachment::GetValue), 14u);
  EXPECT_EQ(slotOf(&IAttachmentImpl::SetValue), 11u);
  EXPECT_EQ(slotOf(&IAttachmentInfo::GetValue), 17u);
  EXPECT_EQ(slotOf(&IAttachmentData::put_TransportType), 10u);
  EXPECT_EQ(slotOf(&IFeatureRelationshipInfo::put_Code), 10u);
}

TEST(AttachmentValuesTest, RolesAndAccessorsAddressTheSameValues) {
  const auto attachment = newAttachment();
  EXPECT_EQ(valuesOf(attachment), kEmptyValues);
  // A missing GlobalID is an error and not an empty string, unlike the other text values.
  EXPECT_EQ(attachment->get_GlobalID(BString().out()), error::NoGlobalIdField);
  EXPECT_THAT(lastError(), HasSubstr("The table does not have a Global ID Field."));

  const auto impl = implOf(attachment);
  // Each setter gets a value of its own, so two roles that were swapped would show in the list
  // below.
  for (const HRESULT result :
       {attachment->put_Name(BString(u"n")), attachment->putref_Data(streamOf("d").get()),
        attachment->put_ContentType(BString(u"c")), impl->put_ParentID(3), impl->put_ParentGlobalID(BString(u"p")),
        impl->put_AttachmentID(5), impl->put_GlobalID(BString(u"g")), impl->put_Size(7)})
    EXPECT_EQ(result, S_OK);
  EXPECT_THAT(valuesOf(attachment), ElementsAre("n", "d", "c", "3", "p", "5", "g", "7", "", ""));

  const auto full = photo();
  EXPECT_EQ(ask(*full, &IAttachment::get_Name).view(), u"oak.jpeg");
  EXPECT_EQ(ask(*full, &IAttachment::get_ContentType).view(), u"image/jpeg");
  EXPECT_EQ(ask(*full, &IAttachment::get_GlobalID).view(), kOwnId);
  EXPECT_EQ(ask(*full, &IAttachment::get_ParentGlobalID).view(), kParentId);
  // kWideId is 1099511627783, or 2^40 + 7. Cut to 32 bits it would be 7, so this fails if an ID
  // passes through a 32-bit integer on its way.
  EXPECT_EQ(ask(*full, &IAttachment::get_AttachmentID), kWideId);
  EXPECT_EQ(ask(*full, &IAttachment::get_Size), 3);
}

TEST(AttachmentValuesTest, SetValueChecksTheTypeOfEachRole) {
  // Conversion is narrow: 16-bit and 32-bit integers are taken for IDs and sizes, but a double is
  // refused even for 3.0, and so is a 64-bit size even for 9. For the data, an object that is not
  // a stream is accepted and leaves no stream. Roles run from 0 to 9, so 10 and -1 lie just
  // outside.
  const struct {
    int32_t role;
    Variant value;
    const char* stored;  // null: refused
  } cases[] = {
      {vornAttachmentName, 1, nullptr},
      {vornAttachmentKeywords, Variant::null(), nullptr},
      {vornAttachmentID, int16_t{-2}, "-2"},
      {vornAttachmentParentID, -3, "-3"},
      {vornAttachmentParentID, 3.0, nullptr},
      {vornAttachmentSize, int16_t{9}, "9"},
      {vornAttachmentSize, int64_t{9}, nullptr},
      {vornAttachmentData, u"abc", nullptr},
      {vornAttachmentData, Ref<IUnknown>(), "(no stream)"},
      {vornAttachmentData, newAttachment(), "(no stream)"},
      {10, 1, nullptr},
      {-1, 1, nullptr},
  };
  for (const auto& each : cases) {
    // The subtraction gives the index of the case. It works only because the loop binds by
    // reference; a copy would not lie inside the array.
    SCOPED_TRACE(&each - cases);
    const auto attachment = photo();
    auto expected = valuesOf(attachment);
    // The check also keeps the roles 10 and -1 from being used as an index, since both belong to
    // refused cases.
    if (each.stored) expected[each.role] = each.stored;
    EXPECT_EQ(implOf(attachment)->SetValue(AttachmentFieldRole{each.role}, &each.value),
              each.stored ? S_OK : E_INVALIDARG);
    EXPECT_EQ(valuesOf(attachment), expected);
  }
  Variant untouched(42);
  EXPECT_EQ(photo()->GetValue(AttachmentFieldRole{10}, &untouched), E_INVALIDARG);
  EXPECT_EQ(newAttachment()->GetValue(vornAttachmentGlobalID, &untouched), error::NoGlobalIdField);
  // Neither failed call may write to the caller's variant, so its 42 is still there.
  EXPECT_EQ(untouched.lVal, 42);
}

TEST_F(AttachmentRowTest, ReadsARowWithWideIdsAndReplacesEarlierValues) {
  ASSERT_EQ(newPhotoRow(byOid, kWideId + 1)->Store(), S_OK);
  // 5000000000 does not fit into 32 bits, where it would become 705032704. The update goes past
  // the row object, so the row is fetched again below under its new ID.
  ASSERT_EQ(workspace->ExecuteSQL(BString(u"UPDATE ByOid SET ID = 5000000000")), S_OK) << lastError();
  const auto row = getRow(byOid.table, 5'000'000'000);
  const auto attachment = photo();
  ASSERT_EQ(init(attachment, byOid, row), S_OK);
  EXPECT_THAT(valuesOf(attachment),
              ElementsAre("oak.png", "abc", "image/png", std::to_string(kWideId + 1), "", "5000000000",
                          toUtf8(view(valueOf(row, kGlobalId).bstrVal)), "3", "bark", ""));

  // With -1 these three count as absent columns: the GlobalID becomes an error, shown as a dash,
  // and the two texts become empty.
  for (const auto role : {vornAttachmentGlobalID, vornAttachmentKeywords, vornAttachmentExifInfo})
    check(byOid.roles->Put(role, -1));
  // The data column is still mapped, but this query does not fetch it. Reading succeeds without a
  // stream, and the bytes from the row before must not remain.
  const auto withoutData = next(search(byOid.table, where(u"", u"ID,Parent,Type,Name,Size")));
  ASSERT_EQ(init(attachment, byOid, withoutData), S_OK) << lastError();
  EXPECT_THAT(valuesOf(attachment), ElementsAre("oak.png", "(no stream)", "image/png", std::to_string(kWideId + 1), "",
                                                "5000000000", "-", "3", "", ""));
}

TEST_F(AttachmentRowTest, KeepsItsBytesWhenARecyclingCursorMovesOn) {
  for (const char* bytes : {"one", "two"}) insert(byOid.table, {{}, 1, u"a/b", u"n", 3, streamOf(bytes)});
  const auto cursor = search(byOid.table);
  // The second next runs only after the first attachment has been read, and a recycling cursor may
  // then reuse the row. The first attachment therefore needs bytes that do not depend on the row.
  const auto first = read(byOid, next(cursor)), second = read(byOid, next(cursor));
  EXPECT_EQ(textOf(first, vornAttachmentData), "one");
  EXPECT_EQ(textOf(second, vornAttachmentData), "two");
}

TEST_F(AttachmentRowTest, RefusesARowWithoutAMandatoryValue) {
  // Both kinds of parent reference, with and without a GlobalID column, times three mandatory
  // columns make twelve combinations.
  for (const Storage* storage : {&byGuid, &byOid})
    for (const int32_t globalIdField : {int32_t{kGlobalId}, -1})
      for (const Column missing : {kParent, kType, kName}) {
        SCOPED_TRACE(testing::Message() << storage->byGlobalId << ' ' << globalIdField << ' ' << missing);
        check(storage->roles->Put(vornAttachmentGlobalID, globalIdField));
        const auto row = newPhotoRow(*storage, storage->byGlobalId ? Variant(kParentId) : Variant(1));
        // The complete row is read first, although no tree matches its parent, because finding the
        // parent is not part of reading. It also gives the attachment values that the failed
        // second read has to clear.
        const auto attachment = read(*storage, row);
        setValue(row, missing, Variant::null());
        EXPECT_EQ(init(attachment, *storage, row), E_UNEXPECTED);
        Ref<IErrorInfo> error;
        // GetErrorInfo hands over the thread's error object and clears it, so both texts are taken
        // from this one object and not from two calls.
        ASSERT_EQ(GetErrorInfo(0, error.out()), S_OK);
        EXPECT_EQ(ask(*error, &IErrorInfo::GetDescription).view(), u"Invalid row. Missing a mandatory value.");
        EXPECT_EQ(ask(*error, &IErrorInfo::GetSource).view(), u"\"vorn.Attachment\"");
        EXPECT_EQ(valuesOf(attachment), kEmptyValues);
      }
  EXPECT_EQ(init(newAttachment(), byOid, nullptr), E_POINTER);
}

TEST_F(AttachmentRowTest, FindsItsParentByGlobalIdAfterEverythingElseIsReleased) {
  // The first tree is a decoy: a search that returned any row instead of the matching one would
  // give 1.
  addTree(1, kOwnId);
  addTree(kWideId, kParentId);
  const auto attachment = read(byGuid, newPhotoRow(byGuid, kParentId));
  // Dropping the first field moves ID from index 1 to 0 and GlobalID from 2 to 1. The attachment
  // was read before that, so field positions remembered from then would now be wrong.
  ASSERT_EQ(trees->DeleteField(fieldOf(trees, u"Note").get()), S_OK) << lastError();  // moves the id fields
  // From here on the test holds no table, map or workspace, so the attachment must itself keep
  // alive what its search for the parent needs.
  byGuid = byOid = {};
  trees = nullptr;
  workspace = nullptr;
  EXPECT_EQ(ask(*attachment, &IAttachment::get_ParentID), kWideId);
  EXPECT_EQ(textOf(attachment, vornAttachmentParentID), std::to_string(kWideId));
}

TEST_F(AttachmentRowTest, AParentGlobalIdIsNeverReadAsSql) {
  // The only tree has another GlobalID than the row's parent, so the right answer is -1 for each
  // text below. If x' OR '1'='1 became part of the statement, the search would find tree 1.
  addTree(1, kOwnId);
  const auto attachment = read(byGuid, newPhotoRow(byGuid, kParentId));
  for (const char16_t* id :
       {kParentId, u"", u"'", u"x' OR '1'='1", u"x'; DELETE FROM Trees; --", u"\\' OR 1=1 --", u"%"}) {
    check(implOf(attachment)->put_ParentGlobalID(BString(id)));
    EXPECT_EQ(textOf(attachment, vornAttachmentParentID), "-1") << toUtf8(id) << lastError();
  }
  // Shows that the DELETE inside one of the texts did not run.
  EXPECT_EQ(count(trees), 1);
}

TEST_F(AttachmentRowTest, AFailedSearchForTheParentReachesTheCaller) {
  const auto attachment = read(byGuid, newPhotoRow(byGuid, kParentId));
  // The attachment has been read, but its parent has not been asked for yet, so the missing table
  // is first noticed inside get_ParentID.
  ASSERT_EQ(query<IDataset>(trees)->Delete(), S_OK) << lastError();
  int64_t id = 0;
  const HRESULT failure = attachment->get_ParentID(&id);
  EXPECT_TRUE(failed(failure));
  // Both forms copy the parent's ID and so trigger the same search. They have to pass on its very
  // error code instead of storing -1 as if there were no parent.
  EXPECT_EQ(made<IAttachmentInfoImpl>(CLSID_AttachmentInfo)->InitFromAttachment(attachment.get()), failure);
  EXPECT_EQ(made<IAttachmentDataImpl>(CLSID_AttachmentData)->InitFromAttachment(attachment.get()), failure);

  check(implOf(attachment)->put_ParentID(4));
  EXPECT_EQ(textOf(attachment, vornAttachmentParentID), "4") << "a known parent is not searched for";
}

TEST(AttachmentJsonTest, WritesTheMembersOfEachTransportType) {
  const Folder folder;
  const std::string head = R"({"attachmentId":1099511627783,"globalId":")" + toUtf8(kOwnId) +
                           R"(","parentGlobalId":")" + toUtf8(kParentId) +
                           R"(","contentType":"image/jpeg","size":3,"name":"oak.jpeg",)";
  const std::string tail = R"("keywords":"bark & <leaf>","exifInfo":"f/8"})";
  // YWJj is the Base64 form of the three bytes abc.
  EXPECT_EQ(jsonOf(photo()), head + R"("data":"YWJj",)" + tail);
  // Transport type 0 writes the description alone: the path and the URL are ignored, and no file
  // is created for them.
  EXPECT_EQ(jsonOf(photo(), 0, folder.file("unused"), u"u"), head + tail);
  // The bytes go to the file, and the JSON carries the given URL in place of the data.
  EXPECT_EQ(jsonOf(photo(), vornTransportTypeUrl, folder.file("a.bin"), u"u"), head + R"("url":"u",)" + tail);
  EXPECT_EQ(fileContent(folder.file("a.bin")), "abc");
  EXPECT_THAT(filesIn(folder), ElementsAre("a.bin"));
  // An absent GlobalID, empty keywords and an empty Exif text are left out, while an empty content
  // type and name are still written. The parent's GlobalID comes from the fallback argument.
  EXPECT_EQ(jsonOf(newAttachment(), 0),
            R"({"attachmentId":-1,"parentGlobalId":"fallback","contentType":"","size":0,"name":""})");
}

TEST(AttachmentJsonTest, FailsWithoutBytesOrAPlaceForThem) {
  const Folder folder;
  // A URL transport needs both a path and a URL, and lacking either is an invalid argument. A
  // directory that does not exist shows up only when the file is written, and a missing stream is
  // a null pointer for both transport types.
  const struct {
    Ref<IAttachment> attachment;
    vornTransportType transport;
    std::string path;
    const char16_t* url;
    HRESULT expected;
  } cases[] = {
      {photo(), vornTransportTypeUrl, folder.file("a"), u"", E_INVALIDARG},
      {photo(), vornTransportTypeUrl, "", u"u", E_INVALIDARG},
      {photo(), vornTransportTypeUrl, folder.file("missing/a"), u"u", STG_E_WRITEFAULT},
      {newAttachment(), vornTransportTypeUrl, folder.file("a"), u"u", E_POINTER},
      {newAttachment(), vornTransportTypeEmbedded, "", u"", E_POINTER},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    const auto writer = made<IJSONWriter>(CLSID_JSONWriter);
    check(writer->Init());
    EXPECT_EQ(
        implOf(each.attachment)->ToJSON(each.transport, wide(each.path), BString(each.url), nullptr, writer.get()),
        each.expected);
    // Only invalid arguments are promised to leave the writer untouched; after the other failures
    // it may hold part of an object.
    if (each.expected != E_INVALIDARG) continue;
    EXPECT_EQ(writer->StartArray(nullptr), S_OK) << "nothing was written";
  }
  EXPECT_THAT(filesIn(folder), ElementsAre());
}

TEST_F(AttachmentRowTest, BytesAndGlobalIdsSurviveJsonAndReopening) {
  // With this tree the parent's ID reads back as 8, found through its GlobalID. The 5 that
  // fromJson passes by default must not appear.
  addTree(8, kParentId);
  for (const size_t size : kFileSizes) {
    SCOPED_TRACE(size);
    const std::string bytes = randomBytes(size);
    const auto row = createRow(byGuid.table);
    ASSERT_EQ(fromJson(byGuid, row, jsonOf(photo(bytes)), true), S_OK) << lastError();
    ASSERT_EQ(row->Store(), S_OK) << lastError();

    std::filesystem::path copy = folder.file("copy") + std::to_string(size) + ".db";
    // The database is still open, so recent rows may exist only in its write-ahead log. Without
    // the -wal file the copy could miss them.
    for (const char* suffix : {"", "-wal"}) std::filesystem::copy(folder.file() + suffix, copy.native() + suffix);
    // Reading from a copy in a second workspace shows what reached the disk, not what the first
    // workspace still holds in memory.
    auto values = valuesOf(read(byGuid, getRow(openTable(openWorkspace(copy), u"ByGuid"), oidOf(row))));
    // Takes the bytes out of the list and leaves an empty string, so the list below can be
    // compared and printed without them.
    EXPECT_TRUE(std::exchange(values[vornAttachmentData], "") == bytes);
    EXPECT_THAT(values, ElementsAre("oak.jpeg", "", "image/jpeg", "8", toUtf8(kParentId), std::to_string(oidOf(row)),
                                    toUtf8(kOwnId), std::to_string(size), "bark & <leaf>", "f/8"));
    // Every round stores the same GlobalID, so the row is removed before the next one.
    ASSERT_EQ(row->Delete(), S_OK);
  }
}

TEST_F(AttachmentRowTest, JsonNamesTheFirstMissingValue) {
  const std::string id = R"({"globalId":")" + toUtf8(kOwnId) + '"';
  const std::string named = id + R"(,"contentType":"a/b","name":"n")";
  // The texts build on each other, each supplying what the one before lacked, so the message shows
  // the order of the checks. A parent ID of 0 counts as missing. Empty data does not count as data
  // when the size says 3 or when an upload is announced without bytes. The closing brace is added
  // in the loop.
  const struct {
    const Storage& storage;
    std::string json;
    int64_t parent;
    const char* message;
  } cases[] = {
      {byOid, R"({"globalId":"")", 5, "Attachment does not have global ID"},
      {byGuid, id, 5, "Attachment does not have parent global ID"},
      {byOid, id, 0, "Parent object ID is missing."},
      {byOid, id + R"(,"contentType":"")", 5, "Attachment does not have contentType."},
      {byOid, id + R"(,"contentType":"a/b","name":null)", 5, "Attachment does not have name."},
      {byOid, named + R"(,"size":0)", 5, "Attachment does not have data."},
      {byOid, named + R"(,"data":"","uploadId":"")", 5, "Attachment does not have data."},
      {byOid, named + R"(,"data":"","size":3)", 5, "Attachment does not have data."},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.json);
    const auto row = createRow(each.storage.table);
    EXPECT_EQ(fromJson(each.storage, row, each.json + '}', true, each.parent), E_UNEXPECTED);
    EXPECT_EQ(lastError(), each.message);
    // Without requireAll only the first case still fails: the attachment's own GlobalID is needed
    // even for a partial update.
    EXPECT_EQ(fromJson(each.storage, row, each.json + '}', false, each.parent), &each == cases ? E_UNEXPECTED : S_OK);
  }
}

TEST_F(AttachmentRowTest, APartialJsonObjectChangesOnlyWhatItHas) {
  // The row starts with kOwnId as its parent and gets its own GlobalID when it is stored. Both are
  // expected to change, so values that were merely left alone would be noticed.
  const auto row = newPhotoRow(byGuid, kOwnId);
  setValue(row, kExif, u"f/8");
  ASSERT_EQ(row->Store(), S_OK);
  ASSERT_EQ(fromJson(byGuid, row,
                     R"({"globalId":"0a1b2c3d-0000-4000-8000-00000000000a","name":"","data":"","size":0,)"
                     R"("parentGlobalId":"0A1B2C3D-0000-4000-8000-00000000000B","keywords":""})",
                     false),
            S_OK);
  ASSERT_EQ(row->Store(), S_OK);
  // Empty members are not treated alike: the empty name, the empty data and the size 0 leave the
  // stored values, but empty keywords erase bark. The parent's ID is -1 because there are no
  // trees.
  EXPECT_THAT(valuesOf(read(byGuid, next(search(byGuid.table)))),
              ElementsAre("oak.png", "abc", "image/png", "-1", toUtf8(kParentId), "1", toUtf8(kOwnId), "3", "", "f/8"));
}

TEST_F(AttachmentRowTest, UploadedBytesReplaceEmbeddedOnes) {
  // The embedded data is abc with three bytes and the upload is "up" with two, so the stored bytes
  // and the size show which of them was used.
  const std::string json = R"({"globalId":")" + toUtf8(kOwnId) +
                           R"(","contentType":"a/b","name":"n","uploadId":"u","data":"YWJj","keywords":"k"})";
  // Keywords in the JSON are passed over without an error if the table has no column for them.
  check(byOid.roles->Put(vornAttachmentKeywords, -1));
  const auto row = createRow(byOid.table);
  SAFEARRAY* uploaded = SafeArrayCreateVector(VT_UI1, 0, 2);
  std::memcpy(uploaded->data, "up", 2);
  ASSERT_EQ(fromJson(byOid, row, json, true, kWideId, &uploaded), S_OK) << lastError();
  // On success the attachment takes the array over and sets the caller's pointer to null, so the
  // caller must not destroy it.
  EXPECT_EQ(uploaded, nullptr);
  EXPECT_THAT(valuesOf(read(byOid, row)),
              ElementsAre("n", "up", "a/b", std::to_string(kWideId), "", "1", toUtf8(kOwnId), "2", "", ""));
  // The pointer is null by now. An upload ID without bytes is refused even though the JSON also
  // has embedded data to fall back on.
  EXPECT_EQ(fromJson(byOid, row, json, true, 1, &uploaded), E_INVALIDARG);
  EXPECT_EQ(fromJson(byOid, row, json, true, 1, nullptr), E_INVALIDARG);
}

TEST_F(AttachmentRowTest, RefusesMalformedJsonValuesAndTablesWithoutGlobalIds) {
  const std::string id = R"({"globalId":")" + toUtf8(kOwnId) + '"';
  const auto row = createRow(byGuid.table);
  // Each text has one malformed value: two GlobalIDs that are not GUIDs, data that is not Base64
  // and a name that is an object. They fail without requireAll too, so leniency covers absent
  // members but not bad ones.
  for (const std::string& json : {std::string(R"({"globalId":"x' OR '1'='1")"), id + R"(,"parentGlobalId":"');--")",
                                  id + R"(,"data":"not*base64")", id + R"(,"name":{})"})
    EXPECT_TRUE(failed(fromJson(byGuid, row, json + '}', false))) << json;
  check(byGuid.roles->Put(vornAttachmentGlobalID, -1));
  // The same JSON is accepted while the GlobalID has a column, as the test of missing values
  // shows, so the refusal comes from the table alone.
  EXPECT_EQ(fromJson(byGuid, row, id + '}', false), E_INVALIDARG);
}

TEST_F(AttachmentRowTest, FeatureRelationshipInfoOwnsItsObjects) {
  const auto info = made<IFeatureRelationshipInfo>(CLSID_FeatureRelationshipInfo);
  EXPECT_EQ(ask(*info, &IFeatureRelationshipInfo::get_Code), 1);
  EXPECT_EQ(ask(*info, &IFeatureRelationshipInfo::get_Flag), VARIANT_FALSE);
  EXPECT_FALSE(ask(*info, &IFeatureRelationshipInfo::get_FirstReference));
  // Without this interface a caller has no sign that the object sets error texts, and can rely
  // only on the returned codes.
  EXPECT_FALSE(query<ISupportErrorInfo>(info));

  // The test gives up its own references at the end of these statements, so the values 7 and 8 can
  // be read back below only if the info holds references of its own.
  check(info->putref_SecondReference(query<IObject>(createRow(trees, {7})).get()));
  check(info->putref_ThirdReference(newBuffer(trees, {8}).get()));
  check(info->put_Flag(VARIANT_TRUE));
  check(info->put_Code(4));
  EXPECT_EQ(valueOf(ask(*info, &IFeatureRelationshipInfo::get_SecondReference), 0).lVal, 7);
  EXPECT_EQ(valueOf(ask(*info, &IFeatureRelationshipInfo::get_ThirdReference), 0).lVal, 8);
  EXPECT_EQ(ask(*info, &IFeatureRelationshipInfo::get_Flag), VARIANT_TRUE);
  EXPECT_EQ(ask(*info, &IFeatureRelationshipInfo::get_Code), 4);
}

}  // namespace
}  // namespace vorn::stored::records
