// The defaults of new tables and feature classes.
#include <gtest/gtest.h>

#include <vorn/class_descriptions.h>
#include <vorn/collections.h>

#include "platform/answer.h"

namespace vorn {
namespace {

// Checks what the class descriptions for tables and for feature classes propose for a new class:
// its name, its row class and its required fields, down to the properties of the object id and the
// type of geometry. The last test turns to the category in which descriptions are registered. It
// adds a class of a host program, compares the list from listDescriptions() before and after, and
// takes the class out again, so that the process-wide registration does not outlive the test.
TEST(ClassDescriptionsTest, ReturnTheRowClassAndRequiredFields) {
  const struct {
    Guid clsid, rowClass;
    const char16_t* name;
    std::vector<vornFieldType> required;
  } cases[] = {
      {CLSID_ObjectClassDescription, CLSID_Object, u"Vorn Object", {vornFieldTypeOID}},
      {CLSID_FeatureClassDescription, CLSID_Feature, u"Vorn Feature", {vornFieldTypeOID, vornFieldTypeGeometry}},
  };
  for (const auto& [clsid, rowClass, name, required] : cases) {
    const auto description = create<IObjectClassDescription>(clsid);
    ASSERT_TRUE(description);
    EXPECT_TRUE(query<IVORNDefaultObjectClassDescription>(description));
    EXPECT_EQ(ask(*description, &IObjectClassDescription::get_Name).view(), name);
    EXPECT_TRUE(ask(*description, &IObjectClassDescription::get_AliasName).empty());
    // No class extension is proposed, so the returned reference is empty.
    EXPECT_FALSE(ask(*description, &IObjectClassDescription::get_ClassExtensionCLSID));
    Guid id;
    int32_t subtype = 0;
    // The row class comes as a UID object; IUIDGuid gives its value as a Guid that can be
    // compared.
    const auto rows = query<IUIDGuid>(ask(*description, &IObjectClassDescription::get_InstanceCLSID));
    EXPECT_EQ(rows->GetGuid(&id, &subtype), S_OK);
    EXPECT_EQ(id, rowClass);

    const auto fields = ask(*description, &IObjectClassDescription::get_RequiredFields);
    // Stops the test on a mismatch, because the loop uses one index for both lists. The order
    // counts too: the object id comes first and the geometry second.
    ASSERT_EQ(ask(*fields, &IFields::get_FieldCount), std::ssize(required));
    for (int32_t i = 0; i < std::ssize(required); ++i) {
      Ref<IField> field;
      ASSERT_EQ(fields->get_Field(i, field.out()), S_OK);
      EXPECT_EQ(ask(*field, &IField::get_Type), required[i]);
      EXPECT_EQ(ask(*field, &IField::get_Required), VARIANT_TRUE);
    }
  }
}

TEST(ClassDescriptionsTest, TheObjectIdFieldIsManagedByTheDatabase) {
  const auto description = create<IObjectClassDescription>(CLSID_ObjectClassDescription);
  Ref<IField> field;
  ASSERT_EQ(ask(*description, &IObjectClassDescription::get_RequiredFields)->get_Field(0, field.out()), S_OK);
  EXPECT_EQ(ask(*field, &IField::get_Name).view(), u"OBJECTID");
  EXPECT_EQ(ask(*field, &IField::get_IsNullable), VARIANT_FALSE);
  // Together with the two checks around it, this pins the field down as one that users can neither
  // leave empty, nor give another domain, nor edit.
  EXPECT_EQ(ask(*field, &IField::get_DomainFixed), VARIANT_TRUE);
  EXPECT_EQ(ask(*field, &IField::get_Editable), VARIANT_FALSE);
}

TEST(ClassDescriptionsTest, ANewFeatureClassHoldsPolygons) {
  const auto description = create<IFeatureClassDescription>(CLSID_FeatureClassDescription);
  const auto fields = ask(*query<IObjectClassDescription>(description), &IObjectClassDescription::get_RequiredFields);
  int32_t position = -1;
  // The field is looked up by the name that the description itself gives, so the test depends
  // neither on that name nor on the position.
  ASSERT_EQ(fields->FindField(ask(*description, &IFeatureClassDescription::get_ShapeFieldName), &position), S_OK);
  Ref<IField> shape;
  ASSERT_EQ(fields->get_Field(position, shape.out()), S_OK);
  EXPECT_EQ(ask(*ask(*shape, &IField::get_GeometryDef), &IGeometryDef::get_GeometryType), vornGeometryPolygon);
}

std::vector<Guid> listDescriptions() {
  std::vector<Guid> classes;
  // The number of classes found so far is the next index to ask for: 0, then 1, then 2. The first
  // answer other than S_OK ends the list.
  for (Guid clsid; QxGetClassOfCategory(CATID_ObjectClassDescriptions, std::ssize(classes), &clsid) == S_OK;)
    classes.push_back(clsid);
  return classes;
}

TEST(ClassDescriptionsTest, AreListedWithThoseOfHosts) {
  constexpr Guid kOfHost{"5A9C1D10-0000-4000-8000-0000000000D1"};
  // The factory lives on the stack, so its reference counts are constants and Release() destroys
  // nothing. It must be unregistered before the test returns. Creating an object is not supported,
  // and the listing does well without it.
  struct Factory final : IClassFactory {
    HRESULT QueryInterface(const Guid&, void**) noexcept override { return E_NOINTERFACE; }
    uint32_t AddRef() noexcept override { return 2; }
    uint32_t Release() noexcept override { return 1; }
    HRESULT CreateInstance(IUnknown*, const Guid&, void**) noexcept override { return E_NOTIMPL; }
    HRESULT LockServer(int32_t) noexcept override { return S_OK; }
  } factory;
  std::vector expected{CLSID_ObjectClassDescription, CLSID_FeatureClassDescription};
  // A class without a registered factory is refused and leaves the list as it was.
  EXPECT_EQ(QxRegisterClassInCategory(kOfHost, CATID_ObjectClassDescriptions), REGDB_E_CLASSNOTREG);
  EXPECT_EQ(listDescriptions(), expected);

  ASSERT_EQ(QxRegisterClassFactory(kOfHost, &factory), S_OK);
  // Registering twice succeeds both times, but the class is listed once.
  for (int times = 0; times < 2; ++times)
    EXPECT_EQ(QxRegisterClassInCategory(kOfHost, CATID_ObjectClassDescriptions), S_OK);
  expected.push_back(kOfHost);
  EXPECT_EQ(listDescriptions(), expected);
  expected.pop_back();
  // Removing the factory also takes the class out of the category; no separate call is made for
  // that.
  EXPECT_EQ(QxUnregisterClassFactory(kOfHost), S_OK);
  EXPECT_EQ(listDescriptions(), expected);

  Guid clsid;
  EXPECT_EQ(QxGetClassOfCategory(CATID_ObjectClassDescriptions, -1, &clsid), E_INVALIDARG);
  // Two classes remain, at 0 and 1, so index 2 is just past the end. That is S_FALSE, the regular
  // end of the list, whereas a negative index is an error.
  EXPECT_EQ(QxGetClassOfCategory(CATID_ObjectClassDescriptions, 2, &clsid), S_FALSE);
}

}  // namespace
}  // namespace vorn
