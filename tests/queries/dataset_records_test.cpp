#include <vorn/dataset_records.h>
#include <vorn/query_definitions.h>

#include "framework/cloning/cloning.h"
#include "queries/towns.h"
#include "support/slots.h"

namespace vorn::stored {
namespace {

using DatasetRecords = Towns;

constexpr Guid kId{"0F1E2D3C-4B5A-4978-8695-A4B3C2D1E0F9"};

Ref<IUID> uidOf(const Guid& id) {
  const auto uid = create<IUIDGuid>(CLSID_UID);
  check(uid->SetGuid(id, 0));
  return query<IUID>(uid);
}
Guid guidIn(const Ref<IUID>& uid) {
  Guid id;
  check(query<IUIDGuid>(uid)->GetGuid(&id, nullptr));
  return id;
}
Ref<IDataElement> elementNamed(const char16_t* name) {
  const auto element = create<IDataElement>(CLSID_TopologyDataElement);
  check(element->put_Name(BString(name)));
  return element;
}
template <class Record>
std::u16string attachedName(const Ref<Record>& record) {
  return ask(*ask(*record, &Record::get_AttachedObject), &IDataElement::get_Name).str();
}
template <class Record, class I>
std::pair<int32_t, std::u16string> pairOf(const Ref<Record>& record, HRESULT (I::*get)(int32_t*, BSTR*) noexcept) {
  int32_t number = 0;
  BString text;
  check((*record.*get)(&number, text.out()));
  return {number, text.str()};
}

TEST_F(DatasetRecords, ClassRecordsAndTheirClonesShareNothingWithTheCaller) {
  for (const Guid& clsid : {CLSID_ObjectClassRecordImpl, CLSID_FeatureClassRecordImpl}) {
    const auto edit = create<IObjectClassRecordEdit>(clsid);
    const auto record = query<IObjectClassRecord>(edit);
    const auto uid = uidOf(kId);
    const auto fields = newFields({newField(u"Height", vornFieldTypeDouble)});
    const auto properties = create<IPropertySet>(CLSID_PropertySet);
    const auto element = elementNamed(u"Roads");
    const auto definition = define({u"Towns", u"Land", u"Land > 0", u"DISTINCT", u"ORDER BY Land DESC"});
    const Variant value(5);
    check(properties->SetProperty(BString(u"Level"), &value));
    check(query<IQueryDefinitionFlag>(definition)->SetFlag());
    for (const HRESULT result :
         {edit->put_Number(12), edit->put_Text3(BString(u"third")), edit->put_UID2(uid.get()),
          edit->put_Fields(fields.get()), edit->put_Properties(properties.get()), edit->SetPairB(3, BString(u"b")),
          edit->put_AttachedObject(element.get()), edit->TakeQueryDefinition(definition.get()), edit->put_Guid(kId),
          query<IObjectClassRecordEditForAttributeRules>(edit)->put_AttributeRulesFlag(VARIANT_TRUE)})
      ASSERT_EQ(result, S_OK);
    check(query<IUIDGuid>(uid)->SetGuid({}, 0));
    check(query<IFieldsEdit>(fields)->DeleteAllFields());
    check(element->put_Name(BString(u"changed")));

    const auto clone = cloneOf(record);
    check(query<IUIDGuid>(ask(*record, &IObjectClassRecord::get_UID2))->SetGuid({}, 0));
    check(query<IFieldsEdit>(ask(*record, &IObjectClassRecord::get_Fields))->DeleteAllFields());
    check(ask(*record, &IObjectClassRecord::get_AttachedObject)->put_Name(BString(u"changed")));
    EXPECT_EQ(edit->put_Properties(nullptr), S_FALSE);
    EXPECT_FALSE(ask(*record, &IObjectClassRecord::get_Properties));

    EXPECT_EQ(ask(*clone, &IObjectClassRecord::get_Number), 12);
    EXPECT_EQ(ask(*clone, &IObjectClassRecord::get_Text3).view(), u"third");
    EXPECT_EQ(ask(*clone, &IObjectClassRecord::get_Guid), kId);
    EXPECT_EQ(pairOf(clone, &IObjectClassRecord::GetPairB), std::pair(3, std::u16string(u"b")));
    EXPECT_EQ(guidIn(ask(*clone, &IObjectClassRecord::get_UID2)), kId);
    EXPECT_EQ(ask(*ask(*clone, &IObjectClassRecord::get_Fields), &IFields::get_FieldCount), 1);
    EXPECT_TRUE(equalObjects(ask(*clone, &IObjectClassRecord::get_Properties).get(), properties.get()));
    EXPECT_EQ(attachedName(clone), u"Roads");
    EXPECT_TRUE(ask(*query<IObjectClassRecordForAttributeRules>(clone),
                    &IObjectClassRecordForAttributeRules::get_AttributeRulesFlag));
    Ref<IQueryDefinition> rebuilt;
    ASSERT_EQ(clone->CreateQueryDefinition(workspace.get(), rebuilt.out()), S_OK);
    EXPECT_TRUE(equalObjects(rebuilt.get(), definition.get()));
  }
}

TEST_F(DatasetRecords, AssignAppendsListsAndCopiesTheVisibleFlag) {
  const auto source = create<IFeatureClassRecordEdit>(CLSID_FeatureClassRecordImpl);
  const auto target = create<IObjectClassRecordEdit>(CLSID_ObjectClassRecordImpl);
  const auto record = query<IObjectClassRecord>(target);
  const auto cloning = query<IClone>(target);
  check(target->AppendToTextListA(BString(u"held")));
  check(source->AppendToTextListA(BString(u"added")));
  check(source->AppendToTextListA(nullptr));
  check(source->put_FlagA(VARIANT_TRUE));  // hidden, because pair A has no number
  ASSERT_EQ(cloning->Assign(query<IClone>(source).get()), S_OK);
  ASSERT_EQ(cloning->Assign(cloning.get()), S_OK);

  std::u16string list;
  BString item;
  for (int32_t i = 0; i < ask(*record, &IObjectClassRecord::get_TextListACount); list += item.str() + u' ')
    check(record->get_TextListAItem(i++, item.out()));
  EXPECT_EQ(list, u"held added held added ");
  for (const int32_t index : {-1, 4}) EXPECT_EQ(record->get_TextListAItem(index, item.out()), DISP_E_BADINDEX);
  check(target->SetPairA(0, nullptr));
  EXPECT_FALSE(ask(*record, &IObjectClassRecord::get_FlagA));
  check(source->SetPairA(0, nullptr));
  EXPECT_TRUE(ask(*query<IObjectClassRecord>(source), &IObjectClassRecord::get_FlagA));

  EXPECT_EQ(query<IClone>(source)->Assign(cloning.get()), E_NOINTERFACE);
  EXPECT_EQ(cloning->Assign(create<IClone>(CLSID_ExtensionDatasetRecordImpl).get()), E_POINTER);
  VARIANT_BOOL same = VARIANT_TRUE;
  EXPECT_EQ(cloning->IsEqual(cloning.get(), &same), E_NOTIMPL);
  EXPECT_EQ(cloning->IsIdentical(cloneOf(cloning).get(), &same), S_OK);
  EXPECT_FALSE(same);
}

TEST_F(DatasetRecords, FeatureClassValuesFollowThoseOfTheObjectClass) {
  EXPECT_EQ(slotOf(&IFeatureClassRecord::get_FeatureNumber1), 23u);
  EXPECT_EQ(slotOf(&IFeatureClassRecordEdit::put_FeatureNumber1), 21u);
  const auto edit = create<IFeatureClassRecordEdit>(CLSID_FeatureClassRecordImpl);
  check(edit->SetFeaturePair2(8, BString(u"Shape")));
  check(edit->put_FeatureNumberC(6));
  const auto clone = cloneOf(query<IFeatureClassRecord>(edit));
  EXPECT_EQ(pairOf(clone, &IFeatureClassRecord::GetFeaturePair2), std::pair(8, std::u16string(u"Shape")));
  EXPECT_EQ(pairOf(clone, &IFeatureClassRecord::GetFeaturePair3), std::pair(-1, std::u16string()));
  EXPECT_EQ(ask(*clone, &IObjectClassRecord::get_NumberC), 6);
}

TEST_F(DatasetRecords, AFeatureDatasetRecordKeepsItsMembersAndEntries) {
  const auto edit = create<IFeatureDatasetRecordEdit>(CLSID_FeatureDatasetRecordImpl);
  const auto element = elementNamed(u"Roads");
  const auto area = create<IPolygon>(CLSID_Polygon);
  EXPECT_EQ(edit->AppendToMemberListA(-1, BString(u"a")), E_INVALIDARG);
  EXPECT_EQ(edit->AppendToMemberListB(1, nullptr), E_INVALIDARG);
  for (const HRESULT result :
       {edit->AppendToMemberListB(1, BString(u"plain")), edit->AppendToMemberListBWithGuid(2, BString(u"id"), kId),
        edit->SetLinked(9, reference(kWgs84).get()), edit->putref_AttachedObject(element.get()),
        edit->AppendEntry(BString(u"name"), 1, kId, 2, 0.5, 1.5, area.get(), 3, VARIANT_TRUE, BString(u"text"))})
    ASSERT_EQ(result, S_OK);
  const auto record = query<IFeatureDatasetRecord>(edit), clone = cloneOf(record);
  check(element->put_Name(BString(u"Rails")));
  EXPECT_EQ(attachedName(record), u"Rails");
  EXPECT_EQ(attachedName(clone), u"Roads");

  int32_t one = 0, two = 0, three = 0;
  BString name, text;
  Guid id;
  Ref<ISpatialReference> linked;
  EXPECT_EQ(edit->SetLinked(9, nullptr), S_FALSE);
  EXPECT_EQ(record->GetLinked(&one, linked.out()), S_FALSE);
  EXPECT_EQ(clone->GetLinked(&two, linked.out()), S_OK);
  EXPECT_EQ(std::pair(one, two), std::pair(-1, 9));
  for (const int32_t index : {0, 1}) {
    ASSERT_EQ(clone->GetMemberListBItemWithGuid(index, &one, text.out(), &id), S_OK);
    EXPECT_EQ(std::pair(one, id), std::pair(index + 1, index ? kId : Guid{}));
  }
  EXPECT_EQ(clone->GetMemberListAItem(0, &one, text.out()), DISP_E_BADINDEX);

  double x = 0, y = 0;
  VARIANT_BOOL isSet = VARIANT_FALSE;
  Ref<IPolygon> object;
  ASSERT_EQ(clone->GetEntry(0, name.out(), &x, &y, &one, &id, &two, &three, &isSet, object.out(), text.out()), S_OK);
  EXPECT_EQ(name.str() + text.str(), u"nametext");
  EXPECT_EQ(std::tuple(x, y, one, two, three, isSet, id), std::tuple(0.5, 1.5, 1, 2, 3, VARIANT_TRUE, kId));
  EXPECT_TRUE(object && object != area);
}

TEST_F(DatasetRecords, AnExtensionDatasetRecordIsClonedInDepth) {
  const auto edit = create<IExtensionDatasetRecordEdit>(CLSID_ExtensionDatasetRecordImpl);
  check(edit->put_NumberA(4));
  check(edit->put_UID1(uidOf(kId).get()));
  check(edit->put_AttachedObject(elementNamed(u"Roads").get()));
  const auto record = query<IExtensionDatasetRecord>(edit), clone = cloneOf(record);
  check(query<IUIDGuid>(ask(*record, &IExtensionDatasetRecord::get_UID1))->SetGuid({}, 0));
  check(ask(*record, &IExtensionDatasetRecord::get_AttachedObject)->put_Name(BString(u"changed")));
  EXPECT_EQ(edit->put_AttachedObject(nullptr), S_OK);
  EXPECT_EQ(ask(*clone, &IExtensionDatasetRecord::get_NumberA), 4);
  EXPECT_EQ(guidIn(ask(*clone, &IExtensionDatasetRecord::get_UID1)), kId);
  EXPECT_EQ(attachedName(clone), u"Roads");
}

}  // namespace
}  // namespace vorn::stored
