// How the values of a feature are shared among the pieces of a split.
#include "framework/cloning/cloning.h"
#include "splits/assets.h"

namespace vorn::stored {
namespace {

TEST(SplitValues, FollowThePolicyOfEachField) {
  const auto with = [](const Ref<IFieldEdit>& field, const Variant& fallback, bool isEditable = true) {
    check(field->put_DefaultValue(&fallback));
    check(field->put_Editable(flag(isEditable)));
    return field;
  };
  const auto ratio = [](const char16_t* name, vornFieldType type) {
    return newPolicyField(name, type, vornSPTGeometryRatio);
  };
  const auto reset = [](const char16_t* name) {
    return newPolicyField(name, vornFieldTypeInteger, vornSPTDefaultValue);
  };
  const auto required = reset(u"Mandatory");
  check(required->put_IsNullable(VARIANT_FALSE));
  const Variant null = Variant::null(), guid(u"{11111111-2222-3333-4444-555555555555}");
  const struct {
    Ref<IFieldEdit> field;
    Variant before, quarter, rest;  // the source keeps three quarters of the line
  } cases[] = {
      {ratio(u"Small", vornFieldTypeSmallInteger), int16_t{6}, int16_t{2}, int16_t{5}},
      {ratio(u"Negative", vornFieldTypeInteger), -20, -5, -15},
      {ratio(u"NegativeHalf", vornFieldTypeInteger), -10, -2, -7},
      {ratio(u"Big", vornFieldTypeBigInteger), (int64_t{1} << 60) + 4, (int64_t{1} << 58) + 1, (int64_t{3} << 58) + 3},
      {ratio(u"Single", vornFieldTypeSingle), 10.0f, 2.5f, 7.5f},
      {ratio(u"Words", vornFieldTypeString), u"a", u"a", u"a"},
      {newPolicyField(u"Twice", vornFieldTypeInteger, vornSPTDuplicate), 8, 8, 8},
      {with(reset(u"WithDefault"), 3), 8, 3, 3},
      {with(reset(u"Unknown"), 3), null, null, null},
      {reset(u"NoDefault"), 8, null, null},
      {required, 8, 0, 0},
      {newField(u"PlanKey", vornFieldTypeGUID), guid, guid, guid},
      {with(newField(u"Locked", vornFieldTypeInteger), 3, false), 8, 3, 8},
      {with(ratio(u"LockedRatio", vornFieldTypeInteger), 3, false), 8, 3, 3},
  };
  const Folder folder;
  const auto fields = query<IFieldsEdit>(
      newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPolyline)}));
  for (const auto& each : cases) check(fields->AddField(each.field.get()));
  const auto table = newTable(newWorkspace(folder.file()), u"Pipes", fields);
  const auto source = createRow(table, {{}, line({{0, 0}, {8, 0}})});
  for (int32_t index = 2; const auto& each : cases)
    check(query<IRowBufferImpl>(source)->WriteValue(index++, &each.before));
  check(source->Store());

  ASSERT_EQ(split(query<IFeature>(source), point(2, 0)).code, S_OK) << lastError();
  for (int32_t index = 2; const auto& each : cases) {
    SCOPED_TRACE(toUtf8(ask(*each.field, &IField::get_Name).view()));
    EXPECT_TRUE(equalValues(valueOf(getRow(table, 1), index), each.rest));
    EXPECT_TRUE(equalValues(valueOf(getRow(table, 2), index++), each.quarter));
  }
}

// The product of a decimal share is seldom an exact half.
TEST(SplitValues, HalvesAreRoundedUpwardsAtADecimalShare) {
  const Folder folder;
  const auto table =
      newTable(newWorkspace(folder.file()), u"Pipes",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPolyline),
                          newPolicyField(u"Count", vornFieldTypeInteger, vornSPTGeometryRatio)}));
  const auto source = getRow(table, insert(table, {{}, line({{0, 0}, {10, 0}}), 5}));
  ASSERT_EQ(split(query<IFeature>(source), point(3, 0)).code, S_OK) << lastError();
  EXPECT_EQ(valueOf(getRow(table, 2), 2).lVal, 2);
}

TEST(SplitValues, AreaAndLengthFieldsFollowTheShape) {
  const Folder folder;
  const auto table = newTable(
      newWorkspace(folder.file()), u"Parcels",
      newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPolygon),
                 newField(u"Shape_Area", vornFieldTypeDouble), newField(u"Shape_Length", vornFieldTypeDouble)}));
  const auto source = getRow(table, insert(table, {{}, polygon(square(0, 0, 10))}));
  ASSERT_EQ(split(query<IFeature>(source), line({{3, -1}, {3, 11}})).code, S_OK) << lastError();
  EXPECT_EQ(count(table, where(u"OBJECTID = 1 AND Shape_Area = 70 AND Shape_Length = 34")), 1);
  EXPECT_EQ(count(table, where(u"OBJECTID = 2 AND Shape_Area = 30 AND Shape_Length = 26")), 1);
}

