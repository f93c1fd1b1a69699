// What the XML and JSON of editor tracking information contain, and how damaged input is refused.
#include <gtest/gtest.h>

#include <vorn/class_ids.h>
#include <vorn/collections.h>
#include <vorn/editor_tracking.h>

#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "support/persisted.h"

namespace vorn {
namespace {

// EXPECT is used because gtest's ASSERT macros return without a value, which a helper that returns
// an object cannot do. A refused zone name marks the test as failed but lets it go on.
Ref<ITimeReference> timeIn(const char16_t* zone) {
  const auto reference = create<ITimeReference>(CLSID_TimeReference);
  EXPECT_EQ(reference->put_TimeZoneName(BString(zone)), S_OK);
  return reference;
}

// Members that an initializer leaves out stay null, which the cases use for a field that is not
// there. The order of the members matters: one test fills them by position, and designated
// initializers must follow the order of declaration.
struct Fields {
  const char16_t *creationDate = nullptr, *creator = nullptr, *editDate = nullptr, *editor = nullptr, *realm = nullptr;
};
Ref<IEditorTrackingInfoImpl> newInfo(const Fields& fields, const Ref<ITimeReference>& reference = nullptr,
                                     VARIANT_BOOL isTimeInUtc = VARIANT_FALSE) {
  const auto info = create<IEditorTrackingInfoImpl>(CLSID_EditorTrackingInfo);
  EXPECT_EQ(info->Init(BString(fields.creationDate), BString(fields.creator), BString(fields.editDate),
                       BString(fields.editor), BString(fields.realm), reference.get(), isTimeInUtc),
            S_OK);
  return info;
}

std::string jsonOf(IEditorTrackingInfoImpl& info, IPropertySet* options = nullptr) {
  const auto json = create<IJSONObject>(CLSID_JSONObject);
  EXPECT_EQ(info.ToJSONWithOptions(json.get(), options), S_OK);
  return toUtf8(ask(*json, &IJSONObject::ToText).view());
}

// A host's own time reference, which can neither be compared nor saved.
class HostTime final : public Implements<HostTime, ITimeReference> {
 public:
  static constexpr ClassInfo about{.name = u"HostTime"};
  // With every accessor refusing, nobody can learn a zone from this object. The JSON case that
  // uses it expects the time reference to be left out, not the call to fail.
  HRESULT get_TimeZone(ITimeZone**) noexcept override { return E_NOTIMPL; }
  HRESULT put_TimeZoneName(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_RespectsDaylightSaving(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT put_RespectsDaylightSaving(VARIANT_BOOL) noexcept override { return E_NOTIMPL; }
};

}  // namespace

TEST(EditorTrackingInfoTest, EveryValueIsReadBack) {
  const auto info = newInfo({u"Created", u"Creator", u"Edited", u"Editor", u"@realm"}, timeIn(u"Asia/Tokyo"));
  // The same checks run on the object itself, on a copy loaded from a stream and on one loaded
  // from XML, so a value lost by just one of the formats is noticed.
  for (const auto& copy : {query<IUnknown>(info), throughStream(info.get()), throughXml(info.get())}) {
    const auto read = query<IEditorTrackingInfo>(copy);
    ASSERT_TRUE(read);
    EXPECT_EQ(ask(*read, &IEditorTrackingInfo::get_CreationDateFieldName).view(), u"Created");
    EXPECT_EQ(ask(*read, &IEditorTrackingInfo::get_CreatorFieldName).view(), u"Creator");
    EXPECT_EQ(ask(*read, &IEditorTrackingInfo::get_EditDateFieldName).view(), u"Edited");
    EXPECT_EQ(ask(*read, &IEditorTrackingInfo::get_EditorFieldName).view(), u"Editor");
    EXPECT_EQ(ask(*read, &IEditorTrackingInfo::get_Realm).view(), u"@realm");
    EXPECT_EQ(ask(*read, &IEditorTrackingInfo::get_IsTimeInUTC), VARIANT_FALSE);
    // The expected reference is a new object, so this holds only if equal compares contents and
    // not identity.
    EXPECT_TRUE(equal(ask(*read, &IEditorTrackingInfo::get_TimeReference).get(), timeIn(u"Asia/Tokyo").get()));
  }
}

TEST(EditorTrackingInfoTest, DocumentsOmitWhatDoesNotApply) {
  const auto tokyo = timeIn(u"Asia/Tokyo");
  const struct {
    Fields fields;
    VARIANT_BOOL isTimeInUtc;
    // A realm alone reaches the XML but leaves the JSON null. IsTimeInUTC needs a creation or edit
    // date field, and TimeReference needs such a field and a time that is not in UTC.
    std::vector<std::string> elements;
    const char* json;
  } cases[] = {
      {{}, VARIANT_FALSE, {}, "null"},
      {{.realm = u"r"}, VARIANT_FALSE, {"Realm"}, "null"},
      {{.creator = u"c"}, VARIANT_FALSE, {"CreatorFieldName"}, R"({"creatorField":"c"})"},
      {{.editor = u"e", .realm = u"r"},
       VARIANT_FALSE,
       {"EditorFieldName", "Realm"},
       R"({"editorField":"e","realm":"r"})"},
      {{.creationDate = u"d"},
       VARIANT_FALSE,
       {"CreationDateFieldName", "IsTimeInUTC", "TimeReference"},
       R"({"creationDateField":"d"})"},
      {{.editDate = u"d"}, VARIANT_TRUE, {"EditDateFieldName", "IsTimeInUTC"}, R"({"editDateField":"d"})"},
  };
  for (const auto& [fields, isTimeInUtc, elements, json] : cases) {
    // Each case gets the Tokyo reference, so a missing TimeReference element follows from the
    // fields and the flag, not from a missing object.
    const auto info = newInfo(fields, tokyo, isTimeInUtc);
    EXPECT_EQ(jsonOf(*info), "{\"editFieldsInfo\":" + std::string(json) + "}");
    const std::string xml = savedXml(info.get());
    std::vector<std::string> found;
    // Looking for the closing tag keeps a field's value from being taken for an element. The order
    // of this list, not that of the document, is the order the expected names must have.
    for (const char* name : {"CreationDateFieldName", "CreatorFieldName", "EditDateFieldName", "EditorFieldName",
                             "Realm", "IsTimeInUTC", "TimeReference"})
      if (xml.find("</" + std::string(name) + ">") != xml.npos) found.push_back(name);
    EXPECT_EQ(found, elements) << xml;
  }
}

TEST(EditorTrackingInfoTest, JsonHasATimeReferenceThatTheReaderDoesNotExpect) {
  const Ref<IUnknown> none, notATime = create<IUnknown>(CLSID_PropertySet);
  const std::string tokyo = R"(,"dateFieldsTimeReference":{"timeZone":"Asia/Tokyo","respectsDaylightSaving":true})";
  const struct {
    Ref<ITimeReference> own;
    // Held as IUnknown because one case passes a property set, which is no time reference, to show
    // that the JSON then omits the object's own reference as well.
    Ref<IUnknown> expected;
    std::string json;
  } cases[] = {
      {timeIn(u"Asia/Tokyo"), timeIn(u"Asia/Tokyo"), ""},
      {timeIn(u"Asia/Tokyo"), timeIn(u"Europe/Paris"), tokyo},
      {timeIn(u"Asia/Tokyo"), none, tokyo},
      {timeIn(u"UTC"), none, ""},
      {timeIn(u"Asia/Tokyo"), notATime, ""},
      {make<HostTime, ITimeReference>(), none, ""},
  };
  for (const auto& [own, expected, json] : cases) {
    const auto options = create<IPropertySet>(CLSID_PropertySet);
    const Variant value(expected);
    // For the cases without an expected reference the options exist but lack the property. That
    // differs from passing no options at all, where the previous test finds no time reference in
    // the JSON.
    if (expected) check(options->SetProperty(BString(u"timeReference"), &value));
    EXPECT_EQ(jsonOf(*newInfo({.editDate = u"d"}, own), options.get()),
              R"({"editFieldsInfo":{"editDateField":"d")" + json + "}}");
  }
}

TEST(EditorTrackingInfoTest, FailuresAreReturned) {
  std::string xml;
  // The edit date is needed here: without a date field the time reference would not be written,
  // and its missing persistence would go unnoticed.
  const auto unsavable = newInfo({.editDate = u"d"}, make<HostTime, ITimeReference>());
  EXPECT_EQ(saveXml(unsavable.get(), u"Object", nullptr, xml), E_NOINTERFACE);

  const auto info = newInfo({.creator = u"c", .editor = u"e"});
  const auto stream = saved(info.get());
  ASSERT_EQ(write(stream.get(), uint16_t{2}), S_OK);
  // Writing moved the position, so the stream must be rewound before Load can read the altered
  // start.
  ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
  EXPECT_EQ(query<IPersistStream>(info)->Load(stream.get()), E_FAIL);
  // Both names are still there, so a load refused this early must not have cleared or changed the
  // object.
  EXPECT_EQ(jsonOf(*info), R"({"editFieldsInfo":{"creatorField":"c","editorField":"e"}})");
  // A truncated stream does not leave a mix of old and new names.
  const auto cut = saved(newInfo({.creator = u"new"}).get());
  ASSERT_EQ(cut->SetSize(20), S_OK);
  // Failure codes are negative HRESULTs; which one a truncated stream gives is left open.
  EXPECT_LT(query<IPersistStream>(info)->Load(cut.get()), 0);
  // The quotes matter: they match the old editor's value "e" but not the letter inside keys such
  // as "editorField".
  EXPECT_EQ(jsonOf(*info).find("\"e\""), std::string::npos);
}

}  // namespace vorn
