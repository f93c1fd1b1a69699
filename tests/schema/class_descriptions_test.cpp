// The defaults of new tables and feature classes.
#include <gtest/gtest.h>

#include <vorn/class_descriptions.h>
#include <vorn/collections.h>

#include "platform/answer.h"

namespace vorn {
namespace {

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
    EXPECT_FALSE(ask(*description, &IObjectClassDescription::get_ClassExtensionCLSID));
    Guid id;
    int32_t subtype = 0;
    const auto rows = query<IUIDGuid>(ask(*description, &IObjectClassDescription::get_InstanceCLSID));
    EXPECT_EQ(rows->GetGuid(&id, &subtype), S_OK);
    EXPECT_EQ(id, rowClass);

    const auto fields = ask(*description, &IObjectClassDescription::get_RequiredFields);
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
  EXPECT_EQ(ask(*field, &IField::get_DomainFixed), VARIANT_TRUE);
  EXPECT_EQ(ask(*field, &IField::get_Editable), VARIANT_FALSE);
}

TEST(ClassDescriptionsTest, ANewFeatureClassHoldsPolygons) {
  const auto description = create<IFeatureClassDescription>(CLSID_FeatureClassDescription);
  const auto fields = ask(*query<IObjectClassDescription>(description), &IObjectClassDescription::get_RequiredFields);
  int32_t position = -1;
  ASSERT_EQ(fields->FindField(ask(*description, &IFeatureClassDescription::get_ShapeFieldName), &position), S_OK);
  Ref<IField> shape;
  ASSERT_EQ(fields->get_Field(position, shape.out()), S_OK);
  EXPECT_EQ(ask(*ask(*shape, &IField::get_GeometryDef), &IGeometryDef::get_GeometryType), vornGeometryPolygon);
}

}  // namespace
}  // namespace vorn