TEST(SplitValues, TheSubtypeChoosesThePolicyAndANullSubtypeHasNone) {
  for (const auto& [subtype, costs] :
       {std::pair<Variant, std::vector<double>>{1, {75, 25}}, {2, {9, 9}}, {Variant::null(), {100, 100}}}) {
    const Assets assets;
    const auto subtypes = query<IClassSubtypes>(assets.table);
    const auto domain = newPolicyDomain(u"Flat", vornFieldTypeDouble, vornSPTDefaultValue);
    const Variant flatRate(9.0);
    addDomain(assets.workspace, domain);
    check(subtypes->put_SubtypeFieldName(BString(u"OwnerID")));
    check(subtypes->AddSubtype(1, BString(u"Public")));
    check(subtypes->AddSubtype(2, BString(u"Private")));
    check(subtypes->putref_Domain(2, BString(u"Cost"), domain.get()));
    check(subtypes->put_DefaultValue(2, BString(u"Cost"), &flatRate));
    const auto feature = assets.add(line({{0, 0}, {8, 0}}));
    setValue(feature, Assets::kOwner, subtype);

    ASSERT_EQ(split(feature, point(2, 0)).code, S_OK) << lastError();
    EXPECT_EQ(assets.costs(), costs);
    EXPECT_TRUE(equalValues(valueOf(assets.read(2), Assets::kOwner), subtype));
    EXPECT_EQ(count(assets.table, where(u"Name = 'Main'")), 2);
  }
}

TEST(SplitValues, ADefaultOfTheSubtypeReplacesThatOfTheField) {
  const Folder folder;
  const Variant ofField(3), ofSubtype(7);
  const auto rating = newPolicyField(u"Rating", vornFieldTypeInteger, vornSPTDefaultValue);
  check(rating->put_DefaultValue(&ofField));
  const auto table =
      newTable(newWorkspace(folder.file()), u"Pipes",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPolyline),
                          newField(u"Kind", vornFieldTypeInteger), rating}));
  const auto subtypes = query<IClassSubtypes>(table);
  check(subtypes->put_SubtypeFieldName(BString(u"Kind")));
  check(subtypes->AddSubtype(1, BString(u"With a default")));
  check(subtypes->AddSubtype(2, BString(u"Without one")));
  check(subtypes->put_DefaultValue(1, BString(u"Rating"), &ofSubtype));

  for (const int32_t kind : {1, 2}) {
    const auto source = getRow(table, insert(table, {{}, line({{0, 0}, {8, 0}}), kind, 5}));
    ASSERT_EQ(split(query<IFeature>(source), point(2, 0)).code, S_OK) << lastError();
  }
  EXPECT_EQ(count(table, where(u"Kind = 1 AND Rating = 7")), 2);
  EXPECT_EQ(count(table, where(u"Kind = 2 AND Rating = 3")), 2);
}

TEST(SplitValues, AHostCanShareThemWithoutASplit) {
  const Assets assets;
  const auto source = assets.add(line({{0, 0}, {8, 0}}));
  const auto target = query<IFeature>(createRow(assets.table));
  const auto costOf = [](const Ref<IFeature>& feature) { return valueOf(feature, Assets::kCost).dblVal; };
  EXPECT_EQ(query<IFeatureEdit2>(source)->SplitAttributesInto(target.get()), E_FAIL);  // it has no shape yet
  check(target->putref_Shape(line({{0, 0}, {2, 0}}).get()));
  EXPECT_EQ(query<IFeatureEdit2>(source)->SplitAttributesInto(target.get()), S_OK);
  EXPECT_EQ(costOf(target), 25);

  const auto steps = query<IFeatureEditImpl>(source);
  EXPECT_EQ(steps->SplitAttributesToRow(line({{0, 0}, {4, 0}}).get(), target.get()), S_OK);
  EXPECT_EQ(costOf(target), 50);
  EXPECT_EQ(steps->SplitAttributeValues(shapeOf(source).get(), 0, nullptr), S_OK);
  EXPECT_EQ(costOf(source), 100);
  EXPECT_EQ(steps->SplitAttributeValues(shapeOf(source).get(), 32, nullptr), S_OK);
  EXPECT_EQ(costOf(source), 25);
  EXPECT_EQ(assets.costs(), std::vector<double>{100});
}

}  // namespace
}  // namespace vorn::stored
