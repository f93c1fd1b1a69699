// The entries of Table that the attachment manager uses. A table is an attachment table while it is the destination of
// a relationship class that relates attachments; the origin is its owning class.
#pragma once

#include <vorn/attachment_tables.h>

#include "storage/table/table_entry.h"

namespace vorn::storage {

class TableAttachments : public TableEntry<TableAttachments, IClassAttachments> {
 public:
  HRESULT get_HasAttachments(VARIANT_BOOL* has) noexcept override;

  bool isAttachmentTable();
};

class TableGlobalIdEdit : public TableEntry<TableGlobalIdEdit, IClassGlobalIDEdit> {
 public:
  HRESULT AddGlobalID(BSTR fieldName) noexcept override;
};

class AttachmentTableFields : public TableEntry<AttachmentTableFields, IAttachmentTableFields> {
 public:
  HRESULT OnOptionalFieldsAdded() noexcept override { return rebuildIndex(); }
  HRESULT OnOptionalFieldsRemoved() noexcept override { return rebuildIndex(); }

 private:
  HRESULT rebuildIndex() noexcept;
};

class AttachmentTableRemoval : public TableEntry<AttachmentTableRemoval, IAttachmentTableRemoval> {
 public:
  HRESULT RemoveFromOwner(VARIANT_BOOL keepTable) noexcept override;
};

// Creates or replaces the index by parent that holds all fields except blobs. Fields that were added later are stored
// behind the data, and SQLite would have to read all of its pages to reach them. It must run inside a Change.
void indexAttachments(Connection& connection, const TableSchema& table, std::u16string_view parentKey);

}  // namespace vorn::storage
