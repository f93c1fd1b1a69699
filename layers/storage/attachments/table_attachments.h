// The entries of Table that the attachment manager uses.
//
// A table is an attachment table while it is the destination of a relationship class that is marked as relating
// attachments. So is any other destination that has the required fields, because the manager opens that too. The
// origin is the owning class. Only a marked table is deleted together with its owning class.
#pragma once

#include <optional>

#include <vorn/attachment_tables.h>

#include "storage/sqlite/connection.h"
#include "storage/table/table_entry.h"

namespace vorn::storage {

class TableAttachments : public TableEntry<TableAttachments, IClassAttachments> {
 public:
  HRESULT get_HasAttachments(VARIANT_BOOL* has) noexcept override;

  bool isAttachmentTable();

 private:
  // The last result of isAttachmentTable, which holds for this class id until the next commit.
  struct Checked {
    int32_t classId = -1;
    std::optional<CommitMark> commit;
    bool isAttachmentTable = false;
  };
  Checked checked_;
};

class TableGlobalIdEdit : public TableEntry<TableGlobalIdEdit, IClassGlobalIDEdit> {
 public:
  HRESULT AddGlobalID(BSTR fieldName) noexcept override;
};

class AttachmentTableFields : public TableEntry<AttachmentTableFields, IAttachmentTableFields> {
 public:
  HRESULT OnOptionalFieldsAdded() noexcept override { return updateIndexes(); }
  HRESULT OnOptionalFieldsRemoved() noexcept override { return updateIndexes(); }

 private:
  HRESULT updateIndexes() noexcept;
};

class AttachmentTableRemoval : public TableEntry<AttachmentTableRemoval, IAttachmentTableRemoval> {
 public:
  HRESULT RemoveFromOwner(VARIANT_BOOL keepTable) noexcept override;
};

// Brings the indexes of an attachment table or an owning class up to date, and does nothing for any other table. Call
// it inside the Change that altered the table's fields or relationship classes; `stored` may predate that.
void indexForAttachments(Connection& connection, const TableSchema& stored);

}  // namespace vorn::storage
