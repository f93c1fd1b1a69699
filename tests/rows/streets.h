// A stored table of streets, for the tests of its rows.
#pragma once

#include <vorn/error_manager.h>

#include "storage/rows.h"

namespace vorn::stored {

// Gives each test its own table Streets, in a workspace kept in the fixture's folder. Rows come
// from newRow(), newStoredRow() or read(), are changed through put() and are looked at through
// text() and nameOf(). Setup calls are checked with EXPECT_EQ, so a failure marks the test but
// does not stop it. messages() empties the thread's error information, so a test reads it once
// after the call it is about.
class StreetsTest : public testing::Test {
 protected:
  // These are positions in the list that streetFields() returns, and rows are addressed by them: a
  // field added or moved there must be added or moved here too.
  enum : int32_t { kOid, kKind, kName, kLanes, kLength, kBuilt, kOpens, kKey, kGlobalId, kRegistered, kFieldCount };

  static Ref<IFields> streetFields() {
    const auto lanes = newField(u"Lanes", vornFieldTypeSmallInteger);
    const auto registered = newField(u"Registered", vornFieldTypeString, 10);
    EXPECT_EQ(lanes->put_IsNullable(VARIANT_FALSE), S_OK);
    EXPECT_EQ(registered->put_Editable(VARIANT_FALSE), S_OK);
    return newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Kind", vornFieldTypeInteger),
                      newField(u"Name", vornFieldTypeString, 50), lanes, newField(u"Length", vornFieldTypeDouble),
                      newField(u"Built", vornFieldTypeDateOnly), newField(u"Opens", vornFieldTypeTimeOnly),
                      newField(u"PlanKey", vornFieldTypeGUID), newField(u"GlobalID", vornFieldTypeGlobalID),
                      registered});
  }

  Ref<IRow> newRow() { return createRow(table); }
  Ref<IRow> newStoredRow(const char16_t* name = u"Harbour Road") {
    const auto row = newRow();
    put(row, kName, name);
    put(row, kLanes, int16_t{2});
    EXPECT_EQ(row->Store(), S_OK) << lastError();
    return row;
  }
  Ref<IRow> read(int64_t oid) { return getRow(table, oid); }
  // Opens the table through a second connection, as another program would.
  Ref<ITable> openElsewhere() { return openTable(openWorkspace(folder.file()), u"Streets"); }

  template <class Row>
  static void put(const Ref<Row>& row, int32_t field, const Variant& value) {
    setValue(row, field, value);
  }
  static std::u16string text(const Variant& value) {
    return value.vt == VT_BSTR ? std::u16string(view(value.bstrVal)) : u"<no text>";
  }
  static std::u16string nameOf(const Ref<IRow>& row) { return text(valueOf(row, kName)); }

  // Returns the messages of the thread's error chain, oldest first, and clears the chain.
  static std::vector<std::string> messages() {
    std::vector<std::string> result;
    Ref<IErrorInfo> info;
    // Fetching the error object also takes it off the thread, so a second call sees just what has
    // been raised since.
    static_cast<void>(GetErrorInfo(0, info.out()));
    const auto errors = query<IErrorCollection>(info);
    uint32_t count = 0;
    // Without an error object the count stays 0, so the loop never touches the empty reference.
    EXPECT_EQ(errors ? errors->get_ErrorCount(&count) : S_OK, S_OK);
    for (uint32_t i = 0; i < count; ++i) {
      BString message;
      EXPECT_EQ(errors->get_ErrorDescription(static_cast<int32_t>(i), message.out()), S_OK);
      result.push_back(std::filesystem::path(message.str()).string());
    }
    return result;
  }
  using Messages = std::vector<std::string>;

  // Members are built in this order and destroyed in reverse: the workspace needs the folder's
  // file, and the table needs the workspace.
  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
  const Ref<ITable> table = newTable(workspace, u"Streets", streetFields());
};

}  // namespace vorn::stored
