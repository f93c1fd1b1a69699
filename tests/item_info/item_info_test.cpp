// The members of an item, and what each of its forms keeps of them.
#include <vorn/streams.h>

#include "framework/cloning/cloning.h"
#include "item_info/items.h"
#include "platform/system/locale.h"
#include "support/failing_calls.h"

namespace vorn::item_test {
namespace {

// Every member has a value of its own.
Item fullItem() {
  // Each call makes a new item object, so a test can change one full item and compare it with
  // another.
  const Item item;
  IItemInfo2& info = *item.info;
  IItemInfoImpl& impl = *item.impl;
  const Variant modified = Variant::ofDate(45000.5), created = Variant::ofDate(44000.25), seven(7), yes(true);
  // The order is xmin, ymin, xmax, ymax, which the JSON form writes as the two corners [0,1000]
  // and [10.5,2000].
  const WKSEnvelope bounds{0, 1000, 10.5, 2000};
  const auto extent = made<IEnvelope>(CLSID_Envelope);
  const auto properties = made<IPropertySet>(CLSID_PropertySet);
  const auto documentation = made<IDocumentationInfo>(CLSID_DocumentationInfo);
  Ref<ISpatialReference> reference;
  // This must come before the calls below: a new item has no thumbnail, and setPicture makes the
  // one whose URL is then set.
  item.setPicture("picture");
  // A braced list is evaluated from left to right, so CreateFromCode has filled reference before
  // putref_SpatialReference passes it on. The calls have all run by the time the first result is
  // checked.
  for (const HRESULT result : {
           extent->PutWKSCoords(&bounds),
           properties->SetProperty(u"rows"_bstr, &seven),
           properties->SetProperty(u"open"_bstr, &yes),
           documentation->put_URL(u"manual.html"_bstr),
           made<ISpatialReferenceMaker>(CLSID_SpatialReferenceFactory)->CreateFromCode(4326, reference.out()),
           item.thumbnail()->put_URL(u"missing.png"_bstr),
           info.put_Name(u"Bäume"_bstr),
           info.put_GUID(u"id"_bstr),
           info.put_Type(u"Table"_bstr),
           info.putref_TypeKeywords(stringArrayOf({u"k1", u"k2"}).get()),
           info.put_TypeInfo(stringArrayOf({u"i1"}).get()),
           info.put_CatalogPath(u"\\Trees"_bstr),
           info.put_Title(u"R&D"_bstr),
           info.put_Description(u" <b>\n"_bstr),
           info.putref_Tags(stringArrayOf({u"oak", u"old ash"}).get()),
           info.put_Snippet(u"short"_bstr),
           info.put_Url(u"link"_bstr),
           info.put_DataLastModifiedTime(&modified),
           info.put_Extent(extent.get()),
           info.putref_SpatialReference(reference.get()),
           info.putref_DocumentationInfo(documentation.get()),
           info.put_AccessInformation(u"terms"_bstr),
           info.putref_ItemProperties(properties.get()),
           info.put_Credits(u"thanks"_bstr),
           info.put_MinScale(5000),
           info.put_MaxScale(0.5),
           impl.put_WorkspaceID(u"ws"_bstr),
           impl.put_IsContainer(VARIANT_TRUE),
           impl.put_TypeID(u"kind"_bstr),
           impl.put_PhysicalPath(u"/data"_bstr),
           impl.put_BrowseDialogOnly(VARIANT_TRUE),
           impl.put_Culture(u"fr-CA"_bstr),
           impl.put_Size(5'000'000'000),
           impl.put_DataCreationTime(&created),
       })
    check(result);
  return item;
}

// The shown overloads turn a member's value into text, so that differences can compare members of
// unlike types in one way. The type that the getter delivers picks the overload.
std::string shown(const BString& text) { return toUtf8(text.view()); }
std::string shown(double number) { return std::to_string(number); }
// A time that is not set shows as "", which keeps it apart from the date 0, shown as "0.000000".
std::string shown(const Variant& time) { return time.vt == VT_DATE ? shown(time.date) : ""; }
std::string shown(const Ref<IStringArray>& array) { return toUtf8(FdaCoreUtil::StringArrayToString(array.get())); }
std::string shown(const Ref<IEnvelope>& extent) { return extent ? savedXml(extent.get()) : ""; }
// The code alone stands for the reference, here "4326.000000". References that differ just in
// their tolerance look equal, so a test of the tolerance has to compare the objects themselves.
std::string shown(const Ref<ISpatialReference>& reference) {
  return reference ? shown(ask(*reference, &ISpatialReference::get_FactoryCode)) : "";
}
std::string shown(const Ref<IDocumentationInfo>& data) { return data ? textOf(*data, &ILinkedData::get_URL) : ""; }
// The count stands for the whole set, so two sets with two properties each look equal whatever
// their names and values are.
std::string shown(const Ref<IPropertySet>& set) { return set ? shown(ask(*set, &IPropertySet::get_Count)) : ""; }

// Returns the names of the members that differ.
std::string differences(const Item& a, const Item& b) {
  // Names are added in the order of the list below with the picture last, and the expected strings
  // in the tests must follow that order. Equal items give an empty string.
  std::string names;
  const auto compare = [&]<class I, class T>(const char* name, HRESULT (I::*getter)(T*) noexcept) {
    if (shown(ask(*query<I>(a.info), getter)) != shown(ask(*query<I>(b.info), getter))) names.append(" ") += name;
  };
// One word gives both the reported name and the getter: Tags becomes "Tags" and get_Tags, so the
// two cannot drift apart.
#define COMPARE(I, name) compare(#name, &I::get_##name)
  COMPARE(IItemInfo2, Name);
  COMPARE(IItemInfo2, GUID);
  COMPARE(IItemInfo2, Type);
  COMPARE(IItemInfo2, TypeKeywords);
  COMPARE(IItemInfo2, TypeInfo);
  COMPARE(IItemInfo2, CatalogPath);
  COMPARE(IItemInfo2, Title);
  COMPARE(IItemInfo2, Description);
  COMPARE(IItemInfo2, Tags);
  COMPARE(IItemInfo2, Snippet);
  COMPARE(IItemInfo2, Url);
  COMPARE(IItemInfo2, DataLastModifiedTime);
  COMPARE(IItemInfo2, Extent);
  COMPARE(IItemInfo2, SpatialReference);
  COMPARE(IItemInfo2, DocumentationInfo);
  COMPARE(IItemInfo2, AccessInformation);
  COMPARE(IItemInfo2, ItemProperties);
  COMPARE(IItemInfo2, Credits);
  COMPARE(IItemInfo2, MinScale);
  COMPARE(IItemInfo2, MaxScale);
  COMPARE(IItemInfoImpl, WorkspaceID);
  COMPARE(IItemInfoImpl, IsContainer);
  COMPARE(IItemInfoImpl, TypeID);
  COMPARE(IItemInfoImpl, PhysicalPath);
  COMPARE(IItemInfoImpl, BrowseDialogOnly);
  COMPARE(IItemInfoImpl, Culture);
  COMPARE(IItemInfoImpl, Size);
  COMPARE(IItemInfoImpl, DataCreationTime);
#undef COMPARE
  // The picture is no member with a getter on the item but the bytes of its thumbnail. Its URL is
  // not compared, so a test that cares about the link must check pictureUrl itself.
  if (a.picture() != b.picture()) names += " Picture";
  // Each name was added with a space before it, so the first character is dropped.
  return names.empty() ? names : names.substr(1);
}

// The record is filled on construction. Tests whose item has a property that the record cannot
// hold pass S_FALSE as the expected result.
struct Record : ItemInfoRecord {
  explicit Record(const Item& item, HRESULT expected = S_OK) { EXPECT_EQ(item.impl->GetRecord(this), expected); }
};

// The returned Item holds the same object as the argument. Passing a full item shows what the JSON
// does to members that are already set, while the default argument makes a new item for each call.
Item fromJson(const std::string& text, const Item& item = {}) {
  const auto json = made<IJSONObject>(CLSID_JSONObject);
  check(json->Parse(wide(text)));
  check(item.impl->ReadFromJSON(json.get()));
  return item;
}
std::string jsonOf(const Item& item) {
  return textOf(*ask(*item.impl, &IItemInfoImpl::WriteToJSON), &IJSONObject::ToText);
}

// With VARIANT_TRUE a thumbnail reference in the text is kept as a link and the file behind it is
// not opened, so reading text back this way restores the link but no bytes.
Item fromText(const std::string& text, const Item& item = {}) {
  EXPECT_EQ(item.impl->LoadItemInformationXml(wide(text), VARIANT_TRUE), S_OK);
  return item;
}

TEST(ItemInfoTest, EachStreamVersionKeepsItsMembers) {
  const Item item = fullItem();
  // These are the members compared through IItemInfoImpl. Versions 4 and 5 carry none of them, and
  // version 5 differs from 4 by keeping the two scales.
  const std::string laterThan2 =
      "WorkspaceID IsContainer TypeID PhysicalPath BrowseDialogOnly Culture Size DataCreationTime";
  const std::pair<int32_t, std::string> cases[] = {{4, "Credits MinScale MaxScale " + laterThan2},
                                                   {5, "Credits " + laterThan2},
                                                   {100, "WorkspaceID Culture Size DataCreationTime"},
                                                   {300, "WorkspaceID Culture"},
                                                   {kNewestDocumentVersion, "WorkspaceID Culture"}};
  // A lost member reads as its default in the copy. For the culture that is the user's locale, so
  // these cases count on a locale other than fr-CA.
  for (const auto& [version, lost] : cases)
    EXPECT_EQ(differences(item, throughStream(item.info.get(), version)), lost) << version;
}

TEST(ItemInfoTest, EachOtherFormKeepsItsMembers) {
  const Item item = fullItem();
  // This XML form embeds the picture, so Picture is not among the losses, unlike in the text form
  // below.
  EXPECT_EQ(differences(item, throughXml(item.info.get())), "WorkspaceID IsContainer BrowseDialogOnly Culture");
  EXPECT_EQ(differences(item, throughXml(item.info.get(), 4)),
            "Credits MinScale MaxScale WorkspaceID IsContainer BrowseDialogOnly Culture Size");
  // The text holds a link in place of the picture's bytes. It leaves out the GUID because the type
  // ID "kind" lacks the prefix that WritesItsKeysInOrder tests.
  EXPECT_EQ(differences(item, fromText(item.text())), "GUID Picture");

  const Item fromRecord;
  const Record record(item);
  ASSERT_EQ(fromRecord.impl->SetFromRecord(&record), S_OK);
  EXPECT_EQ(differences(item, fromRecord), "DataLastModifiedTime DocumentationInfo DataCreationTime Picture");
  // Filling an item from a record counts as loading and not as an edit, so there is nothing to
  // save afterwards.
  EXPECT_FALSE(fromRecord.isDirty());

  // JSON and the document file lose the same members. They differ in the picture, which the file
  // form stores beside the document and the JSON does not carry.
  const std::string notShared =
      "TypeInfo DataLastModifiedTime SpatialReference DocumentationInfo ItemProperties WorkspaceID IsContainer TypeID "
      "PhysicalPath BrowseDialogOnly Size DataCreationTime";
  EXPECT_EQ(differences(item, fromJson(jsonOf(item))), notShared + " Picture");

  const TemporaryDirectory folder;
  const BString path = wide(folder.path() / "item.xml");
  const Item fromFile;
  ASSERT_EQ(item.impl->SaveItemInformationFile(path), S_OK);
  ASSERT_EQ(fromFile.impl->LoadItemInformationFile(path), S_OK);
  EXPECT_EQ(differences(item, fromFile), notShared);
  // The file gives back the name of the spatial reference as text, although the object itself is
  // lost.
  EXPECT_EQ(textOf(*fromFile.info, &IItemInfo2::get_SpatialReferenceText), "WGS 84");
}

TEST(ItemInfoTest, AReadThatRunsOutOfMemoryChangesNothing) {
  const Item source;
  // The long text makes sure that storing these strings needs an allocation, which the rounds
  // below can then make fail.
  for (const auto put : {&IItemInfo2::put_Name, &IItemInfo2::put_Description, &IItemInfo2::put_Url})
    check((source.info.get()->*put)(u"too long to be stored without memory of its own"_bstr));
  // The record, the JSON and the text are made before memory is limited, so that the failures hit
  // the reads alone.
  const Record record(source);
  const auto json = ask(*source.impl, &IItemInfoImpl::WriteToJSON);
  const BString text = wide(source.text());
  const std::function<HRESULT(IItemInfoImpl&)> reads[] = {
      [&](IItemInfoImpl& item) { return item.SetFromRecord(&record); },
      [&](IItemInfoImpl& item) { return item.ReadFromJSON(json.get()); },
      [&](IItemInfoImpl& item) { return item.LoadItemInformationXml(text, VARIANT_TRUE); }};
  for (const auto& read : reads) {
    // One item serves all rounds of a read. It is not rebuilt after a failure, so even a small
    // change left by one failed round would show in the next.
    const Item item = fullItem();
    HRESULT result = E_OUTOFMEMORY;
    // Each round allows one allocation more than the last, which moves the failure through the
    // read step by step until the read succeeds. Any other result ends the loop too and then fails
    // the check for S_OK.
    for (int32_t allowed = 0; result == E_OUTOFMEMORY; ++allowed) {
      // This checks the round before, and in the first round the untouched item. It must stand
      // before the limit is set, because the comparison allocates memory itself. The limit ends
      // with the scope of its round.
      ASSERT_EQ(differences(fullItem(), item), "") << allowed;
      const FailingCalls memory(Resource::Memory, allowed);
      result = read(*item.impl);
    }
    EXPECT_EQ(result, S_OK);
  }
}

TEST(ItemInfoTest, WritesItsKeysInOrder) {
  const Item item = fullItem();
  EXPECT_EQ(jsonOf(item),
            R"({"culture":"fr-CA","name":"Bäume","guid":"id","catalogPath":"\\Trees","snippet":"short",)"
            R"("description":" <b>\n","summary":"short","title":"R&D","tags":["oak","old ash"],"type":"Table",)"
            R"("typeKeywords":["k1","k2"],"thumbnail":"missing.png","url":"link","extent":[[0,1000],[10.5,2000]],)"
            R"("minScale":5000,"maxScale":0.5,"spatialReference":"WGS 84","accessInformation":"thanks",)"
            R"("licenseInfo":"terms"})");
  // The reference is written as name, code and definition, separated by semicolons. A reader can
  // so restore it by its code or from the definition.
  EXPECT_THAT(item.text(), HasSubstr("<spatialReference>WGS 84; 4326; GEOG"));
  EXPECT_THAT(item.text(), HasSubstr("<accessInformation>thanks</accessInformation>\n"
                                     "<licenseInfo>terms</licenseInfo>\n<typeID>kind</typeID>\n"
                                     "<isContainer>true</isContainer>\n<workspaceID>ws</workspaceID>\n"
                                     "<physicalPath>/data</physicalPath>\n"
                                     "<browseDialogOnly>true</browseDialogOnly>\n<propNames>rows,open</propNames>\n"
                                     "<propValues>7,true</propValues>\n<size>5000000000</size>\n<objects>"));
  // The GUID is written for a type ID that starts with portal_ in upper or lower case and goes on
  // after it. The bare prefix is not enough.
  for (const auto& [typeId, hasGuid] : {std::pair{u"portal_", false}, {u"PORTAL_map", true}}) {
    check(item.impl->put_TypeID(BString(typeId)));
    EXPECT_EQ(item.text().find("<guid>") != std::string::npos, hasGuid);
  }
}

TEST(ItemInfoTest, RefusesDamagedInput) {
  for (const Guid& clsid : {CLSID_ItemInfo, CLSID_ThumbnailInfo, CLSID_DocumentationInfo}) {
    expectEveryFormReadsBack(sampleOf(clsid).get());
    expectDamageIsSurvived(sampleOf(clsid).get());
  }
  const std::string text = fullItem().text();
  const Item item;
  // Each beginning of the text must give a failing, that is negative, HRESULT; S_FALSE would not
  // pass. The loop stops short of the beginning that lacks just the last character.
  for (size_t length = 0; length < text.size() - 1; ++length)
    EXPECT_LT(item.impl->LoadItemInformationXml(wide(text.substr(0, length)), VARIANT_TRUE), 0) << length;
  EXPECT_LT(item.impl->LoadItemInformationXml(wide(text + "<more/>"), VARIANT_TRUE), 0);
  // The same item went through all the failed reads, so this shows that none of them left a part
  // of the document behind.
  EXPECT_EQ(differences(item, Item()), "");
}

TEST(ItemInfoTest, LoadingAStreamResetsAllButTheScales) {
  const Item item = fullItem();
  // The array is taken before the load to show that the load empties this very array, so whoever
  // holds it sees the change.
  const auto tags = ask(*item.info, &IItemInfo::get_Tags);
  // A version 4 stream has no scales, and their old values stay. Credits and the members of
  // IItemInfoImpl are absent from it as well, yet they are reset.
  ASSERT_EQ(query<IPersistStream>(item.info)->Load(saved(Item().info.get(), 4).get()), S_OK);
  EXPECT_EQ(differences(item, Item()), "MinScale MaxScale");
  EXPECT_EQ(shown(tags), "");
  EXPECT_FALSE(item.isDirty());
}

TEST(ItemInfoTest, ReadingADocumentChangesOnlyWhatItGives) {
  // Each case gives the children of the document and the members they change in a full item.
  // Element names match in any case, and nested elements do not count as the item's own.
  // Incomplete extents, empty numbers, a code with a letter and lists of unequal length change
  // nothing. " 2.5 m" is read as 2.5. "yes" is not true, so the flag changes, while "TRUE" equals
  // the old value. The names "a," count as two, which fits the two values, but the resulting set
  // no longer has two properties.
  const std::pair<const char*, const char*> cases[] = {
      {"<NAME>x</NAME><summary>y</summary><other><url>z</url></other>", "Name"},
      {"<extent><xmin>1</xmin><ymin>2</ymin><xmax>3</xmax><ymax/></extent><minScale/><size/>", ""},
      {"<maxScale> 2.5 m</maxScale><isContainer>yes</isContainer><browseDialogOnly>TRUE</browseDialogOnly>",
       "MaxScale IsContainer"},
      {"<spatialReference>a; 32632; b</spatialReference>", "SpatialReference"},
      {"<spatialReference>a; 32632x; b</spatialReference>", ""},
      {"<spatialReference>a; </spatialReference>", ""},
      {"<propNames>a,b,c</propNames><propValues>1,2</propValues>", ""},
      {"<propNames>a,</propNames><propValues>1,2</propValues>", "ItemProperties"},
      {"<typeKeywords><other>k1</other></typeKeywords>", "TypeKeywords"},
  };
  // The left item stays as made and the right one is read into, so a name is reported just when
  // the document changed that member.
  for (const auto& [children, changed] : cases)
    EXPECT_EQ(differences(fullItem(), fromText(documentWith(children), fullItem())), changed) << children;
}

TEST(ItemInfoTest, APropertyWithACommaIsReportedAndTheOthersSurvive) {
  // The record joins names and values with commas, so a comma in a value or in a name would shift
  // the pairs. The first case tests the value, the second the name.
  for (const auto& [name, text] : {std::pair{u"place", u"Bonn, Germany"}, {u"x,y", u"1"}}) {
    const Item item = fullItem();
    const Variant value{std::u16string_view(text)};
    // The getter hands out the item's own property set, so setting a property on it changes the
    // item without a further call.
    check(ask(*item.info, &IItemInfo::get_ItemProperties)->SetProperty(BString(name), &value));
    // S_FALSE reports that a property was left out. It goes from both lists, so the remaining
    // names and values still pair up.
    EXPECT_EQ(view(Record(item, S_FALSE).propValues), u"7,true");
    EXPECT_EQ(view(Record(item, S_FALSE).propNames), u"rows,open");
  }
}

TEST(ItemInfoTest, TheTextKeepsWhatItsListsCannotHold) {
  const Item item;
  const auto properties = made<IPropertySet>(CLSID_PropertySet);
  // The values cover what a comma list would lose: a comma in a name and in a value, a leading
  // space, an empty text, and the type of numbers and dates. 0.1 + 0.2 is 0.30000000000000004,
  // which survives just with all 17 digits.
  const std::pair<const char16_t*, Variant> values[] = {{u"Owner, since 2020", Variant(u" Meier, Anna")},
                                                        {u"Empty", Variant(u"")},
                                                        {u"Sheets", Variant(7)},
                                                        {u"Factor", Variant(0.1 + 0.2)},
                                                        {u"Drawn", Variant::ofDate(45000.5)}};
  for (const auto& [name, value] : values) check(properties->SetProperty(BString(name), &value));
  check(item.info->putref_ItemProperties(properties.get()));
  // The definition names no code, so the reference has to come back from the definition itself.
  const BString local(
      u"GEOGCS[\"Town\",DATUM[\"Town\",SPHEROID[\"Town\",6378100,298]],PRIMEM[\"Greenwich\",0],"
      u"UNIT[\"Degree\",0.0174532925199433]]");
  Ref<ISpatialReference> reference;
  check(made<ISpatialReferenceMaker>(CLSID_SpatialReferenceFactory)->CreateFromText(local, reference.out()));
  check(item.info->putref_SpatialReference(reference.get()));
  // The lists include one with a single empty string and one with no string. Joined with commas
  // both would give the same text, yet they must come back as different lists.
  for (const std::vector<BString>& tags : {std::vector<BString>{u"oaks, old", u" ash", u""}, {u""}, {u"elm"}, {}}) {
    check(item.info->putref_Tags(stringArrayOf(tags).get()));
    const Item read = fromText(item.text());
    EXPECT_EQ(stringsOf(ask(*read.info, &IItemInfo::get_Tags).get()),
              stringsOf(ask(*item.info, &IItemInfo::get_Tags).get()));
    // IsEqual compares the sets themselves, where differences would just compare their counts.
    VARIANT_BOOL equal = VARIANT_FALSE;
    check(properties->IsEqual(ask(*read.info, &IItemInfo::get_ItemProperties).get(), &equal));
    EXPECT_TRUE(equal) << item.text();
    ASSERT_TRUE(ask(*read.info, &IItemInfo::get_SpatialReference));
    EXPECT_EQ(ask(*ask(*read.info, &IItemInfo::get_SpatialReference), &ISpatialReference::get_Name).view(), u"Town");
  }
  check(made<ISpatialReferenceMaker>(CLSID_SpatialReferenceFactory)->CreateFromCode(32632, reference.out()));
  // The code alone cannot tell these two references apart, so the text has to carry the tolerance
  // as well.
  for (const double tolerance : {0.001, 0.25}) {
    check(query<ISpatialReferenceTolerance>(reference)->put_XYTolerance(tolerance));
    check(item.info->putref_SpatialReference(reference.get()));
    EXPECT_TRUE(equalObjects(ask(*fromText(item.text()).info, &IItemInfo::get_SpatialReference).get(), reference.get()))
        << item.text();
  }
  const Variant object(made<IUnknown>(CLSID_MemoryStream));
  // The item shares the set it was given, so a property added now still reaches its text. Writing
  // must then fail as a whole and not drop the value silently.
  check(properties->SetProperty(u"Stream"_bstr, &object));
  BString text;
  EXPECT_LT(item.impl->GetItemInformationXml(nullptr, VARIANT_FALSE, text.out()), 0) << "a stream has no XML form";
}

TEST(ItemInfoTest, ATimeThatIsNotSetStaysSoInTheText) {
  // VT_EMPTY must come back as it was; a date of zero would be a valid time and claim too much.
  EXPECT_EQ(ask(*fromText(Item().text()).info, &IItemInfo::get_DataLastModifiedTime).vt, VT_EMPTY);
}

TEST(ItemInfoTest, ReadsJsonLeniently) {
  // A name that is no string is ignored and the old one stays. Keyword lists and scales are reset
  // even when the JSON does not mention them, which is why TypeKeywords and MaxScale appear.
  EXPECT_EQ(differences(fullItem(), fromJson(R"({"name":5,"tags":["a",null],"minScale":"x"})", fullItem())),
            "TypeKeywords Tags MinScale MaxScale");
  // Without a snippet the summary takes its place, keys match in any case, and empty tags are
  // dropped.
  EXPECT_THAT(jsonOf(fromJson(R"({"summary":"s","licenseinfo":"l","tags":["","a"]})")),
              testing::AllOf(HasSubstr(R"("snippet":"s")"), HasSubstr(R"("licenseInfo":"l")"), HasSubstr(R"(["a"])")));
  // An extent needs exactly two corners of two numbers. Anything else leaves the item without an
  // extent, and the key is then absent from the output.
  for (const std::string extent : {"[[1,2],[3]]", "[[1,2],[3,null]]", "[1,2]", "[[1,2],[3,4],[5,6]]", "7"})
    EXPECT_THAT(jsonOf(fromJson("{\"extent\":" + extent + "}")), Not(HasSubstr("extent"))) << extent;
}

TEST(ItemInfoTest, ARecordOfZerosHasNoExtent) {
  const Record record{Item()};
  EXPECT_EQ(view(record.isContainer), u"FALSE");
  const Item item;
  // The record of a new item has no way to say that the extent is missing, so zeros must not turn
  // into an extent object.
  ASSERT_EQ(item.impl->SetFromRecord(&record), S_OK);
  EXPECT_FALSE(ask(*item.info, &IItemInfo::get_Extent));
}

TEST(ItemInfoTest, DefaultsItsTitleAndCulture) {
  // If the type ID starts with egdb_ in any case, the title is the part of the name after the last
  // dot: "gdb.owner.Roads" gives "Roads". A dot at the very start or end does not split the name,
  // and other types use the whole name.
  const std::tuple<const char*, const char*, const char*> cases[] = {{"EGDB_table", "gdb.owner.Roads", "Roads"},
                                                                     {"egdb_table", "Roads.", "Roads."},
                                                                     {"egdb_table", ".Roads", ".Roads"},
                                                                     {"table", "owner.Roads", "owner.Roads"}};
  for (const auto& [typeId, name, title] : cases) {
    const Item item;
    check(item.impl->put_TypeID(wide(typeId)));
    check(item.info->put_Name(wide(name)));
    EXPECT_EQ(textOf(*item.info, &IItemInfo::get_Title), title);
    EXPECT_THAT(item.text(), HasSubstr("<title>" + std::string(title) + "<"));
    // The record takes the full name as its title, not the shortened one.
    EXPECT_EQ(toUtf8(view(Record(item).title)), name);
  }
  const Item item;
  setUserLocale("de_AT");
  EXPECT_EQ(textOf(*item.impl, &IItemInfoImpl::get_Culture), "de-AT");
  setUserLocale("");
  // The culture stays with the item once it has been read, although the locale was set again in
  // between.
  EXPECT_EQ(textOf(*item.impl, &IItemInfoImpl::get_Culture), "de-AT");
}

TEST(ItemInfoTest, SettersValidateCopyAndMarkDirty) {
  const Item item;
  const Variant empty;
  EXPECT_EQ(item.info->put_Name(nullptr), E_INVALIDARG);
  EXPECT_EQ(item.info->put_DataLastModifiedTime(&empty), E_INVALIDARG);
  EXPECT_EQ(item.info->putref_Tags(nullptr), E_POINTER);
  EXPECT_EQ(item.impl->put_TypeID(u""_bstr), E_FAIL);
  EXPECT_EQ(item.info->put_Credits(u"c"_bstr), S_OK);
  EXPECT_EQ(item.info->putref_SpatialReference(nullptr), S_OK);
  EXPECT_EQ(item.impl->put_IsContainer(1), S_OK);
  // Refused values leave the item clean, and so do the three accepted calls above: these setters
  // do not mark a change. Dropping the thumbnail does.
  EXPECT_FALSE(item.isDirty());
  EXPECT_EQ(item.info->putref_ThumbnailInfo(nullptr), S_OK);
  EXPECT_TRUE(item.isDirty());
  // The setter accepts 1, but VARIANT_TRUE is -1. After a trip through a stream the flag reads as
  // false.
  EXPECT_EQ(ask(*Item(throughStream(item.info.get())).impl, &IItemInfoImpl::get_IsContainer), VARIANT_FALSE);

  const Item full = fullItem();
  const auto typeInfo = stringArrayOf({u"i1"});
  // The item copies the array it is given and hands out a copy of its extent. Emptying either one
  // afterwards must not reach the item, unlike with the property set.
  check(full.info->put_TypeInfo(typeInfo.get()));
  check(typeInfo->RemoveAll());
  check(ask(*full.info, &IItemInfo::get_Extent)->SetEmpty());
  EXPECT_EQ(differences(full, fullItem()), "");
}

TEST(LinkedDataTest, BytesOfAnySizeSurvive) {
  for (const size_t size : {0, 57, 58, 8 << 20}) {
    std::string bytes(size, 0);
    // Every seventh byte gets the low byte of its index and the rest stay zero, so the large sizes
    // contain zero bytes as well as values above 127.
    for (size_t i = 0; i < size; i += 7) bytes[i] = static_cast<char>(i);
    const auto data = made<IThumbnailInfo>(CLSID_ThumbnailInfo);
    putBytes(*data, bytes);
    // The bytes are compared inside EXPECT_TRUE, so a failure prints the size and not megabytes of
    // data.
    for (const auto& copy : {throughStream(data.get()), throughXml(data.get())})
      EXPECT_TRUE(bytesIn(*query<IThumbnailInfo>(copy)) == bytes) << size;
  }
}

TEST(LinkedDataTest, KeepsItsBytesUnlessItGetsOthers) {
  const auto data = made<IDocumentationInfo>(CLSID_DocumentationInfo);
  // The stream is saved before the object gets its bytes, so loading it later offers no bytes to
  // replace "abc".
  const auto emptyStream = saved(data.get());
  putBytes(*data, "abc");
  Variant numbers = makeArray(VT_I4, 2);
  // An array of integers is accepted but not stored, and the old bytes stay.
  EXPECT_EQ(data->put_EmbeddedData(&numbers.parray), S_OK);
  EXPECT_EQ(query<IPersistStream>(data)->Load(emptyStream.get()), S_OK);
  // The first load has read the stream to its end and nothing rewinds it, so the second finds no
  // data. The bytes survive this failure too.
  EXPECT_EQ(query<IPersistStream>(data)->Load(emptyStream.get()), E_FAIL);
  EXPECT_EQ(bytesIn(*data), "abc");
  EXPECT_EQ(data->put_URL(nullptr), S_OK);
  // A thumbnail refuses the null URL that a documentation object accepts.
  EXPECT_EQ(made<IThumbnailInfo>(CLSID_ThumbnailInfo)->put_URL(nullptr), E_INVALIDARG);
}

}  // namespace
}  // namespace vorn::item_test
