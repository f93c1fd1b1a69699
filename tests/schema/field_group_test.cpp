// Groups of fields and their sets.
#include <gtest/gtest.h>

#include <vorn/collections.h>
#include <vorn/contingent_values.h>
#include <vorn/errors.h>

#include "platform/answer.h"
#include "support/enumerated.h"
#include "support/field_groups.h"
#include "support/persisted.h"

namespace vorn {
namespace {

using Names = std::vector<std::u16string>;

// Takes a plain pointer to the base interface, so it reads groups held as IFieldGroup and as
// IFieldGroupEdit alike. The names come back in the order and spelling that the group stores,
// which the tests on order and case rely on.
Names fieldsOf(IFieldGroup* group) {
  Names names;
  Ref<IEnumBSTR> all;
  EXPECT_EQ(group->get_FieldNames(all.out()), S_OK);
  for (const BString& name : itemsOf(all)) names.push_back(name.str());
  return names;
}

Names groupsOf(const Ref<IFieldGroupSet>& set) {
  Names names;
  Ref<IEnumFieldGroup> all;
  EXPECT_EQ(set->get_FieldGroups(all.out()), S_OK);
  for (const auto& group : itemsOf(all)) names.push_back(ask(*group, &IFieldGroup::get_Name).str());
  return names;
}

TEST(FieldGroupTest, HoldsEachFieldOnceInOrder) {
  const auto group = create<IFieldGroupEdit>(CLSID_FieldGroup);
  // The variable starts as the opposite of the expected default, so the check proves that the
  // getter wrote it: a new group is restrictive.
  VARIANT_BOOL restrictive = VARIANT_FALSE;
  EXPECT_EQ(group->get_IsRestrictive(&restrictive), S_OK);
  EXPECT_EQ(restrictive, VARIANT_TRUE);
  EXPECT_EQ(group->AddField(BString(u"Type")), E_UNEXPECTED) << "the group has no name yet";
  EXPECT_EQ(group->put_Name(BString(u"")), E_INVALIDARG);
  ASSERT_EQ(group->put_Name(BString(u"Roads")), S_OK);
  // The first spelling is kept. Type is then refused because it differs from TYPE in case alone.
  ASSERT_EQ(group->AddField(BString(u"TYPE")), S_OK);
  EXPECT_EQ(group->AddField(BString(u"Type")), E_INVALIDARG);
  ASSERT_EQ(group->InsertField(0, BString(u"Width")), S_OK);
  // The group holds two fields at this point, so positions 0 to 2 are valid for an insertion, with
  // 2 meaning the end, and 3 is the first one out of range.
  EXPECT_EQ(group->InsertField(3, BString(u"Lanes")), E_BOUNDS);
  ASSERT_EQ(group->AddField(BString(u"Lanes")), S_OK);
  EXPECT_EQ(fieldsOf(group.get()), (Names{u"Width", u"TYPE", u"Lanes"}));

  int32_t index = 0;
  EXPECT_EQ(group->FindField(BString(u"type"), &index), S_OK);
  EXPECT_EQ(index, 1);
  // A missing field is no error here: the result is S_FALSE, which still counts as success in COM,
  // so callers must look at the index, which is set to -1.
  EXPECT_EQ(group->FindField(BString(u"Surface"), &index), S_FALSE);
  EXPECT_EQ(index, -1);

  // A field is removed by a 32-bit position or by name; a 16-bit integer is refused even if its
  // value would be valid. The rows run in order on one group: the refused ones must leave its
  // three fields alone, then 0 removes Width and lanes removes Lanes, so TYPE is left.
  const struct {
    Variant field;
    HRESULT result;
  } removals[] = {{3, E_BOUNDS},
                  {-1, E_BOUNDS},
                  {u"Surface", error::FieldNotFound},
                  {u"", E_INVALIDARG},
                  {int16_t{0}, E_INVALIDARG},
                  {0, S_OK},
                  {u"lanes", S_OK}};
  for (const auto& [field, result] : removals) EXPECT_EQ(group->RemoveField(&field), result);
  EXPECT_EQ(fieldsOf(group.get()), (Names{u"TYPE"}));
}

TEST(FieldGroupTest, EqualGroupsHaveTheSameFieldsInAnyOrder) {
  const auto group = newFieldGroup(u"Roads", {u"Type", u"Lanes"});
  // Neither the order of the fields nor the case of any name counts. The number of fields does, so
  // a group with a part of the fields is not equal.
  EXPECT_TRUE(equal(group.get(), newFieldGroup(u"ROADS", {u"LANES", u"type"}).get()));
  EXPECT_FALSE(equal(group.get(), newFieldGroup(u"Roads", {u"Type", u"Width"}).get()));
  EXPECT_FALSE(equal(group.get(), newFieldGroup(u"Roads", {u"Type"}).get()));

  Ref<IClone> clone;
  ASSERT_EQ(query<IClone>(group)->Clone(clone.out()), S_OK);
  const auto copy = query<IFieldGroupEdit>(clone);
  EXPECT_TRUE(equal(group.get(), copy.get()));
  // Changing just this flag on the clone is enough to make the two unequal, so it is part of the
  // comparison.
  ASSERT_EQ(copy->put_IsRestrictive(VARIANT_FALSE), S_OK);
  EXPECT_FALSE(equal(group.get(), copy.get()));

  // A group without a name can be neither cloned nor assigned from, and the set serves as a
  // clonable object of the wrong class.
  const auto nameless = create<IClone>(CLSID_FieldGroup), set = create<IClone>(CLSID_FieldGroupSet);
  EXPECT_EQ(nameless->Clone(clone.out()), E_UNEXPECTED);
  VARIANT_BOOL same = VARIANT_TRUE;
  // All three calls are made while the list is built, before the first result is checked. None of
  // them may change copy.
  for (const HRESULT result : {query<IClone>(copy)->Assign(nullptr), query<IClone>(copy)->Assign(set.get()),
                               query<IClone>(copy)->IsEqual(set.get(), &same)})
    EXPECT_EQ(result, E_INVALIDARG);
  EXPECT_EQ(query<IClone>(copy)->Assign(nameless.get()), E_UNEXPECTED);
  // The refused assignments must leave the target whole, so an implementation has to check the
  // source before it drops its own fields.
  EXPECT_EQ(fieldsOf(copy.get()), (Names{u"Type", u"Lanes"}));
}

class FieldGroupSetTest : public testing::Test {
 protected:
  // The reference is const but the set behind it is not. Each test gets a new fixture and so
  // starts with an empty set.
  const Ref<IFieldGroupSet> set = create<IFieldGroupSet>(CLSID_FieldGroupSet);
};

TEST_F(FieldGroupSetTest, KeepsGroupsByName) {
  EXPECT_EQ(set->Add(newFieldGroup(u"Empty", {}).get()), E_UNEXPECTED);
  ASSERT_EQ(set->Add(newFieldGroup(u"ROADS", {u"Type"}).get()), S_OK);
  EXPECT_EQ(set->Add(newFieldGroup(u"Roads", {u"Type"}).get()), error::FieldGroupExists);
  ASSERT_EQ(set->Add(newFieldGroup(u"Rivers", {u"Depth"}).get()), S_OK);

  // The new group may bring a new name, but not one that another group in the set has. Replacing a
  // group that is not there is E_INVALIDARG, unlike Remove and get_FieldGroup, which return
  // FieldGroupNotFound.
  EXPECT_EQ(set->Replace(BString(u"roads"), newFieldGroup(u"Rivers", {u"Type"}).get()), E_INVALIDARG);
  EXPECT_EQ(set->Replace(BString(u"Lakes"), newFieldGroup(u"Lakes", {u"Type"}).get()), E_INVALIDARG);
  EXPECT_EQ(set->Replace(BString(u"roads"), newFieldGroup(u"Streets", {u"Type"}).get()), S_OK);
  // Streets stands where ROADS stood: a replacement keeps the position and does not move to the
  // end.
  EXPECT_EQ(groupsOf(set), (Names{u"Streets", u"Rivers"}));

  VARIANT_BOOL grouped = VARIANT_FALSE;
  EXPECT_EQ(set->get_IsFieldGrouped(BString(u"DEPTH"), &grouped), S_OK);
  EXPECT_EQ(grouped, VARIANT_TRUE);
  EXPECT_EQ(set->Remove(BString(u"rivers")), S_OK);
  EXPECT_EQ(set->Remove(BString(u"rivers")), error::FieldGroupNotFound);
  // grouped is still true from the query above, so the false result shows that the answer follows
  // the groups that remain after the removal.
  EXPECT_EQ(set->get_IsFieldGrouped(BString(u"DEPTH"), &grouped), S_OK);
  EXPECT_EQ(grouped, VARIANT_FALSE);
  Ref<IFieldGroup> group;
  EXPECT_EQ(set->get_FieldGroup(BString(u"rivers"), group.out()), error::FieldGroupNotFound);
  EXPECT_EQ(set->get_FieldGroup(BString(u"streets"), group.out()), S_OK);
}

TEST_F(FieldGroupSetTest, RenamesAFieldInEveryGroupOrInNone) {
  const auto first = newFieldGroup(u"A", {u"W", u"X", u"Z"}), second = newFieldGroup(u"B", {u"X", u"Q"});
  ASSERT_EQ(set->Add(first.get()), S_OK);
  ASSERT_EQ(set->Add(second.get()), S_OK);
  // The set holds the groups themselves and not copies, which is why the change can be read
  // through first and second.
  EXPECT_EQ(set->RenameField(BString(u"x"), BString(u"Y")), S_OK);
  EXPECT_EQ(fieldsOf(first.get()), (Names{u"W", u"Y", u"Z"}));
  EXPECT_EQ(fieldsOf(second.get()), (Names{u"Y", u"Q"}));
  // Group A could take Q, but B already has a field of that name. Every group must be checked
  // before the first is changed, or A would be left renamed while B is not.
  EXPECT_EQ(set->RenameField(BString(u"Y"), BString(u"Q")), E_INVALIDARG);
  EXPECT_EQ(set->RenameField(BString(u"Y"), BString(u"")), E_INVALIDARG);
  EXPECT_EQ(fieldsOf(first.get()), (Names{u"W", u"Y", u"Z"}));
  EXPECT_EQ(fieldsOf(second.get()), (Names{u"Y", u"Q"}));
  // The new name equals the old one apart from case, so the check for duplicates must not count
  // the field that is being renamed.
  EXPECT_EQ(set->RenameField(BString(u"Y"), BString(u"y")), S_OK);
  EXPECT_EQ(fieldsOf(first.get()), (Names{u"W", u"y", u"Z"}));
}

TEST_F(FieldGroupSetTest, CloningCopiesTheGroups) {
  const auto group = newFieldGroup(u"A", {u"X"});
  ASSERT_EQ(set->Add(group.get()), S_OK);
  ASSERT_EQ(set->Add(newFieldGroup(u"B", {u"Y"}).get()), S_OK);
  Ref<IClone> copy;
  ASSERT_EQ(query<IClone>(set)->Clone(copy.out()), S_OK);
  EXPECT_TRUE(equal(set.get(), copy.get()));
  // The original set shares this group and sees the new field, while the clone has a group of its
  // own and does not. That difference makes the two sets unequal.
  ASSERT_EQ(group->AddField(BString(u"Z")), S_OK);
  EXPECT_FALSE(equal(set.get(), copy.get()));

  const auto reversed = create<IFieldGroupSet>(CLSID_FieldGroupSet);
  ASSERT_EQ(reversed->Add(newFieldGroup(u"B", {u"Y"}).get()), S_OK);
  ASSERT_EQ(reversed->Add(newFieldGroup(u"A", {u"X"}).get()), S_OK);
  EXPECT_FALSE(equal(reversed.get(), copy.get())) << "the order of the groups is compared";
}

TEST_F(FieldGroupSetTest, DescribesItsGroups) {
  const auto group = newFieldGroup(u"A", {u"X", u"Y"});
  // Groups are restrictive by default, so the flag is turned off to tell a copied value from a
  // default one.
  ASSERT_EQ(group->put_IsRestrictive(VARIANT_FALSE), S_OK);
  ASSERT_EQ(set->Add(group.get()), S_OK);
  Ref<IArray> descriptions;
  ASSERT_EQ(set->get_Descriptions(descriptions.out()), S_OK);
  Ref<IUnknown> element;
  ASSERT_EQ(descriptions->get_Element(0, element.out()), S_OK);
  // The element is one object with two interfaces: names come from this one, and the restrictive
  // flag is reached by a second query on the same element.
  const auto description = query<IFieldGroupDescription>(element);
  BString name, field;
  EXPECT_EQ(description->get_Name(name.out()), S_OK);
  EXPECT_EQ(name.str(), u"A");
  Ref<IStringArray> fields;
  ASSERT_EQ(description->get_FieldNames(fields.out()), S_OK);
  ASSERT_EQ(fields->get_Element(1, field.out()), S_OK);
  EXPECT_EQ(field.str(), u"Y");
  VARIANT_BOOL restrictive = VARIANT_TRUE;
  EXPECT_EQ(query<IFieldGroupRestriction>(element)->get_IsRestrictive(&restrictive), S_OK);
  EXPECT_EQ(restrictive, VARIANT_FALSE);
}

}  // namespace
}  // namespace vorn
