// A workspace file for the tests of loading, and copies of tables.
#pragma once

#include <vorn/bulk_load.h>
#include <vorn/dataset_names.h>

#include "core/tables/row_pump.h"
#include "geometry/shapes.h"
#include "platform/answer.h"
#include "storage/rows.h"

namespace vorn::stored {

// Returns the name of a dataset that need not exist yet.
inline Ref<IName> nameIn(const Ref<IWorkspace>& workspace, const char16_t* dataset,
                         const Guid& kind = CLSID_TableName) {
  const auto name = create<IDatasetName>(kind);
  const auto workspaceName = query<IWorkspaceName>(ask(*query<IDataset>(workspace), &IDataset::get_FullName));
  EXPECT_EQ(name->put_Name(BString(dataset)), S_OK);
  EXPECT_EQ(name->putref_WorkspaceName(workspaceName.get()), S_OK);
  return query<IName>(name);
}
// Copies the rows and fields that the filter fetches into a new table. `fields` replaces their descriptions.
inline HRESULT copyTable(const Ref<ITable>& source, const Ref<IWorkspace>& target, const char16_t* copy,
                         const Ref<IQueryFilter>& filter = {}, const Ref<IFields>& fields = {}) {
  return create<IDataConverter>(CLSID_DataConverter)
      ->ConvertTable(ask(*query<IDataset>(source), &IDataset::get_FullName).get(), filter.get(),
                     nameIn(target, copy).get(), fields.get(), nullptr, 0, 0, nullptr);
}

class LoadingTest : public testing::Test {
 protected:
  static Ref<IFieldEdit> idField() { return newField(u"OBJECTID", vornFieldTypeOID); }
  static Ref<IFieldEdit> notNullable(const Ref<IFieldEdit>& field) {
    EXPECT_EQ(field->put_IsNullable(VARIANT_FALSE), S_OK);
    return field;
  }
  // The fields are OBJECTID, Number and GlobalID.
  static Ref<ITable> newNumbers(const Ref<IWorkspace>& in, const char16_t* name = u"Numbers") {
    return newTable(in, name,
                    newFields({idField(), newField(u"Number", vornFieldTypeInteger),
                               newField(u"GlobalID", vornFieldTypeGlobalID)}));
  }
  static void run(const Ref<IWorkspace>& in, const char16_t* sql) {
    ASSERT_EQ(in->ExecuteSQL(BString(sql)), S_OK) << lastError();
  }

  Folder folder;
  Ref<IWorkspace> workspace = newWorkspace(folder.file());
};

inline constexpr char16_t kSomeGlobalId[] = u"{11111111-2222-4333-A444-555555555555}";

}  // namespace vorn::stored
