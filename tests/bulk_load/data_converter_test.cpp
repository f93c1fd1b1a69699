// Copying a table into another workspace.
#include <vorn/containers.h>
#include <vorn/dataset_names.h>
#include <vorn/names.h>

#include "bulk_load/loading.h"
#include "schema/samples.h"

namespace vorn::stored {
namespace {

class DataConverterTest : public LoadingTest {
 protected:
  static Ref<IName> nameOf(IUnknown* dataset) { return ask(*query<IDataset>(dataset), &IDataset::get_FullName); }
  HRESULT convert(const Ref<ITable>& source, const Ref<IWorkspace>& into, const Ref<IFields>& fields = {},
                  const Ref<IQueryFilter>& filter = {}) const {
    return copyTable(source, into, u"Copy", filter, fields);
  }

  Ref<IDataConverter> converter = create<IDataConverter>(CLSID_DataConverter);
  Ref<IWorkspace> target = newWorkspace(folder.file("target.db"), CLSID_FolderWorkspaceFactory);
};

TEST_F(DataConverterTest, CopiesTheMatchingRowsWithNewObjectIds) {
  const auto source = newNumbers(workspace);
  for (const int32_t number : {10, 20, 30}) insert(source, {{}, number});
  for (const auto& into : {target, workspace}) {
    ASSERT_EQ(convert(source, into, {}, where(u"Number > 10")), S_OK) << lastError();
    const auto copy = openTable(into, u"Copy");
    EXPECT_EQ(oidsOf(search(copy)), (std::vector<int64_t>{1, 2}));
    EXPECT_EQ(valueOf(getRow(copy, 2), 1).lVal, 30);
    EXPECT_EQ(view(valueOf(getRow(copy, 2), 2).bstrVal), view(valueOf(getRow(source, 3), 2).bstrVal));
    EXPECT_EQ(convert(source, into), error::TableExists);
    EXPECT_EQ(count(copy), 2);
  }
}

TEST_F(DataConverterTest, AFeatureClassTakesRenamedFieldsAndGainsAnObjectId) {
  const auto scratch = newWorkspace(folder.file("scratch.db"), CLSID_ScratchWorkspaceFactory);
  const auto source =
      newTable(scratch, u"Joined",
               newFields({newField(u"OBJECTID", vornFieldTypeInteger), newShapeField(u"T.Shape", vornGeometryPoint)}));
  insert(source, {7, point(1, 2)});
  const auto renamed =
      newFields({newField(u"OBJECTID", vornFieldTypeInteger), newShapeField(u"T_Shape", vornGeometryPoint)});
  const auto name = nameIn(target, u"Copy", CLSID_FeatureClassName);
  ASSERT_EQ(converter->ConvertFeatureClass(nameOf(source.get()).get(), nullptr, nullptr, name.get(), nullptr,
                                           renamed.get(), nullptr, 0, 0, nullptr),
            S_OK)
      << lastError();
  const auto copy = query<ITable>(ask(*name, &IName::Open));
  EXPECT_EQ(count(copy, lying(vornSpatialRelIntersects, point(1, 2), u"OBJECTID = 7 AND OBJECTID_1 = 1")), 1);
  EXPECT_EQ(ask(*renamed, &IFields::get_FieldCount), 2);
}

TEST_F(DataConverterTest, ReplacesOnlyNamesThatTheWorkspaceRefuses) {
  const auto scratch = newWorkspace(folder.file("scratch.db"), CLSID_ScratchWorkspaceFactory);
  const auto source = newTable(scratch, u"Joined",
                               newFields({newField(u"T.ID", vornFieldTypeOID), newField(u"T.N", vornFieldTypeInteger),
                                          newField(u"T_N", vornFieldTypeInteger)}));
  insert(source, {{}, 7, 8});
  insert(source, {{}, 9, 10});
  const auto filter = where(u"\"T.N\" > 8");
  check(filter->put_SubFields(BString(u"T_N,\"T.N\"")));
  ASSERT_EQ(convert(source, workspace, {}, filter), S_OK) << lastError();
  const auto copy = openTable(workspace, u"Copy");
  EXPECT_EQ(count(copy, where(u"T_N = 10 AND T_N_1 = 9 AND T_ID = 1")), 1);
  EXPECT_EQ(count(copy), 1);

  // A word of standard SQL that the database accepts stays as it is.
  const auto dates = newTable(workspace, u"Dates", newFields({idField(), newField(u"Date", vornFieldTypeDate)}));
  check(query<IDataset>(copy)->Delete());
  ASSERT_EQ(convert(dates, workspace), S_OK) << lastError();
  EXPECT_EQ(indexOf(openTable(workspace, u"Copy"), u"Date"), 1);

  const auto given = newFields({newField(u"T.ID", vornFieldTypeOID), newField(u"T.N", vornFieldTypeInteger),
                                newField(u"T_N", vornFieldTypeInteger)});
  EXPECT_EQ(convert(source, target, given), error::InvalidFieldName);
}

TEST_F(DataConverterTest, ADateBecomesAStringByTheTypeOfItsField) {
  const auto dates = newFields({idField(), newField(u"OnDay", vornFieldTypeDateOnly),
                                newField(u"Closes", vornFieldTypeTimeOnly), newField(u"Seen", vornFieldTypeDate)});
  const auto source = newTable(workspace, u"Dates", dates);
  const auto first = Variant::ofDate(0);
  insert(source, {{}, first, first, first});
  const auto strings = newFields({idField(), newField(u"OnDay", vornFieldTypeString),
                                  newField(u"Closes", vornFieldTypeString), newField(u"Seen", vornFieldTypeString)});
  ASSERT_EQ(convert(source, target, strings), S_OK) << lastError();
  const auto row = getRow(openTable(target, u"Copy"), 1);
  const char16_t* const expected[] = {u"1899-12-30", u"00:00:00", u"1899-12-30"};
  for (int32_t i = 0; i < 3; ++i) EXPECT_EQ(view(valueOf(row, i + 1).bstrVal), expected[i]);
}

TEST_F(DataConverterTest, CopiesSubtypesIndexesAndDomainsIntoAFeatureDataset) {
  const auto kind = newField(u"Kind", vornFieldTypeInteger), depth = newField(u"Depth", vornFieldTypeInteger);
  check(depth->putref_Domain(newRange(u"Depths", 0, 10).get()));
  const auto source = newTable(workspace, u"Wells",
                               newFields({idField(), kind, depth, newField(u"Note", vornFieldTypeString),
                                          newShapeField(u"Shape", vornGeometryPoint)}));
  const auto subtypes = query<IClassSubtypes>(source);
  check(subtypes->put_SubtypeFieldName(BString(u"Kind")));
  check(subtypes->AddSubtype(2, BString(u"Deep")));
  check(subtypes->put_DefaultSubtypeCode(2));
  const Variant usual(50);
  check(subtypes->put_DefaultValue(2, BString(u"Depth"), &usual));
  addDomain(workspace, newRange(u"Great depths", 11, 99));
  check(subtypes->putref_Domain(2, BString(u"Depth"), newRange(u"Great depths", 11, 99).get()));
  for (const char16_t* name : {u"Depth", u"Note"}) check(source->AddIndex(sample::index(name, {name}, true).get()));
  insert(source, {{}, 2, 60, u"old", point(1, 2)});

  for (const char16_t* name : {u"Depths", u"Great depths"}) addDomain(target, newRange(name, 1, 2));
  Ref<IFeatureDataset> dataset;
  check(query<IWorkspaceOpen>(target)->CreateFeatureDataset(BString(u"Water"), nullptr, dataset.out()));
  const auto name = nameIn(target, u"Copy", CLSID_FeatureClassName);
  check(query<IFeatureClassName>(name)->put_FeatureDatasetName(query<IDatasetName>(nameOf(dataset.get())).get()));
  ASSERT_EQ(converter->ConvertFeatureClass(nameOf(source.get()).get(), where(u"", u"Kind, Depth, Shape").get(), nullptr,
                                           name.get(), nullptr, nullptr, nullptr, 0, 0, nullptr),
            S_OK)
      << lastError();
  const auto copy = query<ITable>(ask(*name, &IName::Open));
  ASSERT_TRUE(copy);
  EXPECT_EQ(ask(*query<IFeatureClass>(copy), &IFeatureClass::get_FeatureDataset), dataset);
  EXPECT_EQ(indexOf(copy, u"Note"), -1);
  EXPECT_EQ(count(copy, lying(vornSpatialRelIntersects, point(1, 2), u"Kind = 2 AND Depth = 60")), 1);

  const auto copied = query<IClassSubtypes>(copy);
  EXPECT_EQ(ask(*copied, &IClassSubtypes::get_DefaultSubtypeCode), 2);
  Variant value;
  EXPECT_EQ(copied->get_DefaultValue(2, BString(u"Depth"), value.out()), S_OK);
  EXPECT_EQ(value.lVal, 50);
  Ref<IDomain> domain;
  for (const auto& [subtype, allowed] : {std::pair{2, 60}, std::pair{0, 5}}) {
    ASSERT_EQ(copied->get_Domain(subtype, BString(u"Depth"), domain.out()), S_OK);
    const Variant depthOfWell(allowed);
    VARIANT_BOOL isMember = VARIANT_FALSE;
    check(domain->MemberOf(&depthOfWell, &isMember));
    EXPECT_TRUE(isMember) << subtype;
  }
  int32_t position = -1;
  const auto indexes = ask(*copy, &ITable::get_Indexes);
  EXPECT_EQ(indexes->FindIndex(BString(u"Depth"), &position), S_OK);
  ASSERT_GE(position, 0);
  Ref<IIndex> index;
  check(indexes->get_Index(position, index.out()));
  EXPECT_TRUE(ask(*index, &IIndex::get_IsUnique));
  EXPECT_EQ(indexes->FindIndex(BString(u"Note"), &position), S_OK);
  EXPECT_EQ(position, -1);
}

TEST_F(DataConverterTest, SubtypesKeepOnlyWhatSuitsTheTypesOfTheCopy) {
  const auto source = newTable(
      workspace, u"Wells",
      newFields({idField(), newField(u"Kind", vornFieldTypeInteger), newField(u"Depth", vornFieldTypeInteger)}));
  const auto subtypes = query<IClassSubtypes>(source);
  check(subtypes->put_SubtypeFieldName(BString(u"Kind")));
  check(subtypes->AddSubtype(2, BString(u"Deep")));
  addDomain(workspace, newRange(u"Depths", 11, 99));
  check(subtypes->putref_Domain(2, BString(u"Depth"), newRange(u"Depths", 11, 99).get()));
  insert(source, {{}, 2, 60});

  const auto fields =
      newFields({idField(), newField(u"Kind", vornFieldTypeInteger), newField(u"Depth", vornFieldTypeString, 10)});
  ASSERT_EQ(convert(source, target, fields), S_OK) << lastError();
  const auto copy = openTable(target, u"Copy");
  EXPECT_EQ(count(copy, where(u"Depth = '60'")), 1);
  Ref<IDomain> domain;
  EXPECT_EQ(query<IClassSubtypes>(copy)->get_Domain(2, BString(u"Depth"), domain.out()), S_FALSE);
}

TEST_F(DataConverterTest, AFailureLeavesNoTable) {
  const auto source = newTable(workspace, u"Texts", newFields({newField(u"Text", vornFieldTypeString)}));
  for (const char16_t* text : {u"1", u"two"}) insert(source, {text});
  const auto number = newField(u"Number", vornFieldTypeInteger);
  EXPECT_EQ(convert(source, target, newFields({number})), error::ValueTypeMismatch);
  EXPECT_EQ(convert(source, target, newFields({number, idField()})), E_INVALIDARG);
  Ref<ITable> copy;
  EXPECT_EQ(query<IWorkspaceOpen>(target)->OpenTable(BString(u"Copy"), copy.out()), error::TableNotFound);
}

}  // namespace
}  // namespace vorn::stored
