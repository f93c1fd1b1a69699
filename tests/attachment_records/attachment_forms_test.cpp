// AttachmentInfo and AttachmentData: building them from an attachment, their files, streams and XML.
#include <vorn/collection_classes.h>

#include "attachment_records/records.h"
#include "platform/values/variant.h"

namespace vorn::stored::records {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

Ref<IAttachmentInfo> infoOf(const Ref<IAttachment>& attachment) {
  const auto info = made<IAttachmentInfoImpl>(CLSID_AttachmentInfo);
  EXPECT_EQ(info->InitFromAttachment(attachment.get()), S_OK);
  return query<IAttachmentInfo>(info);
}
Ref<IAttachmentData> dataOf(const Ref<IAttachment>& attachment) {
  const auto data = made<IAttachmentDataImpl>(CLSID_AttachmentData);
  EXPECT_EQ(data->InitFromAttachment(attachment.get()), S_OK);
  return query<IAttachmentData>(data);
}
// With an empty prefix the URL becomes the path of the written file; any other prefix is put in
// front of the file's name.
HRESULT toFile(const Ref<IAttachmentData>& data, const Ref<IAttachment>& attachment, const std::string& path,
               const char16_t* prefix = u"") {
  return query<IAttachmentDataImpl>(data)->InitFromAttachmentToFile(attachment.get(), vornTransportTypeUrl, wide(path),
                                                                    BString(prefix));
}
std::string bytesIn(const Ref<IAttachmentData>& data) {
  SAFEARRAY* bytes = nullptr;
  check(data->get_Data(&bytes));
  return takeBytes(bytes);
}
std::string urlOf(const Ref<IAttachmentData>& data) { return toUtf8(ask(*data, &IAttachmentData::get_URL).view()); }
std::vector<std::string> infoIn(const Ref<IAttachmentData>& data) {
  return valuesOf(ask(*data, &IAttachmentData::get_AttachmentInfo));
}
// IsDirty answers S_OK for dirty and S_FALSE for clean, both of which are success codes, so the
// result has to be compared with S_OK and not merely tested for success.
bool isDirty(const auto& object) { return query<IPersistStream>(object)->IsDirty() == S_OK; }

// The values of an info that describes photo().
std::vector<std::string> photoInfo(size_t size = 3) {
  // The list is indexed by role, which is why single entries can be replaced below. An info
  // describes the bytes without holding them: its data entry is a dash, while the size still
  // counts the bytes of the attachment, 3 for the default "abc".
  auto values = valuesOf(photo());
  values[vornAttachmentData] = "-";
  values[vornAttachmentSize] = std::to_string(size);
  return values;
}

// Returns a rewound stream of the values.
Ref<IStream> streamWith(const auto&... values) {
  // The fold over the comma operator writes the values in argument order, so callers list them in
  // the order in which Load reads them.
  const auto stream = streamOf("");
  (check(write(stream.get(), values)), ...);
  check(stream->Seek(0, SeekFrom::Start, nullptr));
  return stream;
}
HRESULT loadInto(const auto& object, const Ref<IStream>& stream) {
  return query<IPersistStream>(object)->Load(stream.get());
}

TEST(AttachmentInfoTest, CopiesAnAttachmentAndReplacesEarlierValues) {
  const auto info = infoOf(photo());
  EXPECT_EQ(valuesOf(info), photoInfo());
  EXPECT_TRUE(ask(*info, &IAttachmentInfo::get_HasParentGlobalID));

  const auto impl = query<IAttachmentInfoImpl>(info);
  EXPECT_EQ(impl->InitFromAttachment(nullptr), E_POINTER);
  EXPECT_EQ(impl->InitFromAttachment(made<IAttachment>(CLSID_Attachment).get()), S_OK);
  // Every value of the photo has to go, also where the new source has none. The empty attachment
  // has no GlobalID to give, and the info turns that into an empty string instead of failing.
  EXPECT_THAT(valuesOf(info), ElementsAre("", "-", "", "-1", "", "-1", "", "0", "", ""));
  EXPECT_FALSE(ask(*info, &IAttachmentInfo::get_HasParentGlobalID));
}

TEST(AttachmentInfoTest, IdAndSizeAreReadOnlyAndSettersLeaveItClean) {
  const auto info = made<IAttachmentInfo>(CLSID_AttachmentInfo);
  const Variant number(4), stream(streamOf("")), text(u"k");
  for (const HRESULT result :
       {info->SetValue(vornAttachmentID, &number), info->SetValue(vornAttachmentSize, &number),
        info->SetValue(vornAttachmentData, &stream), info->SetValue(vornAttachmentName, &number)})
    EXPECT_EQ(result, E_INVALIDARG);
  for (const HRESULT result : {info->SetValue(vornAttachmentKeywords, &text), info->put_ParentID(4),
                               info->put_GlobalID(BString(u"g")), info->put_ParentGlobalID(BString(u"p"))})
    EXPECT_EQ(result, S_OK);
  // The refused calls left the defaults in place: -1 for the attachment's ID, 0 for the size and
  // an empty name. Only the four accepted values, 4, p, g and k, appear.
  EXPECT_THAT(valuesOf(info), ElementsAre("", "-", "", "4", "p", "-1", "g", "0", "k", ""));
  // Setters do not mark an info as dirty, so IsDirty cannot tell a caller that an info has unsaved
  // changes.
  EXPECT_FALSE(isDirty(info));
}

TEST(AttachmentFormsTest, SavingCleansTheDataButNotTheInfo) {
  const auto data = dataOf(photo());
  const auto info = ask(*data, &IAttachmentData::get_AttachmentInfo);
  EXPECT_TRUE(isDirty(data));
  // The second argument asks Save to leave the dirty state alone, yet the data becomes clean. The
  // info below gets the opposite request and stays dirty, so neither class follows the flag.
  check(query<IPersistStream>(data)->Save(streamOf("").get(), false));
  EXPECT_FALSE(isDirty(data));
  check(query<IPersistStream>(info)->Save(streamOf("").get(), true));
  EXPECT_TRUE(isDirty(info));

  const auto other = dataOf(photo());
  // Writing XML also cleans the object that was written, and the copy that was read from it starts
  // clean.
  EXPECT_FALSE(isDirty(throughXml(other.get())));
  EXPECT_FALSE(isDirty(other));
}

// A second element follows the first, so a reader that takes too few bytes or too many fails.
TEST(AttachmentFormsTest, ArraysReadBackInEveryForm) {
  // A value that no document version has, so that one loop can cover XML and the stream versions.
  constexpr int32_t kXml = -1;
  for (const size_t size : kFileSizes) {
    const std::string bytes = randomBytes(size);
    const auto array = made<IAttachmentDataArray>(CLSID_AttachmentDataArray);
    // The first element has the size under test and the second the default three bytes, so a wrong
    // length in the first shifts everything that is read for the second.
    for (const auto& each : {photo(bytes), photo()}) check(array->Add(dataOf(each).get()));
    for (const int32_t version : {kXml, 4, 5, kNewestDocumentVersion}) {
      SCOPED_TRACE(testing::Message() << size << " bytes, document version " << version);
      const auto copy =
          query<IAttachmentDataArray>(version == kXml ? throughXml(array.get()) : throughStream(array.get(), version));
      ASSERT_TRUE(copy);
      Ref<IAttachmentData> first, second;
      ASSERT_EQ(copy->get_Element(0, first.out()), S_OK);
      ASSERT_EQ(copy->get_Element(1, second.out()), S_OK);
      // Comparing inside EXPECT_TRUE keeps a failure from printing both strings of random bytes.
      EXPECT_TRUE(bytesIn(first) == bytes);
      EXPECT_EQ(bytesIn(second), "abc");
      auto expected = photoInfo(size);
      // Streams carry neither keywords nor Exif text in the versions tried here, while XML keeps
      // both. Version 4 also lacks the two global IDs, so these read back as empty strings.
      if (version != kXml) expected[vornAttachmentKeywords] = expected[vornAttachmentExifInfo] = "";
      if (version == 4) expected[vornAttachmentGlobalID] = expected[vornAttachmentParentGlobalID] = "";
      EXPECT_EQ(infoIn(first), expected);
    }
  }
}

TEST(AttachmentFormsTest, LoadsStreamVersionsThatAreNoLongerWritten) {
  const std::u16string name = u"n", type = u"t", id = u"g";
  const auto info = infoOf(photo());
  // After the version come the attachment's ID 5, the name, the content type, the size 7, the
  // parent's ID 3, a 16-bit number that shows up in no value, and the GlobalID. The x is not part
  // of the info.
  const auto second = streamWith(uint16_t{2}, int64_t{5}, name, type, int32_t{7}, int64_t{3}, uint16_t{9}, id, 'x');
  ASSERT_EQ(loadInto(info, second), S_OK);
  // This form has no parent GlobalID, keywords or Exif text, and the values that the photo had
  // there must not survive the load.
  EXPECT_THAT(valuesOf(info), ElementsAre("n", "-", "t", "3", "", "5", "g", "7", "", ""));
  // The one byte left is the x, so the load took exactly its own form from the stream.
  EXPECT_EQ(bytesLeft(second.get()), 1u);
  EXPECT_FALSE(isDirty(info));

  const auto data = dataOf(photo());
  check(data->put_URL(BString(u"old")));
  check(data->put_TransportType(vornTransportTypeUrl));
  // Version 1 is a byte count, the bytes and the info. It has no URL or transport type, so the two
  // set above must fall back to an empty string and to embedded.
  const auto first = streamWith(uint16_t{1}, uint32_t{2}, 'h', 'i', info, 'x');
  ASSERT_EQ(loadInto(data, first), S_OK);
  EXPECT_EQ(bytesIn(data), "hi");
  // The values match because the info lost its keywords and Exif text in the load above; the
  // stream would not have carried them.
  EXPECT_EQ(infoIn(data), valuesOf(info));
  EXPECT_EQ(urlOf(data), "");
  EXPECT_EQ(ask(*data, &IAttachmentData::get_TransportType), vornTransportTypeEmbedded);
  EXPECT_EQ(bytesLeft(first.get()), 1u);
}

TEST(AttachmentFormsTest, RefusesUnknownVersionsAndDamage) {
  const auto info = infoOf(photo());
  const auto data = dataOf(photo());
  // A version that is not known, or a single byte where a 16-bit version is expected, is refused
  // before anything changes, so both objects still have the photo's values afterwards.
  EXPECT_EQ(loadInto(info, streamWith(uint16_t{4})), E_FAIL);
  EXPECT_EQ(loadInto(data, streamWith(uint16_t{3})), E_FAIL);
  EXPECT_EQ(loadInto(data, streamWith('x')), E_FAIL);
  EXPECT_EQ(valuesOf(info), photoInfo());
  EXPECT_EQ(bytesIn(data), "abc");
  // Here the version is known, but the length promises 4294967295 bytes and one follows. The
  // earlier bytes are already dropped when the read fails, so a failed load can leave the data
  // empty.
  EXPECT_EQ(loadInto(data, streamWith(uint16_t{2}, UINT32_MAX, 'x')), STG_E_READFAULT);
  EXPECT_EQ(bytesIn(data), "");
  for (const Guid& clsid :
       {CLSID_AttachmentInfo, CLSID_AttachmentData, CLSID_AttachmentInfoArray, CLSID_AttachmentDataArray}) {
    expectEveryFormReadsBack(sampleOf(clsid).get());
    expectDamageIsSurvived(sampleOf(clsid).get());
  }
}

TEST(AttachmentFormsTest, XmlOmitsOptionalElements) {
  const auto data = made<IAttachmentData>(CLSID_AttachmentData);
  // The Data element follows directly on the root's opening tag, which shows that a missing info
  // leaves out its whole element.
  EXPECT_THAT(savedXml(data.get()), HasSubstr("><Data></Data><URL></URL><TransportType>vornTransportTypeEmbedded<"));
  // Transport type 0 is neither embedded nor URL. Neither a Data nor a TransportType element is
  // written for it: in the text expected below, URL follows the info directly and is the last
  // element.
  check(data->put_TransportType(vornTransportType{0}));
  check(data->putref_AttachmentInfo(made<IAttachmentInfo>(CLSID_AttachmentInfo).get()));
  const std::string xml = savedXml(data.get(), 4);
  EXPECT_THAT(xml, HasSubstr("><AttachmentID>-1</AttachmentID><ParentID>-1</ParentID><ContentType></ContentType>"
                             "<Size>0</Size><GlobalID></GlobalID><ParentGlobalID></ParentGlobalID></AttachmentInfo>"
                             "<URL></URL></Object>"));
  EXPECT_THAT(xml, testing::Not(HasSubstr(toUtf8(c_xml_ns_vorn)))) << "the types are in the document's namespace";
}

TEST(AttachmentDataTest, CopiesOnlyByteArrays) {
  const auto data = dataOf(photo());
  // A refused array leaves the earlier bytes in place, whereas a null one further down is accepted
  // and clears them.
  EXPECT_EQ(data->put_Data(makeArray(VT_BSTR, 2).parray), E_INVALIDARG);
  EXPECT_EQ(bytesIn(data), "abc");
  EXPECT_EQ(data->put_Data(makeArray(VT_UI1, 2).parray), S_OK);
  EXPECT_EQ(bytesIn(data), std::string(2, 0));
  EXPECT_EQ(data->put_Data(nullptr), S_OK);
  EXPECT_EQ(bytesIn(data), "");
}

TEST(AttachmentDataTest, TheFileIsNamedByTheCallerWithASafeExtension) {
  // A known content type decides the extension, whatever its case or parameters: image/jpeg turns
  // oak.png into .jpg. For an unknown type the text after the last dot of the name is used, so
  // song.of.birds.Mp3 gives .Mp3. A leading dot, an empty extension or one with a separator or
  // other special character gives none.
  const struct {
    const char16_t* type;
    std::u16string name;
    const char* file;
  } cases[] = {
      {u"image/jpeg", u"oak.png", "out.jpg"},
      {u"TEXT/Plain; charset=utf-8", u"oak", "out.txt"},
      {u"audio/x", u"song.of.birds.Mp3", "out.Mp3"},
      {u"audio/x", u".profile", "out"},
      {u"audio/x", u"oak.", "out"},
      {u"audio/x", u"oak", "out"},
      {u"audio/x", u"a.d/escaped", "out"},
      {u"audio/x", u"a.d\\escaped", "out"},
      {u"audio/x", u"a./../../escaped", "out"},
      {u"audio/x", u"a.x?y=1#z", "out"},
      {u"audio/x", std::u16string(u"a.x\0y", 5), "out"},
      {u"../../escaped", u"oak", "out"},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(toUtf8(each.name));
    const Folder folder;
    std::filesystem::create_directory(folder.file("out.d"));  // where an extension with a separator would lead
    const auto attachment = photo();
    check(attachment->put_ContentType(BString(each.type)));
    check(attachment->put_Name(BString(each.name)));
    const auto data = dataOf(attachment);
    // The caller's own extension is replaced and not extended: out.tmp becomes out.jpg, or plain
    // out if no extension is found.
    ASSERT_EQ(toFile(data, attachment, folder.file("out.tmp"), u"https://host/files/"), S_OK) << lastError();
    EXPECT_EQ(filesIn(folder), (std::set<std::string>{"out.d", each.file}));
    EXPECT_EQ(fileContent(folder.file(each.file)), "abc");
    EXPECT_EQ(urlOf(data), std::string("https://host/files/") + each.file);
    // Once the bytes are in the file, the object holds only the URL and no second copy of them.
    EXPECT_EQ(bytesIn(data), "");
  }
}

TEST(AttachmentDataTest, WithoutAPrefixTheUrlIsThePathAndItIsSaved) {
  const Folder folder;
  // The dot in the directory's name must not be taken for the start of an extension: v1.0/out has
  // to become v1.0/out.jpg. The attachment's bytes are empty but present, so a file is still
  // written.
  std::filesystem::create_directory(folder.file("v1.0"));
  const auto data = made<IAttachmentData>(CLSID_AttachmentData);
  ASSERT_EQ(toFile(data, photo(""), folder.file("v1.0/out")), S_OK);
  EXPECT_EQ(fileContent(folder.file("v1.0/out.jpg")), "");
  for (const auto& copy : {throughXml(data.get()), throughStream(data.get(), 4)}) {
    EXPECT_EQ(urlOf(query<IAttachmentData>(copy)), folder.file("v1.0/out.jpg"));
    EXPECT_EQ(ask(*query<IAttachmentData>(copy), &IAttachmentData::get_TransportType), vornTransportTypeUrl);
  }
}

TEST(AttachmentDataTest, ReportsMissingBytesAndFailedWrites) {
  const Folder folder;
  const auto data = dataOf(photo());
  for (const std::string& path : {folder.file("missing/out"), folder.file(""), std::string()}) {
    EXPECT_EQ(toFile(data, photo(), path), E_FAIL) << path;
    // The data held "abc" before the first call. A failed write leaves neither those bytes nor a
    // URL to a file that does not exist.
    EXPECT_EQ(bytesIn(data) + urlOf(data), "");
  }
  const auto described = photo();
  check(described->putref_Data(nullptr));
  // An attachment without a stream is no error: S_FALSE reports that no file was written, the info
  // is filled in all the same, and the transport type is embedded because there is nothing for a
  // URL to point to.
  EXPECT_EQ(toFile(data, described, folder.file("out")), S_FALSE);
  EXPECT_EQ(infoIn(data), photoInfo());
  EXPECT_EQ(ask(*data, &IAttachmentData::get_TransportType), vornTransportTypeEmbedded);
  EXPECT_EQ(toFile(data, nullptr, folder.file("out")), E_INVALIDARG);
  // The null attachment is refused, but the info from the call before is dropped as well.
  EXPECT_FALSE(ask(*data, &IAttachmentData::get_AttachmentInfo));
  EXPECT_THAT(filesIn(folder), ElementsAre());
}

}  // namespace
}  // namespace vorn::stored::records
