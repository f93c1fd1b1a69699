// A workspace file for the tests of loading.
#pragma once

#include <vorn/bulk_load.h>

#include "core/tables/row_pump.h"
#include "geometry/shapes.h"
#include "platform/answer.h"
#include "storage/rows.h"

namespace vorn::stored {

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
