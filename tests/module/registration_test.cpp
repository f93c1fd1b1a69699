/*
 * Registers and unregisters the library's COM classes for real, then compares what the registry
 * holds with the class table and with literal keys. The tests change it through the exported
 * functions and changeRegistry, and read single values with GetRegString, subkeys from a Registry,
 * or the raw file with wholeRegistry. They all work on the same registry, and key counts and
 * absence checks assume the library's classes start out unregistered. Hence a test that registers
 * them must also unregister them before it ends.
 */
#include <gtest/gtest.h>

#include <map>
#include <set>

#include <vorn/class_ids.h>
#include <vorn/exports.h>
#include <vorn/ref.h>

#include "platform/failure.h"
#include "platform/system/registry.h"
#include "platform/values/guid_text.h"
#include "support/file_content.h"

namespace vorn {

// Each row of the table expands to +1, so three rows would give 0 +1 +1 +1 = 3. The expected
// counts below thus follow the table when a class is added.
constexpr size_t kClasses = 0
#define ROW(...) +1
#include "class_rows.inc"
#undef ROW
    ;

// An empty name reads the key's default value. A missing key or value comes back as u"-", which
// the tests use to check that something is gone.
std::u16string registered(std::u16string_view key, std::u16string_view name = {}) {
  return GetRegString(HKEY_CLASSES_ROOT, key, name, u"-");
}
// Counts the direct subkeys of HKEY_CLASSES_ROOT, not classes: a class has two ProgID keys there,
// and its CLSID entry lies one level deeper.
size_t countClasses() {
  size_t count = 0;
  EXPECT_EQ(changeRegistry([&](Registry& registry) {
              count = registry.subkeys(u"HKEY_CLASSES_ROOT").size();
              return S_OK;
            }),
            S_OK);
  return count;
}

// Returns the classes of each category, from the registry alone: classesOfCategory also reads the class tables.
using Categories = std::map<std::u16string, std::set<std::u16string>>;
Categories registeredCategories() {
  const std::u16string classes = u"HKEY_CLASSES_ROOT\\CLSID";
  const Registry registry = Registry::load(registryPath());
  Categories categories;
  // The registry stores categories under each class. The loops turn this round into classes by
  // category, and the sets make comparisons independent of the registry's order.
  for (const std::u16string& clsid : registry.subkeys(classes))
    for (const std::u16string& category : registry.subkeys(classes + u'\\' + clsid + u"\\Implemented Categories"))
      categories[category].insert(clsid);
  return categories;
}

TEST(RegistrationTest, WritesEveryClassAndRemovesThem) {
  // The object is created while its class is unregistered and is kept for the whole test.
  // GetProgID must therefore follow the registry at each call: not registered, found, then not
  // registered again.
  const auto fields = create<IClassID>(CLSID_Fields);
  BString progId;
  EXPECT_EQ(fields->GetProgID(progId.out()), REGDB_E_CLASSNOTREG);
  EXPECT_EQ(vornDllUnregisterServer(), S_OK) << "nothing to remove";

  // The second pass registers over existing keys, which must succeed and add no keys.
  for (int times = 0; times < 2; ++times) {
    ASSERT_EQ(vornDllRegisterServer(), S_OK);
    // Each class has a ProgID key with a version and one without, and all share the single CLSID
    // key. Ten classes would give 21.
    EXPECT_EQ(countClasses(), 2 * kClasses + 1);
  }
  EXPECT_EQ(fields->GetProgID(progId.out()), S_OK);
  EXPECT_EQ(progId.view(), u"vornDuzIzidudod.Fields.1");

  const std::u16string session = u"CLSID\\{812D0951-9CEE-11D1-89E2-006097AFF44E}";
  const std::u16string location = u"CLSID\\{CE33CEB0-9802-46E3-B04A-ACD7672B4FD0}\\InprocServer32";
  // The entries must lead both ways: from either ProgID to the CLSID, and from the CLSID back to
  // both ProgIDs. The last row is the error lookup service, which is registered below another
  // class.
  for (const auto& [key, value] : std::initializer_list<std::pair<std::u16string, std::u16string>>{
           {u"vornDuzIzidudod.EditSession", u"vornDuzIzidudod.EditSession"},
           {u"vornDuzIzidudod.EditSession\\CLSID", u"{812D0951-9CEE-11D1-89E2-006097AFF44E}"},
           {u"vornDuzIzidudod.EditSession\\CurVer", u"vornDuzIzidudod.EditSession.1"},
           {u"vornDuzIzidudod.EditSession.1", u"vornDuzIzidudod.EditSession"},
           {u"vornDuzIzidudod.EditSession.1\\CLSID", u"{812D0951-9CEE-11D1-89E2-006097AFF44E}"},
           {session, u"vornDuzIzidudod.EditSession"},
           {session + u"\\VersionIndependentProgID", u"vornDuzIzidudod.EditSession"},
           {session + u"\\ProgID", u"vornDuzIzidudod.EditSession.1"},
           {session + u"\\TypeLib", u"{4531FBF8-7249-463A-9DD3-E619473577CA}"},
           {u"CLSID\\{734E5661-C75F-11D2-AAEA-00C04FA37585}\\ExtendedErrors\\{186CBB49-C754-11D2-AAEA-00C04FA37585}",
            u"DuzIzidudod Error Lookup Service"}})
    EXPECT_EQ(registered(key), value);
  EXPECT_EQ(registered(session + u"\\InprocServer32", u"ThreadingModel"), u"Apartment");
  EXPECT_EQ(registered(location, u"ThreadingModel"), u"Both");
  // Only the end of the path is compared, because the directory depends on where the library was
  // loaded from.
  EXPECT_TRUE(registered(location).ends_with(u"/libduzizidudod.so.1"));
  Categories categories = registeredCategories();
  const auto id = [](const Guid& guid) { return FormatGuidString(guid); };
  const std::u16string programmable = u"{40FC6ED5-2438-11CF-A3DB-080036F12502}";
  // Every class is in this category. Once it is checked by size and erased, the rest of the map
  // can be compared whole, so an unexpected category fails too.
  EXPECT_EQ(categories[programmable].size(), kClasses);
  categories.erase(programmable);
  EXPECT_EQ(categories, (Categories{{id(CATID_RowObjects), {id(CLSID_Feature), id(CLSID_Object)}},
                                    {id(CATID_MetadataSynchronizers), {id(CLSID_FGDCSynchronizer)}},
                                    {id(CATID_ObjectClassDescriptions),
                                     {id(CLSID_ObjectClassDescription), id(CLSID_FeatureClassDescription)}}}));
  // Unlike the sets above, these vectors also fix the order in which classes are returned.
  EXPECT_EQ(classesOfCategory(CATID_RowObjects), (std::vector{CLSID_Feature, CLSID_Object}));
  EXPECT_EQ(classesOfCategory(CATID_MetadataSynchronizers), std::vector{CLSID_FGDCSynchronizer});
  EXPECT_EQ(classesOfCategory(CATID_ObjectClassDescriptions),
            (std::vector{CLSID_ObjectClassDescription, CLSID_FeatureClassDescription}));

  EXPECT_EQ(vornDllUnregisterServer(), S_OK);
  // The CLSID key stays, since unregistering leaves the lookup service's entry below it.
  EXPECT_EQ(countClasses(), 1u);
  EXPECT_EQ(registered(session), u"-");
  EXPECT_EQ(fields->GetProgID(progId.out()), REGDB_E_CLASSNOTREG);
}

// Returns the raw file named by VORN_REGISTRY, so a comparison also notices changes to keys that
// no test mentions.
std::string wholeRegistry() { return fileContent(std::getenv("VORN_REGISTRY")); }

TEST(RegistrationTest, UnregisteringRestoresEverythingButTheLookupService) {
  // The comma discards the edit's own result, so removing a key that does not exist still counts
  // as success. A failed ASSERT_EQ leaves only this lambda, not the test.
  const auto change = [](auto&& edit) {
    ASSERT_EQ(changeRegistry([&](Registry& registry) { return edit(registry), S_OK; }), S_OK);
  };
  const auto removeLookupService = [](Registry& registry) {
    registry.remove(u"HKEY_CLASSES_ROOT\\CLSID\\{734E5661-C75F-11D2-AAEA-00C04FA37585}");
  };
  // The starting state has no lookup service, because its key would outlive unregistering, and has
  // a foreign class that must survive.
  change([&](Registry& registry) {
    removeLookupService(registry);
    registry.set(u"HKEY_CLASSES_ROOT\\CLSID\\{5A9C1D10-0000-4000-8000-000000000001}", {}, u"another library's");
  });
  const std::string before = wholeRegistry();
  ASSERT_EQ(vornDllRegisterServer(), S_OK);
  // Without this check, a registration that wrote nothing would pass the final comparison.
  ASSERT_NE(wholeRegistry(), before);
  ASSERT_EQ(vornDllUnregisterServer(), S_OK);
  change(removeLookupService);
  EXPECT_EQ(wholeRegistry(), before);
}

TEST(RegistrationTest, AClassWithADamagedProgIdCanBeUnregisteredAndRegisteredAgain) {
  const std::u16string key = u"HKEY_CLASSES_ROOT\\CLSID\\" + FormatGuidString(CLSID_Feature) + u"\\ProgID";
  ASSERT_EQ(vornDllRegisterServer(), S_OK);
  // Replaces the text of the ProgID with a number, so unregistering cannot rely on reading a
  // string there.
  ASSERT_EQ(changeRegistry([&](Registry& registry) { return registry.set(key, {}, 7u), S_OK; }), S_OK);
  EXPECT_EQ(vornDllUnregisterServer(), S_OK);
  // An empty map shows that the damaged class went too, as CLSID_Feature is registered in a
  // category.
  EXPECT_EQ(registeredCategories(), Categories{});
  EXPECT_EQ(vornDllRegisterServer(), S_OK);
  EXPECT_EQ(GetRegString({}, key, {}, {}), u"vornDuzIzidudod.Feature.1");
  EXPECT_EQ(vornDllUnregisterServer(), S_OK);
}

TEST(RegistrationTest, UnregisteringStopsAtAPartlyRemovedClass) {
  ASSERT_EQ(vornDllRegisterServer(), S_OK);
  // A missing key becomes E_FAIL, so the test stops here if the class never had this ProgID key.
  ASSERT_EQ(changeRegistry([](Registry& registry) {
              return registry.remove(u"HKEY_CLASSES_ROOT\\vornDuzIzidudod.XMLIndex") ? S_OK : E_FAIL;
            }),
            S_OK);
  // HRESULT is signed and failures are negative, hence the cast before comparing with the unsigned
  // literal.
  EXPECT_EQ(static_cast<uint32_t>(vornDllUnregisterServer()), 0x80040201);
  // Unregistering goes class by class without rolling back: a class before the broken one is gone,
  // and one after it is still complete. A second call then gets past the broken class and
  // finishes.
  EXPECT_EQ(registered(u"vornDuzIzidudod.EditSession"), u"-");
  EXPECT_EQ(registered(u"vornDuzIzidudod.XMLIndexTags"), u"vornDuzIzidudod.XMLIndexTags");
  EXPECT_EQ(vornDllUnregisterServer(), S_OK);
}

TEST(RegistrationTest, TheStandardExportsChangeNothing) {
  EXPECT_EQ(DllRegisterServer(), S_OK);
  EXPECT_EQ(registered(u"vornDuzIzidudod.EditSession"), u"-");
  EXPECT_EQ(DllUnregisterServer(), S_OK);
}

}  // namespace vorn
